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
import { paidOutFor } from '../../../shared/wire/own-words.ts'
import { restId } from '../../../shared/wire/refusal-row.ts'
import { type Envelope, isDecided, type RejectedRow } from '../envelope.ts'
import { inOpenShift, isOfNextShift } from './next-shift.ts'
import { withPaidOrder } from './paid-orders.ts'
import { givesBack } from './refused-money.ts'
import { asItFits, offTheirBills } from './refused-tables.ts'
import { toldAgain } from './tell-stations-again.ts'

/**
 * Which refused commands go again by themselves, and how: changed to fit what the shop did since. An example:
 * `shared/tickets/late-tills.md`.
 */

/** Gives a refused command so that the shop can take it now: the same one, or a changed copy. */
type Step = (envelope: Envelope, command: ClientCommand, row: RejectedRow, now: string) => ClientCommand

/** What the goods of a sale or an order come to, by the catalogue of this state. */
const goodsTotal = (state: State, { type, data, at }: ClientCommand) =>
  type === 'engagement.save'
    ? orderTotal(state, data as unknown as Engagement, linesOf(data), at)
    : nullIfRefused(() => calculateSale(state, data, { at }).total)

/**
 * The shop refused a price that this till had changed, and so all that was sold or ordered with that catalogue. What costs the
 * same with today's catalogue goes again with that one.
 */
const withKnownCatalogue: Step = ({ state, catalogVersion, catalogSnapshots = {} }, command, { code, sale }) => {
  if (code !== 'CATALOG_VERSION_UNKNOWN' || !catalogVersion || command.catalogVersion === catalogVersion) return command
  const shown = catalogSnapshots[command.catalogVersion ?? '']
  const before =
    command.type === 'sale.complete' ? sale?.total : shown && goodsTotal(stateWithCatalog(state, shown), command)
  return before != null && goodsTotal(state, command) === before ? { ...command, catalogVersion } : command
}

/** A colleague had taken the table for some minutes. By the time of now, the table is free. */
const afterClaim: Step = (_envelope, command, { code }, now) =>
  code === 'TICKET_CLAIMED' ? { ...command, at: now } : command

/** Each step gets what those before it made of the command. */
const STEPS: readonly Step[] = [withKnownCatalogue, asItFits, afterClaim, inOpenShift]

/** One dish was switched off: the rest of the order goes, and that dish stays on the list, with its guests. */
function divided(order: ClientCommand, dishes: readonly BasketLine[], guests: CommandData) {
  const lines = linesOf(order.data).filter((line) => !dishes.some((dish) => dish.id === line.id))
  const data = { ...guestFields(guests), ...linesData(order.data, dishes) }
  return {
    sent: { ...order, data: { ...order.data, lines } },
    rest: { ...order, id: restId(order.id), type: 'ticket.lines.add', data },
  }
}

/** What is left of a share, by a name that nothing left of it before has. */
function leftOver(envelope: Envelope, share: CommandData & { id: string }, over: number): CommandData {
  const { state, outbox, rejected = [] } = envelope
  const left = surplusShare(share, over)
  const commands = [...outbox, ...rejected.map(({ command }) => command)]
  const isTaken = rowById(state.ticketPayments, left.id) ?? commands.some(({ data }) => data.id === left.id)
  return isTaken ? leftOver(envelope, left, over) : left
}

/**
 * A share of 72.000 for a table that owes 41.000: these go, and the other 31.000 stay on the list. What a provider took pays whole,
 * or goes back.
 */
function withinBill(envelope: Envelope, share: ClientCommand, { part }: RejectedRow, now: string) {
  const { state } = envelope
  const { id, data } = share
  const due = ticketDue(state, String(data.ticketId), now)?.due ?? 0
  if (share.type !== 'ticket.pay' || data.attemptId || !due || due >= Number(data.amount)) return { sent: share }
  const sent = { ...share, data: { ...data, amount: due, clears: true } }
  // Of 40.000 in cash for 33.534, the shop counts 33.500 where it rounds to coins.
  const over = (part?.cash || Number(data.amount)) - (partFacts(state, sent)?.cash || due)
  if (over <= 0) return { sent }
  return {
    sent,
    rest: { ...share, id: restId(id), data: leftOver(envelope, { ...data, id: String(data.id ?? id) }, over) },
  }
}

/** How often a command goes again by itself. Refused once more, it waits for people. */
const FOLLOW_TRIES = 2

/** Refusals since others went on with the table: the command goes again, as far as it still fits. */
const FOLLOWS: readonly string[] = [
  ...MOVED_CODES,
  'TICKET_CLAIMED',
  'TICKET_OVERPAID',
  'TABLE_OCCUPIED',
  'TICKET_ADD_CONFLICT',
]

/** The row for whose lack a command was refused: the shop had refused that row too, and may have it by now. */
const LACKED: Readonly<Record<string, (state: State, data: CommandData) => unknown>> = {
  UNKNOWN_SALE: (state, { saleId }) => rowById(state.sales, saleId) ?? settlementById(state, saleId),
  UNKNOWN_DEPOSIT: ({ valueReceipts }, { depositId }) => rowById(valueReceipts, depositId),
  UNKNOWN_ENGAGEMENT: ({ engagements }, { engagementId, id }) => findById(engagements, engagementId ?? id),
}

/** Whether this till gave the whole share back, and its table owes less by now: sent again, it would pay a part without money. */
function isGivenBack({ state, rejected = [] }: Envelope, row: RejectedRow): boolean {
  const { data } = row.command
  return (
    rejected.some((other) => givesBack(other, row)) &&
    (ticketDue(state, String(data.ticketId))?.due ?? 0) < Number(data.amount)
  )
}

/** Whether a refused command follows its table or its drawer by itself, so that nobody need send it again. */
export function followsItself(envelope: Envelope, row: RejectedRow): boolean {
  const { state } = envelope
  const { code, command } = row
  const isFit =
    FOLLOWS.includes(code) ||
    (code === 'SPLIT_PART_INVALID' && command.type === 'ticket.pay') ||
    isOfNextShift(envelope, row) ||
    withKnownCatalogue(envelope, command, row, command.at) !== command ||
    Boolean(LACKED[code]?.(state, command.data)) ||
    // The return of a share: all of that has to count.
    (code === 'UNKNOWN_PAYMENT' && partFacts(state, command)?.amount === row.part?.amount) ||
    // One dish was switched off: the others go.
    (UNAVAILABLE_CODES.includes(code) && ORDER_COMMANDS.includes(command.type) && lineChanges(command).added.length > 1)
  const wentBack = paidOutFor(state, row.id).length > 0
  return (
    isFit &&
    !wentBack &&
    !isGivenBack(envelope, row) &&
    (row.followed ?? 0) < FOLLOW_TRIES &&
    !isDecided(row) &&
    !findPaidRemoval(state, command)
  )
}

/** Whether it is an order for a table that was paid meanwhile. */
export const isLateRound = ({ code, command }: RejectedRow): boolean =>
  code === 'TICKET_CLOSED' &&
  ORDER_COMMANDS.includes(command.type) &&
  !lacksCopy(command.data) &&
  lineChanges(command).added.length > 0

/** Queues a refused command once more, changed to fit; `patch` may have a fresh grant of its author. */
export function requeued(
  envelope: Envelope,
  id: string,
  patch: Partial<ClientCommand>,
  apply: (state: State, command: ClientCommand) => State,
  now: string,
  byItself = false,
): Envelope {
  const row = envelope.rejected?.find((entry) => entry.id === id)
  if (!row) return envelope
  const others = (envelope.rejected ?? []).filter((entry) => entry.id !== id)
  // The sale that pays this order is still in the queue: only if that is refused may the order have to go.
  if (envelope.outbox.some((entry) => entry.id === row.paidBy)) return envelope
  const asked = { ...row.command, ...patch }
  const [first = asked, ...more] = offTheirBills(envelope, asked, row.code)
  const whole = STEPS.reduce((made, step) => step(envelope, made, row, now), first)
  const off = refusedDishes(whole, (command) => apply(envelope.state, command) !== envelope.state)
  const { sent: command, rest } = off.length
    ? divided(whole, off, row.command.data)
    : withinBill(envelope, whole, row, now)
  const { sale, table, resolution } = row
  // A share that is divided leaves two refusals, each with its own money.
  const partOf = (share: ClientCommand) => row.part && ((rest && partFacts(envelope.state, share)) || row.part)
  const orders = [command, ...more]
  const sent = [...orders, ...toldAgain(envelope, row, orders), ...(row.opened ? [row.opened] : [])]
  const state = sent.reduce((now, each) => apply(now, each), envelope.state)
  const followed = (row.followed ?? 0) + Number(byItself)
  const taken = { id, ...omitEmpty({ sale, part: partOf(command), table, resolution, followed }) }
  // What is left of a share goes once more, so that the shop's list has it too. Dishes that are left wait for people.
  const tried = row.part ? FOLLOW_TRIES - 1 : FOLLOW_TRIES
  return {
    ...envelope,
    ...((sale || row.part || followed) && { sentAgain: [...(envelope.sentAgain ?? []), taken] }),
    state,
    // The server may do what can't be done here, or price it with a catalogue that this device no longer has.
    pullTag: null,
    outbox: [...envelope.outbox.filter((entry) => entry.id !== command.id), ...sent],
    rejected: [
      ...withPaidOrder(others, row.command, command),
      ...(rest ? [{ ...row, ...omitEmpty({ part: partOf(rest) }), id: rest.id, command: rest, followed: tried }] : []),
    ],
  }
}
