import type { Trace } from '../state/command.ts'

/** Source of a cost: the average of the slot, the catalogue, or none. */
export type CostSource = 'average' | 'reference' | 'none'

/** Value of a movement. Its fields depend on the shop's costing method. */
export interface MovementValuation {
  unitCost?: number
  value?: number
  /** Null if the slot had no cost before. */
  costBefore?: number | null
  costAfter?: number
  costSource?: CostSource
}

/** A change of a quantity on hand. Rows are only appended; the stock of a slot is the `after` of its last row. */
export interface StockMovement extends MovementValuation, Trace {
  id: string
  type: string
  itemId: string
  itemName: string
  variantId: string | null
  /** The variant that moved, if the store keeps one quantity for all. */
  pooledVariantId?: string
  storeId: string
  quantity: number
  before: number
  after: number
  reason: string
  refType: string
  refId: string
  reasonId?: string
  /** When the shelf was counted, or its stock changed, if that was before `at`. */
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

/** Goods of a sale that were given away. They don't count as demand. */
export interface CompedGoods {
  itemId: string
  variantId: string | null
  quantity: number
}

/** Summary of those movements of a slot that a till no longer has. */
export interface PastSlot {
  storeId: string
  variantId: string | null
  lastSale?: string
  lastReceipt?: string
  /** Last purchase price of a unit. */
  bought?: { at: string; price: number }
}
