import { createHmac } from 'node:crypto'
import { staffInStore } from '../shared/access/write-stores.ts'
import { rowById } from '../shared/core/row-index.ts'
import { findById } from '../shared/core/validate.ts'
import { approvalPlace } from '../shared/reports/approvals.ts'
import type { Staff } from '../shared/schemas/people.ts'
import { dashboardShops } from '../shared/schemas/role-rights.ts'
import { listsWhere } from '../shared/state/lists.ts'
import type { State } from '../shared/state/model.ts'
import { MAIN_STORE, receiptShop } from '../shared/state/shops.ts'
import { withStockOf } from '../shared/stock/own-shops.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { keyOfServer } from './secrets.ts'
import type { Shop } from './shop.ts'

/** What each party may hold of the shop's data. */

interface ShopRow {
  storeId?: string | null
  saleId?: string
  originalSaleId?: string
}

/** The shops whose books a party reads; null for all. */
export function readShops({ state }: Pick<Shop, 'state'>, { kind, staffId }: Principal): readonly string[] | null {
  return kind === 'staff' ? dashboardShops(state, findById(state.staff, staffId)) : null
}

/** Whether a row belongs to one of these shops. What was given back of a receipt stays with it, wherever that was. */
export function ofShops(state: State, shops: readonly string[] | null): (row: ShopRow) => boolean {
  if (!shops) return () => true
  const isOwn = (storeId: string | undefined) => shops.includes(storeId ?? MAIN_STORE)
  return ({ storeId, saleId, originalSaleId }) =>
    isOwn(storeId ?? receiptShop(state, saleId)) || (originalSaleId ? isOwn(receiptShop(state, originalSaleId)) : false)
}

/** What somebody holds of the whole state, without what the books of other shops say. */
export function withBooksOf(whole: State, seen: State, shops: readonly string[]): State {
  const isOwn = ofShops(whole, shops)
  const own = Object.fromEntries(
    listsWhere('books', 'ofShop').flatMap((name) => {
      const rows = seen[name as keyof State]
      return Array.isArray(rows) ? [[name, rows.filter((row) => isOwn(row as ShopRow))]] : []
    }),
  )
  const audit = seen.audit.filter((row) => {
    const storeId = rowById(whole.sales, row.refId)?.storeId ?? approvalPlace(whole, row)?.storeId
    return !storeId || shops.includes(storeId)
  })
  return withStockOf({ ...seen, ...own, audit }, shops)
}

/**
 * A short PIN is found from its hash in minutes. Hashes go to the tills where their members work, and to the business's
 * own key. Everybody else gets a mark in their place, which only tells that there is a PIN, and when it changes.
 */
export function createPinMarks(shop: Shop) {
  const key = keyOfServer(shop, 'pins')
  const mark = (hash: string) => createHmac('sha256', key).update(hash).digest('hex')

  return function seenBy({ kind, deviceId, profile }: Principal, member: Staff): Staff {
    const storeId = shop.devices.get(deviceId ?? '')?.storeId
    const isWorkedOn = kind === 'device' && profile !== 'display'
    const signsIn =
      kind === 'owner' || (isWorkedOn && member.active !== false && staffInStore(shop.state, member, storeId))
    return signsIn || !member.pinHash ? member : { ...member, pinHash: mark(member.pinHash), pinSalt: null }
  }
}
