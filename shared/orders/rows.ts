import type { DiscountDetail, FrozenModifier, FrozenPromotion, ListProvenance } from '../sale/rows.ts'
import type { CancellationPolicy, Outcome } from '../schemas/features.ts'
import type { Trace } from '../state/command.ts'

/**
 * Orders for another day, at the prices and on the terms of the day they were taken. The order of the keys is part of
 * the format.
 */

export type EngagementKind = 'order' | 'layaway' | 'special_order'
export type OpenStatus = 'to_make' | 'ready' | 'no_show'
type ClosedStatus = 'picked_up' | 'cancelled'

/** A line at the price it was ordered at. Empty members are left out. */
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
  /**
   * Special orders only: the quantity that a supplier or another shop delivers, the document that orders it, and the
   * quantity received.
   */
  toOrder?: number
  documentId?: string
  received?: number
  /** The person who gave the discount, if that was after the order was taken. */
  given?: Pick<Trace, 'actor' | 'at'>
}

/** Stock that an open order reserves. It leaves the stock when the goods are picked up. */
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

/** How a cancelled order ended, and what became of its deposits. */
export interface Cancellation {
  outcome: Outcome
  /** Before the time limit of the terms, after it, or after the customer didn't come. */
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
  /** The person who picks it up, if that isn't the customer. */
  pickupBy?: { name: string; phone: string }
  dueAt: string
  mode: 'pickup' | 'delivery'
  address?: string
  note?: string
  lines: EngagementLine[]
  total: number
  /** The terms as they stood when it was ordered. */
  policy: Omit<CancellationPolicy, 'name'> & { name?: string }
  /** The deadline for a required deposit. */
  depositDueAt?: string
  reservations?: Reservation[]
  log: EngagementEvent[]
  createdAt: string
  updatedAt?: string
  /** The sale at its pickup. */
  saleId?: string
  cancellation?: Cancellation
}
