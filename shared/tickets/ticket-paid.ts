import { fail } from '../core/errors.ts'
import { editRow, rowsWith } from '../core/row-index.ts'
import { findOpenTicket, settledTicketIds } from '../receipts/held-parts.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { recordPaidDishes } from './hand-over.ts'
import { wasDeletedWith } from './late-order.ts'
import { linesAfterSale } from './lost-dishes.ts'
import { recordSettledDishes, unreceivedDishes } from './orders-under-way.ts'
import { copyQuantities, findDishes, subtractKnown, ticketsOfSale, withoutFixedDiscount } from './paid-dishes.ts'
import type { Ticket } from './rows.ts'
import { assertCoversParts, assertNoParts, hasExpectedVersion } from './ticket-guards.ts'
import {
  addAuditRow,
  ancestors,
  firstId,
  keptFirstIds,
  lineAuthor,
  lineAuthors,
  pricedTicket,
  ticketLineKey,
  ticketStamp,
} from './ticket-record.ts'
import { ticketLineVoid } from './voids.ts'

/**
 * Closes or reduces the ticket that a sale pays, also if the sale was made from an older copy. Example:
 * `shared/tickets/late-tills.md`.
 */

/** Without the fixed discount, points and order fee, which the sale has used. */
const withoutUsedTerms = (state: State, { redeemedPoints: _spent, ...ticket }: Ticket, sale: SaleRow): Ticket => ({
  ...withoutFixedDiscount(state, ticket),
  ...(sale.orderFee && { feeWith: sale.id }),
})

/** Marks the shares on this receipt as settled: they pay nothing of what is still open. */
function settleShares(state: State, data: SalePayload): void {
  const settledIds = settledTicketIds(data)
  for (const bill of state.tickets) {
    const { id, joined = [] } = bill
    const stillJoined = joined.filter((table) => (settledIds ? !settledIds.includes(table) : id !== data.ticketId))
    const lastPayment = id === data.ticketId ? rowsWith(state.ticketPayments, 'ticketId', id).at(-1) : undefined
    if (stillJoined.length === joined.length && !lastPayment) continue
    Object.assign(editRow(state.tickets, bill), {
      joined: stillJoined,
      ...(lastPayment && { settledPart: lastPayment.id }),
    })
  }
}

/** Closes the ticket if no lines are left. */
function keepUnpaidLines(state: State, ticket: Ticket, lines: BasketLine[], command: Command): void {
  state.tickets = state.tickets.flatMap((row) => {
    if (row.id !== ticket.id) return row
    if (!lines.length) return []
    const authors = ticket.lineAuthors && { lineAuthors: lineAuthors(lines, (key) => lineAuthor(ticket, key)) }
    return { ...ticket, lines, ...authors, ...keptFirstIds(ticket, lines), ...ticketStamp(ticket, command) }
  })
}

/** The guests may want a refund for dishes that were removed before they paid: the receipt mentions them. */
function recordPaidRemovals(state: State, sale: SaleRow, command: Command, removed: BasketLine[]): void {
  const takenOff = removed.map(({ itemId, variantId = null, note = '', quantity }) => {
    return { itemId, variantId, note, quantity }
  })
  if (removed.length) addAuditRow(state, command, 'off', sale.id, { takenOff })
}

/**
 * The tables that a sale paid, for its row in the log. With these, a till that removed a dish finds the receipt that
 * charged it, and money that came late gets the name of its table.
 */
export function tablesPaid(state: State, { type, data }: Command): { tables: string[]; ticketName?: string } | null {
  if (type !== 'sale.complete' || typeof data.ticketId !== 'string') return null
  const ticket = findOpenTicket(state, data.ticketId)
  return { tables: ticket ? ancestors([ticket]) : [data.ticketId], ...(ticket?.name && { ticketName: ticket.name }) }
}

/**
 * Removes the paid dishes from whatever tickets have them now. Later orders stay open, with the shares paid for them.
 */
function payFromOlderCopy(state: State, sale: SaleRow, command: Command, tickets: readonly Ticket[]): void {
  const data = command.data as unknown as SalePayload
  const { bills, removed, unreceived } = findDishes(state, tickets, command)
  recordSettledDishes(state, command, unreceived)
  recordPaidRemovals(state, sale, command, removed)
  for (const { ticket, kept, gone } of bills) {
    const isOwn = ticket.id === data.ticketId
    if (!isOwn && !gone.length) continue
    if (kept.length) assertCoversParts(state, ticket, { ...pricedTicket(ticket), lines: kept }, command)
    else assertNoParts(state, ticket)
    recordPaidDishes(state, ticket, sale.id, { gone, kept })
    keepUnpaidLines(state, isOwn ? withoutUsedTerms(state, ticket, sale) : ticket, kept, command)
  }
}

/**
 * Closes the ticket that a sale pays or, if the sale was made from an older copy, removes only what it paid. Sent
 * dishes that the sale lacks are recorded as voided.
 */
export function payOpenTicket(state: State, sale: SaleRow, command: Command): void {
  const data = command.data as unknown as SalePayload
  const { ticketId, lines, voidReason, expectedVersion, changedFrom } = data
  if (!ticketId) {
    if (changedFrom?.deleted && wasDeletedWith(state, changedFrom.deleted, lines)) {
      recordPaidRemovals(state, sale, command, lines)
    }
    // The order that opened this table hasn't reached the shop. It may still come, without these dishes.
    const paid = (changedFrom?.lines ?? []).map((line) => {
      return { name: firstId(changedFrom ?? {}, line.id ?? ''), line: { ...line } }
    })
    recordSettledDishes(state, command, subtractKnown(paid, unreceivedDishes(state, changedFrom)))
    return
  }
  // A sale with a copy also finds its dishes on tickets that were split off.
  const isCandidate = ({ id, storeId = MAIN_STORE }: Ticket) =>
    storeId === sale.storeId && (id === ticketId || changedFrom !== undefined)
  const findTickets = () => ticketsOfSale(state, data).filter(isCandidate)
  const tickets = findTickets()
  const ticket = tickets.find(({ id }) => id === ticketId)
  if (!tickets.length) fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  if (!ticket || !hasExpectedVersion(ticket, expectedVersion)) {
    const bill = findOpenTicket(state, ticketId)
    if (bill) ticketLineVoid(state, command, bill, linesAfterSale(state, bill, data), voidReason)
    settleShares(state, data)
    payFromOlderCopy(state, sale, command, findTickets())
    return
  }
  // A dish that was unavailable is missing on the ticket. It is paid here, so a later order must not add it.
  const copy = copyQuantities(data)
  const isOnTicket = (id: string) => ticket.lines.some((line, index) => ticketLineKey(line, index) === id)
  const missing = lines.flatMap(({ id, quantity }) =>
    id && copy?.has(id) && !isOnTicket(id) ? { id: firstId(changedFrom ?? {}, id), quantity } : [],
  )
  recordSettledDishes(state, command, missing)
  ticketLineVoid(state, command, ticket, lines, voidReason)
  // Dishes that the sale lacks are still to be cancelled at their stations.
  recordPaidDishes(state, ticket, sale.id, { gone: lines, kept: [] })
  state.tickets = state.tickets.filter((row) => row !== ticket)
}
