import { rowById } from '../core/row-index.ts'
import { isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import { hasStock } from '../schemas/items.ts'
import type { OpaqueRow } from '../state/model.ts'
import { MAIN_STORE, receiptShop } from '../state/shops.ts'
import type { StockDocument } from './document-rows.ts'

/** Shops whose stock a command changes, so that staff can change only that of their own. */

export const transferShops = ({ fromStoreId, toStoreId }: PlainObject) => [fromStoreId, toStoreId] as string[]

const originStore = ({ storeId, fromStoreId }: PlainObject) => (storeId ?? fromStoreId ?? MAIN_STORE) as string

/** The shops that a member must belong to in order to save the document like this. */
export function documentShops(data: PlainObject, state: Rows): Array<string | undefined> {
  const findDocument = (id: unknown) => rowById(rowsOf<StockDocument>(state, 'documents'), id)
  const stored = findDocument(data.id) as OpaqueRow | undefined
  const { type, toStoreId, status, saleId, invoiceId, receiptIds }: PlainObject = { ...stored, ...data }
  if (type === 'serial_link') return [receiptShop(state, saleId)]
  // A request moves nothing, and both shops may edit it.
  if (type === 'transfer_request') return []
  const isArriving = type === 'transfer_shipment' && (status === 'received' || status === 'applied')
  // Goods that were sent have already left the other shop: receiving them changes only the receiver's stock.
  if (isArriving && stored?.shipped) return [toStoreId as string]
  // A payment belongs to the shop of its invoice, whatever shop it names.
  const isPayment = type === 'supplier_payment'
  // A delivery can be on one invoice only.
  const deliveryIds = Array.isArray(receiptIds) ? receiptIds : []
  return [
    isPayment ? findDocument(invoiceId)?.storeId : originStore({ ...stored, ...data }),
    ...(stored ? [originStore(stored)] : []),
    ...(isArriving ? [toStoreId as string] : []),
    ...deliveryIds.map((id) => findDocument(id)?.storeId),
  ]
}

/** Shops for which new items bring stock. Saving an existing item doesn't change its stock. */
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
