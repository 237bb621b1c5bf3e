import { approvalVerdict } from '../../shared/access/approvals.ts'
import { decide, storeView } from '../../shared/access/decision.ts'
import { DENIALS } from '../../shared/access/denials.ts'
import { OWNER_KEY, staffActor } from '../../shared/access/owner-key.ts'
import { staffInStore, staffStoresAllow, writeStores } from '../../shared/access/write-stores.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { dashboardShops, rightsVersion, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import { destinationOf } from '../../shared/staff/waiting.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { Refused, refuse } from '../call.ts'
import type { Secret } from '../records.ts'
import { grantOf, open, openProof } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { deviceDecision } from './device-profiles.ts'

/** Whether a command may be applied for whoever sent it. It refuses by throwing, with the code that the till shows. */

function deny(reason: keyof typeof DENIALS): never {
  const { status, code, message } = DENIALS[reason]
  return refuse(status, code, message)
}

/** A grant holds for one member on one device, as long as their rights are those it was given for. */
function assertGrant(shop: Shop, secret: Secret | null, staffId: string, command: ClientCommand, isPast = false): void {
  const grant = secret?.grant
  if (!grant || grant.deviceId !== command.deviceId) {
    throw new Refused(403, 'STAFF_GRANT_INVALID', 'This staff grant was not given for this device')
  }
  if (grant.staffId !== staffId) refuse(403, 'STAFF_ACTOR_MISMATCH', 'This operation was signed by another member')
  // What was done offline counts from when it was done.
  if (grant.expiresAt <= Date.parse(command.at)) refuse(403, 'STAFF_GRANT_EXPIRED', 'This staff grant had expired')
  const member = findById(shop.state.staff, staffId)
  const isRevoked = member?.active === false || grant.rightsVersion !== rightsVersion(shop.state, member)
  if (isRevoked && !isPast) deny('grantRevoked')
  const device = shop.devices.get(command.deviceId)
  // A server that was put back may have forgotten the till, whose shop stands in the grant all the same.
  if (device && grant.storeId !== device.storeId) deny('grantStore')
}

function assertActor(shop: Shop, command: ClientCommand, principal: Principal, isPast: boolean): void {
  const { actor, grant, deviceId } = command
  // An account's browser too: in a till's name it would take the numbers of that till's receipts.
  if (principal.kind !== 'owner' && principal.deviceId !== deviceId) {
    refuse(403, 'FORBIDDEN', 'This operation belongs to another device')
  }
  if (principal.kind === 'staff' && principal.staffId === actor) {
    if (!staffStoresAllow(shop.state, findById(shop.state.staff, actor), command.type, command.data)) deny('otherShop')
    return
  }
  // Colleagues only clock in and out there, with their own PIN.
  if (principal.kind === 'staff' && accessSpec(command.type)?.only !== 'everyone') {
    refuse(403, 'STAFF_ACTOR_MISMATCH', 'An account acts as its own member')
  }
  const byKey = [OWNER_KEY, staffActor(shop.state, OWNER_KEY)].includes(actor)
  if (principal.kind === 'owner' && byKey && !grant) return
  if (!grant) refuse(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
  assertGrant(shop, grantOf(shop, command), actor, command, isPast)
}

function assertApprover(shop: Shop, command: ClientCommand): void {
  const { approval, actor } = command
  // An owner approves their own operation with the proof that the operation itself carries.
  if (!approval || (approval.self === true && approval.staffId === actor)) return
  try {
    // A manager's own grant would open the till in their name to whoever reads it in the queue.
    const proof = openProof(shop, approval.grant, [command.id, actor, approval.actions])
    assertGrant(shop, proof ?? open(shop, approval.grant, ['grant']), approval.staffId, command)
  } catch {
    refuse(403, 'APPROVAL_GRANT_INVALID', 'The approver has no valid grant on this device')
  }
}

/** A refund or a payment correction names no shop: it belongs to that of its sale. */
function shopOfSale({ sales }: State, { type, data }: ClientCommand): string | null {
  const sale = type === 'sale.refund' || type === 'sale.repay' ? rowById(sales, data.saleId) : undefined
  return sale ? sale.storeId || MAIN_STORE : null
}

/**
 * A transfer is the matter of both its shops: whoever runs either approves it or calls it off. Whoever packs or counts names
 * the shop where they stand.
 */
function shopOfTransfer(state: State, { type, data, actor }: ClientCommand): string | undefined {
  const transfer = type.startsWith('staff.transfer.') && findById(state.staffTransfers, data.id)
  if (!transfer) return undefined
  const member = findById(state.staff, actor)
  const sides = [transfer.sourceStoreId, destinationOf(transfer)]
  const runs = (id: string) =>
    staffInStore(state, member, id) && roleCan(state, staffRole(state, member, id), 'stock.review')
  return findById(state.stores, data.storeId)?.id ?? sides.find(runs) ?? transfer.sourceStoreId
}

interface Placed {
  id: string
  storeId: string
}

/**
 * Tables, their zones and bills, and what a shop's people worked, earned and counted stay with it, also where a change names
 * no shop.
 */
function shopOfRow(state: State, { id, entryId, ticketId }: PlainObject): string | undefined {
  const { restaurantTables, restaurantZones, commissionStatements, servicePools, staffDocuments, timeEntries } = state
  const lists = [restaurantTables, restaurantZones, commissionStatements, servicePools]
  const row = findById(timeEntries, entryId) ?? lists.map((rows) => findById<Placed>(rows, id)).find(Boolean)
  return (row ?? rowById(staffDocuments, id) ?? findById(state.tickets, ticketId))?.storeId
}

/**
 * The shops that a command concerns. What names none, as the menu does, is everybody's: an account that is a manager's in
 * one shop alone opens the office for that shop.
 */
function shopsOf({ state }: Shop, command: ClientCommand, principal: Principal): ReadonlyArray<string | null> {
  const { type, data, actor } = command
  const known = shopOfSale(state, command) ?? shopOfTransfer(state, command)
  if (known) return [known]
  const named = [data.storeId, shopOfRow(state, data), ...writeStores(type, data, state)]
  const places = new Set(named.flatMap((id) => findById(state.stores, id)?.id ?? []))
  if (places.size) return [...places]
  const office = principal.kind === 'staff' && dashboardShops(state, findById(state.staff, actor))?.[0]
  return [office || null]
}

/** Whether a member may send the command with the role that they have in one shop, or with the one given. */
function assertAllowedIn(
  shop: Shop,
  command: ClientCommand,
  principal: Principal,
  storeId: string | null,
  pastRole?: string,
): void {
  const { type, entity, data, actor, deviceId, approval } = command
  const { state } = shop
  const bound = principal.kind === 'device' ? storeId : null
  const member = findById(state.staff, actor)
  // The business's own key opens every shop, whoever stands before it.
  const placed = principal.kind === 'owner' ? shopOfSale(state, command) : storeId
  if (!pastRole && !staffInStore(state, member, placed)) deny('staffStore')
  const role = pastRole ?? staffRole(state, member, storeId) ?? (principal.kind === 'owner' ? OWNER_KEY : '')

  const access = { role, type, entity, data, state, actorId: actor }
  const decision = decide({ ...access, boundStoreId: bound, deviceId })
  if (!decision.ok) refuse(decision.status, decision.code, decision.message)
  const fits = deviceDecision(shop, deviceId, command.at, access)
  if (!fits.ok) refuse(fits.status, fits.code, fits.message)

  const catalogue = shop.catalogueOf(command)
  const seen = storeView(state, storeId)
  const request = { ...access, catalog: catalogue?.snapshot ?? null, state: seen, approval, at: command.at }
  // The till may have heard of new ceilings since it froze the catalogue of the basket, or not yet.
  const verdict = approvalVerdict({ ...request, caps: catalogue?.caps ?? null })
  if (!verdict.ok && !approvalVerdict(request).ok) refuse(verdict.status, verdict.code, verdict.message)
}

function assertAllowedAs(shop: Shop, command: ClientCommand, principal: Principal, pastRole?: string): void {
  assertActor(shop, command, principal, pastRole !== undefined)
  assertApprover(shop, command)
  const bound = principal.kind === 'device' && shop.devices.get(command.deviceId)?.storeId
  // A member may be a manager in one shop and a cashier in the next: it takes the right in each.
  for (const storeId of bound ? [bound] : shopsOf(shop, command, principal)) {
    assertAllowedIn(shop, command, principal, storeId, pastRole)
  }
}

/** Whoever served tables could do this much at least. */
const LEAST_ROLE = 'waiter'

export function assertAllowed(shop: Shop, command: ClientCommand, principal: Principal, hasHappened = false): void {
  try {
    assertAllowedAs(shop, command, principal)
  } catch (error) {
    if (!hasHappened || (error as Refused).code !== DENIALS.grantRevoked.code) throw error
    try {
      assertAllowedAs(shop, command, principal, LEAST_ROLE)
    } catch {
      throw error
    }
  }
}
