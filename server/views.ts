import { createHmac } from 'node:crypto'
import { findById } from '../shared/core/validate.ts'
import type { Staff } from '../shared/schemas/people.ts'
import { dashboardShops } from '../shared/schemas/role-rights.ts'
import type { State } from '../shared/state/model.ts'
import { MAIN_STORE, receiptShop } from '../shared/state/shops.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { serverKey } from './secrets.ts'
import type { Shop } from './shop.ts'

/** Which data of the shop each caller may see. */

export interface StoreRow {
  storeId?: string | null
  saleId?: string
  originalSaleId?: string
}

/** Shops whose figures a caller may see. Null for all. */
export function readableStoreIds(
  { state }: Pick<Shop, 'state'>,
  { kind, staffId }: Principal,
): readonly string[] | null {
  return kind === 'staff' ? dashboardShops(state, findById(state.staff, staffId)) : null
}

/** Returns a test for rows of these shops. A refund also belongs to the shop of its receipt. */
export function inStores(state: State, storeIds: readonly string[] | null): (row: StoreRow) => boolean {
  if (!storeIds) return () => true
  const isIncluded = (storeId: string | undefined) => storeIds.includes(storeId ?? MAIN_STORE)
  return ({ storeId, saleId, originalSaleId }) =>
    isIncluded(storeId ?? receiptShop(state, saleId)) ||
    (originalSaleId ? isIncluded(receiptShop(state, originalSaleId)) : false)
}

/**
 * A short PIN can be found from its hash in minutes, so only the owner's key gets the hash. Others get a value that only
 * shows whether a PIN exists and when it changes: offline, they check a PIN by opening the grant that it encrypts.
 */
export function createPinMask(shop: Shop) {
  const key = serverKey(shop, 'pins')
  const maskHash = (hash: string) => createHmac('sha256', key).update(hash).digest('hex')

  return ({ kind }: Principal, member: Staff): Staff =>
    kind === 'owner' || !member.pinHash ? member : { ...member, pinHash: maskHash(member.pinHash), pinSalt: null }
}
