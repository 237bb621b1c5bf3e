import { rowById } from '../core/row-index.ts'
import { isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import { hasStock } from '../schemas/items.ts'
import type { OpaqueRow } from '../state/model.ts'
import { MAIN_STORE, receiptShop } from '../state/shops.ts'
import type { StockDocument } from './document-rows.ts'

/** The shops whose stock a command writes, so that staff change that of their own only. */

export const transferShops = ({ fromStoreId, toStoreId }: PlainObject) => [fromStoreId, toStoreId] as string[]

const homeOf = ({ storeId, fromStoreId }: PlainObject) => (storeId ?? fromStoreId ?? MAIN_STORE) as string

export function documentShops(data: PlainObject, state: Rows): Array<string | undefined> {
  const stored = rowById(rowsOf<StockDocument>(state, 'documents'), data.id) as OpaqueRow | undefined
  const { type, toStoreId, status, saleId }: PlainObject = { ...stored, ...data }
  if (type === 'serial_link') return [receiptShop(state, saleId)]
  // It moves nothing, and both shops write on it.
  if (type === 'transfer_request') return []
  const arrives = type === 'transfer_shipment' && (status === 'received' || status === 'applied')
  // What another shop sent has left it already: who gets it writes their own stock.
  if (arrives && stored?.shipped) return [toStoreId as string]
  return [
    homeOf({ ...stored, ...data }),
    ...(stored ? [homeOf(stored)] : []),
    ...(arrives ? [toStoreId as string] : []),
  ]
}

/** New items come with what lies in their shops; the stock of a known one stays as it is. */
export function openingShops(data: PlainObject, state: Rows): string[] {
  const rows = Array.isArray(data.rows) ? data.rows.filter(isPlainObject) : [data]
  return rows.flatMap((row) => {
    if (rowById(rowsOf(state, 'items'), row.id)) return []
    const { stock, stockByStore = { [MAIN_STORE]: stock } } = row
    return isPlainObject(stockByStore)
      ? Object.keys(stockByStore).filter((storeId) => hasStock({ [storeId]: stockByStore[storeId] }))
      : []
  })
}
