import type { State } from '../../../shared/state/model.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { openDatabase, WORKSPACE } from './database.ts'

/** What a locked till shows, read apart: the months of receipts beside it take longer. */
export interface LockRows {
  storeId: string
  state: Pick<State, 'stores' | 'staff' | 'roles'>
}

/** Nothing on any other device. */
export async function readLockRows(): Promise<LockRows | null> {
  const database = await openDatabase()
  const pieces = database.transaction(WORKSPACE).objectStore(WORKSPACE)
  const read = (...path: string[]) =>
    new Promise<unknown[]>((resolve, reject) => {
      // An array stands behind all numbers: the pieces of a list, in their order.
      const found = pieces.getAll(IDBKeyRange.bound(path, [...path, []]))
      found.onsuccess = () => resolve(found.result.map((text) => JSON.parse(text)))
      found.onerror = () => reject(found.error)
    })
  const list = async (name: string) => (await read('state', name)).flat()
  try {
    const [[principal], [shared], stores, staff, roles] = await Promise.all([
      read('principal'),
      read('shared'),
      ...['stores', 'staff', 'roles'].map(list),
    ])
    const { kind, storeId, profile } = (principal ?? {}) as Partial<Principal>
    const state = { stores, staff, roles } as LockRows['state']
    const place = kind === 'device' ? storeId : shared === true ? state.stores[0]?.id : ''
    // Nobody signs in on a display.
    return place && profile !== 'display' ? { storeId: place, state } : null
  } finally {
    database.close()
  }
}
