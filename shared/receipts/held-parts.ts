import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { LineShare, PaymentRow, SalePayload, SaleSettlement } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketPart, TicketPayment } from '../tickets/rows.ts'

/** Shares that were paid on an open ticket, and how the sale that closes the ticket lists them. */

/** Finds the open ticket into which this one was merged. */
export const findMergeTarget = ({ tickets }: Pick<State, 'tickets'>, ticketId: unknown): Ticket | undefined =>
  tickets.find(({ joined }) => joined?.includes(ticketId as string))

/** Finds the ticket itself or, after a merge, the one that it was merged into. */
export const findOpenTicket = ({ tickets }: Pick<State, 'tickets'>, ticketId: unknown): Ticket | undefined =>
  findById(tickets, ticketId) ?? findMergeTarget({ tickets }, ticketId)

/** All shares and refunds of a ticket and of those merged into it, in stored order. */
function paymentsOnTicket({ ticketPayments }: State, { id, joined }: Pick<Ticket, 'id' | 'joined'>): TicketPayment[] {
  if (!joined?.length) return rowsWith(ticketPayments, 'ticketId', id)
  return (ticketPayments ?? []).filter((row) => row.ticketId === id || joined.includes(row.ticketId))
}

const refundedPartIds = (rows: readonly TicketPayment[]) =>
  new Set(rows.map((row) => (row.kind === 'refund' ? row.refundOf : null)))

/** Shares that are on no receipt yet and weren't refunded. */
export function ticketParts(state: State, ticketId: unknown): TicketPart[] {
  if (typeof ticketId !== 'string') return []
  const ticket = findById(state.tickets, ticketId)
  const payments = paymentsOnTicket(state, ticket ?? { id: ticketId })
  const settledIds = [ticket?.settledPart, ...(ticket?.settledJoined ?? [])]
  const isSettled = (row: TicketPayment, index: number) =>
    payments.some(
      (last, lastIndex) => lastIndex >= index && last.ticketId === row.ticketId && settledIds.includes(last.id),
    )
  const rows = payments.filter((row, index) => !isSettled(row, index))
  const refundedIds = refundedPartIds(rows)
  return rows.filter((row): row is TicketPart => row.kind === 'payment' && !refundedIds.has(row.id))
}

/** The tickets whose shares a sale settles. Undefined if its till doesn't say which it knew. */
export function settledTicketIds({ ticketId, changedFrom }: SalePayload): unknown[] | undefined {
  const { joined } = changedFrom ?? {}
  return changedFrom && [ticketId, ...(Array.isArray(joined) ? joined : [])]
}

/** The shares that a sale settles, without those of tables that were merged into its ticket later. */
export function partsOfSale(state: State, data: SalePayload): TicketPart[] {
  // Shares of a closed ticket are on its receipt, even if the next order of its guests is still open.
  if (!findOpenTicket(state, data.ticketId)) return []
  const ticketIds = settledTicketIds(data)
  if (!ticketIds) return ticketParts(state, data.ticketId)
  const parts = ticketParts(state, findOpenTicket(state, data.ticketId)?.id ?? data.ticketId)
  return parts.filter(({ ticketId }) => ticketIds.includes(ticketId))
}

/** Shares that were refunded, or whose money never came. */
export function returnedParts(state: State, ticketId: unknown): TicketPart[] {
  if (typeof ticketId !== 'string') return []
  const payments = paymentsOnTicket(state, findOpenTicket(state, ticketId) ?? { id: ticketId })
  const refundedIds = refundedPartIds(payments)
  return payments.filter((row): row is TicketPart => row.kind === 'payment' && refundedIds.has(row.id))
}

/** The amount of the shares that count on a ticket. */
export function ticketPaid(state: State, ticketId: unknown): number {
  return sum(ticketParts(state, ticketId), (part) => part.amount)
}

/**
 * True if the payment was a share of the ticket: it was counted when it came, and must not count again with the sale.
 */
export function heldPart(row: PaymentRow): boolean {
  return Boolean(row.ticketPaymentId)
}

function heldPaymentRow(part: TicketPart, lineShares: LineShare[]): PaymentRow {
  const splitPart = { ...(part.payer && { label: part.payer }), ...(lineShares.length && { lineShares }) }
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
    ...(Object.keys(splitPart).length && { part: splitPart }),
    ticketPaymentId: part.id,
    shiftId: part.shiftId ?? null,
    deviceId: part.deviceId,
    at: part.at,
  }
}

/** Lists the shares first, with the dishes that they paid, then the payments of the rest. */
export function heldSettlement(
  parts: readonly TicketPart[],
  rest: SaleSettlement,
  dishesOf: (part: TicketPart) => LineShare[],
): SaleSettlement {
  const payments = [...parts.map((part) => heldPaymentRow(part, dishesOf(part))), ...rest.payments]
  return {
    ...rest,
    payments,
    paid: sum(payments, (row) => row.amount),
    tendered: sum(parts, (part) => part.tendered || part.amount + (part.rounding ?? 0)) + rest.tendered,
    surcharge: sum(payments, (row) => row.surcharge),
    rounding: sum(payments, (row) => row.rounding),
  }
}
