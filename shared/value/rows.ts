import type { AccountPost, AccountSettlement, MigratedSettlement, SettlementRefund } from '../accounts/rows.ts'
import type { MoneyPiece, PaymentRow } from '../sale/rows.ts'
import type { ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'

/**
 * Money and value that the shop holds for others, outside its revenue. Rows are never edited: the rest of a deposit or
 * lot follows from them and from receipts. The order of the keys is part of the format.
 */

/** Money that a customer pays in advance. */
export interface Deposit extends MoneyPiece {
  type: 'DEPOSIT'
  customerId: string
  customerName: string
  reference: string
  /** The order that it is reserved for. */
  engagementId?: string
}

/** Money that is paid out, without change or fees. */
export type ExitPayment = Pick<PaymentRow, 'methodId' | 'name' | 'type' | 'amount' | 'reference'>

export interface DepositRefund extends DrawerTrace {
  id: string
  type: 'DEPOSIT_REFUND'
  depositId: string
  /** Refund per deposit of a cancelled order. */
  deposits?: Array<{ depositId: string; amount: number }>
  engagementId?: string
  customerId: string
  customerName: string
  storeId: string
  storeName: string
  amount: number
  payments: ExitPayment[]
  /** The part that becomes store credit, and its lot. */
  credit?: number
  lotId?: string
  reason: string
  note: string
}

/** Prepaid value that was sold outside a basket, to a customer or on a card. */
export interface PrepaidIssue extends MoneyPiece {
  type: 'PREPAID_ISSUE'
  account: string
  customerId?: string
  customerName?: string
  /** The last characters of the card's code. Older cards have their whole `code` instead. */
  last4?: string
  code?: string
  expiresAt: string | null
}

export interface PrepaidAdjustment extends Trace {
  id: string
  type: 'PREPAID_ADJUST'
  account: string
  lotId: string
  /** Added to the lot. 0 if only its uses or its expiry change. */
  amount: number
  units?: number
  /** Unchanged if omitted, removed if null. */
  expiresAt?: string | null
  reason: string
  note: string
}

export interface ExpiredLot {
  lotId: string
  account: string
  amount: number
  units?: number
  /** Money left on a punch card after its last use. */
  residual?: true
}

export interface PrepaidExpiry extends Trace {
  id: string
  type: 'PREPAID_EXPIRE'
  lots: ExpiredLot[]
  amount: number
}

/** The lot of a value line. Its payment is on the sale. */
export interface ValueSale {
  id: string
  type: 'VALUE_SALE'
  saleId: string
  lineId: number
  valueType: ValueItemType
  account: string
  customerId?: string
  /** The lot's value, and the price that was paid for it. */
  amount: number
  paid: number
  units?: number
  unitValue?: number
  expiresAt: string | null
  eligible?: ValueTargets
  storeId: string
  at: string
}

/** Marks a new card with store credit from a refund. The lot is on the refund. */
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

/** Guarantees and payouts. Tills don't record them, but drawers count them. */
interface OtherHolding {
  id: string
  type: 'GUARANTEE_IN' | 'GUARANTEE_OUT' | 'PAYOUT' | 'CASH_OUT_VALUE'
  amount: number
  /** Missing for a guarantee such as an identity card. */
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

/** A sale of prepaid value and what is left of it. Derived from the rows above, never stored. */
export interface PrepaidLot {
  lotId: string
  remaining: number
  account: string
  /** Value when the lot was opened. */
  amount: number
  expiresAt: string | null
  /** Empty if the lot's record isn't on this device. */
  at: string
  source: 'issue' | 'deposit' | 'sale' | 'refund' | 'compact'
  storeId?: string
  valueType?: ValueItemType
  /** Less than `amount` if there was a bonus. */
  paid?: number
  saleId?: string
  /** Punch cards only: uses sold, value of one use, uses left. */
  units?: number
  unitValue?: number
  remainingUnits?: number
  eligible?: ValueTargets
  /** Money refunded for the lot. */
  refunded?: number
  expiredRecorded?: number
  expired: boolean
}

/**
 * A lot whose record isn't on a device: account, remaining amount and expiry in one text. Punch cards add their uses
 * (`u`) and the value of one (`v`), lots for some items their targets (`e`).
 */
export type CompactLot = string | [string, { u?: number; v?: number; e?: ValueTargets }]

/** Changes of a lot by records that aren't on a device. */
export interface LotCarry {
  amount?: number
  units?: number
  expiresAt?: string | null
}
