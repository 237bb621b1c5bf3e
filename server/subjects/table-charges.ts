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

/** Prevents several tills from charging the same table twice. */

/** The table's id after merges. */
export const currentTableId = (state: State, ticketId: string): string =>
  findOpenTicket(state, ticketId)?.id ?? ticketId

export const isBillClosed = (state: State, { ticketId, apart }: Pick<AttemptStart, 'ticketId'> & PaidOrder): boolean =>
  ticketId !== undefined && isOrderClosed(state, ticketId, apart)

/** True if the sale includes this share of its table. */
export const isSettledShare = (state: State, shareId: string, { type, data }: Command): boolean =>
  type === 'sale.complete' && partsOfSale(state, data as unknown as SalePayload).some(({ id }) => id === shareId)

/**
 * Refuses to charge a table that was closed, or that another payment charges. Several may run at once if they are
 * shares and don't exceed what is due.
 */
export function assertTableFree<Charge extends AttemptStart>(
  { state, now }: Shop,
  { ticketId, saleId, amount }: AttemptStart,
  otherAttempts: readonly Charge[],
  isCharged: (attempt: Charge) => boolean,
): void {
  if (!ticketId) return
  if (isBillClosed(state, { ticketId })) refuse(409, 'TICKET_CLOSED', 'This table was paid or closed already')
  const table = currentTableId(state, ticketId)
  const charged = otherAttempts.filter((row) => {
    const isSameTable = row.ticketId !== undefined && currentTableId(state, row.ticketId) === table
    return row.kind === 'payment' && isSameTable && (!saleId || row.saleId !== saleId) && isCharged(row)
  })
  if (!charged.length) return
  const areShares = !saleId && charged.every((row) => !row.saleId)
  const due = areShares ? ticketDue(state, table, new Date(now()).toISOString())?.due : 0
  if (sum(charged, (row) => row.amount) + amount > (due ?? 0)) {
    refuse(409, 'PAYMENT_TABLE_CHARGED', 'Another payment is being taken for this table, or has just come')
  }
}
