import type { AccountPost, AccountSettlement, MigratedSettlement, SettlementRefund } from '../accounts/rows.ts'
import type { MoneyPiece, PaymentRow } from '../sale/rows.ts'
import type { ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'

/**
 * Money and value that the shop holds for others, outside its revenue. Rows are never edited: what is left of a deposit or
 * a lot follows from them and from the receipts that used it. The order in which their keys are written is part of the
 * format.
 */

/** Money taken from a customer before the sale. */
export interface Deposit extends MoneyPiece {
  type: 'DEPOSIT'
  customerId: string
  customerName: string
  reference: string
  /** The order that it is held for: it pays nothing else. */
  engagementId?: string
}

/** Money that leaves as it came in, without change or fees. */
export type ExitPayment = Pick<PaymentRow, 'methodId' | 'name' | 'type' | 'amount' | 'reference'>

export interface DepositRefund extends DrawerTrace {
  id: string
  type: 'DEPOSIT_REFUND'
  depositId: string
  /** What a cancelled order gives back of each of its deposits. */
  deposits?: Array<{ depositId: string; amount: number }>
  engagementId?: string
  customerId: string
  customerName: string
  storeId: string
  storeName: string
  amount: number
  payments: ExitPayment[]
  /** What of it the customer keeps as store credit, and the lot that this opens. */
  credit?: number
  lotId?: string
  reason: string
  note: string
}

/** Prepaid value sold outside a basket, to a customer or on a card. */
export interface PrepaidIssue extends MoneyPiece {
  type: 'PREPAID_ISSUE'
  account: string
  customerId?: string
  customerName?: string
  /** A card's end. Cards older than fingerprints keep their code instead. */
  last4?: string
  code?: string
  expiresAt: string | null
}

export interface PrepaidAdjustment extends Trace {
  id: string
  type: 'PREPAID_ADJUST'
  account: string
  lotId: string
  /** Added to the lot; 0 where only its uses or its end change. */
  amount: number
  units?: number
  /** Absent leaves it as it is, null takes it away. */
  expiresAt?: string | null
  reason: string
  note: string
}

export interface ExpiredLot {
  lotId: string
  account: string
  amount: number
  units?: number
  /** What a punch card still held after its last use. */
  residual?: true
}

export interface PrepaidExpiry extends Trace {
  id: string
  type: 'PREPAID_EXPIRE'
  lots: ExpiredLot[]
  amount: number
}

/** The lot of a value line. Its money stands on the sale. */
export interface ValueSale {
  id: string
  type: 'VALUE_SALE'
  saleId: string
  lineId: number
  valueType: ValueItemType
  account: string
  customerId?: string
  /** What it is worth, and what was paid for it. */
  amount: number
  paid: number
  units?: number
  unitValue?: number
  expiresAt: string | null
  eligible?: ValueTargets
  storeId: string
  at: string
}

/** Marks a new card that a refund put store credit on; the lot stands on the refund. */
interface CardCredit {
  id: string
  type: 'CARD_CREDIT'
  refundId: string
  saleId: string
  account: string
  amount: number
  storeId: string
  at: string
}

/** Guarantees and payouts. No till records them; where they are recorded, drawers count them. */
interface OtherHolding {
  id: string
  type: 'GUARANTEE_IN' | 'GUARANTEE_OUT' | 'PAYOUT' | 'CASH_OUT_VALUE'
  amount: number
  /** None for a guarantee such as an identity card. */
  payments?: PaymentRow[]
  shiftId?: string | null
  at: string
}

export type ValueReceipt =
  | Deposit
  | DepositRefund
  | PrepaidIssue
  | PrepaidAdjustment
  | PrepaidExpiry
  | ValueSale
  | CardCredit
  | AccountSettlement
  | MigratedSettlement
  | SettlementRefund
  | AccountPost
  | OtherHolding

/** One sale of prepaid value with what is left of it: read from the rows above, and never stored. */
export interface PrepaidLot {
  lotId: string
  remaining: number
  account: string
  /** What it was worth when it was opened. */
  amount: number
  expiresAt: string | null
  /** Empty on a lot whose own row a till no longer holds. */
  at: string
  source: 'issue' | 'deposit' | 'sale' | 'refund' | 'compact'
  storeId?: string
  valueType?: ValueItemType
  /** Less than it was worth where a bonus was given. */
  paid?: number
  saleId?: string
  /** Punch cards: uses sold, what one is worth, and uses left. */
  units?: number
  unitValue?: number
  remainingUnits?: number
  eligible?: ValueTargets
  /** Money given back for it. */
  refunded?: number
  expiredRecorded?: number
  expired: boolean
}

/**
 * A lot whose own row a device doesn't hold: its account, what is left and when it ends, in one text. A punch card adds its
 * uses and what one is worth, and a lot for some items only what it pays for.
 */
export type CompactLot = string | [string, { u?: number; v?: number; e?: ValueTargets }]

/** What rows that a device doesn't hold have changed on a lot that it does. */
export interface LotCarry {
  amount?: number
  units?: number
  expiresAt?: string | null
}
