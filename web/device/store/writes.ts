import { omitEmpty } from '../../../shared/core/json.ts'
import { freezesPrices } from '../../../shared/state/snapshot.ts'
import { isOwnVersion } from '../../../shared/wire/catalogue-changes.ts'
import { t } from '../../i18n.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { randomId } from '../random-id.ts'
import { pendingForServer } from '../refused/quarantine.ts'
import { createTurns } from '../turns.ts'
import type { EnvelopeStorage } from './storage.ts'

/** What a write gives: a whole workspace (`null` signs out), or the change to make to the latest one. */
export type NextEnvelope = Envelope | null | ((envelope: Envelope) => Envelope | null)

export type WindowChannel = Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>

export interface WritesDeps {
  storage: EnvelopeStorage
  getEnvelope(): Envelope | null
  setEnvelope(envelope: Envelope | null): void
  /** Versions of the catalogue that an open basket still needs. */
  keepVersions(): readonly (string | null | undefined)[]
  onExternalWrite(): void
  /** This window's workspace is gone: another one signed out, or opened another. */
  onWorkspaceLost(): void
  /** Where the windows of one device hear of each other; the Android app has only one. */
  channel: WindowChannel | null
}

export function unionById<T extends { id: string }>(first: readonly T[] = [], second: readonly T[] = []): T[] {
  const known = new Set(first.map((row) => row.id))
  return [...first, ...second.filter((row) => !known.has(row.id))]
}

/** Whether both name their shop, and not the same one. */
export const isElsewhere = (a: { shop?: string } | null, b: { shop?: string } | null | undefined): boolean =>
  Boolean(a?.shop && b?.shop) && a?.shop !== b?.shop

const inherits = (next: Envelope | null, stored: StoredEnvelope): boolean =>
  Boolean(next?.state && stored?.state && !next.demo && !stored.demo && next.deviceId) &&
  next?.deviceId === stored?.deviceId &&
  !isElsewhere(next, stored)

/** A sign-in again on the same device keeps what still waits; another device, the demo or training never inherits it. */
export function mergeStoredQueues(next: Envelope | null, stored: StoredEnvelope): Envelope | null {
  if (!next || !stored || !inherits(next, stored)) return next
  const rejected = unionById(stored.rejected, next.rejected)
  const { serverApplied, sent, putBack, sentAgain, sentNumbers, endedLines, relay } = stored
  return {
    ...omitEmpty({ sentNumbers, serverApplied, sent, putBack, sentAgain, endedLines, relay }),
    ...next,
    // A waiting sale keeps the prices it was rung up with.
    catalogSnapshots: { ...stored.catalogSnapshots, ...next.catalogSnapshots },
    outbox: unionById(stored.outbox, next.outbox),
    // The next pull brings all: the server leaves out what this device sent, and the new state may lack just that.
    pullTag: null,
    ...(rejected.length && { rejected }),
  }
}

/** Drops the frozen catalogues that no waiting or refused sale, open basket or new basket needs. */
export function pruneCatalogSnapshots(
  envelope: Envelope,
  versions: readonly (string | null | undefined)[] = [],
): Envelope {
  const before = isOwnVersion(envelope.catalogVersion) ? envelope.shopCatalogue : undefined
  const needed = new Set([envelope.catalogVersion, before, envelope.cart?.basketCatalogVersion, ...versions])
  const refused = (envelope.rejected ?? []).map(({ command }) => command)
  for (const { type, catalogVersion } of [...(envelope.outbox ?? []), ...refused]) {
    if (freezesPrices(type)) needed.add(catalogVersion)
  }
  const all = Object.entries(envelope.catalogSnapshots ?? {})
  const kept = all.filter(([version]) => needed.has(version))
  return kept.length === all.length ? envelope : { ...envelope, catalogSnapshots: Object.fromEntries(kept) }
}

export const sameWorkspace = (a: Envelope, b: Envelope) =>
  a.deviceId === b.deviceId && Boolean(a.demo) === Boolean(b.demo)

/** The only writer of the workspace in this window: one write at a time, each on the latest stored copy. */
export function createWrites(deps: WritesDeps) {
  const { storage, getEnvelope, setEnvelope, channel } = deps
  const tab = randomId('tab')
  const { inTurn } = createTurns()

  async function takeOver(): Promise<void> {
    setEnvelope(await storage.load())
  }

  /**
   * The copy that a change is made to: what another window stored since, else the one in memory. A workspace that was
   * signed out, or replaced by another, is never changed: it would come back, or get what belongs elsewhere.
   */
  function latest(stored: StoredEnvelope): Envelope | null {
    const own = getEnvelope()
    if (!own || stored === null) return null
    if (!stored?.state) return own
    return sameWorkspace(stored, own) ? stored : null
  }

  const persist = (next: NextEnvelope): Promise<void> =>
    inTurn(async () => {
      let lost = false
      const lose = (message: string): never => {
        lost = true
        throw new Error(message)
      }
      const transform = (stored?: StoredEnvelope): Envelope | null => {
        if (typeof next === 'function') {
          const envelope = latest(stored) ?? lose(t('sync.workspaceClosed'))
          return finished(next(envelope))
        }
        // A sign-in that answers late, or a demo, may meet a till that was set up and has sold meanwhile.
        const count = next && !inherits(next, stored) ? pendingForServer(stored ?? null) : 0
        return count ? lose(t('sync.workspaceWaits', { count })) : finished(mergeStoredQueues(next, stored))
      }
      const options = { fresh: typeof next !== 'function' }
      try {
        setEnvelope(await storage.update(getEnvelope()?.writeId, transform, options))
      } catch (error) {
        if (lost) {
          await takeOver()
          deps.onWorkspaceLost()
        }
        throw error
      }
      channel?.postMessage({ type: 'written', tab })
    })

  function finished(next: Envelope | null): Envelope | null {
    return next && { ...pruneCatalogSnapshots(next, deps.keepVersions()), writeId: randomId('w') }
  }

  /** Takes over what another window wrote; true when there was something. */
  const refresh = (): Promise<boolean> =>
    inTurn(async () => {
      const stamp = await storage.stamp()
      if (stamp === undefined || stamp === (getEnvelope()?.writeId ?? null)) return false
      const stored = await storage.load()
      // Only a sign-out leaves a stamp without a workspace; a store that the browser emptied has none.
      if (!stored?.state && stamp !== null) return false
      setEnvelope(stored)
      return true
    })

  channel?.addEventListener('message', ({ data }) => {
    if (data?.type === 'written' && data.tab !== tab) deps.onExternalWrite()
  })

  return { persist, refresh }
}

export type Writes = ReturnType<typeof createWrites>
