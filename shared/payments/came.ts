import { sum } from '../core/money.ts'
import { firstNaming, rowById, rowsWith } from '../core/row-index.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/**
 * Money that came before its sale was made has an id from its first moment on, and whatever becomes of it names that:
 * `money-that-came.md` beside this file tells all of it.
 */

export interface Came {
  id: string
  methodId: string
  /** With its tip. */
  amount: number
  /** The sale that it was taken for. */
  saleId?: string | undefined
}

type Named = Pick<PaymentInput, 'attemptId' | 'moneyId'>
type Told = Named & Pick<PaymentInput, 'verified' | 'reference'>

/** The money that a payment is made of, where that was there before: by a provider's word, or by a cashier's. */
export const moneyOf = ({ attemptId, moneyId }: Named): string | undefined => attemptId ?? moneyId

/** What a receipt was paid with, by which it is found among those of years. */
export const moneyIn = ({ payments }: Pick<ReceiptRow, 'payments'>): readonly string[] => [
  ...new Set(payments.flatMap((row) => moneyOf(row) ?? [])),
]

/** No provider tells of it. Payments that were made before they named their money tell it by who had seen it. */
export const isOnWord = ({ attemptId, moneyId, verified, reference }: Told): boolean =>
  !attemptId && Boolean(moneyId || verified || reference)

const isOlder = (row: PaymentRow, methodId: string): boolean =>
  row.methodId === methodId && !row.moneyId && isOnWord(row)

type Books = Pick<State, 'sales' | 'ticketPayments' | 'cashMovements'>

/** The receipt or the share that it pays, and how much of that. */
export function paidWith({ sales, ticketPayments }: Books, { id, methodId, saleId }: Came) {
  const share = rowById(ticketPayments, id)
  if (share) return { id: share.id, deviceId: share.deviceId, amount: share.amount + (share.tip ?? 0) }
  const sale = firstNaming(sales, moneyIn, id) ?? rowById(sales, saleId)
  const rows = sale?.payments.filter((row) => moneyOf(row) === id || isOlder(row, methodId)) ?? []
  if (!sale || !rows.length) return null
  return { id: sale.id, deviceId: sale.deviceId, amount: sum(rows, (row) => row.amount + (row.tip ?? 0)) }
}

/** What of it lies in no receipt and no share, and didn't go back out of a drawer either. */
export function leftOf(state: Books, came: Came): number {
  const back = rowsWith(state.cashMovements, 'moneyId', came.id)
  return came.amount - (paidWith(state, came)?.amount ?? 0) - sum(back, ({ amount }) => amount)
}
