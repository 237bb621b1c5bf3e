import { nullIfRefused } from '../../../shared/core/errors.ts'
import { omitEmpty } from '../../../shared/core/json.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { orderTotal } from '../../../shared/orders/order-lines.ts'
import type { Engagement } from '../../../shared/orders/rows.ts'
import { calculateSale } from '../../../shared/sale/basket.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { stateWithCatalog } from '../../../shared/state/snapshot.ts'
import { guestFields, linesData, refusedDishes } from '../../../shared/tickets/late-order.ts'
import { findPaidRemoval } from '../../../shared/tickets/paid-anyway.ts'
import { surplusShare, ticketDue } from '../../../shared/tickets/payments.ts'
import {
  type CommandData,
  lacksCopy,
  lineChanges,
  linesOf,
  MOVED_CODES,
  ORDER_COMMANDS,
  UNAVAILABLE_CODES,
} from '../../../shared/tickets/table-work.ts'
import { settlementById } from '../../../shared/value/ledger.ts'
import { partFacts } from '../../../shared/wire/money-facts.ts'
import { payoutsFor } from '../../../shared/wire/own-words.ts'
import { remainderId } from '../../../shared/wire/refusal-row.ts'
import { type Envelope, isSettled, type RejectedRow } from '../envelope.ts'
import { canChangeShift, withOpenShift } from './next-shift.ts'
import { withPaidOrder } from './paid-orders.ts'
import { isRefundOf } from './refused-money.ts'
import { adaptCommand, removalsFromBills } from './refused-tables.ts'
import { repeatedSlips } from './repeat-slips.ts'

/**
 * Decides which refused commands are sent again automatically, and adapts them to what changed at the shop. An example:
 * `shared/tickets/late-tills.md`.
 */

/** Returns the command as the shop can accept it now: the same object if nothing changes. */
type Step = (envelope: Envelope, command: ClientCommand, row: RejectedRow, now: string) => ClientCommand

/** Prices a sale or an order by the catalogue of this state. */
const goodsTotal = (state: State, { type, data, at }: ClientCommand) =>
  type === 'engagement.save'
    ? orderTotal(state, data as unknown as Engagement, linesOf(data), at)
    : nullIfRefused(() => calculateSale(state, data, { at }).total)

/**
 * If the shop refused a price change of this till, it also refused everything sold with that catalogue. Commands that
 * cost the same today are sent with the current catalogue.
 */
const withKnownCatalogue: Step = ({ state, catalogVersion, catalogSnapshots = {} }, command, { code, sale }) => {
  if (code !== 'CATALOG_VERSION_UNKNOWN' || !catalogVersion || command.catalogVersion === catalogVersion) return command
  const snapshot = catalogSnapshots[command.catalogVersion ?? '']
  const formerTotal =
    command.type === 'sale.complete' ? sale?.total : snapshot && goodsTotal(stateWithCatalog(state, snapshot), command)
  return formerTotal != null && goodsTotal(state, command) === formerTotal ? { ...command, catalogVersion } : command
}

/** If a colleague had claimed the table, dates the command now, when the claim may be over. */
const withTimeAfterClaim: Step = (_envelope, command, { code }, now) =>
  code === 'TICKET_CLAIMED' ? { ...command, at: now } : command

/** Each step gets the result of the one before. */
const ADAPT_STEPS: readonly Step[] = [withKnownCatalogue, adaptCommand, withTimeAfterClaim, withOpenShift]

/** An unused id for the rest of a command. A command may be divided twice, and the shop accepts each id once. */
function newRemainderId(envelope: Envelope, commandId: string, count = 1): string {
  const { state, outbox, rejected } = envelope
  const id = remainderId(commandId, count)
  const isUsed = findById(outbox, id) ?? findById(rejected, id) ?? rowById(state.audit, id)
  return isUsed ? newRemainderId(envelope, commandId, count + 1) : id
}

/**
 * Separates dishes that became unavailable. `rest` has them and their guests, and stays in the list. `sent` has the
 * others.
 */
function splitOffDishes(envelope: Envelope, order: ClientCommand, dishes: readonly BasketLine[], guests: CommandData) {
  const lines = linesOf(order.data).filter((line) => !dishes.some((dish) => dish.id === line.id))
  const data = { ...guestFields(guests), ...linesData(order.data, dishes) }
  return {
    sent: { ...order, data: { ...order.data, lines } },
    rest: { ...order, id: newRemainderId(envelope, order.id), type: 'ticket.lines.add', data },
  }
}

/** The rest of a share, under an id that no earlier rest has. */
function remainingShare(envelope: Envelope, share: CommandData & { id: string }, surplus: number): CommandData {
  const { state, outbox, rejected = [] } = envelope
  const remaining = surplusShare(share, surplus)
  const commands = [...outbox, ...rejected.map(({ command }) => command)]
  const isTaken = rowById(state.ticketPayments, remaining.id) ?? commands.some(({ data }) => data.id === remaining.id)
  return isTaken ? remainingShare(envelope, remaining, surplus) : remaining
}

/**
 * Sends only as much of a share as the table owes: 41.000 of 72.000, so that 31.000 stay in the list. Payments of
 * providers can't be divided.
 */
function splitOffSurplus(envelope: Envelope, share: ClientCommand, { part }: RejectedRow, now: string) {
  const { state } = envelope
  const { id, data } = share
  const due = ticketDue(state, String(data.ticketId), now)?.due ?? 0
  if (share.type !== 'ticket.pay' || data.attemptId || !due || due >= Number(data.amount)) return { sent: share }
  const sent = { ...share, data: { ...data, amount: due, clears: true } }
  // The shop may round cash: of 40.000 for 33.534 it counts 33.500.
  const surplus = (part?.cash || Number(data.amount)) - (partFacts(state, sent)?.cash || due)
  if (surplus <= 0) return { sent }
  return {
    sent,
    rest: {
      ...share,
      id: newRemainderId(envelope, id),
      data: remainingShare(envelope, { ...data, id: String(data.id ?? id) }, surplus),
    },
  }
}

/** After this many automatic tries, a command waits for people. */
const MAX_RESENDS = 2

/** Others changed the table meanwhile, so the command is adapted and sent again. */
const RESENT_CODES: readonly string[] = [
  ...MOVED_CODES,
  'TICKET_CLAIMED',
  'TICKET_OVERPAID',
  'TABLE_OCCUPIED',
  'TICKET_ADD_CONFLICT',
]

/** Finds the row that the shop lacked. It may have been refused too, and accepted since. */
const MISSING_ROW_BY_CODE: Readonly<Record<string, (state: State, data: CommandData) => unknown>> = {
  UNKNOWN_SALE: (state, { saleId }) => rowById(state.sales, saleId) ?? settlementById(state, saleId),
  UNKNOWN_DEPOSIT: ({ valueReceipts }, { depositId }) => rowById(valueReceipts, depositId),
  UNKNOWN_ENGAGEMENT: ({ engagements }, { engagementId, id }) => findById(engagements, engagementId ?? id),
}

/** If the share was returned and its table owes less now, sending it again would pay a part without money. */
function isRefunded({ state, rejected = [] }: Envelope, row: RejectedRow): boolean {
  const { data } = row.command
  return (
    rejected.some((other) => isRefundOf(other, row)) &&
    (ticketDue(state, String(data.ticketId))?.due ?? 0) < Number(data.amount)
  )
}

/** True if the command may be sent again automatically. People may send any refused one. */
export function canResend(envelope: Envelope, row: RejectedRow): boolean {
  const { state } = envelope
  const { code, command } = row
  const mayFit =
    RESENT_CODES.includes(code) ||
    (code === 'SPLIT_PART_INVALID' && command.type === 'ticket.pay') ||
    canChangeShift(envelope, row) ||
    withKnownCatalogue(envelope, command, row, command.at) !== command ||
    Boolean(MISSING_ROW_BY_CODE[code]?.(state, command.data)) ||
    // A refund of a share must cover all of it.
    (code === 'UNKNOWN_PAYMENT' && partFacts(state, command)?.amount === row.part?.amount) ||
    // One dish became unavailable, and the others are sent.
    (UNAVAILABLE_CODES.includes(code) && ORDER_COMMANDS.includes(command.type) && lineChanges(command).added.length > 1)
  const isPaidOut = payoutsFor(state, row.id).length > 0
  return (
    mayFit &&
    !isPaidOut &&
    !isRefunded(envelope, row) &&
    (row.followed ?? 0) < MAX_RESENDS &&
    !isSettled(row) &&
    !findPaidRemoval(state, command)
  )
}

/** An order for a table that was paid meanwhile. */
export const isLateRound = ({ code, command }: RejectedRow): boolean =>
  code === 'TICKET_CLOSED' &&
  ORDER_COMMANDS.includes(command.type) &&
  !lacksCopy(command.data) &&
  lineChanges(command).added.length > 0

/** Adapts and queues a refused command. `patch` may contain a new grant of its author. */
export function withRequeued(
  envelope: Envelope,
  id: string,
  patch: Partial<ClientCommand>,
  apply: (state: State, command: ClientCommand) => State,
  now: string,
  isAutomatic = false,
): Envelope {
  const row = envelope.rejected?.find((entry) => entry.id === id)
  if (!row) return envelope
  const others = (envelope.rejected ?? []).filter((entry) => entry.id !== id)
  // The sale that pays this order is still queued. Only if it is refused may the order be needed.
  if (envelope.outbox.some((entry) => entry.id === row.paidBy)) return envelope
  const patched = { ...row.command, ...patch }
  const [first = patched, ...more] = removalsFromBills(envelope, patched, row.code)
  const adapted = ADAPT_STEPS.reduce((current, step) => step(envelope, current, row, now), first)
  const unavailable = refusedDishes(adapted, (command) => apply(envelope.state, command) !== envelope.state)
  const { sent: command, rest } = unavailable.length
    ? splitOffDishes(envelope, adapted, unavailable, row.command.data)
    : splitOffSurplus(envelope, adapted, row, now)
  const { sale, table, resolution } = row
  // A divided share needs its own amount for each part.
  const partFactsOf = (share: ClientCommand) => row.part && ((rest && partFacts(envelope.state, share)) || row.part)
  const orders = [command, ...more]
  const sent = [...orders, ...repeatedSlips(envelope, row, orders), ...(row.opened ? [row.opened] : [])]
  const state = sent.reduce((current, sentCommand) => apply(current, sentCommand), envelope.state)
  const followed = (row.followed ?? 0) + Number(isAutomatic)
  const sentAgainRow = { id, ...omitEmpty({ sale, part: partFactsOf(command), table, resolution, followed }) }
  // The rest of a share is sent once, so that the shop lists it too. Unavailable dishes wait for people.
  const tried = row.part ? MAX_RESENDS - 1 : MAX_RESENDS
  return {
    ...envelope,
    ...((sale || row.part || followed) && { sentAgain: [...(envelope.sentAgain ?? []), sentAgainRow] }),
    state,
    // The server may apply commands that this device can't, or price them with a catalogue that it no longer has.
    pullTag: null,
    outbox: [...envelope.outbox.filter((entry) => entry.id !== command.id), ...sent],
    rejected: [
      ...withPaidOrder(others, row.command, command),
      ...(rest
        ? [{ ...row, ...omitEmpty({ part: partFactsOf(rest) }), id: rest.id, command: rest, followed: tried }]
        : []),
    ],
  }
}
