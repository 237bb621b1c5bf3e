import { firstNaming, rowById } from '../core/row-index.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/** Money that came before its sale was made: `money-that-came.md` beside this file tells where it stands. */

type Named = Pick<PaymentInput, 'attemptId' | 'moneyId'>
type Told = Named & Pick<PaymentInput, 'verified' | 'reference'> & { type: string }

/** What a payment is found by. Tills of before named what a cashier had seen, too. */
export const moneyOf = ({ attemptId, moneyId }: Named): string | undefined => attemptId ?? moneyId

/** What a receipt was paid with, by which it is found among those of years. */
export const moneyIn = ({ payments }: Pick<ReceiptRow, 'payments'>): readonly string[] => [
  ...new Set(payments.flatMap((row) => moneyOf(row) ?? [])),
]

/** The share or the receipt that counts this money. */
export const bookedIn = ({ ticketPayments, sales }: Pick<State, 'ticketPayments' | 'sales'>, id: string) =>
  rowById(ticketPayments, id) ?? firstNaming(sales, moneyIn, id)

/** No provider tells of it: a cashier saw it come, or typed its slip. Cash lies in a drawer, whatever was noted of it. */
export const isOnWord = ({ type, attemptId, moneyId, verified, reference }: Told): boolean =>
  type !== 'cash' && !attemptId && Boolean(moneyId || verified || reference)
