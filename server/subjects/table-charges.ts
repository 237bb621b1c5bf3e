import { sum } from '../../shared/core/money.ts'
import type { AttemptStart } from '../../shared/payments/rows.ts'
import { findOpenTicket, partsOfSale } from '../../shared/receipts/held-parts.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { isOrderClosed, type PaidOrder } from '../../shared/tickets/paid-order.ts'
import { ticketDue } from '../../shared/tickets/payments.ts'
import { refuse } from '../call.ts'
import type { Shop } from '../shop.ts'

/** One table is charged once, at whichever tills its guests stand. */

/** The table that its guests sit at by now: theirs may have joined another. */
export const tableNow = (state: State, ticketId: string): string => findOpenTicket(state, ticketId)?.id ?? ticketId

export const isBillClosed = (state: State, { ticketId, apart }: Pick<AttemptStart, 'ticketId'> & PaidOrder): boolean =>
  ticketId !== undefined && isOrderClosed(state, ticketId, apart)

/** Whether a sale settles this share of its table, and so counts it once. */
export const isOwnShare = (state: State, shareId: string, { type, data }: Command): boolean =>
  type === 'sale.complete' && partsOfSale(state, data as unknown as SalePayload).some(({ id }) => id === shareId)

/** Guests may hold their cards to two terminals at once, as long as both pay shares that are owed. */
export function assertTableFree<Charge extends AttemptStart>(
  { state, now }: Shop,
  { ticketId, saleId, amount }: AttemptStart,
  earlier: readonly Charge[],
  isCharged: (attempt: Charge) => boolean,
): void {
  if (!ticketId) return
  if (isBillClosed(state, { ticketId })) refuse(409, 'TICKET_CLOSED', 'This table was paid or closed already')
  const table = tableNow(state, ticketId)
  const charged = earlier.filter((row) => {
    const isIts = row.ticketId !== undefined && tableNow(state, row.ticketId) === table
    return row.kind === 'payment' && isIts && (!saleId || row.saleId !== saleId) && isCharged(row)
  })
  if (!charged.length) return
  const areShares = !saleId && charged.every((row) => !row.saleId)
  const due = areShares ? ticketDue(state, table, new Date(now()).toISOString())?.due : 0
  if (sum(charged, (row) => row.amount) + amount > (due ?? 0)) {
    refuse(409, 'PAYMENT_TABLE_CHARGED', 'Another payment is being taken for this table, or has just come')
  }
}
