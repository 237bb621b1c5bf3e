import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { ReceiptRow, RefundLine, RefundRow } from './rows.ts'

/** Figures for lists of receipts, fast enough for several years. */

export const signedTotal = (sale: Pick<ReceiptRow, 'type' | 'total'>): number =>
  sale.type === 'REFUND' ? -sale.total : sale.total

/** The total that lists show. It includes prepaid value, which is no revenue yet. */
export const listedTotal = ({
  type,
  total,
  valueTotal = 0,
}: Pick<ReceiptRow, 'type' | 'total' | 'valueTotal'>): number => signedTotal({ type, total: total + valueTotal })

/** Includes refunded prepaid value. */
export const refundedMoney = ({ total, valueTotal = 0 }: Pick<RefundRow, 'total' | 'valueTotal'>): number =>
  total + valueTotal

export const saleTime = (sale: ReceiptRow & { createdAt?: string }): string => sale.createdAt || sale.at

export interface RefundInfo {
  total: number
  lines: RefundLine[]
}

export interface SaleRefunds extends RefundInfo {
  /** The sale was cancelled as a whole, and not refunded in part. */
  voided: boolean
}

/** Refunds by the id of their sale, in one pass over all receipts. */
export function refundsBySale(sales: readonly ReceiptRow[]): ReadonlyMap<string, SaleRefunds> {
  const rows = groupBy(
    sales.flatMap((sale) => (sale.type === 'REFUND' ? sale : [])),
    ({ originalSaleId }) => originalSaleId || null,
  )
  const summary = (refunds: RefundRow[]): SaleRefunds => ({
    total: sum(refunds, refundedMoney),
    lines: refunds.flatMap((refund) => refund.lines),
    voided: refunds.some((refund) => refund.void === true),
  })
  return new Map([...rows].map(([id, refunds]) => [id, summary(refunds)]))
}

const PAYMENT_KINDS = ['cash', 'card', 'qris', 'transfer', 'ewallet', 'account'] as const
type PaymentKind = (typeof PAYMENT_KINDS)[number] | 'refund' | 'other'

/** Chooses the payment icon of a receipt, by its corrected payments. */
export function paymentKind(
  methods: State['paymentMethods'],
  sale: ReceiptRow,
  payments: readonly PaymentRow[],
): PaymentKind {
  if (sale.type === 'REFUND') return 'refund'
  const [only, second] = payments
  const type = only && !second ? findById(methods, only.methodId)?.type : undefined
  return PAYMENT_KINDS.find((kind) => kind === type) ?? 'other'
}

/**
 * The business's time zone has no daylight saving time, so that a division gives the day. Asking the calendar would
 * take seconds here.
 */
const ZONE_OFFSET_MS = 8 * 3_600_000

/** Length of an ISO time up to its hour: "2026-03-02T04". */
const HOUR_LENGTH = 13
/** Neighbours in a list are mostly of the same hour. Parsing each time would be too slow for a month of receipts. */
let lastLookup = { hour: 'none', day: 0 }

/** Days since 1970 in the business's time zone. */
export function dayNumber(instant: string): number {
  // The same text with another offset may be another day.
  const isUtc = instant.endsWith('Z')
  if (isUtc && instant.startsWith(lastLookup.hour)) return lastLookup.day
  const day = Math.floor((Date.parse(instant) + ZONE_OFFSET_MS) / DAY_MS)
  if (isUtc) lastLookup = { hour: instant.slice(0, HOUR_LENGTH), day }
  return day
}

/** Noon, so that every nearby time zone shows the same day. */
export const noonOfDay = (day: number): string => new Date((day + 0.5) * DAY_MS - ZONE_OFFSET_MS).toISOString()
