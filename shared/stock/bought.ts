import type { StockMovement } from './rows.ts'

export const PURCHASE_TYPES: readonly string[] = ['purchase_receipt', 'purchase', 'reception']

/** The item that a movement bought, by which its last price is found among the sales of years. */
export const boughtItem = ({ type, itemId }: StockMovement): string | null =>
  PURCHASE_TYPES.includes(type) ? itemId : null
