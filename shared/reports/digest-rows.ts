import type { AccountKind } from '../accounts/rows.ts'
import type { StockoutSummary } from '../catalogue/stockouts.ts'
import type { HeldRow } from '../orders/reports.ts'
import type { Engagement } from '../orders/rows.ts'
import type { PrepaidOfDay } from '../prepaid/day.ts'
import type { Favorite } from '../schemas/stores.ts'
import type { ReplenishDigest } from '../stock/replenish-digest.ts'
import type { ControlType } from './control.ts'

/** What the owner of a shop reads first about one business day. Optional parts are absent where nothing is to say. */

export interface Person {
  id: string | null
  name: string | null
  /** The owner's access key, which is no member of the staff. */
  ownerKey: boolean
}

/** The shop's own words, or the key of a reason that each reader sees in their own language. */
export type ReasonText = { reason: string; reasonKey?: never } | { reasonKey: string; reason?: never }

export interface DayFigures {
  day: string
  net: number
  receipts: number
}

export type ControlGroup = ReasonText & {
  type: ControlType
  /** Who held the shift. */
  staff: Person
  /** Who recorded it, when that was somebody else. */
  by: Person | null
  count: number
  amount: number
}

export interface ZRow {
  shiftId: string
  staff: Person
  closedAt: string
  difference: number
  reason: string
  methods: Array<{ name: string; difference: number }>
}

export interface OpenShiftRow {
  shiftId: string
  staff: Person
  openedAt: string
}

export type CashOutToJustify = ReasonText & {
  id: string
  at: string
  staff: Person
  amount: number
  missingNote: boolean
  missingPhoto: boolean
}

export interface OpenTicketRow {
  id: string
  name: string
  createdAt: string
  lines: number
  /** Null when it can't be priced any more. */
  amount: number | null
}

export interface AgeingTab {
  customerId: string
  name: string
  balance: number
  since: string
  days: number
}

/** What an agency, a company or a stay owes past its due date. */
export interface OverdueAccount {
  accountId: string
  label: string
  kind: AccountKind
  amount: number
  balance: number
  over90: number
}

/** A stay that is over, and not settled. */
export interface DepartureRow {
  accountId: string
  label: string
  to: string
  balance: number
  /** Deposits and guarantees to give back. */
  held: number
}

export interface DigestCorrection {
  saleId: string
  number: string | null
  total: number
  from: string[]
  to: string[]
  reason: string
  staff: Person
  at: string
}

export interface WeekRow {
  staff: Person
  voids: number
  voidAmount: number
  comps: number
  compAmount: number
  differences: number
  differenceAmount: number
}

export interface DigestOrderType {
  id: string
  name: string
  key: string
  kind: string
  tickets: number
  total: number
  commission: number
}

/** What a plugin has to say. */
export interface DigestSection {
  kind: string
  title: string
  lines: string[]
}

export interface DigestIntegrations {
  webhooksDisabled: Array<{ id: string; url: string; disabledAt: string }>
  keysExpired: Array<{ id: string; name: string; prefix: string; expiresAt: string }>
}

export type OrderRow = Pick<Engagement, 'id' | 'kind' | 'customerName' | 'dueAt' | 'total' | 'status'>

/** What customers ordered and paid ahead. */
export interface OrdersOfDay {
  tomorrow: OrderRow[]
  overdue: OrderRow[]
  heldOver30: Array<Pick<HeldRow, 'engagementId' | 'customerName' | 'held' | 'ageDays'>>
}

export interface Digest {
  version: 1
  storeId: string
  storeName: string
  businessName: string
  day: string
  dayStartsAt: string
  timeZone: string
  from: string
  /** The first instant of the next business day. */
  to: string
  currency: string
  /** No sale and no refund on this day. */
  empty: boolean
  lastShift: { staff: Person; openedAt: string; closedAt: string | null } | null
  sales: { net: number; receipts: number; average: number; refunds: number; refundCount: number }
  payments: Array<{ name: string; type: string; amount: number }>
  compare: { lastWeek: DayFigures; average: { net: number; receipts: number; days: number } | null }
  discounts: { amount: number; count: number }
  controls: ControlGroup[]
  zs: ZRow[]
  openShifts: OpenShiftRow[]
  cashOuts: CashOutToJustify[]
  openTickets: OpenTicketRow[]
  accounts: AgeingTab[]
  /** Sales that the server refused and nobody settled; null when the device can't know. */
  rejected: { count: number; amount: number; cash: number } | null
  /** Refunds that it refused, below zero: their money left the drawer all the same. */
  refusedRefunds?: { count: number; amount: number; cash: number }
  lowStock: Array<{ itemId: string; name: string; quantity: number; variantId?: string }>
  approvals: { count: number; offline: number; self: number; selfBy: Array<{ staff: Person; count: number }> }
  keyItemsUnsold?: Array<Favorite & { name: string }>
  stockouts?: StockoutSummary
  corrections?: DigestCorrection[]
  tips?: { total: number; count: number }
  orderTypes?: DigestOrderType[]
  losses?: { count: number; quantity: number; cost: number; amount: number }
  overdue?: OverdueAccount[]
  departures?: DepartureRow[]
  orders?: OrdersOfDay
  prepaid?: PrepaidOfDay
  integrations?: DigestIntegrations
  fiscal?: { month: string }
  incidents?: { print: number; payment: number }
  sections?: DigestSection[]
  replenish?: ReplenishDigest
  week: { from: string; to: string; rows: WeekRow[] }
}

/** All shops together, each with its own digest. */
export interface ConsolidatedDigest {
  version: 1
  consolidated: true
  storeId: 'all'
  storeName: string
  day: string
  currency: string
  timeZone: string
  stores: Digest[]
  sales: Digest['sales']
  tips: { total: number }
}
