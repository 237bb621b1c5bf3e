import { firstNaming, rowById } from '../core/row-index.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/**
 * Money that was received before its sale was made. `money-that-came.md` beside this file explains where it is
 * recorded.
 */

type ReceivedPayment = Pick<PaymentInput, 'attemptId' | 'verified' | 'reference'> & { type: string }

/** Ids of the attempts that paid a receipt. An index finds the receipt by them among those of years. */
export const moneyIn = ({ payments }: Pick<ReceiptRow, 'payments'>): readonly string[] => [
  ...new Set(payments.flatMap(({ attemptId }) => attemptId ?? [])),
]

/** The share or the receipt that includes this money. */
export const findBooking = ({ ticketPayments, sales }: Pick<State, 'ticketPayments' | 'sales'>, id: string) =>
  rowById(ticketPayments, id) ?? firstNaming(sales, moneyIn, id)

/**
 * True if no provider confirms the money, but a cashier saw it or typed the number of its slip. Cash is never such
 * money, whatever was noted.
 */
export const isConfirmedByCashier = ({ type, attemptId, verified, reference }: ReceivedPayment): boolean =>
  type !== 'cash' && !attemptId && Boolean(verified || reference)
