import type { DiscountDetail, FrozenModifier, FrozenPromotion, ListProvenance } from '../sale/rows.ts'
import type { CancellationPolicy, Outcome } from '../schemas/features.ts'
import type { Trace } from '../state/command.ts'

/** What the shop promised a customer for later, at the prices and on the terms of that day. Key order is part of the format. */

export type EngagementKind = 'order' | 'layaway' | 'special_order'
export type OpenStatus = 'to_make' | 'ready' | 'no_show'
type ClosedStatus = 'picked_up' | 'cancelled'

/** One line, priced as it was ordered; what is empty is absent. */
export interface EngagementLine {
  id: number
  itemId: string
  variantId?: string
  name?: string
  variantName?: string
  modifierIds?: string[]
  modifiers?: FrozenModifier[]
  quantity: number
  basePrice: number
  unitPrice: number
  discountDetail?: DiscountDetail
  promotion?: number
  promotions?: FrozenPromotion[]
  priceList?: ListProvenance
  note?: string
  total: number
  /** What of a special order comes from a supplier or another shop, by which document, and what has come. */
  toOrder?: number
  documentId?: string
  received?: number
  /** Who took something off its price, where that was after the order was taken. */
  given?: Pick<Trace, 'actor' | 'at'>
}

/** Stock that an open order sets aside; it leaves only when the goods are picked up. */
export interface Reservation {
  lineId: number
  itemId: string
  variantId: string | null
  storeId: string
  quantity: number
}

interface LogRow<Status> {
  status: Status
  at: string
  actor: string
  deviceId: string
}

export type EngagementEvent =
  | LogRow<'changed'>
  | (LogRow<OpenStatus> & { reason?: string; reasonId?: string; auto?: 'reception' })
  | (LogRow<'received'> & { documentId: string; lines: Array<{ lineId: number; quantity: number }> })
  | (LogRow<'picked_up'> & { saleId: string })
  | (LogRow<'cancelled'> & { reason: string; reasonId?: string; outcome: Outcome; auto?: 'unpaid' })

/** What became of the deposits. */
export interface Cancellation {
  outcome: Outcome
  /** Before the shop's time limit, after it, or once the customer hadn't come. */
  phase: 'before' | 'after' | 'noShow'
  /** A manager decided against the terms. */
  override?: true
  auto?: 'unpaid'
  kept: number
  returned: number
  saleId?: string
  refundId?: string
}

export interface Engagement {
  id: string
  kind: EngagementKind
  status: OpenStatus | ClosedStatus
  storeId: string
  customerId: string
  customerName: string
  /** Who comes for it. */
  pickupBy?: { name: string; phone: string }
  dueAt: string
  mode: 'pickup' | 'delivery'
  address?: string
  note?: string
  lines: EngagementLine[]
  total: number
  /** The terms as they stood when it was ordered. */
  policy: Omit<CancellationPolicy, 'name'> & { name?: string }
  /** Until when a deposit that is asked for may wait. */
  depositDueAt?: string
  reservations?: Reservation[]
  log: EngagementEvent[]
  createdAt: string
  updatedAt?: string
  /** The sale that handed it over. */
  saleId?: string
  cancellation?: Cancellation
}
