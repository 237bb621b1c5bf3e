import type { State } from '../../../shared/state/model.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { openDatabase, runningTransactions, WORKSPACE_STORE } from './database.ts'

/** The rows that a locked till shows. They are read separately, since months of receipts take longer. */
export interface LockRows {
  storeId: string
  state: Pick<State, 'stores' | 'staff' | 'roles'>
}

/** Returns null on a device where nobody signs in with a PIN. */
export async function readLockRows(): Promise<LockRows | null> {
  const database = await openDatabase()
  const transaction = database.transaction(WORKSPACE_STORE)
  runningTransactions.add(transaction)
  const pieces = transaction.objectStore(WORKSPACE_STORE)
  const read = (...path: string[]) =>
    new Promise<unknown[]>((resolve, reject) => {
      // In a key range, an array sorts after all numbers, so this finds all pieces of a list.
      const request = pieces.getAll(IDBKeyRange.bound(path, [...path, []]))
      request.onsuccess = () => resolve(request.result.map((text) => JSON.parse(text)))
      request.onerror = () => reject(request.error)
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
    const ownStoreId = kind === 'device' ? storeId : shared === true ? state.stores[0]?.id : ''
    return ownStoreId && profile !== 'display' ? { storeId: ownStoreId, state } : null
  } finally {
    runningTransactions.delete(transaction)
    database.close()
  }
}
