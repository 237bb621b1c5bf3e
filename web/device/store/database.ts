const DATABASE = 'tobrena-pos-v1'
export const WORKSPACE_STORE = 'workspace'

/** Add a transaction while it runs, and remove it afterwards. */
export const runningTransactions = new Set<IDBTransaction>()

// Safari keeps a page that was left, for its Back button. There, a transaction never ends, and blocks all later pages.
globalThis.addEventListener?.('pagehide', ({ persisted }) => {
  for (const transaction of persisted ? runningTransactions : []) {
    try {
      transaction.abort()
    } catch {
      // It is already being committed.
    }
  }
})

/** The one that the database was last opened in. */
let frame: HTMLIFrameElement | undefined

function openIn(databases: IDBFactory): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = databases.open(DATABASE, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(WORKSPACE_STORE)
    request.onerror = () => reject(request.error)
    request.onsuccess = () => resolve(request.result)
  })
}

async function openInFrame(): Promise<IDBDatabase> {
  frame?.remove()
  frame = document.createElement('iframe')
  frame.hidden = true
  document.body.append(frame)
  return openIn((frame.contentWindow as Window).indexedDB)
}

/**
 * Safari ends the process that stores data, for example while an iPad is locked overnight. It connects the next one to
 * new frames, but not to pages that are already open.
 */
export async function openDatabase(databases: IDBFactory = globalThis.indexedDB): Promise<IDBDatabase> {
  try {
    return await openIn(databases)
  } catch (error) {
    return openInFrame().catch(() => {
      throw error
    })
  }
}
