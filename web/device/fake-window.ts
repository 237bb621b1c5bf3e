/*
 * Gives tests a real sync engine without a screen. `UNSEEN` fills the engine's dependencies with
 * the shop's real command rules and callbacks that do nothing, and `openWindow` adds storage, a
 * scripted server and a record of what happened. The engine reads and replaces its workspace
 * through `screen`, so a test sees each change there.
 */
import { applyWithCatalog, buildCatalogSnapshot } from '../../shared/catalogue/snapshot.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { EnvelopeStorage } from './storage.ts'
import { createSync, type SyncDeps } from './sync.ts'

/** The sync engine of a window that shows nothing, for tests. */
export const UNSEEN = {
  apply: (state, command, snapshot) => applyWithCatalog(state, command, snapshot, applyCommand),
  buildSnapshot: buildCatalogSnapshot,
  keepVersions: () => [],
  onStatus: () => undefined,
  onRender: () => undefined,
  onError: () => undefined,
  onExternalWrite: () => undefined,
  toast: () => undefined,
  errorText: (error) => (error as Error).message,
  now: () => new Date().toISOString(),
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
      // Paths are matched exactly. Without an entry, or if the entry returns nothing, the engine
      // hears that nothing has changed.
      return answers[path]?.(body) ?? { notModified: true }
    },
    onRender: () => {
      screen.rendered += 1
    },
    toast: (text) => screen.toasts.push(text),
  })
  return { ...engine, screen, asked }
}
