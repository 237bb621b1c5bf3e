import type { Trace } from '../state/command.ts'
/** Where a cost comes from: the average kept for the slot, the catalogue, or nowhere. */
export type CostSource = 'average' | 'reference' | 'none'

/** How a movement was valued; which fields it carries depends on the costing in force. */
export interface MovementValuation {
  unitCost?: number
  value?: number
  /** Null when the slot had no cost before. */
  costBefore?: number | null
  costAfter?: number
  costSource?: CostSource
}

/** One change of a quantity on hand. Rows are only appended; a slot holds the `after` of its last row. */
export interface StockMovement extends MovementValuation, Trace {
  id: string
  type: string
  itemId: string
  itemName: string
  variantId: string | null
  /** The variant that moved, where the store keeps one quantity for all. */
  pooledVariantId?: string
  storeId: string
  quantity: number
  before: number
  after: number
  reason: string
  refType: string
  refId: string
  reasonId?: string
  /** When it happened on the shelf, where that was before a manager approved it. */
  countedAt?: string
}

/** A change to make: by how much, or to which quantity. */
export type StockChange = {
  itemId: string
  storeId: string
  variantId?: string | null
  type: string
  reason?: string
  unitCost?: number
  valued?: boolean
  countedAt?: string | undefined
} & ({ delta: number; absolute?: false } | { absolute: true; quantity: number })

/** What was given away of a sale: no customer asked for it at a price. */
export interface CompedGoods {
  itemId: string
  variantId: string | null
  quantity: number
}

/** What a till still has to know of the movements of one slot that it no longer holds. */
export interface PastSlot {
  storeId: string
  variantId: string | null
  lastSale?: string
  lastReceipt?: string
  /** What a unit cost when it was last bought. */
  bought?: { at: string; price: number }
}
