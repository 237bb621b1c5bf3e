import { sum } from '../../shared/core/money.ts'
import { withPaymentNames } from '../../shared/documents/payment-names.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { collectedRows, documentFormat } from '../../shared/documents/text.ts'
import { heldPart } from '../../shared/receipts/held-parts.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import type { Paper } from './paper.ts'

/** One line under the total; `rule` divides what is owed from how it was paid. */
type ReceiptPaymentRow = { label: string; amount?: string; bold?: true } | 'rule'

/** What was handed over, where it was more than the share; a guest who paid earlier at the table got the change then. */
export const notesHandedOver = (row: PaymentRow): number =>
  row.tendered && row.tendered > row.amount && !heldPart(row) ? row.tendered : 0

/** Of several guests who hand over notes, each gets their own change. */
export function guestChanges(payments: readonly PaymentRow[]) {
  const guests = payments.flatMap((row) => {
    const note = notesHandedOver(row)
    const change = note - row.amount - (row.rounding ?? 0) - (row.tip ?? 0)
    return change > 0 ? [{ name: row.part?.label ?? '', note, change }] : []
  })
  return guests.length > 1 ? guests : []
}

/** What the till collected beyond the total. */
export function beyondTotal(paper: Paper, sale: ReceiptRecord) {
  const { payments } = withPaymentNames(paper, sale)
  const { surcharge = sum(payments, (row) => row.surcharge), rounding = 0, total = 0, valueTotal: value = 0 } = sale
  const refund = sale.type === 'REFUND'
  const collected = { value, surcharge, rounding, refund, total: total + value + surcharge + rounding }
  return collectedRows(payments, collected, documentFormat(paper))
}

/** The same, then each payment with what was handed over. */
export function receiptPaymentRows(paper: Paper, sale: ReceiptRecord): ReceiptPaymentRow[] {
  const { t, money } = paper.words
  return [
    ...beyondTotal(paper, sale),
    'rule',
    ...withPaymentNames(paper, sale).payments.flatMap((row) => {
      const { name, amount, reference } = row
      const tendered = notesHandedOver(row)
      return [
        { label: name, amount: money(amount + (row.surcharge ?? 0) + (row.rounding ?? 0)) },
        ...(tendered ? [{ label: t('receipt.tendered', { name }), amount: money(tendered) }] : []),
        ...(reference ? [{ label: t('receipt.reference', { reference }) }] : []),
      ]
    }),
  ]
}
