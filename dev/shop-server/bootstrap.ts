import { profileProjection } from '../../shared/access/device-profile.ts'
import { runHooks } from '../../shared/state/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Principal } from '../../web/device/envelope.ts'
import { type Answer, answer, type Call, type Routes } from './call.ts'
import { prefixOf } from './devices.ts'
import { recentState, windowStart } from './history.ts'
import { withReferences } from './media.ts'
import type { Shop } from './shop.ts'

/** The state as one party may see it. */
function viewFor(shop: Shop, { kind, deviceId, storeId }: Principal): State {
  const recent = recentState(shop.state, shop.now(), shop.historyDays)
  if (kind !== 'device' || !deviceId) return recent
  const view = runHooks('projection.device', recent, recent, { storeId: storeId ?? null })
  return profileProjection(view, shop.devices.get(deviceId)?.profile)
}

export function bootstrapRoutes(shop: Shop): Routes {
  /** The last answer of each party: most pulls find nothing new. */
  const answers = new Map<string, { tag: string; answer: Answer }>()

  function bootstrap({ principal, tag, query }: Call): unknown {
    const receiptPrefix = principal.kind === 'device' && principal.deviceId && prefixOf(shop, principal.deviceId)
    const party = [principal.kind, principal.deviceId, principal.staffId].filter(Boolean).join('.')
    const etag = [shop.id, shop.changes, shop.lastCommand, windowStart(shop.now(), shop.historyDays), party].join('.')
    if (query.get('since') === etag) return { notModified: true }
    if (tag === etag) return answer(304, null)
    const known = answers.get(party)
    if (known?.tag === etag) return known.answer
    const body = JSON.stringify({
      state: viewFor(shop, principal),
      principal,
      catalogVersion: `shop:${shop.catalogVersion}`,
      etag,
      ...(receiptPrefix && { receiptPrefix }),
    })
    const made: Answer = { status: 200, content: withReferences(shop.photos, body), headers: { etag: `"${etag}"` } }
    answers.set(party, { tag: etag, answer: made })
    return made
  }

  return { 'GET /api/bootstrap': [['owner', 'device', 'staff'], bootstrap] }
}
