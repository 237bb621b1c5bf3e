import { assertRefundAdmissible } from '../../shared/checkout/refund-admission.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { hasCommandTrait } from '../../shared/state/command-table.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { freezesPrices } from '../../shared/state/snapshot.ts'
import { isSlipAtOtherTill } from '../../shared/tickets/same-slip.ts'
import type { Refusal } from '../../shared/wire/exchange.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { salePrefix } from '../../shared/wire/receipt-prefix.ts'
import { type Call, EVERY_DEVICE, jsonAnswer, RefusalError, type Routes, refuse, trimmedText } from '../call.ts'
import { isFileError } from '../file/file-errors.ts'
import type { Shop } from '../shop.ts'
import { endOutdatedLinks } from './access/invitations.ts'
import type { ChangeAuthors } from './change-authors.ts'
import { claimPrefix, ensurePrefix } from './devices.ts'
import { assertAllowed } from './judge.ts'
import { createProviderPayments } from './paid-by-provider.ts'
import { createReconciliation } from './reconciling.ts'
import { createRefusedMoney } from './reconciling-refusals.ts'
import type { Refusals } from './refusals.ts'
import { isCarried, verifyCarried } from './relay.ts'
import { createFactTest } from './room-facts.ts'
import { createTaxChain } from './tax/tax-chain.ts'
import { assertArchiveMonthOpen } from './tax/tax-closings.ts'

const MAX_COMMANDS = 100
/** Grants last this long, so no till works offline for longer. */
const MAX_OFFLINE_MS = 7 * 86_400_000

/** Grants aren't stored, since they could be used again. */
function withoutGrants({ grant: _grant, approval, ...command }: ClientCommand): ClientCommand {
  if (!approval) return command
  const { grant: _approver, ...kept } = approval
  return { ...command, approval: kept }
}

function assertOwnPrefix(shop: Shop, command: ClientCommand): void {
  const prefixDeviceId = shop.prefixes.get(salePrefix(command)) ?? command.deviceId
  if (prefixDeviceId !== command.deviceId)
    refuse(409, 'RECEIPT_PREFIX_TAKEN', 'This receipt prefix belongs to another till')
}

/**
 * Refuses a sale or an order whose catalogue is unknown: with today's prices, it could come to less than the customer
 * paid.
 */
function assertCatalogue(shop: Shop, command: ClientCommand): void {
  const namesCatalogue = freezesPrices(command.type) && /^(command|shop):/.test(command.catalogVersion ?? '')
  if (namesCatalogue && !shop.catalogueOf(command)) {
    refuse(409, 'CATALOG_VERSION_UNKNOWN', 'The catalogue that this sale was priced with is unknown')
  }
}

/**
 * Refuses new sales for a shop that was switched off long ago. Tills may send its last sales some days late. Later,
 * only a wrong clock still gives such a time.
 */
function assertShopOpen({ state, now }: Shop, { type, data, at }: ClientCommand): void {
  const store = findById(state.stores, data.storeId ?? MAIN_STORE)
  const end = store?.active === false ? Date.parse(store.updatedAt ?? '') : Number.NaN
  const isNew = hasCommandTrait(type, 'endsBasket') && !findById(state.tickets, data.ticketId ?? data.id)
  if (isNew && Date.parse(at) < end && now() - end > MAX_OFFLINE_MS) {
    refuse(409, 'STORE_INACTIVE', 'This shop was switched off long ago')
  }
}

/** Refuses a slip that another till has already booked: the table is paid once. */
function assertNewSlip({ state }: Shop, command: ClientCommand): void {
  if (command.type === 'ticket.pay' && isSlipAtOtherTill(state, command)) {
    refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'Another till has booked this slip')
  }
}

/**
 * Turns an error into the refusal that the till gets, and reports an error without a code. Throws faults of the file
 * on.
 */
function toRefusal(shop: Shop, command: ClientCommand, error: unknown): Refusal {
  // A fault of the disk is no refusal: the device sends the command again.
  if (isFileError(error)) throw error
  const { message, code } = error as { message: string; code?: string }
  if (!code) shop.report(error)
  const ownPrefix = code === 'RECEIPT_PREFIX_TAKEN' && { receiptPrefix: ensurePrefix(shop, command.deviceId) }
  const status = error instanceof RefusalError ? error.status : code ? 409 : 500
  return { id: command.id, code: code ?? 'INTERNAL_ERROR', message, status, ...ownPrefix }
}

type IsFact = ReturnType<typeof createFactTest>

/** Applies and saves a command, or returns its refusal. Throws if it can't be saved, and the device sends it again. */
function applyOrRefuse(shop: Shop, command: ClientCommand, principal: Principal, isFact: IsFact): Refusal | null {
  let commit: ReturnType<Shop['tryCommand']>
  try {
    if (shop.accepted.has(command.id)) refuse(409, 'COMMAND_CONFLICT', 'Another device already sent this operation')
    // An id of the server's own commands, which it could then no longer record.
    if (command.id.startsWith('server:')) refuse(403, 'SERVER_COMMAND', 'This operation is run by the server only')
    assertAllowed(shop, command, principal, isFact(command))
    assertOwnPrefix(shop, command)
    assertCatalogue(shop, command)
    assertShopOpen(shop, command)
    createProviderPayments(shop).assertConfirmed(command)
    createReconciliation(shop).assertOwed(command)
    createRefusedMoney(shop).assertOwed(command)
    assertNewSlip(shop, command)
    assertRefundAdmissible(shop.state, command)
    assertArchiveMonthOpen(shop, command)
    commit = shop.tryCommand(command)
  } catch (error) {
    return toRefusal(shop, command, error)
  }
  // Saved before the sale, so that after a crash no other till can take its numbers.
  const prefix = salePrefix(command)
  if (prefix) claimPrefix(shop, prefix, command.deviceId)
  commit(withoutGrants(command))
  createReconciliation(shop).reconcileAfter(command)
  return null
}

/** True if this device's command was accepted before. Devices send a command again if its answer was lost. */
const isAccepted = ({ accepted }: Shop, { id, deviceId }: ClientCommand): boolean =>
  accepted.has(id) && accepted.get(id) === deviceId

/**
 * Applies a command that another till brings. A refusal isn't saved: the command's own till sends it too, and gets the
 * reason.
 */
function acceptCarried(shop: Shop, row: PlainObject & { command: ClientCommand }, isFact: IsFact): Refusal | null {
  if (isAccepted(shop, row.command)) return null
  try {
    const { command, principal } = verifyCarried(shop, row)
    return applyOrRefuse(shop, command, principal, isFact)
  } catch (error) {
    return toRefusal(shop, row.command, error)
  }
}

/**
 * Refuses work for another shop, and work that follows commands which this server has accepted and lacks now. It was
 * then restored from a backup, and would judge new ones wrongly.
 */
function assertSameHistory(shop: Shop, { shop: shopId, after }: PlainObject): void {
  if (shopId !== undefined && shopId !== shop.id) refuse(409, 'OTHER_SHOP', 'This work belongs to another shop')
  const isBehind = Array.isArray(after) && after.some((id) => !shop.accepted.has(trimmedText(id)))
  if (isBehind) refuse(409, 'SERVER_PUT_BACK', 'This server was put back from a copy and lacks what came before')
}

const isCommand = (value: unknown): value is ClientCommand =>
  isPlainObject(value) && typeof value.id === 'string' && typeof value.type === 'string' && isPlainObject(value.data)

export function commandRoutes(shop: Shop, refusals: Refusals, changeAuthors: ChangeAuthors): Routes {
  const chain = createTaxChain(shop)

  function receiveCommand(command: ClientCommand, call: Call, isFact: IsFact): Refusal | null {
    if (isAccepted(shop, command)) return null
    const refusal = applyOrRefuse(shop, command, call.principal, isFact)
    if (!refusal) {
      changeAuthors.noteAuthor(call, command)
      return null
    }
    refusals.log(command, call.principal, refusal)
    createProviderPayments(shop).reportUnclaimed(command)
    return refusal
  }

  function receiveCommands(call: Call) {
    const { commands, carried = [] } = call.body
    if (!Array.isArray(commands) || commands.length > MAX_COMMANDS || !commands.every(isCommand)) {
      return refuse(400, 'INVALID_COMMANDS', 'commands must be a list of at most 100 commands')
    }
    if (!Array.isArray(carried) || carried.length > MAX_COMMANDS || !carried.every(isCarried)) {
      return refuse(400, 'INVALID_COMMANDS', 'carried must be a list of at most 100 commands')
    }
    assertSameHistory(shop, call.body)
    const accepted: string[] = []
    const rejected: Refusal[] = []
    const team = shop.state.staff
    const isFact = createFactTest(shop.state, [...commands, ...carried.map(({ command }) => command)])
    /** Applies other tills' commands that follow `after`, or that come before all others. */
    const applyCarried = (after?: string) => {
      for (const row of carried.filter((candidate) => candidate.after === after)) {
        const refusal = acceptCarried(shop, row, isFact)
        if (refusal) rejected.push(refusal)
      }
    }
    applyCarried()
    for (const command of commands) {
      const refusal = receiveCommand(command, call, isFact)
      if (refusal) rejected.push(refusal)
      else accepted.push(command.id)
      applyCarried(command.id)
    }
    for (const before of team) {
      const member = findById(shop.state.staff, before.id)
      if (member !== before) endOutdatedLinks(shop, call, before, member)
    }
    chain.sealIfDue()
    return jsonAnswer(rejected.length ? 409 : 200, {
      accepted,
      rejected,
      ...(rejected.length && { error: rejected[0]?.message, code: rejected[0]?.code }),
    })
  }

  return { 'POST /api/commands': [['owner', 'staff', ...EVERY_DEVICE], receiveCommands] }
}
