/*
 * Answers a pull with the state its caller may see, under a tag that stands for the shop's
 * changes, the caller and the time window. `bootstrap` first looks for a reason to send nothing,
 * then for the party's last answer, and only then has `viewFor` build a new one. Both maps are
 * shared by all calls and start empty with the routes.
 */
import { profileProjection } from '../../shared/access/device-profile.ts'
import { runHooks } from '../../shared/state/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Principal } from '../../web/device/envelope.ts'
import { type Answer, answer, type Call, type Routes } from './call.ts'
import { prefixOf } from './devices.ts'
import { madeAllSince } from './makers.ts'
import { withReferences } from './media.ts'
import type { Shop } from './shop.ts'
import { createPinMarks, readShops, withBooksOf } from './views.ts'
import { createWindow, windowStart } from './window.ts'

/** The state as one party may see it. */
function viewFor(
  shop: Shop,
  principal: Principal,
  seenBy: ReturnType<typeof createPinMarks>,
  heldBy: ReturnType<typeof createWindow>,
): State {
  const { kind, deviceId, storeId } = principal
  const shops = readShops(shop, principal)
  const held = heldBy(shops)
  const books = shops ? withBooksOf(shop.state, held, shops) : held
  const recent = { ...books, staff: books.staff.map((member) => seenBy(principal, member)) }
  // Owners and staff get the state without the device hooks and the profile's projection.
  if (kind !== 'device' || !deviceId) return recent
  const view = runHooks('projection.device', recent, recent, { storeId: storeId ?? null })
  return profileProjection(view, shop.devices.get(deviceId)?.profile)
}

export function bootstrapRoutes(shop: Shop): Routes {
  const seenBy = createPinMarks(shop)
  const heldBy = createWindow(shop)
  /** The last answer of each party: most pulls find nothing new. */
  const answers = new Map<string, { tag: string; answer: Answer }>()
  /** How many changes stood behind each tag that was given since the start. */
  const given = new Map<string, number>()

  function bootstrap(call: Call): unknown {
    const { principal, query } = call
    const receiptPrefix = principal.kind === 'device' && principal.deviceId && prefixOf(shop, principal.deviceId)
    const party = [principal.kind, principal.deviceId, principal.staffId].filter(Boolean).join('.')
    // The window's start is in the tag, so an old tag stops matching once the window moves, even
    // without a change. It stands last together with the party, which lets `endsWith` check both.
    const view = [windowStart(shop.now(), shop.historyDays), party].join('.')
    const etag = [shop.id, shop.changes, shop.lastCommand, view].join('.')
    const tag = query.get('since') ?? call.tag
    const known = given.get(tag)
    // For example, a tag given at change 40 comes back at change 43: `known` is 40, and
    // `madeAllSince` decides whether the caller needs the rest. A tag from before a restart is
    // unknown here.
    const upToDate = known !== undefined && tag.endsWith(view) && madeAllSince(shop, call, known)
    if (tag === etag || upToDate) return query.has('since') ? { notModified: true } : answer(304, null)
    const last = answers.get(party)
    if (last?.tag === etag) return last.answer
    const body = JSON.stringify({
      state: viewFor(shop, principal, seenBy, heldBy),
      principal,
      catalogVersion: `shop:${shop.catalogVersion}`,
      etag,
      ...(receiptPrefix && { receiptPrefix }),
    })
    const made: Answer = { status: 200, content: withReferences(shop.photos, body), headers: { etag: `"${etag}"` } }
    // Replaces the party's older answer, so one body is kept for each party.
    answers.set(party, { tag: etag, answer: made })
    given.set(etag, shop.changes)
    return made
  }

  return { 'GET /api/bootstrap': [['owner', 'device', 'staff'], bootstrap] }
}
