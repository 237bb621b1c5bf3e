import { firstNaming, rowById } from '../core/row-index.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/** Money that came before its sale was made: `money-that-came.md` beside this file tells where it stands. */

type Told = Pick<PaymentInput, 'attemptId' | 'verified' | 'reference'> & { type: string }

/** What a receipt was paid with, by which it is found among those of years. */
export const moneyIn = ({ payments }: Pick<ReceiptRow, 'payments'>): readonly string[] => [
  ...new Set(payments.flatMap(({ attemptId }) => attemptId ?? [])),
]

/** The share or the receipt that counts this money. */
export const bookedIn = ({ ticketPayments, sales }: Pick<State, 'ticketPayments' | 'sales'>, id: string) =>
  rowById(ticketPayments, id) ?? firstNaming(sales, moneyIn, id)

/** No provider tells of it: a cashier saw it come, or typed its slip. Cash lies in a drawer, whatever was noted of it. */
export const isOnWord = ({ type, attemptId, verified, reference }: Told): boolean =>
  type !== 'cash' && !attemptId && Boolean(verified || reference)
