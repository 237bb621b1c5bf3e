import { profileProjection } from '../../shared/access/device-profile.ts'
import { diffJson } from '../../shared/core/json-diff.ts'
import { sum } from '../../shared/core/money.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { runHooks } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, EVERY_DEVICE, jsonAnswer, type Routes } from '../call.ts'
import { dropExpired } from '../expired.ts'
import { jsonParts, type LongText, mapParts } from '../long-text.ts'
import { createMemo } from '../selections.ts'
import type { Shop } from '../shop.ts'
import { createStoreBooks } from '../store-books.ts'
import { programVersion } from '../versions.ts'
import { createPinMask, readableStoreIds } from '../views.ts'
import { startupDays, type TillWindow, windowEnd, windowStart } from '../window.ts'
import type { ChangeAuthors } from './change-authors.ts'
import { foundCustomers } from './customer-search.ts'
import { announceProfile } from './device-profiles.ts'
import { ensurePrefix } from './devices.ts'
import { createNumbersView } from './history.ts'
import { withPhotoReferences } from './media.ts'
import { createPrepaidView } from './prepaid.ts'
import { createAccountsView, createDuesReader } from './receivables.ts'
import { withoutEarnings } from './team.ts'

/** Builds the state as a caller may see it, and caches what it reads of old rows. */
export function createView(shop: Shop, windowOf: TillWindow) {
  const maskPin = createPinMask(shop)
  const remember = createMemo()
  const limitToStores = createStoreBooks(shop)
  const readDues = createDuesReader(shop)
  const withAccounts = createAccountsView()
  const withPrepaid = createPrepaidView(shop)
  const withNumbers = createNumbersView(shop)

  /** The rows of all shops that devices hold, selected once after each change. */
  function rowsOfShop(days: number): State {
    return remember(`rows ${days}`, [shop.version, windowStart(windowEnd(shop, days), days)], () => windowOf(days))
  }

  /** What all tills hold. */
  function viewOfShop(principal: Principal, days: number) {
    const rowsView = rowsOfShop(days)
    return remember(`${principal.kind === 'device'} ${days}`, [rowsView], () => {
      const { carryDues, balances } = readDues(rowsView)
      const duesView = { ...rowsView, history: { ...rowsView.history, carryDues } }
      return { view: withNumbers(withPrepaid(duesView, principal, null), null), balances }
    })
  }

  /** The books of some shops. */
  function viewOfStores(principal: Principal, storeIds: readonly string[], days: number): State {
    const rowsView = rowsOfShop(days)
    const booksView = limitToStores(rowsView, storeIds, readDues(rowsView))
    return withNumbers(withPrepaid(booksView, principal, storeIds), storeIds)
  }

  return function viewFor(principal: Principal, days: number): State {
    const { kind, deviceId, storeId } = principal
    const withoutSecrets = (view: State) =>
      withoutEarnings(shop, principal, { ...view, staff: view.staff.map((member) => maskPin(principal, member)) })
    const storeIds = readableStoreIds(shop, principal)
    if (storeIds) return withoutSecrets(viewOfStores(principal, storeIds, days))
    const { view: shopView, balances } = viewOfShop(principal, days)
    const callerView = withoutSecrets(shopView)
    if (kind !== 'device' || !deviceId) return callerView
    const tillView = withAccounts(callerView, storeId ?? MAIN_STORE, balances)
    const view = runHooks('projection.device', tillView, tillView, { storeId: storeId ?? null })
    return profileProjection(view, principal.profile, foundCustomers(shop, deviceId).ids)
  }
}

const TAG_LENGTH = 8
/** Tills parse this many rows at a time. */
const ROWS_PER_PIECE = 200
/** Per caller, since the owner's key and accounts are open in several browsers. */
const MAX_SAVED_VIEWS = 4
/** Covers a weekend. Each view holds on to a month of rows, and many callers never come back. */
const VIEWS_MS = 3 * DAY_MS

interface SavedView {
  tag: string
  /** The session of the browser that it was sent to. */
  token: string
  state: State
  /** The shop's `changes` at that time. */
  changes: number
}

/** Splits long lists into lines of their own, which tills parse one by one. */
function* toPieces({ state, ...rest }: { state: State }): LongText {
  const longLists = Object.entries(state).flatMap(([list, rows]) =>
    Array.isArray(rows) && rows.length > ROWS_PER_PIECE ? [[list, rows] as const] : [],
  )
  const pieces = sum(longLists, ([, rows]) => Math.ceil(rows.length / ROWS_PER_PIECE))
  yield* jsonParts({
    ...rest,
    pieces,
    state: { ...state, ...Object.fromEntries(longLists.map(([list]) => [list, []])) },
  })
  for (const [list, rows] of longLists) {
    for (let at = 0; at < rows.length; at += ROWS_PER_PIECE)
      yield `\n${JSON.stringify({ list, rows: rows.slice(at, at + ROWS_PER_PIECE) })}`
  }
}

export function bootstrapRoutes(shop: Shop, windowOf: TillWindow, changeAuthors: ChangeAuthors): Routes {
  const viewFor = createView(shop, windowOf)
  // Part of each tag, since a new version of the program may build another answer from the same state.
  const program = programVersion().slice(0, TAG_LENGTH)
  /** The last answers per caller, from which the next one sends only the changes. A restart forgets them. */
  const views = new Map<string, { saved: SavedView[]; expiresAt: number }>()

  function bootstrap(call: Call): unknown {
    const { query } = call
    const principal = announceProfile(shop, call.principal)
    const receiptPrefix = principal.kind === 'device' && principal.deviceId && ensurePrefix(shop, principal.deviceId)
    // An account sees the same in all of its browsers. It may open any number of them, which share what is saved.
    const callerKey = [principal.kind, principal.staffId ?? principal.deviceId, principal.profile]
      .filter(Boolean)
      .join('.')
    const days = call.formats.includes('recent') ? Math.min(shop.historyDays, startupDays(shop)) : shop.historyDays
    const { turn } = foundCustomers(shop, principal.deviceId)
    const viewKey = [windowStart(windowEnd(shop, days), days), days, callerKey, turn].join('.')
    const etag = [shop.id, program, shop.version, viewKey].join('.')
    const tag = query.get('since') ?? call.tag
    const earlier = views.get(callerKey)?.saved ?? []
    const known = earlier.find((view) => view.tag === tag)
    const isUpToDate = known && tag.endsWith(viewKey) && changeAuthors.isAuthorSince(call, known.changes)
    if (tag === etag || isUpToDate) return query.has('since') ? { notModified: true } : jsonAnswer(304, null)
    const state = earlier.find((view) => view.tag === etag)?.state ?? viewFor(principal, days)
    const base = call.formats.includes('changes') && known?.state
    const header = {
      principal,
      shop: shop.id,
      catalogVersion: `shop:${shop.catalogVersion}`,
      etag,
      ...(receiptPrefix && { receiptPrefix }),
    }
    const toParts = call.formats.includes('pieces') ? toPieces : jsonParts
    const withReferences = (text: string) => withPhotoReferences(shop.photos, text, state.settings)
    const content = base
      ? withReferences(JSON.stringify({ ...header, changes: diffJson(base, state) ?? { in: {} } }))
      : mapParts(toParts({ ...header, state }), withReferences)
    // A browser asks from its last answer, or again from the one before if that got lost.
    const others = earlier.filter((view) => view === known || view.token !== call.token)
    dropExpired(views, shop.now())
    views.set(callerKey, {
      saved: [{ tag: etag, token: call.token, state, changes: shop.changes }, ...others].slice(0, MAX_SAVED_VIEWS),
      expiresAt: shop.now() + VIEWS_MS,
    })
    return { status: 200, content, headers: { etag: `"${etag}"` } }
  }

  return { 'GET /api/bootstrap': [['owner', 'staff', ...EVERY_DEVICE], bootstrap] }
}
