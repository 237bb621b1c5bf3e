import type { CashMovement, DrawerOpening, Shift } from '../cash/rows.ts'
import type { PlainObject } from '../core/validate.ts'
import type { PaymentCorrection, ReceiptRow, TipRow } from '../sale/receipt-rows.ts'
import type { Category, CustomerGroup, Discount, Tax } from '../schemas/catalogue.ts'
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
import type { StockMovement } from '../stock/rows.ts'
import type { KitchenOrder, Ticket, TicketPayment, VoidRow } from '../tickets/rows.ts'
import type { ApprovalRecord } from './command.ts'

/** A row whose own rules are not part of this version yet; it is carried along as stored. */
export interface OpaqueRow {
  id: string
  [member: string]: unknown
}

export interface AuditRow {
  id: string
  type: string
  entity: unknown
  actor: string
  deviceId: string
  at: string
  refId: string | null
  data?: PlainObject
  approval?: ApprovalRecord
}

export interface PortionCount {
  day: string
  initial: number
  sold: number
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
  /** Variants, by ingredient, that receipts older than the window name. */
  ingredients?: Record<string, string[]>
  /** Units, by item, that receipts older than the window name. */
  units?: Record<string, string[]>
}

/**
 * Everything a business is. A collection marked optional is absent until its first row is written. A state may hold
 * more than is named here (what plugins keep): the engine copies it and leaves it alone. Rows marked read-only are
 * shared between the states before and after a command.
 */
export type State = {
  version: number
  settings: Settings
  stores: Store[]
  categories: Category[]
  items: Array<Readonly<Item>>
  customers: Array<Readonly<Customer>>
  staff: Staff[]
  suppliers: Supplier[]
  taxes: Tax[]
  discounts: Discount[]
  promotions: Promotion[]
  modifierGroups: ModifierGroup[]
  paymentMethods: PaymentMethod[]
  reasons: Reason[]
  voids: Array<Readonly<VoidRow>>
  tickets: Ticket[]
  sales: Array<Readonly<ReceiptRow>>
  shifts: Shift[]
  cashMovements: Array<Readonly<CashMovement>>
  stockMovements: Array<Readonly<StockMovement>>
  documents: OpaqueRow[]
  tasks: OpaqueRow[]
  audit: Array<Readonly<AuditRow>>
  kitchenOrders: Array<Readonly<KitchenOrder>>
  receiptRequests: OpaqueRow[]
  staffDocuments: OpaqueRow[]
  staffTransfers: OpaqueRow[]
  staffSessions: OpaqueRow[]
  staffExpectedDeliveries: OpaqueRow[]
  staffConfig: StaffConfig

  stations?: Station[]
  roles?: Role[]
  priceLists?: PriceList[]
  customerGroups?: CustomerGroup[]
  orderTypes?: OrderType[]
  ticketPayments?: TicketPayment[]
  paymentCorrections?: PaymentCorrection[]
  availability?: AvailabilityRow[]
  tips?: TipRow[]
  paymentProofs?: OpaqueRow[]
  saleCustomers?: OpaqueRow[]
  drawerOpenings?: Array<Readonly<DrawerOpening>>
  /** Average unit costs by item, store and slot. */
  stockCosts?: Record<string, Record<string, Record<string, number>>>
  valueReceipts?: OpaqueRow[]
  accounts?: OpaqueRow[]
  engagements?: OpaqueRow[]
  bills?: OpaqueRow[]
  receiptShares?: OpaqueRow[]
  history?: HistoryWindow
}
