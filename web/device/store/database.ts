/** The browser's database that holds the workspace of this device. */

const DATABASE = 'tobrena-pos-v1'
export const WORKSPACE = 'workspace'

export function openDatabase(databases: IDBFactory = globalThis.indexedDB): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = databases.open(DATABASE, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(WORKSPACE)
    request.onerror = () => reject(request.error)
    request.onsuccess = () => resolve(request.result)
  })
}
