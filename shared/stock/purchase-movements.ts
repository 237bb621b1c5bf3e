import type { StockMovement } from './rows.ts'

export const PURCHASE_TYPES: readonly string[] = ['purchase_receipt', 'purchase', 'reception']

/**
 * Index key: the item id of a purchase, null for other movements. Finds the last price of an item without reading years
 * of its sales.
 */
export const boughtItem = ({ type, itemId }: StockMovement): string | null =>
  PURCHASE_TYPES.includes(type) ? itemId : null
