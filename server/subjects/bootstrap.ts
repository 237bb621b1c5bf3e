import { profileProjection } from '../../shared/access/device-profile.ts'
import { withLedgerOfShops } from '../../shared/accounts/own-shops.ts'
import { diffJson } from '../../shared/core/changes.ts'
import { runHooks } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { answer, type Call, EVERY_DEVICE, type Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import { programVersion } from '../versions.ts'
import { createPinMarks, ofShops, readShops, withBooksOf } from '../views.ts'
import { countedFrom, firstDays, type TillWindow, windowStart } from '../window.ts'
import { selfOf } from './device-profiles.ts'
import { prefixOf } from './devices.ts'
import { createNumbersView } from './history.ts'
import type { Makers } from './makers.ts'
import { withReferences } from './media.ts'
import { createPrepaidView } from './prepaid.ts'
import { createDuesView, withAccounts } from './receivables.ts'
import { soughtBy } from './sought-customers.ts'
import { withoutEarnings } from './team.ts'

/** Gives the state as one party may see it, and remembers what it read of the years. */
function createView(shop: Shop, windowOf: TillWindow) {
  const seenBy = createPinMarks(shop)
  const withDues = createDuesView(shop)
  const withPrepaid = createPrepaidView(shop)
  const withNumbers = createNumbersView(shop)

  return function viewFor(principal: Principal, days: number): State {
    const { kind, deviceId, storeId } = principal
    const shops = readShops(shop, principal)
    const owed = shops
      ? withLedgerOfShops(shop.state, windowOf(shops, days), shops, ofShops(shop.state, shops))
      : withDues(windowOf(null, days))
    const known = withPrepaid(owed, principal, shops)
    const books = withNumbers(shops ? withBooksOf(shop.state, known, shops) : known)
    const team = { ...books, staff: books.staff.map((member) => seenBy(principal, member)) }
    const recent = withoutEarnings(shop, principal, team)
    if (kind !== 'device' || !deviceId) return recent
    const ofTill = withAccounts(shop.state, recent, storeId ?? MAIN_STORE)
    const view = runHooks('projection.device', ofTill, ofTill, { storeId: storeId ?? null })
    return profileProjection(view, principal.profile, soughtBy(shop, deviceId).ids)
  }
}

const TAG_LENGTH = 8
/** Rows that a till reads in one step. */
const PIECE = 200
/** Answers of one party that the next one may build on: it may have several windows. */
const KEPT_VIEWS = 4

/** The answer's long lists on lines of their own, some rows on each. */
function inPieces({ state, ...rest }: { state: State }): string {
  const lines: string[] = []
  const short = Object.entries(state).map(([list, rows]) => {
    if (!Array.isArray(rows) || rows.length <= PIECE) return [list, rows]
    for (let at = 0; at < rows.length; at += PIECE)
      lines.push(JSON.stringify({ list, rows: rows.slice(at, at + PIECE) }))
    return [list, []]
  })
  return [JSON.stringify({ ...rest, pieces: lines.length, state: Object.fromEntries(short) }), ...lines].join('\n')
}

export function bootstrapRoutes(shop: Shop, windowOf: TillWindow, makers: Makers): Routes {
  const viewFor = createView(shop, windowOf)
  // A newer program may tell the same state in another way: a till asks for that once.
  const program = programVersion().slice(0, TAG_LENGTH)
  /** What each party was told last: the next answer holds only what changed since. */
  const views = new Map<string, Array<{ tag: string; state: State }>>()
  /** How many changes stood behind each tag that was given since the start. */
  const given = new Map<string, number>()

  function bootstrap(call: Call): unknown {
    const { query } = call
    const principal = selfOf(shop, call.principal)
    const receiptPrefix = principal.kind === 'device' && principal.deviceId && prefixOf(shop, principal.deviceId)
    const party = [principal.kind, principal.deviceId, principal.staffId, principal.profile].filter(Boolean).join('.')
    const days = call.forms.includes('recent') ? Math.min(shop.historyDays, firstDays(shop)) : shop.historyDays
    const { turn } = soughtBy(shop, principal.deviceId)
    const view = [windowStart(countedFrom(shop, days), days), days, party, turn].join('.')
    const etag = [shop.id, program, shop.version, view].join('.')
    const tag = query.get('since') ?? call.tag
    const known = given.get(tag)
    const upToDate = known !== undefined && tag.endsWith(view) && makers.madeAllSince(call, known)
    if (tag === etag || upToDate) return query.has('since') ? { notModified: true } : answer(304, null)
    const told = views.get(party) ?? []
    const state = told.find((view) => view.tag === etag)?.state ?? viewFor(principal, days)
    const before = call.forms.includes('changes') && told.find((view) => view.tag === tag)?.state
    const about = {
      principal,
      shop: shop.id,
      catalogVersion: `shop:${shop.catalogVersion}`,
      etag,
      ...(receiptPrefix && { receiptPrefix }),
    }
    const body = before
      ? JSON.stringify({ ...about, changes: diffJson(before, state) ?? { in: {} } })
      : call.forms.includes('pieces')
        ? inPieces({ ...about, state })
        : JSON.stringify({ ...about, state })
    views.set(party, [{ tag: etag, state }, ...told.filter((view) => view.tag !== etag)].slice(0, KEPT_VIEWS))
    given.set(etag, shop.changes)
    return { status: 200, content: withReferences(shop.photos, body, state.settings), headers: { etag: `"${etag}"` } }
  }

  return { 'GET /api/bootstrap': [['owner', 'staff', ...EVERY_DEVICE], bootstrap] }
}
