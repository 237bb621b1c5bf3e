import { sum } from '../../shared/core/money.ts'
import { withPaymentNames } from '../../shared/documents/payment-names.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { collectedRows, documentFormat } from '../../shared/documents/text.ts'
import { heldPart } from '../../shared/receipts/held-parts.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import type { Paper } from './paper.ts'

/** A line below the total. `rule` separates the amounts due from the payments. */
type ReceiptPaymentRow = { label: string; amount?: string; bold?: true } | 'rule'

/**
 * The cash that was handed over, if it was more than the amount; else 0. Also 0 for shares, whose guests got their
 * change when they paid.
 */
export const shownTendered = (row: PaymentRow): number =>
  row.tendered && row.tendered > row.amount && !heldPart(row) ? row.tendered : 0

/** The change of each guest; empty unless several guests get change. */
export function guestChanges(payments: readonly PaymentRow[]) {
  const guests = payments.flatMap((row) => {
    const cash = shownTendered(row)
    const change = cash - row.amount - (row.rounding ?? 0) - (row.tip ?? 0)
    return change > 0 ? [{ name: row.part?.label ?? '', note: cash, change }] : []
  })
  return guests.length > 1 ? guests : []
}

/** Rows for prepaid value, fees and rounding, which the till collected beyond the sale's total. */
export function rowsBeyondTotal(paper: Paper, sale: ReceiptRecord) {
  const { payments } = withPaymentNames(paper, sale)
  const { surcharge = sum(payments, (row) => row.surcharge), rounding = 0, total = 0, valueTotal: value = 0 } = sale
  const isRefund = sale.type === 'REFUND'
  const collected = { value, surcharge, rounding, refund: isRefund, total: total + value + surcharge + rounding }
  return collectedRows(payments, collected, documentFormat(paper))
}

/** The amounts beyond the total, then each payment with the cash that was handed over. */
export function receiptPaymentRows(paper: Paper, sale: ReceiptRecord): ReceiptPaymentRow[] {
  const { t, money } = paper.words
  return [
    ...rowsBeyondTotal(paper, sale),
    'rule',
    ...withPaymentNames(paper, sale).payments.flatMap((row) => {
      const { name, amount, reference } = row
      const tendered = shownTendered(row)
      return [
        { label: name, amount: money(amount + (row.surcharge ?? 0) + (row.rounding ?? 0)) },
        ...(tendered ? [{ label: t('receipt.tendered', { name }), amount: money(tendered) }] : []),
        ...(reference ? [{ label: t('receipt.reference', { reference }) }] : []),
      ]
    }),
  ]
}
