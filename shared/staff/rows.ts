import type { CostSource } from '../stock/rows.ts'

/**
 * Rows of staff documents, reviews, transfers, count sessions, expected deliveries and tasks. Key order is part of the
 * format.
 */

/** The part of a line that was counted in one unit. `unitId` is null for the stock unit. */
export interface UnitEntry {
  unitId: string | null
  unitName: string
  unitFactor: number
  quantity: number
  baseQuantity: number
}

export interface StaffLine {
  itemId: string
  variantId: string | null
  name: string
  variantName: string | null
  sku: string
  /** In the item's stock unit. */
  quantity: number
  entries?: UnitEntry[]
  countedAt: string
}

/** The author, with name and role at that time. */
export interface Author {
  id: string
  name: string
  role: string
}

export interface DeliveryProblem {
  id: string
  type: string
  note: string
  photos: string[]
  quantity?: number
  itemId?: string
  variantId?: string
}

/** A counted line against the stock at the time of the review. */
export interface CountComparison {
  itemId: string
  variantId: string | null
  counted: number
  countedAt: string
  movementsAfterCount: number
  /** The stock after the count is applied, with the movements since. */
  appliedQuantity: number
  expectedAtReview: number
  difference: number
  unitCost?: number
  value?: number
  costSource?: CostSource
}

/** Stock that nobody counted in a full count. */
export interface UncountedStock {
  itemId: string
  variantId: string | null
  expected: number
  unitCost: number
  value: number
  costSource: CostSource
}

export interface StaffReview {
  decision: 'apply' | 'reject'
  note: string
  by: string
  at: string
  comparison?: CountComparison[]
  uncounted?: { decision: 'zero' | 'keep'; lines: UncountedStock[] }
}

interface Declaration<Type, Data> {
  id: string
  type: Type
  status: 'submitted' | 'applied' | 'rejected'
  storeId: string
  storeName: string
  actor: string
  author: Author
  deviceId: string
  createdAt: string
  submittedAt: string
  lines: StaffLine[]
  photos: string[]
  note: string
  /** The task that this document completes. */
  taskId: string | null
  data: Data
  review: StaffReview | null
  stockApplied: boolean
}

export interface DeliveryData {
  source: 'free' | 'expected'
  /** The origin of an unannounced delivery. */
  origin: 'supplier' | 'shop' | 'villa' | 'unknown' | null
  expectedId: string | null
  supplierId: string | null
  supplierName: string
  reference: string
  anomalies: DeliveryProblem[]
  /** The order that this delivery was applied to, and the receipt that was written for it. */
  purchaseId?: string
  purchaseReceiptId?: string
}

interface TransferDeliveryData {
  source: 'transfer'
  transferId: string
  anomalies: DeliveryProblem[]
}

export type StaffDocument =
  | Declaration<'inventory_count', { sessionId: string | null; area: string; recount: boolean }>
  | Declaration<'reception', DeliveryData | TransferDeliveryData>
  | Declaration<'stock_op', { opType: string; opLabel: string; reason: string }>
  | Declaration<'transfer_request', { transferId: string; sourceStoreId: string }>
  | Declaration<'transfer_shipment', { transferId: string }>
  | Declaration<'task_done', { taskTitle: string }>

export interface TransferVariance {
  itemId: string
  variantId: string | null
  name: string
  variantName: string | null
  requested: number
  approved: number
  shipped: number
  received: number
  /** Received less shipped. */
  difference: number
}

/** Goods that one store asks of another. */
export interface StaffTransfer {
  id: string
  status: 'requested' | 'approved' | 'shipped' | 'received' | 'cancelled'
  /** The store that requests and receives the goods, under both names. */
  storeId: string
  destinationStoreId: string
  storeName: string
  sourceStoreId: string
  sourceStoreName: string
  requestedLines: StaffLine[]
  approvedLines: StaffLine[]
  shippedLines: StaffLine[]
  receivedLines: StaffLine[]
  requestDocId: string
  shipDocId: string | null
  receiveDocId: string | null
  approvedAt: string | null
  /** `auto` if no approval was needed. */
  approvedBy: string | null
  shippedAt: string | null
  receivedAt: string | null
  cancelledAt: string | null
  discrepancy: boolean
  variance: TransferVariance[]
  note: string
  createdAt: string
  author: Author
  origin?: 'replenish'
  /** The basis on which restocking calculated the quantities. */
  basis?: string
  /** Unit cost of each line in the source shop. */
  shippedCosts?: Record<string, number>
  decisionNote?: string
  cancelledBy?: string
  cancelNote?: string
}

/** A count that a manager opened. Several may count for it, and it never closes. */
export interface CountSession {
  id: string
  storeId: string
  title: string
  /** An empty list excludes nothing. */
  scope: { itemIds?: string[] | null; categoryIds?: string[] | null }
  recount: boolean
  /** Identifies the first counter, who may not do the recount, without naming them. */
  excludeProfileHash: string | null
  assigneeId: string | null
  taskId: string
  status: 'open'
  note: string
  createdAt: string
  actor: string
  mode?: 'partial' | 'full'
  documentIds?: string[]
  lastCountAt?: string
}

/** Staff count blind: a line needs no quantity. */
type ExpectedLine = Omit<StaffLine, 'quantity' | 'countedAt'> & { quantity?: number }

export interface ExpectedDelivery {
  id: string
  storeId: string
  supplierId: string | null
  supplierName: string
  reference: string
  dueAt: string | null
  lines: ExpectedLine[]
  note: string
  status: 'expected' | 'received'
  createdAt: string
  actor: string
  purchaseId?: string
  /** The first announcement of an order that comes in several deliveries. */
  deliveryOf?: string
  /** Null again when the reception is rejected. */
  receivedAt?: string | null
  receiptDocumentId?: string | null
}

/** A task for the staff. Count sessions and expected deliveries add one by themselves. */
export interface Task {
  id: string
  type?: 'inventory' | 'recount' | 'delivery'
  storeId?: string | null
  title?: string
  /** The title of older tasks. */
  name?: string
  description?: string | null
  /** The count session or expected delivery whose report completes this task. */
  refId?: string
  assigneeId?: string | null
  /** Equals `assigneeId`. Older tasks have only this. */
  assignedTo?: string | null
  dueAt?: string | null
  dueDate?: string | null
  photo?: string | null
  note?: string | null
  /** Only older tasks have `done`. */
  status?: 'pending' | 'in_progress' | 'completed' | 'cancelled' | 'done'
  createdAt?: string
  updatedAt?: string
  completedAt?: string | null
  completedBy?: string | null
  completionNote?: string
}
