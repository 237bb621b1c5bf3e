const DATABASE = 'tobrena-pos-v1'
export const WORKSPACE_STORE = 'workspace'

export function openDatabase(databases: IDBFactory = globalThis.indexedDB): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = databases.open(DATABASE, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(WORKSPACE_STORE)
    request.onerror = () => reject(request.error)
    request.onsuccess = () => resolve(request.result)
  })
}
