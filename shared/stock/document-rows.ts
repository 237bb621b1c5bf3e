import type { LandedBasis } from './landed-costs.ts'
import type { CostSource } from './rows.ts'

/**
 * Stock documents: the records of `documents`, by type. A document changes the stock once, and is final from then on.
 */

export const documentTypes = [
  'inventory_count',
  'reception',
  'transfer_request',
  'transfer_shipment',
  'stock_op',
  'purchase',
  'task_done',
  'purchase_order',
  'purchase_receipt',
  'supplier_invoice',
  'supplier_payment',
  'production_order',
  'serial_link',
] as const
export type DocumentType = (typeof documentTypes)[number]

/** Statuses that commands may send. Only a delivery sets an order to `partial`. */
export const documentStatuses = [
  'draft',
  'submitted',
  'ordered',
  'sent',
  'received',
  'applied',
  'approved',
  'rejected',
  'cancelled',
  'quote',
  'closed',
] as const
export type DocumentStatus = (typeof documentStatuses)[number]

export interface DocumentRow<Type extends DocumentType, Status extends string = DocumentStatus> {
  id: string
  type: Type
  status: Status
  storeId: string
  supplierId?: string | null
  note?: string | null
  photo?: string | null
  reference?: string | null
  taskId?: unknown
  staffId?: unknown
  stockApplied: boolean
  final?: boolean
  appliedAt?: string | null
  createdAt: string
  updatedAt: string
  actor: string
  deviceId: string
}

export interface DocumentLine {
  itemId: string
  variantId?: string | null
  quantity: number
  counted?: number
  cost?: number | null
  note?: string | null
}

export type SimpleType = 'inventory_count' | 'reception' | 'transfer_request' | 'stock_op' | 'purchase' | 'task_done'

export interface SimpleDocument extends DocumentRow<SimpleType> {
  fromStoreId?: string | null
  toStoreId?: string | null
  lines: DocumentLine[]
  /** Count time by line key. Later movements aren't in the counted quantity. */
  countedAt?: Record<string, string>
}

export interface Shipment extends DocumentRow<'transfer_shipment'> {
  fromStoreId: string
  toStoreId?: string | null
  lines: DocumentLine[]
  /** The goods have left their origin: from then on, lines and stores are fixed. */
  shipped: boolean
  shippedAt: string | null
  /** The average cost of each line at the origin when it left. */
  shippedCosts?: Record<string, number>
  receivedAt: string | null
  cancelledAt: string | null
}

/** Quantity and cost are per purchase unit, which holds `unitFactor` stock units. */
export interface OrderLine {
  itemId: string
  variantId?: string
  quantity: number
  cost?: number
  unitFactor?: number
  unitName?: string
  note?: string
}

interface LineProgress {
  received: number
  damaged: number
}

export interface PurchaseOrder
  extends DocumentRow<
    'purchase_order',
    'quote' | 'draft' | 'ordered' | 'partial' | 'received' | 'closed' | 'cancelled'
  > {
  lines: OrderLine[]
  /** By line key, in purchase units. */
  progress: Record<string, LineProgress>
  deliveries: string[]
  orderedAt?: string
  receivedAt?: string
  closedAt?: string
  closeReason?: string
  notDelivered?: Record<string, number>
}

export interface DocumentCharge {
  label: string
  amount: number
}

export interface PurchaseReceiptLine extends OrderLine {
  /** Refused units, kept for the claim and never stocked. */
  damaged: number
  /** The accepted quantity in stock units. */
  baseQuantity: number
  value?: number
  landedCost?: number
  /** Cost of one stock unit, freight included. */
  unitCost?: number
  serials?: string[]
}

export interface PurchaseReceipt extends DocumentRow<'purchase_receipt', 'draft' | 'received' | 'cancelled'> {
  purchaseId: string | null
  lines: PurchaseReceiptLine[]
  charges: DocumentCharge[]
  allocation: LandedBasis
  chargesTotal?: number
  payable?: number
  receivedAt?: string
}

export interface SupplierInvoice extends DocumentRow<'supplier_invoice', 'draft' | 'approved' | 'cancelled'> {
  supplierId: string
  invoiceNumber: string
  amount: number
  invoiceDate?: string | null
  dueDate?: string | null
  purchaseId?: string | null
  receiptIds: string[]
  receivedValue: number
  /** The amount less what was received; null when no delivery is named. */
  difference: number | null
  paid: number
  balance: number
  paymentIds: string[]
  approvedAt: string | null
  cancelledAt?: string
  settledAt?: string
  lines: []
}

/** Money never taken from a drawer: that is a cash movement. */
export const SUPPLIER_PAYMENT_METHODS = ['bank', 'card', 'cash_external', 'other'] as const
type SupplierPaymentMethod = (typeof SUPPLIER_PAYMENT_METHODS)[number]

export interface SupplierPayment extends DocumentRow<'supplier_payment', 'applied'> {
  supplierId: string
  invoiceId: string
  amount: number
  method: SupplierPaymentMethod
  paidAt: string
  lines: []
}

export interface ProductionInput {
  itemId: string
  variantId: string | null
  quantity: number
  unitCost?: number
  costSource?: CostSource
  value?: number
}

export interface ProductionOutput {
  itemId: string
  variantId: string | null
  quantity: number
  note?: string
  serials?: string[]
  unitCost?: number
}

export interface ProductionOrder extends DocumentRow<'production_order', 'draft' | 'applied' | 'cancelled'> {
  lines: ProductionOutput[]
  inputs: ProductionInput[]
  consumedValue?: number
  outputUnitCost?: number
  costComplete?: boolean
}

export interface SerialLinkLine {
  itemId: string
  variantId: string | null
  serials: string[]
}

export interface SerialLink extends DocumentRow<'serial_link', 'applied'> {
  saleId: string
  saleType: 'SALE' | 'REFUND'
  lines: SerialLinkLine[]
}

export type StockDocument =
  | SimpleDocument
  | Shipment
  | PurchaseOrder
  | PurchaseReceipt
  | SupplierInvoice
  | SupplierPayment
  | ProductionOrder
  | SerialLink

export type SerialStatus = 'in_stock' | 'sold' | 'returned'

export interface SerialEvent {
  kind: 'received' | 'produced' | 'sold' | 'returned_to_stock' | 'returned'
  ref: string
  storeId: string
  at: string
}

/** A physical unit with a serial number. `returned` means that a customer gave it back and it wasn't restocked. */
export interface SerialUnit {
  id: string
  itemId: string
  variantId: string | null
  serial: string
  storeId: string
  status: SerialStatus
  receivedBy: string | null
  saleId: string | null
  lineId?: number | null
  refundId: string | null
  events: SerialEvent[]
}

/** Number of units by status, of an item in one shop. `serials` lists those in stock. */
export type SerialSummary = { itemId: string; variantId: string | null; storeId: string; serials: string[] } & Record<
  SerialStatus,
  number
>
