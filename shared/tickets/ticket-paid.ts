import { fail } from '../core/errors.ts'
import { editRow, rowsWith } from '../core/row-index.ts'
import { billOf, settledWith } from '../receipts/held-parts.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { forgetPaid } from './hand-over.ts'
import { wasDeletedWith } from './late-order.ts'
import { paidAndOpen } from './lost-dishes.ts'
import { neverHeard, noteGone } from './orders-under-way.ts'
import { copyOfLines, explained, findDishes, lessFixedDiscount, ticketsOfSale } from './paid-dishes.ts'
import type { Ticket } from './rows.ts'
import { assertCoversParts, assertNoParts, isVersion } from './ticket-guards.ts'
import {
  ancestors,
  firstId,
  keptFirstIds,
  leaveTrace,
  lineAuthor,
  lineAuthors,
  pricedTicket,
  ticketLineKey,
  ticketStamp,
} from './ticket-record.ts'
import { ticketLineVoid } from './voids.ts'

/**
 * What becomes of an open ticket when a sale pays it, also from a till that knew an older copy. An example:
 * `shared/tickets/late-tills.md`.
 */

/** The ticket without its fixed discount and its points, which the sale has used, and without the fee that it has asked. */
const withoutGiven = (state: State, { redeemedPoints: _spent, ...ticket }: Ticket, sale: SaleRow): Ticket => ({
  ...lessFixedDiscount(state, ticket),
  ...(sale.orderFee && { feeWith: sale.id }),
})

/** Marks the shares that this receipt lists, so that they pay nothing of what is still open. */
function settleShares(state: State, data: SalePayload): void {
  const known = settledWith(data)
  for (const bill of state.tickets) {
    const { id, joined = [] } = bill
    const left = joined.filter((table) => (known ? !known.includes(table) : id !== data.ticketId))
    const last = id === data.ticketId ? rowsWith(state.ticketPayments, 'ticketId', id).at(-1) : undefined
    if (left.length === joined.length && !last) continue
    Object.assign(editRow(state.tickets, bill), { joined: left, ...(last && { settledPart: last.id }) })
  }
}

/** Leaves a ticket the lines that a sale didn't pay, and closes it where there are none. */
function goOn(state: State, ticket: Ticket, lines: BasketLine[], command: Command): void {
  state.tickets = state.tickets.flatMap((row) => {
    if (row.id !== ticket.id) return row
    if (!lines.length) return []
    const authors = ticket.lineAuthors && { lineAuthors: lineAuthors(lines, (key) => lineAuthor(ticket, key)) }
    return { ...ticket, lines, ...authors, ...keptFirstIds(ticket, lines), ...ticketStamp(ticket, command) }
  })
}

/** Guests paid for dishes that somebody had taken off, and may want that money back: their receipt says so. */
function noteTakenOff(state: State, sale: SaleRow, command: Command, off: BasketLine[]): void {
  const takenOff = off.map(({ itemId, variantId = null, note = '', quantity }) => {
    return { itemId, variantId, note, quantity }
  })
  if (off.length) leaveTrace(state, command, 'off', sale.id, { takenOff })
}

/** The tables whose dishes a sale may have paid: a till that took such a dish off finds the receipt by them. */
export function tablesPaid(state: State, { type, data }: Command): { tables: string[] } | null {
  if (type !== 'sale.complete' || typeof data.ticketId !== 'string') return null
  const ticket = billOf(state, data.ticketId)
  return { tables: ticket ? ancestors([ticket]) : [data.ticketId] }
}

/**
 * Takes the dishes that the paying till had on the table, on whatever bill they stand by now. What was ordered since stays open,
 * with the shares that others paid for it.
 */
function payWhatItKnew(state: State, sale: SaleRow, command: Command, tickets: readonly Ticket[]): void {
  const data = command.data as unknown as SalePayload
  const { bills, off, unheard } = findDishes(state, tickets, command)
  noteGone(state, command, unheard)
  noteTakenOff(state, sale, command, off)
  for (const { ticket, kept, gone } of bills) {
    const isOwn = ticket.id === data.ticketId
    if (!isOwn && !gone.length) continue
    if (kept.length) assertCoversParts(state, ticket, { ...pricedTicket(ticket), lines: kept }, command)
    else assertNoParts(state, ticket)
    forgetPaid(state, ticket, sale.id, { gone, kept })
    goOn(state, isOwn ? withoutGiven(state, ticket, sale) : ticket, kept, command)
  }
}

/** Closes the ticket that a sale pays. Dishes that a station had got and the sale lacks are recorded as voided. */
export function payOpenTicket(state: State, sale: SaleRow, command: Command): void {
  const data = command.data as unknown as SalePayload
  const { ticketId, lines, voidReason, expectedVersion, changedFrom } = data
  if (!ticketId) {
    if (changedFrom?.deleted && wasDeletedWith(state, changedFrom.deleted, lines)) {
      noteTakenOff(state, sale, command, lines)
    }
    // The order that was to open this table never reached the shop. It may still come, without the dishes that are paid here.
    const paid = (changedFrom?.lines ?? []).map((line) => {
      return { name: firstId(changedFrom ?? {}, line.id ?? ''), line: { ...line } }
    })
    noteGone(state, command, explained(paid, neverHeard(state, changedFrom)))
    return
  }
  // A till that missed a split finds its dishes on other bills, by the copy of the ticket that it sends along.
  const isIt = ({ id, storeId = MAIN_STORE }: Ticket) =>
    storeId === sale.storeId && (id === ticketId || changedFrom !== undefined)
  const find = () => ticketsOfSale(state, data).filter(isIt)
  const tickets = find()
  const ticket = tickets.find(({ id }) => id === ticketId)
  if (!tickets.length) fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  if (!ticket || !isVersion(ticket, expectedVersion)) {
    const bill = billOf(state, ticketId)
    if (bill) ticketLineVoid(state, command, bill, paidAndOpen(state, bill, data), voidReason)
    settleShares(state, data)
    payWhatItKnew(state, sale, command, find())
    return
  }
  // A dish that was switched off is missing on the ticket. The guests have paid it here, so no later order may bring it.
  const copy = copyOfLines(data)
  const isHere = (id: string) => ticket.lines.some((line, index) => ticketLineKey(line, index) === id)
  const missing = lines.flatMap(({ id, quantity }) =>
    id && copy?.has(id) && !isHere(id) ? { id: firstId(changedFrom ?? {}, id), quantity } : [],
  )
  noteGone(state, command, missing)
  ticketLineVoid(state, command, ticket, lines, voidReason)
  // Stations are still to cancel the dishes that the sale lacks.
  forgetPaid(state, ticket, sale.id, { gone: lines, kept: [] })
  state.tickets = state.tickets.filter((row) => row !== ticket)
}
