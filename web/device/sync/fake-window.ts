/*
 * Builds sync engines for tests, with storage in memory and a plain object in place of the client
 * that holds the envelope. `openWindow` works on storage that the caller passes in, answers
 * requests from a table and records them, so several windows can share one storage.
 * `openSyncingTill` talks to a server through the real transport instead: it signs in, stores the
 * downloaded workspace and starts the engine on it. In both, the engine reads and replaces the
 * envelope through the getter and setter, so tests see its latest state on `screen` or `till`.
 */
import type { PlainObject } from '../../../shared/core/validate.ts'
import { buildCatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { NOON } from '../../../shared/testing/shop.ts'
import { applyOnDevice } from '../../client/apply-on-device.ts'
import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createMemoryDatabases } from '../store/memory-storage.ts'
import { createStorage, type EnvelopeStorage } from '../store/storage.ts'
import { writeWorkspace } from '../store/stored-workspace.ts'
import { createTransport } from '../transport.ts'
import { createSync, type SyncDeps } from './sync.ts'

/** An hour after the commands of the tests, so that claims of colleagues have expired. */
const LATER = new Date(Date.parse(NOON) + 3_600_000).toISOString()

/** Dependencies of a sync engine without a screen. */
export const UNSEEN = {
  apply: applyOnDevice,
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

/** Opens a window on a stored workspace. `answers` holds the server's answers by path. */
export async function openWindow(storage: EnvelopeStorage, answers: Record<string, (body?: unknown) => unknown> = {}) {
  // Requests are noted in the order they were made, including those without a prepared answer.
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
      // A path without an answer, or whose answer is null or undefined, counts as unchanged, so a
      // test lists only the paths it cares about.
      return answers[path]?.(body) ?? { notModified: true }
    },
    onRender: () => {
      screen.rendered += 1
    },
    toast: (text) => screen.toasts.push(text),
  })
  return { ...engine, screen, asked }
}

/** Opens a till that is signed in with the owner's token. */
export async function openSyncingTill(id: string, fetch: typeof globalThis.fetch, token: string, now: () => string) {
  const till = { offline: false, envelope: null as Envelope | null }
  const { request } = createTransport({
    fetch: async (...args) => {
      // Browsers' fetch also rejects with a TypeError when the network is down. The flag is read
      // at each request, so a test can switch it between two syncs.
      if (till.offline) throw new TypeError('Failed to fetch')
      return fetch(...args)
    },
  })
  const ask = (method: string, path: string, body?: object) =>
    request(method, path, body, 'http://shop', { forms: ['recent'] })
  // The session has to exist before the bootstrap is asked for. Both go through the same
  // `request`, and so through the same `fetch`, which has to keep the sign-in.
  await ask('POST', '/api/session', { token })
  const { state, etag: pullTag, ...more } = (await ask('GET', '/api/bootstrap')) as PlainObject
  const workspace = { version: 1, state, outbox: [], deviceId: id, pullTag, ...more } as unknown as Envelope
  const databases = createMemoryDatabases((entries) => writeWorkspace(entries, workspace, null))
  const storage = createStorage({ bridge: createBridge({}), databases })
  // Loaded from storage rather than taken from `workspace`, so the engine starts with what was
  // really stored.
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
