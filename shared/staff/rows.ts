import type { CostSource } from '../stock/rows.ts'

/**
 * What staff declare about stock, what managers decide about it, and what they ask for. Key order is part of the format.
 */

/** A part of a line that was counted in one of the item's units; null is its stock unit. */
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

/** Who wrote it, as they were then. */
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
  /** What the count sets the stock to: what moved since is not lost. */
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
  /** The task that it answers. */
  taskId: string | null
  data: Data
  review: StaffReview | null
  stockApplied: boolean
}

export interface DeliveryData {
  source: 'free' | 'expected'
  /** Where an unannounced delivery came from. */
  origin: 'supplier' | 'shop' | 'villa' | 'unknown' | null
  expectedId: string | null
  supplierId: string | null
  supplierName: string
  reference: string
  anomalies: DeliveryProblem[]
  /** The order that it was applied to, and the receipt that this wrote. */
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
  /** The store that asks and receives, under both names. */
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
  /** `auto` where nobody had to. */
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
  /** How restocking arrived at the quantities. */
  basis?: string
  /** What each line cost in the shop that it left. */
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
  /** What is counted; an empty list leaves nothing out. */
  scope: { itemIds?: string[] | null; categoryIds?: string[] | null }
  recount: boolean
  /** Tells who counted first and may not count again, without naming them. */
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

/** What a manager asks of the staff. A count or delivery announced to a shop brings a task of its own. */
export interface Task {
  id: string
  type?: 'inventory' | 'recount' | 'delivery'
  storeId?: string | null
  title?: string
  /** What older tasks call their title. */
  name?: string
  description?: string | null
  /** The count session or expected delivery that ends it. */
  refId?: string
  assigneeId?: string | null
  /** The same member: older tasks have this one alone. */
  assignedTo?: string | null
  dueAt?: string | null
  dueDate?: string | null
  photo?: string | null
  note?: string | null
  /** `done` stands on older tasks only. */
  status?: 'pending' | 'in_progress' | 'completed' | 'cancelled' | 'done'
  createdAt?: string
  updatedAt?: string
  completedAt?: string | null
  completedBy?: string | null
  completionNote?: string
}
