/*
 * Works out what a refund would return before it is recorded, and completes the payments of one
 * being made. A preview resolves the sale, computes its returned lines given earlier refunds, and
 * derives the payments that the sale implies, without changing the state. The money functions take
 * payment rows and write value, surcharge, tip and rounding on them in place, so the caller's rows
 * change.
 */
import { fail, nullIfRefused } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { assertArray, assertISODate, assertPlainObject, type PlainObject } from '../core/validate.ts'
import { effectiveSale } from '../receipts/records.ts'
import { refundedSoFar, refundStatus } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { refundTip, type TipFields } from '../sale/tips.ts'
import type { State } from '../state/model.ts'
import { requireReceipt } from '../state/require-row.ts'
import { type RefundedLines, refundedLines } from './refund-lines.ts'
import { assignReturnedValue, isQris, refundPayments, refundRoundings, refundSurcharges } from './refund-payments.ts'
import { impliedRefundPayments } from './refund-shares.ts'

/**
 * Goods and prepaid value are summed apart: asPaid adds up to total plus valueTotal. The value
 * fields are absent if no value returns.
 */
export interface RefundPreview
  extends Pick<RefundRow, 'lines' | 'total' | 'subtotal' | 'discount' | 'tax' | 'serviceCharge'>,
    Pick<RefundRow, 'valueLines' | 'valueTotal'> {
  saleId: string
  /** The payments of a refund that doesn't name any. Null if it must name them. */
  asPaid: PaymentRow[] | null
}

/** Returns the sale with its corrected payments and customer, to whom money and points return. */
export function refundableSale(state: State, value: unknown): EffectiveSale {
  const sale = effectiveSale(state, requireReceipt(state, value))
  // Refunds are receipts too, so a receipt id alone doesn't prove that there is something to
  // refund.
  return sale.type === 'SALE' ? sale : fail('NOT_REFUNDABLE', `data.saleId: "${sale.id}" is a refund, not a sale`)
}

function paymentsAsPaid(
  state: State,
  sale: EffectiveSale,
  { lines, total, valueTotal }: Omit<RefundedLines, 'valueLines'>,
): PaymentRow[] | null {
  // A refusal here means that no split can be implied, which is an answer for a preview and not an
  // error.
  const rows = nullIfRefused(() => impliedRefundPayments(state, sale, total + valueTotal, lines, valueTotal))
  // One QRIS row rules out the whole split, since its share can't be returned that way. A null
  // from above passes through.
  return rows?.some((row) => isQris(state, row)) ? null : rows
}

/** The lines and sums of a refund, before it is made. */
export function refundPreview(state: State, value: unknown): RefundPreview {
  const data = assertPlainObject(value, 'data')
  const sale = refundableSale(state, data.saleId)
  const entries = assertArray(data.lines, 'data.lines', { min: 1 })
  // Both null and a missing date mean now.
  const at = data.at == null ? new Date().toISOString() : assertISODate(data.at, 'data.at')
  const { lines, total, valueLines, valueTotal } = refundedLines(
    state,
    sale,
    refundedSoFar(state, sale.id),
    entries,
    at,
  )
  return {
    saleId: sale.id,
    lines,
    total,
    subtotal: sum(lines, (line) => line.subtotal),
    discount: sum(lines, (line) => line.discount + line.ticketDiscount),
    tax: sum(lines, (line) => line.tax),
    serviceCharge: sum(lines, (line) => line.serviceCharge),
    asPaid: paymentsAsPaid(state, sale, { lines, total, valueTotal }),
    ...(valueLines.length && { valueLines, valueTotal }),
  }
}

/** Lines that can still be refunded, including prepaid value that isn't spent. */
export function remainingLines(state: State, sale: EffectiveSale, at: string): { lineId: number; quantity: number }[] {
  const goods = refundStatus(state, sale.id)?.lines ?? []
  const value = (sale.valueLines ?? []).map(({ id }) => ({ lineId: id, quantity: 1 }))
  // Goods are listed by their remaining quantity. Each prepaid value line is tried in a preview of
  // its own and dropped if that is refused, so the result holds for lines taken singly at this
  // time.
  return [
    ...goods.flatMap(({ lineId, remaining }) => (remaining > 0 ? [{ lineId, quantity: remaining }] : [])),
    ...value.filter((line) => nullIfRefused(() => refundPreview(state, { saleId: sale.id, lines: [line], at }))),
  ]
}

/** The payments of a refund with surcharge and rounding and, if asked, the sale's tips. */
export function refundMoney(
  state: State,
  sale: EffectiveSale,
  payments: unknown,
  { lines, total, valueTotal = 0 }: Pick<RefundPreview, 'lines' | 'total' | 'valueTotal'>,
  withTip = false,
): PaymentRow[] {
  // No slack is passed, so named payments must match the sum of goods and value exactly.
  const rows = refundPayments(state, sale, payments, total + valueTotal, lines, valueTotal)
  assignReturnedValue(sale, rows, valueTotal)
  // The returned totals are dropped because the rows already carry the extras.
  addExtras(state, sale, rows, {}, { voided: withTip, full: withTip })
  return rows
}

/** Adds surcharge, tips and rounding to the payments. Returns their totals. */
export function addExtras(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  data: PlainObject,
  how: { voided: boolean; full: boolean },
): Pick<RefundRow, 'surcharge' | 'rounding'> & TipFields {
  const surcharge = refundSurcharges(state, sale, rows)
  const tip = refundTip(state, sale, rows, data, how)
  // Must come after the tip, because rounding reads the tip on cash rows. With a step of 100, cash
  // of 950 and a tip of 30 make 980, which rounds to 1,000 and gives a rounding of 20.
  const rounding = refundRoundings(state, sale, rows)
  // Surcharge and rounding totals of zero are left out, so a stored refund has these fields only
  // when they apply.
  return { ...(surcharge && { surcharge }), ...(rounding && { rounding }), ...tip }
}
