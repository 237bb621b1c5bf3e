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

/** A row of any list, for rules that read the same members of several. */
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
  /** What guests had ordered when the portions were counted, and haven't paid yet: it isn't among the portions. */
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

/** What the server adds when it serves only a window of the history. */
export interface HistoryWindow extends PlainObject {
  /** A new till sells already, and older rows that it will hold are on their way. */
  begins?: true
  /** The lists that have older rows than this device. */
  cut?: string[]
  /** Variants, by ingredient, that receipts older than the window name. */
  ingredients?: Record<string, string[]>
  /** Units, by item, that receipts older than the window name. */
  units?: Record<string, string[]>
  /** Shifts from before the window of which this device holds every receipt all the same. */
  wholeShifts?: string[]
  /** What customers owe, by their ids, for receipts older than the window. */
  accountCarry?: Record<string, number>
  /** How many older receipts customers have, and what they come to. */
  bought?: Record<string, CustomerStats>
  /** The numbers of older receipts that the rows of this device name. */
  numbers?: Record<string, string>
  /** What accounts hold from entries older than the window. */
  valueCarry?: Record<string, Partial<Record<Pocket, number>>>
  /** The names of accounts that the rows of this device name, and that it doesn't hold. */
  accountNames?: Record<string, string>
  /** What is still to pay of the balances in `accountCarry`, by account, each with its own due date. */
  carryDues?: Record<string, CarriedDue[]>
  /** Units of goods with numbers of their own that were sold before the window, counted by item and shop. */
  serials?: SerialSummary[]
  /** The first instant of the stock movements that this device holds. */
  stockFrom?: string
  /** What older movements tell of each slot, by item. */
  stock?: Record<string, PastSlot[]>
  /**
   * Sales whose stock movements are here and whose receipts aren't: those that were taken back, and what the others gave away.
   */
  voided?: string[]
  comped?: Record<string, CompedGoods[]>
  /** Prepaid lots whose own rows are older than the window. */
  cards?: CompactLot[]
  /** Cards that were used up, by the first characters of their fingerprints in one text: their codes aren't sold again. */
  usedCards?: string
  /** What older rows changed on the lots that the window holds, by lot. */
  prepaidCarry?: Record<string, LotCarry>
}

/** Rows are shared between the states before and after a command: `editRow` gives the one to write to. */
type Rows<Row> = Array<Readonly<Row>>

/**
 * Everything a business is. A collection marked optional is absent until its first row is written. A state may hold
 * more than is named here (what plugins keep): the engine copies it and leaves it alone.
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
  /** Units that have a number of their own. */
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
  /** Marks a state that is only practised on. */
  training?: TrainingMarker
}
