import { omitEmpty } from '../../../shared/core/json.ts'
import { freezesPrices } from '../../../shared/state/snapshot.ts'
import { isLocalVersion } from '../../../shared/wire/catalogue-changes.ts'
import { t } from '../../i18n.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { randomId } from '../random-id.ts'
import { pendingForServer } from '../refused/quarantine.ts'
import { createTurns } from '../turns.ts'
import type { EnvelopeStorage } from './storage.ts'

/** A whole workspace (null signs out), or a change of the latest one. */
export type NextEnvelope = Envelope | null | ((envelope: Envelope) => Envelope | null)

export type WindowChannel = Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>

export interface WritesDeps {
  storage: EnvelopeStorage
  getEnvelope(): Envelope | null
  setEnvelope(envelope: Envelope | null): void
  /** Returns the catalogue versions that open baskets need. */
  keepVersions(): readonly (string | null | undefined)[]
  onExternalWrite(): void
  /** Called if another window signed out, or opened another workspace. */
  onWorkspaceLost(): void
  /** Connects the windows of a device. Null in the Android app, which has only one. */
  channel: WindowChannel | null
}

export function unionById<T extends { id: string }>(first: readonly T[] = [], second: readonly T[] = []): T[] {
  const ids = new Set(first.map((row) => row.id))
  return [...first, ...second.filter((row) => !ids.has(row.id))]
}

/** False if one of them doesn't name its shop. */
export const isOtherShop = (a: { shop?: string } | null, b: { shop?: string } | null | undefined): boolean =>
  Boolean(a?.shop && b?.shop) && a?.shop !== b?.shop

const canInherit = (next: Envelope | null, stored: StoredEnvelope): boolean =>
  Boolean(next?.state && stored?.state && !next.demo && !stored.demo && next.deviceId) &&
  next?.deviceId === stored?.deviceId &&
  !isOtherShop(next, stored)

/** Signing in again on the same device keeps its queue. Another device, a demo or practice never inherits it. */
export function mergeStoredQueues(next: Envelope | null, stored: StoredEnvelope): Envelope | null {
  if (!next || !stored || !canInherit(next, stored)) return next
  const rejected = unionById(stored.rejected, next.rejected)
  const { serverApplied, sent, putBack, sentAgain, sentNumbers, endedLines, relay } = stored
  return {
    ...omitEmpty({ sentNumbers, serverApplied, sent, putBack, sentAgain, endedLines, relay }),
    ...next,
    // Queued sales keep their prices.
    catalogSnapshots: { ...stored.catalogSnapshots, ...next.catalogSnapshots },
    outbox: unionById(stored.outbox, next.outbox),
    // The next pull brings the whole state. A partial one omits what this device sent, which the new state may lack.
    pullTag: null,
    ...(rejected.length && { rejected }),
  }
}

/** Drops catalogues that no queued or refused sale and no basket needs. */
export function pruneCatalogSnapshots(
  envelope: Envelope,
  versions: readonly (string | null | undefined)[] = [],
): Envelope {
  const shopVersion = isLocalVersion(envelope.catalogVersion) ? envelope.shopCatalogue : undefined
  const needed = new Set([envelope.catalogVersion, shopVersion, envelope.cart?.basketCatalogVersion, ...versions])
  const refused = (envelope.rejected ?? []).map(({ command }) => command)
  for (const { type, catalogVersion } of [...(envelope.outbox ?? []), ...refused]) {
    if (freezesPrices(type)) needed.add(catalogVersion)
  }
  const all = Object.entries(envelope.catalogSnapshots ?? {})
  const kept = all.filter(([version]) => needed.has(version))
  return kept.length === all.length ? envelope : { ...envelope, catalogSnapshots: Object.fromEntries(kept) }
}

export const isSameWorkspace = (a: Envelope, b: Envelope) =>
  a.deviceId === b.deviceId && Boolean(a.demo) === Boolean(b.demo)

/** The only writer of the workspace in this window. Writes run one after the other, each on the latest stored copy. */
export function createWrites(deps: WritesDeps) {
  const { storage, getEnvelope, setEnvelope, channel } = deps
  const tab = randomId('tab')
  const { inTurn } = createTurns()

  async function reload(): Promise<void> {
    setEnvelope(await storage.load())
  }

  /**
   * Returns the copy to change: the stored one if another window wrote it, or the one in memory. Null if the workspace
   * was signed out or replaced, since a write would bring it back or change the wrong one.
   */
  function latestEnvelope(stored: StoredEnvelope): Envelope | null {
    const current = getEnvelope()
    if (!current || stored === null) return null
    if (!stored?.state) return current
    return isSameWorkspace(stored, current) ? stored : null
  }

  const persist = (next: NextEnvelope): Promise<void> =>
    inTurn(async () => {
      let isLost = false
      const failAsLost = (message: string): never => {
        isLost = true
        throw new Error(message)
      }
      const transform = (stored?: StoredEnvelope): Envelope | null => {
        if (typeof next === 'function') {
          const envelope = latestEnvelope(stored) ?? failAsLost(t('sync.workspaceClosed'))
          return withWriteId(next(envelope))
        }
        // The till may have been set up and used while a sign-in or a demo was loading.
        const count = next && !canInherit(next, stored) ? pendingForServer(stored ?? null) : 0
        return count ? failAsLost(t('sync.workspaceWaits', { count })) : withWriteId(mergeStoredQueues(next, stored))
      }
      const options = { fresh: typeof next !== 'function' }
      try {
        setEnvelope(await storage.update(getEnvelope()?.writeId, transform, options))
      } catch (error) {
        if (isLost) {
          await reload()
          deps.onWorkspaceLost()
        }
        throw error
      }
      channel?.postMessage({ type: 'written', tab })
    })

  function withWriteId(next: Envelope | null): Envelope | null {
    return next && { ...pruneCatalogSnapshots(next, deps.keepVersions()), writeId: randomId('w') }
  }

  /** Loads what another window wrote. Returns whether there was anything. */
  const refresh = (): Promise<boolean> =>
    inTurn(async () => {
      const stamp = await storage.stamp()
      if (stamp === undefined || stamp === (getEnvelope()?.writeId ?? null)) return false
      const stored = await storage.load()
      // After a sign-out, the stamp is null. A write id without a workspace means that the store was emptied between
      // the two reads.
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
