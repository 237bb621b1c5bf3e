import { MAIN_STORE } from '../../shared/state/shops.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client } from './client.ts'

/**
 * Name of the receipt's shop if it isn't the shop of this till, also in the office of a till. Undefined in other offices,
 * which have no drawer.
 */
export function otherShopName(
  { state, page, envelope, canView }: Pick<Client, 'state' | 'page' | 'envelope' | 'canView'>,
  { storeId }: { storeId?: string | undefined },
): string | undefined {
  const id = storeId || MAIN_STORE
  if (id === page.activeStore) return undefined
  return envelope?.principal?.kind === 'device' || canView('pos') ? nameOfStore(state, id) : undefined
}
