import type { PlainObject } from '../../../shared/core/validate.ts'
import { buildCatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { NOON } from '../../../shared/testing/shop.ts'
import { applyHere } from '../../client/apply-here.ts'
import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createMemoryDatabases } from '../store/memory-storage.ts'
import { createStorage, type EnvelopeStorage } from '../store/storage.ts'
import { writeWorkspace } from '../store/stored-workspace.ts'
import { createTransport } from '../transport.ts'
import { createSync, type SyncDeps } from './sync.ts'

/** An hour after what tests send, whatever day they run on: what a colleague held then is free. */
const LATER = new Date(Date.parse(NOON) + 3_600_000).toISOString()

/** The sync engine of a window that shows nothing, for tests. */
export const UNSEEN = {
  apply: applyHere,
  buildSnapshot: buildCatalogSnapshot,
  keepVersions: () => [],
  onStatus: () => undefined,
  onRender: () => undefined,
  onError: () => undefined,
  onExternalWrite: () => undefined,
  toast: () => undefined,
  errorText: (error) => (error as Error).message,
  now: () => LATER,
  isPaying: () => false,
  channel: null,
} satisfies Partial<SyncDeps>

/** One window on a stored workspace; `answers` is the server, by path. */
export async function openWindow(storage: EnvelopeStorage, answers: Record<string, (body?: unknown) => unknown> = {}) {
  const asked: Array<{ path: string; body: unknown; options: unknown }> = []
  const screen = { envelope: await storage.load(), rendered: 0, toasts: [] as string[] }
  const engine = createSync({
    ...UNSEEN,
    storage,
    getEnvelope: () => screen.envelope,
    setEnvelope: (next) => {
      screen.envelope = next
    },
    request: async (_method, path, body, options) => {
      asked.push({ path, body, options })
      return answers[path]?.(body) ?? { notModified: true }
    },
    onRender: () => {
      screen.rendered += 1
    },
    toast: (text) => screen.toasts.push(text),
  })
  return { ...engine, screen, asked }
}

/** A till at a shop server, as its owner opens it. */
export async function openSyncingTill(id: string, fetch: typeof globalThis.fetch, token: string, now: () => string) {
  const till = { offline: false, envelope: null as Envelope | null }
  const { request } = createTransport({
    fetch: async (...asked) => {
      if (till.offline) throw new TypeError('Failed to fetch')
      return fetch(...asked)
    },
  })
  const ask = (method: string, path: string, body?: object) =>
    request(method, path, body, 'http://shop', { forms: ['recent'] })
  await ask('POST', '/api/session', { token })
  const { state, etag: pullTag, ...more } = (await ask('GET', '/api/bootstrap')) as PlainObject
  const workspace = { version: 1, state, outbox: [], deviceId: id, pullTag, ...more } as unknown as Envelope
  const databases = createMemoryDatabases((entries) => writeWorkspace(entries, workspace, null))
  const storage = createStorage({ bridge: createBridge({}), databases })
  till.envelope = await storage.load()
  const engine = createSync({
    ...UNSEEN,
    storage,
    now,
    request: (method, path, body, options) => request(method, path, body, 'http://shop', options),
    getEnvelope: () => till.envelope,
    setEnvelope: (next) => {
      till.envelope = next
    },
  })
  return { id, till, engine }
}
