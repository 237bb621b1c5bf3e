import { rowById } from '../core/row-index.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { ShopsOf } from './command-table.ts'

/** Functions that find the shops that a command changes. */

/** Rows and commands without a shop belong to this one. */
export const MAIN_STORE = 'main'

interface ShopRow {
  id: string
  storeId?: string
}

/** Uses the id index, since there are years of slips. */
const findRowShop = (state: Rows, collection: string, id: unknown): string | undefined =>
  rowById(rowsOf<ShopRow>(state, collection), id)?.storeId

/** The shop that a row or the data of a command names, or else the main one. */
export const storeIdOf = ({ storeId }: { storeId?: unknown }): string =>
  typeof storeId === 'string' && storeId ? storeId : MAIN_STORE

/** For commands that a till may also send for other shops than its own. */
export const anyShop: ShopsOf = () => []

export const shopInData: ShopsOf = (data) => [storeIdOf(data)]

/** The shop of the row whose id is in the data under `key`. */
export const shopOfRow =
  (collection: string, key = 'id'): ShopsOf =>
  (data, state) => [findRowShop(state, collection, data[key])]

/** The shop that the data names, and that of the row whose id is under `key`. */
export const shopInDataAndRow =
  (collection: string, key = 'id'): ShopsOf =>
  (data, state) => [storeIdOf(data), findRowShop(state, collection, data[key])]

/**
 * The shop of a sale, a refund, a settlement or a receipt for prepaid value, or undefined if there is none with this
 * id. Uses the id index, since there are many receipts.
 */
export function receiptShop(state: Rows, id: unknown): string | undefined {
  const lists = ['sales', 'accountPayments', 'valueReceipts'].map((name) => rowById(rowsOf<ShopRow>(state, name), id))
  const receipt = lists.find((row) => row !== undefined)
  return receipt && storeIdOf(receipt)
}

export const shopOfSale: ShopsOf = (data, state) => [receiptShop(state, data.saleId)]
export const shopOfShift: ShopsOf = (data, state) => [findRowShop(state, 'shifts', data.shiftId || data.id)]
