import { omitEmpty } from '../../../shared/core/json.ts'
import type { State } from '../../../shared/state/model.ts'
import { pricingState, saysTheSame } from '../../../shared/state/snapshot.ts'
import { changesCatalog, isOwnVersion } from '../../../shared/wire/catalogue-changes.ts'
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
import { sharing } from './sharing.ts'

/**
 * What must not have changed while an answer was under way: it belongs to the workspace and the sign-in that asked for
 * it, and it lacks whatever another window has pushed meanwhile.
 */
export function pullMark({ deviceId, demo, principal, lastSync }: Envelope): string {
  return JSON.stringify([deviceId, demo === true, principal?.kind, principal?.staffId, lastSync])
}

/** Refusals without those that the server took after all, when another window had sent the same command too. */
function stillRefused({ rejected }: Envelope, { audit = [] }: State): RejectedRow[] | undefined {
  return rejected?.filter(({ id, command }) => !audit.some((row) => row.id === id && row.deviceId === command.deviceId))
}

/**
 * Whose device this is now. An owner who connects a till anew types the only key they know, that of the whole business:
 * the till stays one all the same, or everybody at it would work as the owner, without a PIN.
 */
function principalNow({ principal }: Envelope, pulled: Principal | undefined): Principal | undefined {
  return principal?.kind === 'device' && pulled?.kind === 'owner' ? principal : (pulled ?? principal)
}

/** The workspace rebuilt on the pulled state, which always wins. */
export function rebuilt(
  latest: Envelope,
  answer: PullAnswer & { state: State },
  at: string,
  rules: EngineRules,
  ofRoom = NONE_KNOWN,
): Envelope {
  const ids = knownWith(ofRoom, latest, answer.state)
  // Only our own server names its shop, and somebody else's may have taken its place.
  const { shop: _, ...envelope } = prunePeers(latest, ids)
  const principal = principalNow(envelope, answer.principal)
  const { receiptPrefix = envelope.receiptPrefix } = answer
  const pulled = keepFetched(sharing(envelope.state, answer.state), envelope.state)
  const started = answer.catalogVersion ?? envelope.catalogVersion
  const { state, catalogVersion, conflicts } = rebase(envelope, pulled, started, rules.apply, ids.known)
  // The server's name for a catalogue says all of it, unless a change of this device's own stands on top.
  const named = envelope.catalogSnapshots?.[answer.catalogVersion ?? '']
  const known = !envelope.outbox.some(changesCatalog) && saysTheSame(named?.items ?? [], state.items) && named
  // Sales have gone by its name: it gets new items, and other prices only once the server has the change.
  const own = isOwnVersion(catalogVersion) ? envelope.catalogSnapshots?.[catalogVersion ?? ''] : null
  const rejected = stillRefused(envelope, pulled)
  const prefix = prefixOf({ ...envelope, ...(receiptPrefix && { receiptPrefix }) })
  return {
    ...envelope,
    // A server put back from an older copy lacks sales whose numbers are on paper already.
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
      known || rules.buildSnapshot(pricingState(state, own)),
    ),
  }
}
