import { sum } from '../../shared/core/money.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { collectedRows } from '../../shared/documents/text.ts'
import { heldPart } from '../../shared/sale/held-parts.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { heldValueName, methodName } from '../ui/method-name.ts'
import { documentFormat, type Paper } from './paper.ts'

/** One line under the total; `rule` divides what is owed from how it was paid. */
export type ReceiptPaymentRow = { label: string; amount?: string; bold?: true } | 'rule'

/** As the paper called it when it was printed first, with the room or company that it charged. */
export function paymentName({ state, words }: Paper, row: PaymentRow): string {
  const name = heldValueName(row, words.t) ?? (row.name || methodName(state, row))
  return row.accountName ? `${name} · ${row.accountName}` : name
}

const namedPayments = (paper: Paper, { payments = [] }: ReceiptRecord): PaymentRow[] =>
  payments.map((row) => ({ ...row, name: paymentName(paper, row) }))

/** A receipt whose payments are called as its paper speaks. */
export const withPaymentNames = (paper: Paper, sale: ReceiptRecord): ReceiptRecord => ({
  ...sale,
  payments: namedPayments(paper, sale),
})

/** What was handed over, where it was more than the share; a guest who paid earlier at the table got the change then. */
export const handedOver = (row: PaymentRow): number =>
  row.tendered && row.tendered > row.amount && !heldPart(row) ? row.tendered : 0

/** Of several guests who hand over notes, each gets their own change. */
export function guestChanges(payments: readonly PaymentRow[]) {
  const guests = payments.flatMap((row) => {
    const note = handedOver(row)
    const change = note - row.amount - (row.rounding ?? 0) - (row.tip ?? 0)
    return change > 0 ? [{ name: row.part?.label ?? '', note, change }] : []
  })
  return guests.length > 1 ? guests : []
}

/** What the till collected beyond the total, then each payment with what was handed over. */
export function receiptPaymentRows(paper: Paper, sale: ReceiptRecord): ReceiptPaymentRow[] {
  const { t, money } = paper.words
  const payments = namedPayments(paper, sale)
  const { surcharge = sum(payments, (row) => row.surcharge), rounding = 0, total = 0, valueTotal: value = 0 } = sale
  const collected = { value, surcharge, rounding, total: total + value + surcharge + rounding }
  return [
    ...collectedRows(payments, collected, documentFormat(paper)),
    'rule',
    ...payments.flatMap((row) => {
      const { name, amount, reference } = row
      const tendered = handedOver(row)
      return [
        { label: name, amount: money(amount + (row.surcharge ?? 0) + (row.rounding ?? 0)) },
        ...(tendered ? [{ label: t('receipt.tendered', { name }), amount: money(tendered) }] : []),
        ...(reference ? [{ label: t('receipt.reference', { reference }) }] : []),
      ]
    }),
  ]
}
