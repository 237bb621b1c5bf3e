/** The app's part of an update: keeps two clients, and goes back to the old one if the new one doesn't start. */

interface Client {
  versionCode: number
  versionName: string
  /** Never draws its first page. */
  broken?: boolean
}

/** Time in which a new client has to draw its first page. */
const PATIENCE_MS = 30_000

export const newUpdateMemory = () => ({
  running: { versionCode: 1440, versionName: '1.1440' } as Client,
  /** The previous client, until the new one has drawn its page. */
  previous: null as Client | null,
  staged: null as Client | null,
  /** Version codes of clients that did not start. */
  refused: [] as number[],
  patience: PATIENCE_MS,
})
type UpdateMemory = ReturnType<typeof newUpdateMemory>

export function createUpdates(memory: UpdateMemory, emit: (detail: object) => void, restart: () => void) {
  const startedAt = Date.now()
  const isOnTrial = memory.previous !== null
  /** The server's client for the app; a test puts a newer one here. */
  const shelf = { client: null as Client | null }

  function switchClient(client: Client | null, previous: Client | null) {
    if (!client) return { ok: false, error: 'Nothing is staged' }
    Object.assign(memory, { running: client, previous, staged: null })
    setTimeout(restart)
    return { ok: true }
  }

  function revertIfStuck(): void {
    if (!isOnTrial || !memory.previous || Date.now() - startedAt < memory.patience) return
    memory.refused.push(memory.running.versionCode)
    switchClient(memory.previous, null)
  }

  const operations = {
    updateStatus: () => ({ ok: true, versionCode: 1440, versionName: '1.1440', canInstall: true, silent: true }),
    bundleStatus: () => ({ ok: true, nativeHash: '5f0a1c3be8d24796', pending: memory.staged?.versionCode ?? 0 }),
    bundleCheck() {
      const { client } = shelf
      if (client && client.versionCode > memory.running.versionCode && !memory.refused.includes(client.versionCode)) {
        memory.staged = client
        setTimeout(emit, 0, { state: 'bundle-ready', versionName: client.versionName })
      }
      return { ok: true }
    },
    bundleApply: () => switchClient(memory.staged, memory.running),
    bundleHealthy() {
      memory.previous = null
      return { ok: true }
    },
    installUpdate() {
      for (const [turn, state] of ['downloading', 'verifying', 'installing', 'success'].entries()) {
        setTimeout(emit, turn * 500, { state, progress: 40 })
      }
      return { ok: true }
    },
  }
  return { operations, revertIfStuck, shelf }
}
