import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { ReceiptRow, RefundLine, RefundRow } from './rows.ts'

/** What lists of receipts read off their rows, quickly enough for years of them. */

export const signedTotal = (sale: Pick<ReceiptRow, 'type' | 'total'>): number =>
  sale.type === 'REFUND' ? -sale.total : sale.total

/** What a receipt is known by in a list: value that was sold counts too, though it is no revenue yet. */
export const listedTotal = ({
  type,
  total,
  valueTotal = 0,
}: Pick<ReceiptRow, 'type' | 'total' | 'valueTotal'>): number => signedTotal({ type, total: total + valueTotal })

/** What a refund gave back, value that had been sold included. */
export const refundedMoney = ({ total, valueTotal = 0 }: Pick<RefundRow, 'total' | 'valueTotal'>): number =>
  total + valueTotal

export const saleTime = (sale: ReceiptRow & { createdAt?: string }): string => sale.createdAt || sale.at

export interface RefundInfo {
  total: number
  lines: RefundLine[]
}

export interface Refunds extends RefundInfo {
  /** The whole sale was taken back, not a part of it returned. */
  voided: boolean
}

/** What was given back, by the sale it belongs to: one walk through the receipts instead of one for each. */
export function refundsBySale(sales: readonly ReceiptRow[]): ReadonlyMap<string, Refunds> {
  const rows = groupBy(
    sales.flatMap((sale) => (sale.type === 'REFUND' ? sale : [])),
    ({ originalSaleId }) => originalSaleId || null,
  )
  const summary = (refunds: RefundRow[]): Refunds => ({
    total: sum(refunds, refundedMoney),
    lines: refunds.flatMap((refund) => refund.lines),
    voided: refunds.some((refund) => refund.void === true),
  })
  return new Map([...rows].map(([id, refunds]) => [id, summary(refunds)]))
}

const PAYMENT_KINDS = ['cash', 'card', 'qris', 'transfer', 'ewallet', 'account'] as const
type PaymentKind = (typeof PAYMENT_KINDS)[number] | 'refund' | 'other'

/** The picture of how it was paid, as last put right. */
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

/** The business's zone knows no summer time, so that a day is plain arithmetic: the calendar would take seconds here. */
const ZONE_OFFSET = 8 * 3_600_000

/** Of an instant's text, up to its hour. */
const HOUR_PLACES = 13
/** Neighbours in a list are mostly of one hour: reading each instant of a month would take longer than a tap may. */
let last = { hour: 'none', day: 0 }

/** Number of an instant's calendar day where the business is. */
export function dayNumber(instant: string): number {
  // The same hour of another zone may be another day.
  const isPlain = instant.endsWith('Z')
  if (isPlain && instant.startsWith(last.hour)) return last.day
  const day = Math.floor((Date.parse(instant) + ZONE_OFFSET) / DAY_MS)
  if (isPlain) last = { hour: instant.slice(0, HOUR_PLACES), day }
  return day
}

/** Noon of such a day, which shows as that day in every zone nearby. */
export const noonOfDay = (day: number): string => new Date((day + 0.5) * DAY_MS - ZONE_OFFSET).toISOString()
