import { omitEmpty } from '../../../shared/core/json.ts'
import type { State } from '../../../shared/state/model.ts'
import { matchesFrozenItems, pricingState } from '../../../shared/state/snapshot.ts'
import { changesCatalog, isLocalVersion } from '../../../shared/wire/catalogue-changes.ts'
import type { PullAnswer } from '../../../shared/wire/exchange.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { receiptPrefix as prefixOf } from '../../../shared/wire/receipt-prefix.ts'
import type { EngineRules } from '../engine-rules.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { keepFetched } from '../fetched-receipts.ts'
import { withMoneyOf } from '../refused/quarantine.ts'
import { knownWith, NONE_KNOWN, prunePeers } from '../relay/layer.ts'
import { withSnapshot } from './enqueue.ts'
import { lastReceiptNumber } from './numbering.ts'
import { rebase } from './rebase.ts'
import { shareRows } from './share-rows.ts'

/**
 * An answer is only valid if this is the same as at its request: the workspace, the sign-in, and the last push, which
 * may be another window's.
 */
export function pullKey({ deviceId, demo, principal, lastSync }: Envelope): string {
  return JSON.stringify([deviceId, demo === true, principal?.kind, principal?.staffId, lastSync])
}

/** Drops refusals of commands that the server has accepted from another window. */
function stillRefused({ rejected }: Envelope, { audit = [] }: State): RejectedRow[] | undefined {
  return rejected?.filter(({ id, command }) => !audit.some((row) => row.id === id && row.deviceId === command.deviceId))
}

/**
 * Keeps a till a till if its owner reconnects it with the key of the whole business. Otherwise everybody there would
 * work as the owner, without a PIN.
 */
function principalAfter({ principal }: Envelope, pulled: Principal | undefined): Principal | undefined {
  return principal?.kind === 'device' && pulled?.kind === 'owner' ? principal : (pulled ?? principal)
}

/** Rebuilds the workspace on the pulled state, which always wins. */
export function rebuildWorkspace(
  latest: Envelope,
  answer: PullAnswer & { state: State },
  at: string,
  rules: EngineRules,
  knownBefore = NONE_KNOWN,
): Envelope {
  const knownIds = knownWith(knownBefore, latest, answer.state)
  // Only our own server names its shop, and a third-party server may have replaced it.
  const { shop: _, ...envelope } = prunePeers(latest, knownIds)
  const principal = principalAfter(envelope, answer.principal)
  const { receiptPrefix = envelope.receiptPrefix } = answer
  const pulled = keepFetched(shareRows(envelope.state, answer.state), envelope.state)
  const baseVersion = answer.catalogVersion ?? envelope.catalogVersion
  const { state, catalogVersion, conflicts } = rebase(envelope, pulled, baseVersion, rules.apply, knownIds.known)
  // The server's version identifies a whole catalogue, unless local changes are waiting.
  const serverSnapshot = envelope.catalogSnapshots?.[answer.catalogVersion ?? '']
  const currentSnapshot =
    !envelope.outbox.some(changesCatalog) &&
    matchesFrozenItems(serverSnapshot?.items ?? [], state.items) &&
    serverSnapshot
  // Sales already name this version, so it gets new items, but new prices only once the server has the change.
  const ownSnapshot = isLocalVersion(catalogVersion) ? envelope.catalogSnapshots?.[catalogVersion ?? ''] : null
  const rejected = stillRefused(envelope, pulled)
  const prefix = prefixOf({ ...envelope, ...(receiptPrefix && { receiptPrefix }) })
  return {
    ...envelope,
    // A server restored from an older copy lacks sales whose numbers are already printed.
    sentNumbers: [`${prefix}-${lastReceiptNumber(envelope, prefix)}`],
    state,
    lastSync: at,
    conflicts,
    ...withMoneyOf(envelope, conflicts),
    pullTag: answer.etag ?? null,
    ...omitEmpty({ rejected, shop: answer.shop, principal, receiptPrefix, catalogVersion }),
    catalogSnapshots: withSnapshot(
      envelope.catalogSnapshots,
      catalogVersion,
      currentSnapshot || rules.buildSnapshot(pricingState(state, ownSnapshot)),
    ),
  }
}
