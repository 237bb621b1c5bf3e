import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { heldPart } from '../../shared/sale/held-parts.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { signedMoney } from '../i18n.ts'
import type { Paper } from './paper.ts'

/** One line under the total; `rule` divides what is owed from how it was paid. */
export type ReceiptPaymentRow = { label: string; amount?: string; bold?: true } | 'rule'

export const paymentName = ({ paymentMethods }: State, row: PaymentRow): string =>
  row.name || findById(paymentMethods, row.methodId)?.name || row.methodId

/** What was handed over, where it was more than the share; a guest who paid earlier at the table got the change then. */
export const handedOver = (row: PaymentRow): number =>
  row.tendered && row.tendered > row.amount && !heldPart(row) ? row.tendered : 0

/** What the till collected beyond the total, then each payment with what was handed over. */
export function receiptPaymentRows(
  { state, words: { t, money, number } }: Paper,
  sale: ReceiptRecord,
): ReceiptPaymentRow[] {
  const payments = sale.payments ?? []
  const { surcharge = sum(payments, (row) => row.surcharge), rounding = 0, total = 0 } = sale
  const fees = payments.flatMap((row) =>
    row.surcharge
      ? [
          {
            label: t('receipt.surcharge', { name: paymentName(state, row), rate: number(row.surchargeRate ?? 0) }),
            amount: money(row.surcharge),
          },
        ]
      : [],
  )
  const collected = {
    label: t(surcharge ? 'receipt.totalCharged' : 'receipt.totalPaid'),
    amount: money(total + surcharge + rounding),
    bold: true,
  } as const
  return [
    ...fees,
    ...(rounding ? [{ label: t('receipt.rounding'), amount: signedMoney(rounding, money) }] : []),
    ...(surcharge || rounding ? [collected] : []),
    'rule',
    ...payments.flatMap((row) => {
      const name = paymentName(state, row)
      const { amount, reference } = row
      const tendered = handedOver(row)
      return [
        { label: name, amount: money(amount + (row.surcharge ?? 0) + (row.rounding ?? 0)) },
        ...(tendered ? [{ label: t('receipt.tendered', { name }), amount: money(tendered) }] : []),
        ...(reference ? [{ label: t('receipt.reference', { reference }) }] : []),
      ]
    }),
  ]
}
