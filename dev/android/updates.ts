/** The app's part of an update: it keeps two clients, and goes back to the old one where the new one doesn't start. */

interface Client {
  versionCode: number
  versionName: string
  /** It never gets as far as drawing its page. */
  broken?: boolean
}

/** As long as a new client may take to draw its first page. */
const PATIENCE_MS = 30_000

export const newUpdateMemory = () => ({
  running: { versionCode: 1440, versionName: '1.1440' } as Client,
  /** The one before, until the new one has proved itself. */
  before: null as Client | null,
  staged: null as Client | null,
  /** Those that did not start. */
  refused: [] as number[],
  patience: PATIENCE_MS,
})
type UpdateMemory = ReturnType<typeof newUpdateMemory>

export function createUpdates(memory: UpdateMemory, tell: (detail: object) => void, restart: () => void) {
  const startedAt = Date.now()
  const isNew = memory.before !== null
  /** What the server has for the app; whoever plays it puts a newer one here. */
  const shelf = { client: null as Client | null }

  function start(client: Client | null, before: Client | null) {
    if (!client) return { ok: false, error: 'Nothing is staged' }
    Object.assign(memory, { running: client, before, staged: null })
    setTimeout(restart)
    return { ok: true }
  }

  function work(): void {
    if (!isNew || !memory.before || Date.now() - startedAt < memory.patience) return
    memory.refused.push(memory.running.versionCode)
    start(memory.before, null)
  }

  const operations = {
    updateStatus: () => ({ ok: true, versionCode: 1440, versionName: '1.1440', canInstall: true, silent: true }),
    bundleStatus: () => ({ ok: true, nativeHash: '5f0a1c3be8d24796', pending: memory.staged?.versionCode ?? 0 }),
    bundleCheck() {
      const { client } = shelf
      if (client && client.versionCode > memory.running.versionCode && !memory.refused.includes(client.versionCode)) {
        memory.staged = client
        setTimeout(tell, 0, { state: 'bundle-ready', versionName: client.versionName })
      }
      return { ok: true }
    },
    bundleApply: () => start(memory.staged, memory.running),
    bundleHealthy() {
      memory.before = null
      return { ok: true }
    },
    installUpdate() {
      for (const [turn, state] of ['downloading', 'verifying', 'installing', 'success'].entries()) {
        setTimeout(tell, turn * 500, { state, progress: 40 })
      }
      return { ok: true }
    },
  }
  return { operations, work, shelf }
}
