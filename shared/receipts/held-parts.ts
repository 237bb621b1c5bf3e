import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { LineShare, PaymentRow, SalePayload, SaleSettlement } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketPart, TicketPayment } from '../tickets/rows.ts'

/** What was already paid on an open ticket, and how the sale that closes the ticket lists it. */

/** The open order that a whole table has joined. */
export const joinedTo = ({ tickets }: Pick<State, 'tickets'>, ticketId: unknown): Ticket | undefined =>
  tickets.find(({ joined }) => joined?.includes(ticketId as string))

/** The open ticket on which a share of these guests counts: their own, or that of the table that they joined. */
export const billOf = ({ tickets }: Pick<State, 'tickets'>, ticketId: unknown): Ticket | undefined =>
  findById(tickets, ticketId) ?? joinedTo({ tickets }, ticketId)

/** All that was ever paid in shares, or given back, on a ticket and on those that joined it, in stored order. */
function sharesOn({ ticketPayments }: State, { id, joined }: Pick<Ticket, 'id' | 'joined'>): TicketPayment[] {
  if (!joined?.length) return rowsWith(ticketPayments, 'ticketId', id)
  return (ticketPayments ?? []).filter((row) => row.ticketId === id || joined.includes(row.ticketId))
}

const returnedIn = (rows: readonly TicketPayment[]) =>
  new Set(rows.map((row) => (row.kind === 'refund' ? row.refundOf : null)))

/** The shares of a ticket that are on no receipt yet, and didn't go back. */
export function ticketParts(state: State, ticketId: unknown): TicketPart[] {
  if (typeof ticketId !== 'string') return []
  const ticket = findById(state.tickets, ticketId)
  const all = sharesOn(state, ticket ?? { id: ticketId })
  const settled = [ticket?.settledPart, ...(ticket?.settledJoined ?? [])]
  const isSettled = (row: TicketPayment, at: number) =>
    all.some((last, place) => place >= at && last.ticketId === row.ticketId && settled.includes(last.id))
  const rows = all.filter((row, at) => !isSettled(row, at))
  const returned = returnedIn(rows)
  return rows.filter((row): row is TicketPart => row.kind === 'payment' && !returned.has(row.id))
}

/** The tickets whose shares a sale settles; none where its till doesn't tell which it knew. */
export function settledWith({ ticketId, changedFrom }: SalePayload): unknown[] | undefined {
  const { joined } = changedFrom ?? {}
  return changedFrom && [ticketId, ...(Array.isArray(joined) ? joined : [])]
}

/** The shares that a sale settles: guests who joined its table since may have paid others. */
export function partsOfSale(state: State, data: SalePayload): TicketPart[] {
  // What was paid on a closed table stands on its receipt, though its guests' next order is still open.
  if (!billOf(state, data.ticketId)) return []
  const known = settledWith(data)
  if (!known) return ticketParts(state, data.ticketId)
  const parts = ticketParts(state, billOf(state, data.ticketId)?.id ?? data.ticketId)
  return parts.filter(({ ticketId }) => known.includes(ticketId))
}

/** Shares of these guests that went back to them, or had never come. */
export function returnedParts(state: State, ticketId: unknown): TicketPart[] {
  if (typeof ticketId !== 'string') return []
  const all = sharesOn(state, billOf(state, ticketId) ?? { id: ticketId })
  const returned = returnedIn(all)
  return all.filter((row): row is TicketPart => row.kind === 'payment' && returned.has(row.id))
}

export function ticketPaid(state: State, ticketId: unknown): number {
  return sum(ticketParts(state, ticketId), (part) => part.amount)
}

/** Whether a payment of a receipt came before it, as a share: it was counted then, and not once more with the sale. */
export function heldPart(row: PaymentRow): boolean {
  return Boolean(row.ticketPaymentId)
}

function heldRow(part: TicketPart, lineShares: LineShare[]): PaymentRow {
  const named = { ...(part.payer && { label: part.payer }), ...(lineShares.length && { lineShares }) }
  return {
    methodId: part.methodId,
    name: part.name,
    type: part.type,
    amount: part.amount,
    ...(part.tendered && { tendered: part.tendered }),
    ...(part.surcharge && { surchargeRate: part.surchargeRate ?? 0, surcharge: part.surcharge }),
    ...(part.tip && { tip: part.tip }),
    ...(part.rounding && { rounding: part.rounding }),
    ...(part.reference && { reference: part.reference }),
    ...(part.verified && { verified: true as const }),
    ...(part.attemptId && { attemptId: part.attemptId, ...(part.provider && { provider: part.provider }) }),
    ...(part.proof && { proof: part.proof }),
    ...(part.proofRequired && { proofRequired: true as const }),
    ...(Object.keys(named).length && { part: named }),
    ticketPaymentId: part.id,
    shiftId: part.shiftId ?? null,
    deviceId: part.deviceId,
    at: part.at,
  }
}

/** The payments of a whole receipt: first the shares, with the dishes that they paid, then what was paid for the rest. */
export function heldSettlement(
  parts: readonly TicketPart[],
  rest: SaleSettlement,
  dishesOf: (part: TicketPart) => LineShare[],
): SaleSettlement {
  const payments = [...parts.map((part) => heldRow(part, dishesOf(part))), ...rest.payments]
  return {
    ...rest,
    payments,
    paid: sum(payments, (row) => row.amount),
    tendered: sum(parts, (part) => part.tendered || part.amount + (part.rounding ?? 0)) + rest.tendered,
    surcharge: sum(payments, (row) => row.surcharge),
    rounding: sum(payments, (row) => row.rounding),
  }
}
