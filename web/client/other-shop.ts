import { MAIN_STORE } from '../../shared/state/shops.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client } from './client.ts'

/** Name of the receipt's shop if it isn't the shop of this till. Undefined in the office, which has no drawer. */
export function otherShopName(
  { state, page, canView }: Pick<Client, 'state' | 'page' | 'canView'>,
  { storeId }: { storeId?: string | undefined },
): string | undefined {
  const id = storeId || MAIN_STORE
  return id !== page.activeStore && canView('pos') ? nameOfStore(state, id) : undefined
}
