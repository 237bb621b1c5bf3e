import type { Shift } from '../../shared/cash/rows.ts'
import { inListOrder, rowById, rowsBetween, rowsWith } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { receiptsOf } from '../../shared/customers/sale-customer.ts'
import { clockedDuringShift } from '../../shared/plugins/team/timesheet.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { refundOf } from '../../shared/receipts/written.ts'
import { approvalPlace } from '../../shared/reports/approvals.ts'
import { findSales } from '../../shared/sale/find-sales.ts'
import { CUT_LISTS, rowsAbout } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import { withChargeSnapshots } from '../../shared/value/paid-charges.ts'
import type { Call, Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import { startSteps } from '../steps.ts'
import { ofShops, readShops } from '../views.ts'

/** Devices hold the receipts of the last days only; the older ones are read here, page by page. */

const MOST_RECEIPTS = 200
const USUAL_RECEIPTS = 50

/** Receipts that are searched at once, while nobody else is answered. */
const SPAN = 7 * DAY_MS
const FIRST_DAY = new Date(0).toISOString()

const cursorOf = ({ at, id }: ReceiptRow) => `${at} ${id}`

/** A device names receipts that it doesn't hold: those that refunds gave back, and those that moved goods. */
export function createNumbersView(shop: Pick<Shop, 'state'>) {
  let read = new Map<string, string | null>()

  return function withNumbers(view: State): State {
    const { sales, stockMovements, history } = view
    const from = String(history?.from ?? '')
    const named = [
      ...sales.flatMap((row) => refundOf(row) ?? []),
      ...stockMovements.flatMap(({ at, refId }) => (at < from ? refId : [])),
    ]
    const lacking = [...new Set(named)].filter((id) => !rowById(sales, id))
    const numberOf = (id: string) => {
      const row = rowById(shop.state.sales, id)
      return (row && 'number' in row && row.number) || null
    }
    const known = read
    read = new Map(lacking.map((id) => [id, known.has(id) ? (known.get(id) ?? null) : numberOf(id)]))
    const numbers = Object.fromEntries([...read].flatMap(([id, number]) => (number ? [[id, number]] : [])))
    return { ...view, history: { ...history, numbers } }
  }
}

export function historyRoutes(shop: Shop): Routes {
  const newest = (rows: readonly ReceiptRow[]) => rows.toSorted((a, b) => (cursorOf(a) < cursorOf(b) ? 1 : -1))

  /** Those that hold a text, newest first: some weeks are read, and after a pause those before them. */
  function* searched(query: URLSearchParams): Generator<ReceiptRow | null> {
    const { state } = shop
    const everything = { role: 'owner', actorId: '', text: query.get('q') ?? '', storeId: query.get('storeId') ?? '' }
    const [last = '~'] = [query.get('to'), query.get('before')?.replace(' ', '~')].flatMap((end) => end ?? []).sort()
    const end = Math.min(shop.now(), Date.parse(last.split('~')[0] ?? '') || shop.now())
    let to = last
    for (let [start, span] = [end, SPAN]; to > FIRST_DAY; ) {
      start = Math.max(0, start - span)
      const from = new Date(start).toISOString()
      const sales = rowsBetween(state.sales, 'at', from, to)
      yield* newest(findSales({ ...state, sales }, everything))
      yield null
      // Before the first receipt there may be others, of an earlier system.
      if (!sales.length) span *= 2
      to = from
    }
  }

  /** Receipts by whatever they are asked for, newest first. */
  function selected(query: URLSearchParams): Iterable<ReceiptRow | null> {
    const { sales } = shop.state
    const [id, shiftId, customerId] = ['id', 'shiftId', 'customerId'].map((name) => query.get(name))
    if (id) return [rowById(sales, id)].filter((row) => row !== undefined)
    if (shiftId) return newest(rowsWith(sales, 'shiftId', shiftId))
    return customerId ? newest(receiptsOf(shop.state, customerId)) : searched(query)
  }

  /** A receipt is of little use without the sale it gives back, or what was given back of it. */
  function relatedTo({ sales }: State, page: readonly ReceiptRow[]): ReceiptRow[] {
    const known = new Set(page.map((row) => row.id))
    const related = page.flatMap((row) =>
      row.type === 'REFUND'
        ? [rowById(sales, row.originalSaleId), ...rowsWith(sales, 'originalSaleId', row.originalSaleId)]
        : rowsWith(sales, 'originalSaleId', row.id),
    )
    return [...new Set(related)].filter((row) => row !== undefined && !known.has(row.id)) as ReceiptRow[]
  }

  /** What managers allowed in a shift, and who was at work, names the time and not the shift. */
  function during(state: State, shift: Shift, list: string): readonly object[] {
    if (list === 'audit') {
      const done = rowsBetween(state.audit, 'at', shift.openedAt, shift.closedAt)
      return done.filter((row) => approvalPlace(state, row)?.shiftId === shift.id)
    }
    if (list !== 'timeEntries') return []
    const clocked = clockedDuringShift(state, shift, shop.now())
    return clocked.flatMap(({ entryId }) => rowById(state.timeEntries, entryId) ?? [])
  }

  /** The rows of other lists that belong to receipts, or to the shift that is asked for. */
  function rowsAround(state: State, saleIds: readonly string[], shiftId: string | null) {
    const shift = rowById(state.shifts, shiftId)
    const found = CUT_LISTS.flatMap(([name, { receipts, shifts }]): Array<[string, OpaqueRow[]]> => {
      const rows = state[name] as readonly OpaqueRow[] | undefined
      if (!rows || name === 'sales') return []
      const ofShift = shiftId ? rowsAbout(rows, shifts, shiftId) : []
      const atWork = shift ? (during(state, shift, name) as OpaqueRow[]) : []
      const own = [...saleIds.flatMap((id) => rowsAbout(rows, receipts, id)), ...ofShift, ...atWork]
      return own.length ? [[name, inListOrder(rows, own)]] : []
    })
    return Object.fromEntries(found)
  }

  async function sales({ query, principal }: Call) {
    const due = startSteps()
    const { state } = shop
    const [to, before] = [query.get('to'), query.get('before')]
    const limit = Math.min(MOST_RECEIPTS, Number(query.get('limit')) || USUAL_RECEIPTS)
    const isOwn = ofShops(state, readShops(shop, principal))
    const found: ReceiptRow[] = []
    for (const row of selected(query)) {
      if (!row) {
        await due()
        continue
      }
      if (isOwn(row) && (!to || row.at < to) && (!before || cursorOf(row) < before)) found.push(row)
      if (found.length > limit) break
    }
    const page = found.slice(0, limit)
    const last = page.at(-1)
    const related = relatedTo(state, page)
    const ids = [...page, ...related].map((row) => row.id)
    const shift = rowById(state.shifts, query.get('shiftId'))
    const ownShift = shift && isOwn(shift) ? shift.id : null
    const { paymentCorrections: corrections = [], ...rows } = rowsAround(state, ids, ownShift)
    // Who gives a receipt back has opened it alone: a whole page of them would take long.
    const told = (row: ReceiptRow) => (query.get('id') ? withChargeSnapshots(state, row) : row)
    return {
      sales: page.map(told),
      related: related.map(told),
      corrections,
      rows,
      next: last && found.length > limit ? cursorOf(last) : null,
    }
  }

  return { 'GET /api/sales': [['owner', 'device', 'staff'], sales] }
}
