import type { AccountEntry, AccountRow, CarriedDue, CustomerSettlement, Pocket } from '../accounts/rows.ts'
import type { CashMovement, DrawerOpening, Shift } from '../cash/rows.ts'
import type { PlainObject } from '../core/validate.ts'
import type { SaleCustomerRow } from '../customers/rows.ts'
import type { CustomerStats } from '../customers/search.ts'
import type {
  BillRelease,
  BillRow,
  EmailRequest,
  ReceiptDocument,
  ReceiptPresentations,
  ReceiptShare,
} from '../documents/rows.ts'
import type { Engagement } from '../orders/rows.ts'
import type { PaymentProofRow } from '../payments/rows.ts'
import type {
  CommissionRule,
  CommissionStatement,
  ServicePool,
  TimeclockConfig,
  TimeEntry,
} from '../plugins/team/rows.ts'
import type { PaymentCorrection, ReceiptRow, TipRow } from '../receipts/rows.ts'
import type { Category, CustomerGroup, Discount, Tax } from '../schemas/catalogue.ts'
import type { Table, Zone } from '../schemas/floor.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import type { OrderType } from '../schemas/order-types.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { Customer, Staff, Supplier } from '../schemas/people.ts'
import type { PriceList } from '../schemas/price-lists.ts'
import type { Promotion } from '../schemas/promotions.ts'
import type { Reason } from '../schemas/reasons.ts'
import type { Role } from '../schemas/roles.ts'
import type { Settings } from '../schemas/settings.ts'
import type { Station } from '../schemas/stations.ts'
import type { Store } from '../schemas/stores.ts'
import type { StaffConfig } from '../staff/config.ts'
import type { CountSession, ExpectedDelivery, StaffDocument, StaffTransfer, Task } from '../staff/rows.ts'
import type { SerialSummary, SerialUnit, StockDocument } from '../stock/document-rows.ts'
import type { CompedGoods, PastSlot, StockMovement } from '../stock/rows.ts'
import type { KitchenOrder, Ticket, TicketPayment, VoidRow } from '../tickets/rows.ts'
import type { TrainingMarker, TrainingSession, TrainingStore } from '../training/rows.ts'
import type { CompactLot, LotCarry, ValueReceipt } from '../value/rows.ts'
import type { ApprovalRecord, Trace } from './command.ts'

/** A row of any list, for rules that read the same members of several lists. */
export interface OpaqueRow {
  id: string
  [member: string]: unknown
}

export interface AuditRow extends Trace {
  id: string
  type: string
  entity: unknown
  refId: string | null
  data?: PlainObject
  approval?: ApprovalRecord
}

export interface PortionCount {
  day: string
  initial: number
  sold: number
  /** Portions on unpaid tickets at the time of the count. They aren't part of `initial`. */
  ordered?: number
  setAt: string
  setBy: string
}

/** Pause and portions of one item, or of one of its variants, in one store. */
export interface AvailabilityRow {
  id: string
  storeId: string
  itemId: string
  variantId: string | null
  pausedUntil: string | null
  pausedAt: string | null
  pausedBy: string | null
  portions: PortionCount | null
  updatedAt: string | null
  updatedBy: string | null
  actor: string | null
}

/** Sums and facts that the server adds if it sends only the latest rows of the history (the window). */
export interface HistoryWindow extends PlainObject {
  /** A new till can already sell while it waits for the older rows of its window. */
  begins?: true
  /** Lists with older rows that this device doesn't have. */
  cut?: string[]
  /** Variants by ingredient that are on older receipts. */
  ingredients?: Record<string, string[]>
  /** Units by item that are on older receipts. */
  units?: Record<string, string[]>
  /** Shifts from before the window whose receipts are all on this device. */
  wholeShifts?: string[]
  /** What customers owe for older receipts, by customer id. */
  accountCarry?: Record<string, number>
  /** Count and total of older receipts, by customer id. */
  bought?: Record<string, CustomerStats>
  /** Numbers of older receipts to which rows of this device refer, by receipt id. */
  numbers?: Record<string, string>
  /** Balances of accounts from older entries. */
  valueCarry?: Record<string, Partial<Record<Pocket, number>>>
  /** Names of accounts to which rows of this device refer, although it doesn't have them. */
  accountNames?: Record<string, string>
  /** Unpaid parts of the balances in `accountCarry` with their due dates, by account. */
  carryDues?: Record<string, CarriedDue[]>
  /** Counts of units with serial numbers that were sold before the window, by item and shop. */
  serials?: SerialSummary[]
  /** The time from which this device has all stock movements. */
  stockFrom?: string
  /** Summaries of older stock movements for each slot, by item. */
  stock?: Record<string, PastSlot[]>
  /**
   * Sales whose stock movements are on this device and whose receipts aren't: the voided ones, and the goods that
   * others gave away.
   */
  voided?: string[]
  comped?: Record<string, CompedGoods[]>
  /** Prepaid lots whose own rows are older than the window. */
  cards?: CompactLot[]
  /** First characters of the fingerprints of all used-up cards, in one text: their codes must not be sold again. */
  usedCards?: string
  /** Changes by older rows to lots of the window, by lot. */
  prepaidCarry?: Record<string, LotCarry>
}

/** Rows are shared between the states before and after a command: `editRow` returns a copy to change. */
type Rows<Row> = Array<Readonly<Row>>

/**
 * The data of a business. Optional collections are absent until their first row is written. The state may have more
 * members, such as plugin data: the engine copies these without reading them.
 */
export type State = {
  version: number
  settings: Settings
  stores: Rows<Store>
  categories: Rows<Category>
  items: Rows<Item>
  customers: Rows<Customer>
  staff: Rows<Staff>
  suppliers: Rows<Supplier>
  taxes: Rows<Tax>
  discounts: Rows<Discount>
  promotions: Rows<Promotion>
  modifierGroups: Rows<ModifierGroup>
  paymentMethods: Rows<PaymentMethod>
  reasons: Rows<Reason>
  voids: Rows<VoidRow>
  tickets: Rows<Ticket>
  sales: Rows<ReceiptRow>
  shifts: Rows<Shift>
  cashMovements: Rows<CashMovement>
  stockMovements: Rows<StockMovement>
  documents: Rows<StockDocument>
  tasks: Rows<Task>
  audit: Rows<AuditRow>
  kitchenOrders: Rows<KitchenOrder>
  receiptRequests: Rows<EmailRequest>
  staffDocuments: Rows<StaffDocument>
  staffTransfers: Rows<StaffTransfer>
  staffSessions: Rows<CountSession>
  staffExpectedDeliveries: Rows<ExpectedDelivery>
  staffConfig: StaffConfig

  stations?: Rows<Station>
  restaurantZones?: Rows<Zone>
  restaurantTables?: Rows<Table>
  roles?: Rows<Role>
  priceLists?: Rows<PriceList>
  customerGroups?: Rows<CustomerGroup>
  orderTypes?: Rows<OrderType>
  ticketPayments?: Rows<TicketPayment>
  paymentCorrections?: Rows<PaymentCorrection>
  availability?: Rows<AvailabilityRow>
  tips?: Rows<TipRow>
  paymentProofs?: Rows<PaymentProofRow>
  saleCustomers?: Rows<SaleCustomerRow>
  drawerOpenings?: Rows<DrawerOpening>
  /** Average unit costs by item, store and slot. */
  stockCosts?: Record<string, Record<string, Record<string, number>>>
  /** Units with serial numbers. */
  serials?: Rows<SerialUnit>
  accounts?: Rows<AccountRow>
  accountPayments?: Rows<CustomerSettlement>
  valueEntries?: Rows<AccountEntry>
  valueReceipts?: Rows<ValueReceipt>
  engagements?: Rows<Engagement>
  /** Orders that were picked up or cancelled. */
  engagementArchive?: Rows<Engagement>
  bills?: Rows<BillRow>
  billReleases?: Rows<BillRelease>
  receiptDocuments?: Rows<ReceiptDocument>
  receiptPresentations?: ReceiptPresentations
  receiptShares?: Rows<ReceiptShare>
  timeEntries?: Rows<TimeEntry>
  timeclockConfig?: TimeclockConfig
  commissionRules?: Rows<CommissionRule>
  commissionStatements?: Rows<CommissionStatement>
  servicePools?: Rows<ServicePool>
  history?: HistoryWindow
  trainingStores?: Record<string, TrainingStore>
  trainingSessions?: Rows<TrainingSession>
  /** Marks a state as a training sandbox. */
  training?: TrainingMarker
  /**
   * Marks the state of a third-party server. It lacks some features, and some rules that favour guests: tills that used
   * them would have their sales refused after the guests have paid.
   */
  thirdParty?: true
}
