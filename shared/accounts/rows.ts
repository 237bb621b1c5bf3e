import type { AccountRoute, MoneyPiece, PaymentRow } from '../sale/rows.ts'
import type { LimitPolicy } from '../schemas/stores.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'

/**
 * Accounts, and all records that change their debts beside receipts. Balances aren't stored: they follow from these
 * rows and from receipts. The order of the keys is part of the format.
 */

export type OpenedKind = 'folio' | 'agent' | 'company' | 'provider' | 'authority' | 'bearer'
export type AccountKind = 'customer' | OpenedKind

/** Kinds of balances. All are money but `units`, which counts uses. */
export type Pocket = 'receivable' | 'deposit' | 'guarantee' | 'stored' | 'units' | 'payable'

/** Written when an account is closed or reopened. */
interface Closing {
  /** Null after reopening. */
  closedAt?: string | null
  closedBy?: string | null
  /** The account that took over the remaining debt. */
  carriedTo?: string
  reopenedAt?: string
  reopenedBy?: string
  reopenReason?: string
}

export interface OpenedAccount extends Closing {
  id: string
  kind: OpenedKind
  customerId: string | null
  label: string
  status: 'open' | 'closed'
  /** The period of a stay, for example. */
  from: string | null
  to: string | null
  /** Empty for all shops. */
  storeIds: string[]
  creditLimit: number | null
  /** Null for the shop's default, as in `termsDays`. */
  limitPolicy: LimitPolicy | null
  termsDays: number | null
  /** The master of the group. */
  parentId: string | null
  overdraftToReceivable: boolean
  note: string
  /** Customers who may spend the account's prepaid value. */
  members?: string[]
  openedBy: string
  createdAt: string
  updatedAt: string
  routes?: AccountRoute[]
}

/**
 * Every customer has an account without opening one. Its row is created with its first change, and its terms are stored
 * on the customer.
 */
interface CustomerAccount extends Closing {
  id: string
  kind: 'customer'
  customerId: string
  status: 'open' | 'closed'
  createdAt: string
  note?: string
  members?: string[]
  updatedAt: string
}

export type AccountRow = OpenedAccount | CustomerAccount

/** One side of a transfer between accounts. */
export interface AccountMove extends Trace {
  id: string
  accountId: string
  bucket: Pocket
  /** Negative on the account that the debt leaves. */
  amount: number
  /** The receipt whose charge is transferred. */
  saleId?: string
  /** Due date on the account that takes over the debt. */
  dueAt?: string
  /** The other side of the transfer. */
  linkedId: string
  /** On the other account: the receipt with the original charge. */
  fromSaleId?: string
  /** The earlier entry that a refund reverses. */
  undoes?: string
  storeId: string
  reason: string
  reasonId?: string
  /** `carry` moves the remaining debt of a closed account. */
  kind: 'transfer' | 'carry'
  /** Shared by both sides. */
  commandId: string
}

/** A debt that was given up. */
export interface WriteOff extends Trace {
  id: string
  accountId: string
  bucket: Pocket
  amount: number
  kind: 'writeoff'
  /** The write-off that this one reverses, whole or in part, because unpaid goods were returned. */
  undoes?: string
  /** The receipt of those goods, and their refund. */
  fromSaleId?: string
  commandId?: string
  reason: string
  reasonId?: string
  storeId: string
}

export type AccountEntry = AccountMove | WriteOff

/** `saleId` is a receipt, or the id of another charge. */
export interface Allocation {
  saleId: string
  amount: number
}

/** The purpose of an account's line. Empty members are left out. */
export interface MoveDescription {
  /** Receipt number of a refund or a transfer. Charges have their own. */
  number?: string
  /** The room, guest or company that the debt came from. */
  from?: string
  /** The account that took it over. */
  to?: string
  /** Goods, an excursion, a reason, or payment methods. */
  what?: string
  /** Total of the receipt, if this account pays a part of it. */
  partOf?: number
  /** The line sums up records that aren't in this copy. */
  earlier?: boolean
}

/** One change of an account's debt. Derived from records, never stored. */
export interface ReceivableMove {
  accountId: string
  /** Id of the record. */
  id: string
  kind: 'charge' | 'refund' | 'settlement' | 'post' | 'transfer' | 'carry' | 'writeoff'
  /** Positive if the account owes more. */
  amount: number
  saleId: string | null
  number?: string | null
  storeId: string | null
  at: string
  dueAt?: string | null
  /** Charges that it pays before others. */
  allocations?: readonly Allocation[] | null
  /** The earlier move that this one reverses, whole or in part. What that one had paid is owed again. */
  undoes?: string
  /** Stands for settled receipts that aren't in this copy. */
  leftOut?: true
  /** Set if the receipt isn't in this copy. */
  about?: MoveDescription
}

/**
 * An open charge whose receipt isn't in this copy. It has no names if it belongs to a shop that the reader may not see.
 */
export interface CarriedDue {
  saleId?: string
  number?: string
  storeId?: string
  at: string
  dueAt: string
  amount: number
  about?: MoveDescription
}

/** A part of a charge that its account no longer owes: another one took it over, or it was written off. */
export interface MovedDebt {
  accountId: string
  amount: number
  /** The entries that moved it, from the account that was charged onwards. */
  outs?: readonly string[]
  /** The last entry wrote it off. */
  writtenOff?: true
}

/** State of a charge when a device fetched its old receipt. */
export interface ChargeSnapshot {
  /** Refunded to the account by then. */
  refunded: number
  left: number
  bills: MovedDebt[]
  paid: number
  /** Accounts that took the charge over, and paid it. */
  payers: string[]
}

/** Money received for a customer's debt. */
export interface CustomerSettlement extends MoneyPiece {
  type: 'SETTLEMENT'
  customerId: string
  customerName: string
  balanceBefore: number
  balanceAfter: number
  allocations?: Allocation[]
}

/** Money received for an account's debt. */
export interface AccountSettlement extends MoneyPiece {
  type: 'SETTLEMENT'
  accountId: string
  accountName: string
  /** The master that paid for its group, and the first row of that payment. */
  groupAccountId?: string
  groupId?: string
  customerId: string | null
  /** Empty if there is no customer. */
  customerName: string
  balanceBefore: number
  balanceAfter: number
  /** The provider's reference: a notice that arrives twice is recorded once. */
  reference?: string
  allocations?: Allocation[]
}

/** A copy of a customer's settlement, made by the shop server. Original and copy count as one. */
export interface MigratedSettlement extends CustomerSettlement {
  accountId: string
  migrated: true
}

/** Reverses a settlement, whole or in part: what it had paid is owed again. */
export interface SettlementRefund extends DrawerTrace {
  id: string
  type: 'SETTLEMENT_REFUND'
  settlementId: string
  accountId: string
  accountName: string
  customerId: string | null
  customerName: string
  storeId: string
  storeName: string
  amount: number
  payments: Array<Pick<PaymentRow, 'methodId' | 'name' | 'type' | 'amount' | 'reference' | 'surcharge'>>
  balanceBefore: number
  balanceAfter: number
  reason: string
  reasonId?: string
}

/** A charge from outside the till. It is no revenue of the shop, and moves no cash. */
export interface AccountPost extends Trace {
  id: string
  type: 'ACCOUNT_POST'
  accountId: string
  accountName: string
  /** The account that was named in the command. Its routes may have sent the charge to another. */
  postedTo: string
  routedFrom?: string
  categoryId?: string
  customerId: string | null
  storeId: string
  storeName: string
  amount: number
  payments: []
  reference: string
  label: string
  source: string
  note: string
  dueAt: string | null
  balanceBefore: number
  balanceAfter: number
  overLimit?: { limit: number; balance: number; policy: LimitPolicy; external: true }
  shiftId: string | null
}
