import { assertRefundAdmissible } from '../../shared/checkout/refund-admission.ts'
import { findById, isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { commandIs } from '../../shared/state/command-table.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { freezesPrices } from '../../shared/state/snapshot.ts'
import { isSlipAtOtherTill } from '../../shared/tickets/same-slip.ts'
import type { Refusal } from '../../shared/wire/exchange.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { salePrefix } from '../../shared/wire/receipt-prefix.ts'
import { answer, type Call, EVERY_DEVICE, Refused, type Routes, refuse, textOf } from '../call.ts'
import { isFileFault } from '../file/file-fault.ts'
import type { Shop } from '../shop.ts'
import { endOutdatedLinks } from './access/invitations.ts'
import { claimPrefix, prefixOf } from './devices.ts'
import { assertAllowed } from './judge.ts'
import type { Makers } from './makers.ts'
import { createPaidByProvider } from './paid-by-provider.ts'
import { createReconciling } from './reconciling.ts'
import { createReconcilingRefusals } from './reconciling-refusals.ts'
import type { Refusals } from './refusals.ts'
import { carriedBy, isCarried } from './relay.ts'
import { roomFacts } from './room-facts.ts'
import { taxChain } from './tax/tax-chain.ts'
import { assertArchiveMonthOpen } from './tax/tax-closings.ts'

const MOST_COMMANDS = 100
/** Whoever works without the network has signed in within this time. */
const LATEST_MS = 7 * 86_400_000

/** Grants prove who acted; nothing of them is kept. */
function withoutGrants({ grant: _grant, approval, ...command }: ClientCommand): ClientCommand {
  if (!approval) return command
  const { grant: _approver, ...kept } = approval
  return { ...command, approval: kept }
}

function assertPrefix(shop: Shop, command: ClientCommand): void {
  const owner = shop.prefixes.get(salePrefix(command)) ?? command.deviceId
  if (owner !== command.deviceId) refuse(409, 'RECEIPT_PREFIX_TAKEN', 'This receipt prefix belongs to another till')
}

/** Priced with today's catalogue, a sale could count for less than the customer paid. */
function assertCatalogue(shop: Shop, command: ClientCommand): void {
  const named = freezesPrices(command.type) && /^(command|shop):/.test(command.catalogVersion ?? '')
  if (named && !shop.catalogueOf(command)) {
    refuse(409, 'CATALOG_VERSION_UNKNOWN', 'The catalogue that this sale was priced with is unknown')
  }
}

/** What was sold before its shop was switched off may come days later; after that, only a wrong clock still names such a time. */
function assertShopOpen({ state, now }: Shop, { type, data, at }: ClientCommand): void {
  const store = findById(state.stores, data.storeId ?? MAIN_STORE)
  const end = store?.active === false ? Date.parse(store.updatedAt ?? '') : Number.NaN
  const isNew = commandIs(type, 'endsBasket') && !findById(state.tickets, data.ticketId ?? data.id)
  if (isNew && Date.parse(at) < end && now() - end > LATEST_MS) {
    refuse(409, 'STORE_INACTIVE', 'This shop was switched off long ago')
  }
}

/** A guest showed their slip at two tills, and the other till has told of it first: the table is paid once. */
function assertNewSlip({ state }: Shop, command: ClientCommand): void {
  if (command.type === 'ticket.pay' && isSlipAtOtherTill(state, command)) {
    refuse(409, 'PAYMENT_ALREADY_ALLOCATED', 'Another till has booked this slip')
  }
}

function refusalOf(shop: Shop, command: ClientCommand, error: unknown): Refusal {
  // A disk that fails says nothing about the command: the device sends it again.
  if (isFileFault(error)) throw error
  const { message, code } = error as { message: string; code?: string }
  if (!code) shop.report(error)
  const own = code === 'RECEIPT_PREFIX_TAKEN' && { receiptPrefix: prefixOf(shop, command.deviceId) }
  const status = error instanceof Refused ? error.status : code ? 409 : 500
  return { id: command.id, code: code ?? 'INTERNAL_ERROR', message, status, ...own }
}

type IsFact = ReturnType<typeof roomFacts>

/** Applies one command for good, or tells why it is refused. A failure to write it down is neither: the device asks again. */
function taken(shop: Shop, command: ClientCommand, principal: Principal, isFact: IsFact): Refusal | null {
  let keep: ReturnType<Shop['tried']>
  try {
    if (shop.accepted.has(command.id)) refuse(409, 'COMMAND_CONFLICT', 'Another device already sent this operation')
    assertAllowed(shop, command, principal, isFact(command))
    assertPrefix(shop, command)
    assertCatalogue(shop, command)
    assertShopOpen(shop, command)
    createPaidByProvider(shop).assertConfirmed(command)
    createReconciling(shop).assertOwed(command)
    createReconcilingRefusals(shop).assertOwed(command)
    assertNewSlip(shop, command)
    assertRefundAdmissible(shop.state, command)
    assertArchiveMonthOpen(shop, command)
    keep = shop.tried(command)
  } catch (error) {
    return refusalOf(shop, command, error)
  }
  // First: were the server to stop in between, another till could take the numbers of this sale.
  const prefix = salePrefix(command)
  if (prefix) claimPrefix(shop, prefix, command.deviceId)
  keep(withoutGrants(command))
  createReconciling(shop).accepted(command)
  return null
}

/** Whether the shop has this command: its answer was lost, and the device sent it again. */
const isKnown = ({ accepted }: Shop, { id, deviceId }: ClientCommand): boolean =>
  accepted.has(id) && accepted.get(id) === deviceId

/** The till that made this command sends it too, and then hears why it was refused. */
function acceptCarried(shop: Shop, row: PlainObject & { command: ClientCommand }, isFact: IsFact): Refusal | null {
  if (isKnown(shop, row.command)) return null
  try {
    const { command, principal } = carriedBy(shop, row)
    return taken(shop, command, principal, isFact)
  } catch (error) {
    return refusalOf(shop, row.command, error)
  }
}

/**
 * A till names the shop of its work, and the last commands that it knows to be here. Judged without what it builds on, its work
 * would be refused, or taken for something else.
 */
function assertHasAll(shop: Shop, { shop: named, after }: PlainObject): void {
  if (named !== undefined && named !== shop.id) refuse(409, 'OTHER_SHOP', 'This work belongs to another shop')
  const lacks = Array.isArray(after) && after.some((id) => !shop.accepted.has(textOf(id)))
  if (lacks) refuse(409, 'SERVER_PUT_BACK', 'This server was put back from a copy and lacks what came before')
}

const isCommand = (value: unknown): value is ClientCommand =>
  isPlainObject(value) && typeof value.id === 'string' && typeof value.type === 'string' && isPlainObject(value.data)

export function commandRoutes(shop: Shop, refusals: Refusals, makers: Makers): Routes {
  const chain = taxChain(shop)

  function accept(command: ClientCommand, call: Call, isFact: IsFact): Refusal | null {
    if (isKnown(shop, command)) return null
    const refusal = taken(shop, command, call.principal, isFact)
    if (!refusal) {
      makers.note(call, command)
      return null
    }
    refusals.note(command, call.principal, refusal)
    createPaidByProvider(shop).refused(command)
    return refusal
  }

  function push(call: Call) {
    const { commands, carried = [] } = call.body
    if (!Array.isArray(commands) || commands.length > MOST_COMMANDS || !commands.every(isCommand)) {
      return refuse(400, 'INVALID_COMMANDS', 'commands must be a list of at most 100 commands')
    }
    if (!Array.isArray(carried) || carried.length > MOST_COMMANDS || !carried.every(isCarried)) {
      return refuse(400, 'INVALID_COMMANDS', 'carried must be a list of at most 100 commands')
    }
    assertHasAll(shop, call.body)
    const accepted: string[] = []
    const rejected: Refusal[] = []
    const team = shop.state.staff
    const isFact = roomFacts(shop.state, [...commands, ...carried.map(({ command }) => command)])
    /** What other tills did after a command of this one, or before them all. */
    const bring = (after?: string) => {
      for (const row of carried.filter((each) => each.after === after)) {
        const refusal = acceptCarried(shop, row, isFact)
        if (refusal) rejected.push(refusal)
      }
    }
    bring()
    for (const command of commands) {
      const refusal = accept(command, call, isFact)
      if (refusal) rejected.push(refusal)
      else accepted.push(command.id)
      bring(command.id)
    }
    for (const before of team) {
      const member = findById(shop.state.staff, before.id)
      if (member !== before) endOutdatedLinks(shop, call, before, member)
    }
    chain.sealSome()
    return answer(rejected.length ? 409 : 200, {
      accepted,
      rejected,
      ...(rejected.length && { error: rejected[0]?.message, code: rejected[0]?.code }),
    })
  }

  return { 'POST /api/commands': [['owner', 'staff', ...EVERY_DEVICE], push] }
}
