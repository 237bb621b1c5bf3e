import { nullIfRefused } from '../core/errors.ts'
import { isPlainObject } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { assertCardAdmissible } from '../value/cards.ts'
import { isQris, refuseQris } from './refund-payments.ts'
import { refundableSale, refundPreview } from './refund-preview.ts'
import { impliedRefundPayments } from './refund-shares.ts'

/** The payments of a refund that doesn't name any. Empty if the engine will refuse it anyway. */
function paymentsAsPaid(state: State, data: unknown): PaymentRow[] {
  const implied = nullIfRefused(() => {
    const { saleId, total, valueTotal = 0, lines } = refundPreview(state, data)
    return impliedRefundPayments(state, refundableSale(state, saleId), total + valueTotal, lines, valueTotal)
  })
  return implied ?? []
}

/**
 * Checks a new command before it is queued or applied: it names cards by their fingerprint, and a refund without
 * payments doesn't return by QRIS. The engine itself still accepts both, so that older commands can be replayed.
 */
export function assertRefundAdmissible(state: State, command: Command): void {
  assertCardAdmissible(state, command)
  const { type, data } = command
  if (type !== 'sale.refund' || !isPlainObject(data) || (data.payments ?? null) !== null) return
  for (const [index, row] of paymentsAsPaid(state, data).entries()) {
    if (isQris(state, row)) refuseQris(row.methodId, `data.payments[${index}]`)
  }
}
