/*
 * Serves receipts from the server's full state to callers that hold only a part of it. One half
 * adds a map of receipt numbers to a device's view, for ids that the view mentions but whose
 * receipts it lacks. The other half answers `GET /api/sales`: a source of receipts is chosen from
 * the query, the handler pulls rows from it one by one, filters them by shop and cursor, and stops
 * as soon as a page is full. Related receipts and rows of other lists are then looked up for that
 * page and the requested shift.
 */
import type { Shift } from '../../shared/cash/rows.ts'
import { eachBetween, inListOrder, rowById, rowsBetween, rowsWith } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { customerReceipts } from '../../shared/customers/sale-customer.ts'
import { clockedDuringShift } from '../../shared/plugins/team/timesheet.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { refundOf } from '../../shared/receipts/written.ts'
import { createApprovalPlaces } from '../../shared/reports/approvals.ts'
import { createSaleFinder, findCandidates } from '../../shared/sale/find-sales.ts'
import { CUT_LISTS, rowsReferringTo } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import { withChargeSnapshots } from '../../shared/value/paid-charges.ts'
import type { Call, Routes } from '../call.ts'
import { createMemo, createSelections } from '../selections.ts'
import type { Shop } from '../shop.ts'
import { startSteps } from '../steps.ts'
import { inStores, readableStoreIds } from '../views.ts'

/** Receipts that devices no longer hold, page by page. */

const MAX_RECEIPTS = 200
const DEFAULT_RECEIPTS = 50

/** Sorted together. */
const SPAN_MS = 7 * DAY_MS
const FIRST_DAY = new Date(0).toISOString()

/**
 * Sorts as text in order of time, as ISO times in UTC have a fixed width; the id decides between
 * receipts of the same moment, so that a page can end between them.
 */
const toCursor = ({ at, id }: ReceiptRow) => `${at} ${id}`

/** Adds the numbers of receipts that a device refers to and doesn't hold: refunded ones, and those that moved stock. */
export function createNumbersView(shop: Pick<Shop, 'state'>) {
  const [select, remember] = [createSelections(), createMemo()]

  return function withNumbers(view: State, storeIds: readonly string[] | null): State {
    const { sales, stockMovements, history } = view
    const from = String(history?.from ?? '')
    const key = `${history?.days} ${storeIds ?? 'all'}`
    const refunds = select(`refunds ${key}`, sales, from, (row) => refundOf(row) !== null)
    const earlierMovements = select(`moved ${key}`, stockMovements, from, ({ at }) => at < from)
    const numbers = remember(key, [refunds, earlierMovements], () => {
      const ids = [...refunds.map(refundOf), ...earlierMovements.map(({ refId }) => refId)]
      // Ids that the view can resolve itself are left out, as are null ones and repetitions.
      const missingIds = [...new Set(ids)].filter((id) => id && !rowById(sales, id))
      return Object.fromEntries(
        missingIds.flatMap((id) => {
          // Looks in the full state, not in the view. Receipts that are gone or have no number get
          // no entry.
          const row = rowById(shop.state.sales, id)
          return row && 'number' in row && row.number ? [[row.id, row.number] as const] : []
        }),
      )
    })
    return { ...view, history: { ...history, numbers } }
  }
}

export function historyRoutes(shop: Shop): Routes {
  const newestFirst = (rows: readonly ReceiptRow[]) => rows.toSorted((a, b) => (toCursor(a) < toCursor(b) ? 1 : -1))

  /** Yields matches, newest first, and null after each receipt that it reads, so that the caller can pause. */
  function* searchReceipts(query: URLSearchParams): Generator<ReceiptRow | null> {
    const { state } = shop
    const text = query.get('q') ?? ''
    const findMatches = createSaleFinder(state, {
      role: 'owner',
      actorId: '',
      text,
      storeId: query.get('storeId') ?? '',
    })
    const searching = findCandidates(state, text)
    const found: ReceiptRow[] = []
    let search = searching.next()
    for (; !search.done; search = searching.next()) {
      if (search.value) found.push(...findMatches([search.value]))
      yield null
    }
    // A returned value means that the candidates sufficed. Otherwise what was found so far is
    // dropped, and receipts are read backwards in time instead.
    if (search.value) return yield* newestFirst(found)
    // The earlier of both limits wins. `~` sorts after the characters of a time, so `…Z~id` lies
    // behind `…Z`: receipts of the cursor's own moment are read again, and `listReceipts` drops
    // those already sent. Without limits, `~` alone lies behind every time.
    const [last = '~'] = [query.get('to'), query.get('before')?.replace(' ', '~')].flatMap((end) => end ?? []).sort()
    const end = Math.min(shop.now(), Date.parse(last.split('~')[0] ?? '') || shop.now())
    let to = last
    // With an end of 2 March 2026 and no receipts, the first span reaches back to 23 February, the
    // doubled one to 9 February. `start` stops at 0, which makes `to` equal to `FIRST_DAY` and
    // ends the loop.
    for (let [start, span] = [end, SPAN_MS]; to > FIRST_DAY; ) {
      start = Math.max(0, start - span)
      const from = new Date(start).toISOString()
      const sales: ReceiptRow[] = []
      for (const row of eachBetween(state.sales, 'at', from, to)) {
        sales.push(row)
        yield null
      }
      // Sorting within a span is enough, since each span is older than the one before.
      yield* newestFirst(findMatches(sales))
      yield null
      // A gap may be followed by older receipts, imported from an earlier system.
      if (!sales.length) span *= 2
      to = from
    }
  }

  function selectReceipts(query: URLSearchParams): Iterable<ReceiptRow | null> {
    const { sales } = shop.state
    const [id, shiftId, customerId] = ['id', 'shiftId', 'customerId'].map((name) => query.get(name))
    if (id) return [rowById(sales, id)].filter((row) => row !== undefined)
    if (shiftId) return newestFirst(rowsWith(sales, 'shiftId', shiftId))
    return customerId ? newestFirst(customerReceipts(shop.state, customerId)) : searchReceipts(query)
  }

  /** The sales of refunds on the page, and the refunds of sales. */
  function findRelated({ sales }: State, page: readonly ReceiptRow[]): ReceiptRow[] {
    const pageIds = new Set(page.map((row) => row.id))
    const related = page.flatMap((row) =>
      row.type === 'REFUND'
        ? [rowById(sales, row.originalSaleId), ...rowsWith(sales, 'originalSaleId', row.originalSaleId)]
        : rowsWith(sales, 'originalSaleId', row.id),
    )
    // A refund finds itself among the refunds of its sale, and a sale may be found through several
    // of its refunds.
    return [...new Set(related)].filter((row) => row !== undefined && !pageIds.has(row.id)) as ReceiptRow[]
  }

  /** The approvals or working hours of a shift, which name a time and no shift. Empty for other lists. */
  function rowsDuringShift(state: State, shift: Shift, list: string): readonly object[] {
    if (list === 'audit') {
      const done = rowsBetween(state.audit, 'at', shift.openedAt, shift.closedAt)
      const placeOf = createApprovalPlaces(state)
      // Several tills may have open shifts at the same time, so the time alone doesn't tell to
      // which one an approval belongs.
      return done.filter((row) => placeOf(row)?.shiftId === shift.id)
    }
    if (list !== 'timeEntries') return []
    const clocked = clockedDuringShift(state, shift, shop.now())
    return clocked.flatMap(({ entryId }) => rowById(state.timeEntries, entryId) ?? [])
  }

  /** Rows of other lists that belong to the receipts or to the requested shift. */
  function findRelatedRows(state: State, saleIds: readonly string[], shiftId: string | null) {
    const shift = rowById(state.shifts, shiftId)
    const found = CUT_LISTS.flatMap(([name, { receipts, shifts }]): Array<[string, OpaqueRow[]]> => {
      const rows = state[name] as readonly OpaqueRow[] | undefined
      if (!rows || name === 'sales') return []
      const ofShift = shiftId ? rowsReferringTo(rows, shifts, shiftId) : []
      const atWork = shift ? (rowsDuringShift(state, shift, name) as OpaqueRow[]) : []
      const own = [...saleIds.flatMap((id) => rowsReferringTo(rows, receipts, id)), ...ofShift, ...atWork]
      return own.length ? [[name, inListOrder(rows, own)]] : []
    })
    return Object.fromEntries(found)
  }

  async function listReceipts({ query, principal }: Call) {
    const pause = startSteps()
    if (query.get('q')) await shop.readAhead()
    const { state } = shop
    const [to, before] = [query.get('to'), query.get('before')]
    // `limit=500` gives 200; a missing limit, 0 or text gives 50.
    const limit = Math.min(MAX_RECEIPTS, Number(query.get('limit')) || DEFAULT_RECEIPTS)
    const isReadable = inStores(state, readableStoreIds(shop, principal))
    const found: ReceiptRow[] = []
    for (const row of selectReceipts(query)) {
      if (!row) {
        const pausing = pause()
        if (pausing) await pausing
        continue
      }
      if (isReadable(row) && (!to || row.at < to) && (!before || toCursor(row) < before)) found.push(row)
      // One row more than the page is collected: with a limit of 50, the 51st only shows that
      // another page exists, and the next cursor is that of the 50th.
      if (found.length > limit) break
    }
    const page = found.slice(0, limit)
    const last = page.at(-1)
    const related = findRelated(state, page)
    const ids = [...page, ...related].map((row) => row.id)
    const shift = rowById(state.shifts, query.get('shiftId'))
    // A shift of a shop that the caller may not read counts as none, so its rows aren't looked up.
    const ownShift = shift && isReadable(shift) ? shift.id : null
    const { paymentCorrections: corrections = [], ...rows } = findRelatedRows(state, ids, ownShift)
    // Only for a single receipt, as opened for a refund, since it is slow.
    const withCharges = (row: ReceiptRow) => (query.get('id') ? withChargeSnapshots(state, row) : row)
    return {
      sales: page.map(withCharges),
      related: related.map(withCharges),
      corrections,
      rows,
      next: last && found.length > limit ? toCursor(last) : null,
    }
  }

  return { 'GET /api/sales': [['owner', 'device', 'staff'], listReceipts] }
}
