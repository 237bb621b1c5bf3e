import { approvalVerdict } from '../../shared/access/approvals.ts'
import { decide, storeView } from '../../shared/access/decision.ts'
import { DENIALS } from '../../shared/access/denials.ts'
import { OWNER_KEY, staffActor } from '../../shared/access/owner-key.ts'
import { staffInStore, staffStoresAllow, writeStores } from '../../shared/access/write-stores.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { dashboardShops, rightsVersion, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import { destinationOf } from '../../shared/staff/open-work.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import { documentShops } from '../../shared/stock/stock-shops.ts'
import { findAccount } from '../../shared/value/account.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { isCallingDevice, RefusalError, refuse } from '../call.ts'
import type { Secret } from '../records.ts'
import { verifyGrant, verifyProof, verifySecret } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { deviceDecision } from './device-profiles.ts'

/** Checks whether the sender may apply a command. Refusals are thrown, with the code that the till shows. */

function deny(reason: keyof typeof DENIALS): never {
  const { status, code, message } = DENIALS[reason]
  return refuse(status, code, message)
}

/** A grant is valid for one member on one device, while the member's rights are unchanged. */
function assertGrant(
  shop: Shop,
  secret: Secret | null,
  staffId: string,
  command: ClientCommand,
  hasHappened = false,
): void {
  const grant = secret?.grant
  if (!grant || grant.deviceId !== command.deviceId) {
    throw new RefusalError(403, 'STAFF_GRANT_INVALID', 'This staff grant was not given for this device')
  }
  if (grant.staffId !== staffId) refuse(403, 'STAFF_ACTOR_MISMATCH', 'This operation was signed by another member')
  // Offline work is judged at the time when it was done.
  if (grant.expiresAt <= Date.parse(command.at)) refuse(403, 'STAFF_GRANT_EXPIRED', 'This staff grant had expired')
  const member = findById(shop.state.staff, staffId)
  const isRevoked = member?.active === false || grant.rightsVersion !== rightsVersion(shop.state, member)
  if (isRevoked && !hasHappened) deny('grantRevoked')
  const device = shop.devices.get(command.deviceId)
  // A server restored from a backup may not know the till. The grant still names its shop.
  if (device && grant.storeId !== device.storeId) deny('grantStore')
}

function assertActor(shop: Shop, command: ClientCommand, principal: Principal, hasHappened: boolean): void {
  const { actor, grant, deviceId } = command
  // Also for browsers of accounts: under a till's id they would use its receipt numbers.
  if (!isCallingDevice(principal, deviceId)) {
    refuse(403, 'FORBIDDEN', 'This operation belongs to another device')
  }
  if (principal.kind === 'staff' && principal.staffId === actor) {
    if (!staffStoresAllow(shop.state, findById(shop.state.staff, actor), command.type, command.data)) deny('otherShop')
    return
  }
  // In an account's browser, other members may only clock in and out.
  if (principal.kind === 'staff' && accessSpec(command.type)?.only !== 'everyone') {
    refuse(403, 'STAFF_ACTOR_MISMATCH', 'An account acts as its own member')
  }
  const isOwnerKey = [OWNER_KEY, staffActor(shop.state, OWNER_KEY)].includes(actor)
  if (principal.kind === 'owner' && isOwnerKey && !grant) return
  if (!grant) refuse(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
  assertGrant(shop, verifyGrant(shop, command), actor, command, hasHappened)
}

function assertApprover(shop: Shop, command: ClientCommand): void {
  const { approval, actor } = command
  // If the actor is also the approver, the operation's own grant proves who they are.
  if (!approval || (approval.self === true && approval.staffId === actor)) return
  try {
    // Approvals carry a proof for this command only: the manager's grant could be read from the queue and misused.
    const proof = verifyProof(shop, approval.grant, [command.id, actor, approval.actions])
    assertGrant(shop, proof ?? verifySecret(shop, approval.grant, ['grant']), approval.staffId, command)
  } catch {
    refuse(403, 'APPROVAL_GRANT_INVALID', 'The approver has no valid grant on this device')
  }
}

/** Refunds and payment corrections belong to the shop of their sale. */
function saleStoreId({ sales }: State, { type, data }: ClientCommand): string | null {
  const sale = type === 'sale.refund' || type === 'sale.repay' ? rowById(sales, data.saleId) : undefined
  return sale ? storeIdOf(sale) : null
}

/**
 * The shop for which a member acts on a transfer. Staff who request goods, pack or count name it. A manager of either
 * shop may request, approve or cancel.
 */
function transferStoreId(state: State, { type, data, actor }: ClientCommand): string | undefined {
  if (!type.startsWith('staff.transfer.')) return undefined
  const transfer = findById(state.staffTransfers, data.id)
  const namedStoreId = transfer && findById(state.stores, data.storeId)?.id
  if (namedStoreId) return namedStoreId
  const sides = transfer
    ? [transfer.sourceStoreId, destinationOf(transfer)]
    : ([data.storeId, data.sourceStoreId] as string[])
  const member = findById(state.staff, actor)
  const canReview = (id: string) =>
    staffInStore(state, member, id) && roleCan(state, staffRole(state, member, id), 'stock.review')
  return sides.find(canReview) ?? sides[0]
}

/** The shops that a command adds to those which an account serves, or takes away: its debt stands in their books. */
function changedStoreIds(state: State, { id, storeIds }: PlainObject): string[] {
  if (!Array.isArray(storeIds)) return []
  const account = findAccount(state, id)
  if (!account) return storeIds
  // An empty list stands for all shops.
  const [before, after] = [account.storeIds, storeIds].map((ids) =>
    ids.length ? ids : state.stores.map((store) => store.id),
  ) as [string[], string[]]
  return [
    ...before.filter((storeId) => !after.includes(storeId)),
    ...after.filter((storeId) => !before.includes(storeId)),
  ]
}

/**
 * The shops for which a member uses accounts that serve single ones, other than that of their till: if possible, one
 * that they manage.
 */
function accountStoreIds(state: State, { type, data, actor }: ClientCommand, tillId: string | null): string[] {
  if (!type.startsWith('account.') && type !== 'statement.email') return []
  const managedIds = dashboardShops(state, findById(state.staff, actor))
  const { id, accountId, fromAccountId, toAccountId, carryTo, parentId } = data
  const takesOver = isPlainObject(carryTo) ? carryTo.accountId : undefined
  const usedStoreIds = [id, accountId, fromAccountId, toAccountId, takesOver, parentId].flatMap((name) => {
    const { storeIds = [] } = findAccount(state, name) ?? {}
    if (tillId && storeIds.includes(tillId)) return []
    return storeIds.find((storeId) => managedIds?.includes(storeId) ?? true) ?? storeIds[0] ?? []
  })
  return [...usedStoreIds, ...changedStoreIds(state, data)]
}

interface StoreRow {
  id: string
  storeId: string
}

/** The shops of the rows that a command names, such as a table or a time entry. The command itself may name no shop. */
function rowStoreIds(state: State, { id, entryId, ticketId }: PlainObject): string[] {
  const { restaurantTables, restaurantZones, commissionStatements, servicePools, staffDocuments, timeEntries } = state
  const lists = [restaurantTables, restaurantZones, commissionStatements, servicePools]
  // All of them count: the sender chooses the id, which may be that of a row in another list.
  const rows = [
    ...lists.map((list) => findById<StoreRow>(list, id)),
    rowById(staffDocuments, id),
    findById(timeEntries, entryId),
    findById(state.tickets, ticketId),
  ]
  return rows.flatMap((row) => row?.storeId ?? [])
}

/** The shops that a command and its rows name. Empty if it affects all, such as a change of the menu. */
function affectedStoreIds(state: State, command: ClientCommand): string[] {
  const { type, data } = command
  const knownStoreId = saleStoreId(state, command) ?? transferStoreId(state, command)
  if (knownStoreId) return [knownStoreId]
  // Documents name the shop that sends the goods, also when the other one answers a request or receives them.
  const named = type.startsWith('document.')
    ? documentShops(data, state)
    : [data.storeId, ...rowStoreIds(state, data), ...writeStores(type, data, state)]
  return named.flatMap((id) => findById(state.stores, id)?.id ?? [])
}

/** The shop of the till that sent a command. Null for browsers of the owner's key and of accounts. */
const tillStoreId = ({ devices }: Shop, { deviceId }: ClientCommand, { kind }: Principal): string | null =>
  (kind === 'device' && devices.get(deviceId)?.storeId) || null

/**
 * The shops in which the member needs the right, since roles differ per shop: that of their till, and those that the
 * command affects. If there are none, the first shop that an account manages, or null if it manages all.
 */
function judgedStoreIds(shop: Shop, command: ClientCommand, principal: Principal): ReadonlySet<string | null> {
  const { state } = shop
  const tillId = tillStoreId(shop, command, principal)
  const storeIds = [tillId, ...affectedStoreIds(state, command), ...accountStoreIds(state, command, tillId)].filter(
    (id) => id !== null,
  )
  if (storeIds.length) return new Set(storeIds)
  const managedIds = principal.kind === 'staff' ? dashboardShops(state, findById(state.staff, command.actor)) : null
  return new Set([managedIds?.[0] ?? null])
}

/** Checks the command against the member's role in one shop, or against `pastRole`. */
function assertAllowedIn(
  shop: Shop,
  command: ClientCommand,
  principal: Principal,
  storeId: string | null,
  pastRole?: string,
): void {
  const { type, entity, data, actor, deviceId, approval } = command
  const { state } = shop
  const member = findById(state.staff, actor)
  // The owner's key is valid in all shops, whoever uses it.
  const workStoreId = principal.kind === 'owner' ? saleStoreId(state, command) : storeId
  if (!pastRole && !staffInStore(state, member, workStoreId)) deny('staffStore')
  const role = pastRole ?? staffRole(state, member, storeId) ?? (principal.kind === 'owner' ? OWNER_KEY : '')

  const access = { role, type, entity, data, state, actorId: actor }
  const decision = decide({ ...access, boundStoreId: tillStoreId(shop, command, principal), deviceId })
  if (!decision.ok) refuse(decision.status, decision.code, decision.message)
  const profileDecision = deviceDecision(shop, deviceId, command.at, access)
  if (!profileDecision.ok) refuse(profileDecision.status, profileDecision.code, profileDecision.message)

  const catalogue = shop.catalogueOf(command)
  const visibleState = storeView(state, storeId)
  const request = { ...access, catalog: catalogue?.snapshot ?? null, state: visibleState, approval, at: command.at }
  // Accepts the limits of the basket's catalogue or today's, since the till may know either.
  const verdict = approvalVerdict({ ...request, caps: catalogue?.caps ?? null })
  if (!verdict.ok && !approvalVerdict(request).ok) refuse(verdict.status, verdict.code, verdict.message)
}

function assertAllowedAs(shop: Shop, sent: ClientCommand, principal: Principal, pastRole?: string): void {
  // Without `data.id`, a command writes the row that has its own id, which may exist already.
  const command = { ...sent, data: { ...sent.data, id: sent.data.id ?? sent.id } }
  assertActor(shop, command, principal, pastRole !== undefined)
  assertApprover(shop, command)
  for (const storeId of judgedStoreIds(shop, command, principal))
    assertAllowedIn(shop, command, principal, storeId, pastRole)
}

/**
 * The role by which work is judged that has already happened, if the member's rights were revoked since. Everybody who
 * serves tables has at least these rights.
 */
const MIN_ROLE = 'waiter'

/**
 * If the work `hasHappened`, it counts even if the rights of its member were revoked since: `MIN_ROLE` then decides.
 */
export function assertAllowed(shop: Shop, command: ClientCommand, principal: Principal, hasHappened = false): void {
  try {
    assertAllowedAs(shop, command, principal)
  } catch (error) {
    if (!hasHappened || (error as RefusalError).code !== DENIALS.grantRevoked.code) throw error
    try {
      assertAllowedAs(shop, command, principal, MIN_ROLE)
    } catch {
      throw error
    }
  }
}
