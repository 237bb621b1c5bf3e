import { rowById } from '../core/row-index.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { ShopsOf } from './command-table.ts'

/** The shops that a command writes in, told from what it names. */

/** The shop of whatever names none. */
export const MAIN_STORE = 'main'

export const ticketStore = ({ storeId }: { storeId?: string | null | undefined }): string => storeId || MAIN_STORE

interface InShop {
  id: string
  storeId?: string
}

const shopOf = (state: Rows, collection: string, id: unknown): string | undefined =>
  findById(rowsOf<InShop>(state, collection), id)?.storeId

/** The shop that the command names itself. */
export const namedShop = ({ storeId }: PlainObject): string =>
  typeof storeId === 'string' && storeId ? storeId : MAIN_STORE

/** For what a till bound to a shop may send for the others too. */
export const anyShop: ShopsOf = () => []

export const ofData: ShopsOf = (data) => [namedShop(data)]

/** That of the row whose id stands in the data under this key. */
export const ofRow =
  (collection: string, key = 'id'): ShopsOf =>
  (data, state) => [shopOf(state, collection, data[key])]

/** Both the shop that the command names and that of a row. */
export const ofDataAnd =
  (collection: string, key = 'id'): ShopsOf =>
  (data, state) => [namedShop(data), shopOf(state, collection, data[key])]

/** Receipts are many, and found by index. One without a shop is of the main one. */
export function receiptShop(state: Rows, id: unknown): string | undefined {
  const lists = ['sales', 'accountPayments', 'valueReceipts'].map((name) => rowById(rowsOf<InShop>(state, name), id))
  const receipt = lists.find((row) => row !== undefined)
  return receipt && (receipt.storeId || MAIN_STORE)
}

export const ofSale: ShopsOf = (data, state) => [receiptShop(state, data.saleId)]
export const ofShift: ShopsOf = (data, state) => [shopOf(state, 'shifts', data.shiftId || data.id)]
