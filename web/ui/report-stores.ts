import type { Store } from '../../shared/schemas/stores.ts'
import { t } from '../i18n.ts'
import { chips } from './kit.ts'

/** Tells which stores' reports a member may read, and lists them as options. */
export function reportStoreAccess(
  stores: readonly Store[],
  storeAllowed: (storeId: string) => boolean,
  allStoresId: string,
) {
  const readsAll = stores.every(({ id, active }) => active === false || storeAllowed(id))
  return {
    reads: (storeId: string | undefined): storeId is string =>
      storeId === allStoresId ? readsAll : stores.some(({ id }) => id === storeId && storeAllowed(id)),
    /** Includes a closed store only while it is shown. */
    options: (shownStoreId: string) => [
      ...(readsAll ? [{ id: allStoresId, name: t('reports.allStores') }] : []),
      ...stores.filter(({ id, active }) => storeAllowed(id) && (active !== false || id === shownStoreId)),
    ],
  }
}

/** False if there is only one store. */
export function shopChips(shops: ReadonlyArray<Pick<Store, 'id' | 'name'>>, action: string, value: string) {
  const options = shops.map(({ id, name }) => ({ id, label: id ? name || id : t('accounts.allStores') }))
  return shops.filter(({ id }) => id).length > 1 && chips({ label: t('accounts.store'), action, value, options })
}
