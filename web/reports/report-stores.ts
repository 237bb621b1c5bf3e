import type { Store } from '../../shared/schemas/stores.ts'
import { t } from '../i18n.ts'

/** The shops that a report may be about: a member with an account of their own reads only the figures of theirs. */
export function reportStores(stores: readonly Store[], storeAllowed: (storeId: string) => boolean, all: string) {
  const readsAll = stores.every(({ id }) => storeAllowed(id))
  return {
    reads: (storeId: string | undefined): storeId is string =>
      storeId === all ? readsAll : stores.some(({ id }) => id === storeId && storeAllowed(id)),
    /** A closed shop is offered as long as it is the one shown. */
    options: (shown: string) => [
      ...(readsAll ? [{ id: all, name: t('reports.allStores') }] : []),
      ...stores.filter(({ id, active }) => storeAllowed(id) && (active !== false || id === shown)),
    ],
  }
}
