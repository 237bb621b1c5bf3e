import type { AccountRoute, MoneyPiece, PaymentRow } from '../sale/rows.ts'
import type { LimitPolicy } from '../schemas/stores.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'

/**
 * Who owes the shop money, and whatever changed that beside the receipts. No balance is stored: each follows from these
 * rows and from what receipts charged. The order in which their keys are written is part of the format.
 */

export type OpenedKind = 'folio' | 'agent' | 'company' | 'provider' | 'authority' | 'bearer'
export type AccountKind = 'customer' | OpenedKind

/** What an account holds, each apart from the others. All are money but `units`, which counts uses. */
export type Pocket = 'receivable' | 'deposit' | 'guarantee' | 'stored' | 'units' | 'payable'

/** What closing an account and opening it again leave at the end of its row. */
interface Closing {
  /** Null once it was opened again. */
  closedAt?: string | null
  closedBy?: string | null
  /** The account that took over what was still owed. */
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
  /** The time it serves, such as a stay. */
  from: string | null
  to: string | null
  /** The shops it serves; none means every shop. */
  storeIds: string[]
  creditLimit: number | null
  /** Null leaves it to the shop, as it does for the terms. */
  limitPolicy: LimitPolicy | null
  termsDays: number | null
  /** The master of its group. */
  parentId: string | null
  overdraftToReceivable: boolean
  note: string
  /** Customers who may pay with its prepaid value. */
  members?: string[]
  openedBy: string
  createdAt: string
  updatedAt: string
  routes?: AccountRoute[]
}

/** Every customer has an account without opening one; a row keeps what was changed of it. Its terms are the customer's. */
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

/** One side of an amount that moves to another account: it leaves the first and enters the second. */
export interface AccountMove extends Trace {
  id: string
  accountId: string
  bucket: Pocket
  /** Below 0 where it leaves. */
  amount: number
  /** The receipt that it is taken off. */
  saleId?: string
  /** When it falls due where it enters. */
  dueAt?: string
  /** The other side. */
  linkedId: string
  /** The receipt that it came from. */
  fromSaleId?: string
  /** The side of an earlier move that it takes back, after a refund. */
  undoes?: string
  storeId: string
  reason: string
  reasonId?: string
  /** `carry` takes along what was left on an account that closed. */
  kind: 'transfer' | 'carry'
  /** Both sides have it in common. */
  commandId: string
}

/** What nobody will pay any more. */
export interface WriteOff extends Trace {
  id: string
  accountId: string
  bucket: Pocket
  amount: number
  kind: 'writeoff'
  /** The one that it takes back, all or a part of it: goods came back for which nobody had paid. */
  undoes?: string
  /** The receipt that they were on, and the refund. */
  fromSaleId?: string
  commandId?: string
  reason: string
  reasonId?: string
  storeId: string
}

export type AccountEntry = AccountMove | WriteOff

/** A receipt, or another charge by its own id, that a settlement pays. */
export interface Allocation {
  saleId: string
  amount: number
}

/** What a line of an account is for; only what there is. */
export interface LineAbout {
  /** The receipt that a refund or a transfer belongs to; a charge has its own number. */
  number?: string
  /** The room, guest or company that it came from. */
  from?: string
  /** Who took it over. */
  to?: string
  /** Goods, an excursion, a reason, how it was paid. */
  what?: string
  /** The whole receipt, where this account pays a part of it. */
  partOf?: number
  /** It sums up what this copy doesn't hold line by line. */
  earlier?: boolean
}

/** One change of what an account owes, read from the record behind it and never stored. */
export interface ReceivableMove {
  accountId: string
  /** The record behind it. */
  id: string
  kind: 'charge' | 'refund' | 'settlement' | 'post' | 'transfer' | 'carry' | 'writeoff'
  /** Positive where the account owes more. */
  amount: number
  saleId: string | null
  number?: string | null
  storeId: string | null
  at: string
  dueAt?: string | null
  /** What it pays before anything else. */
  allocations?: readonly Allocation[] | null
  /** The earlier move that it undoes, all or a part of it: what that one had paid is owed again. */
  undoes?: string
  /** It stands for receipts that this copy leaves out, and that are paid. */
  leftOut?: true
  /** Of a receipt that this copy leaves out. */
  about?: LineAbout
}

/** A charge that is still to pay, where its receipt is left out. That of a shop whose books stay closed has no names. */
export interface CarriedDue {
  saleId?: string
  number?: string
  storeId?: string
  at: string
  dueAt: string
  amount: number
  about?: LineAbout
}

/** Where a part of a charge ended that its account doesn't owe: on the bill of another, or written off. */
export interface TakenOver {
  accountId: string
  amount: number
  /** The entries by which it had left the account that was charged, and each one after that. */
  outs?: readonly string[]
  /** Nobody owes it: the last of these entries wrote it off. */
  writtenOff?: true
}

/** What had become of an old receipt's charge when a device fetched it. */
export interface ToldCharge {
  /** What its account had got back by then. */
  refunded: number
  left: number
  bills: TakenOver[]
  paid: number
  /** Whose money that was, where others took the charge over. */
  payers: string[]
}

/** Money received against what a customer owes. */
export interface CustomerSettlement extends MoneyPiece {
  type: 'SETTLEMENT'
  customerId: string
  customerName: string
  balanceBefore: number
  balanceAfter: number
  allocations?: Allocation[]
}

/** Money received against what an account owes. */
export interface AccountSettlement extends MoneyPiece {
  type: 'SETTLEMENT'
  accountId: string
  accountName: string
  /** The master that paid for its group, and the first of the rows which that gave. */
  groupAccountId?: string
  groupId?: string
  customerId: string | null
  /** Empty without a customer. */
  customerName: string
  balanceBefore: number
  balanceAfter: number
  /** The provider's own: a notice that comes twice is recorded once. */
  reference?: string
  allocations?: Allocation[]
}

/** A customer's settlement, copied by the shop server. As long as both exist, they count once. */
export interface MigratedSettlement extends CustomerSettlement {
  accountId: string
  migrated: true
}

/** A payment that is taken back, all or a part of it: what it had paid is owed again. */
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

/** A charge from outside the till: no revenue of the shop, and no money in a drawer. */
export interface AccountPost extends Trace {
  id: string
  type: 'ACCOUNT_POST'
  accountId: string
  accountName: string
  /** The account that was named; a rule of its own may have sent the charge on. */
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
