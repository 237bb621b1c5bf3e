import { inOrder, rowById, rowsWith } from '../../shared/core/row-index.ts'
import { findSales } from '../../shared/sale/find-sales.ts'
import type { ReceiptRow } from '../../shared/sale/receipt-rows.ts'
import { HELD_LISTS, rowsOf } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import type { Call, Routes } from './call.ts'
import type { Shop } from './shop.ts'
import { ofShops, readShops } from './views.ts'
import { between } from './window.ts'

/** Devices hold the receipts of the last days only; the older ones are read here, page by page. */

const MOST_RECEIPTS = 200
const USUAL_RECEIPTS = 50

const cursorOf = ({ at, id }: ReceiptRow) => `${at} ${id}`

export function historyRoutes(shop: Shop): Routes {
  /** Receipts by whatever they are asked for, newest first. */
  function selected(query: URLSearchParams): ReceiptRow[] {
    const { state } = shop
    const asked = (name: string) => query.get(name) ?? ''
    const newest = (rows: readonly ReceiptRow[]) =>
      rows.toSorted((one, other) => (cursorOf(one) < cursorOf(other) ? 1 : -1))
    if (asked('id')) return [rowById(state.sales, asked('id'))].filter((row) => row !== undefined)
    if (asked('shiftId')) return newest(rowsWith(state.sales, 'shiftId', asked('shiftId')))
    if (asked('customerId')) return newest(rowsWith(state.sales, 'customerId', asked('customerId')))
    const everything = { role: 'owner', actorId: '', text: asked('q'), storeId: asked('storeId') }
    return newest(findSales(state, everything))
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

  /** What managers allowed in a shift names the till and the time, and not the shift. */
  function allowedIn(state: State, shiftId: string): OpaqueRow[] {
    const shift = rowById(state.shifts, shiftId)
    const rows = shift ? between(state.audit as unknown as OpaqueRow[], 'at', shift.openedAt, shift.closedAt) : []
    return rows.filter((row) => row.approval && row.deviceId === shift?.deviceId)
  }

  /** The rows of other lists that belong to receipts, or to the shift that is asked for. */
  function rowsAround(state: State, saleIds: readonly string[], shiftId: string | null) {
    const found = HELD_LISTS.flatMap(([name, { receipts, shifts }]): Array<[string, OpaqueRow[]]> => {
      const rows = state[name] as readonly OpaqueRow[] | undefined
      if (!rows || name === 'sales') return []
      const ofShift = shiftId ? rowsOf(rows, shifts, shiftId) : []
      const allowed = shiftId && name === 'audit' ? allowedIn(state, shiftId) : []
      const own = [...saleIds.flatMap((id) => rowsOf(rows, receipts, id)), ...ofShift, ...allowed]
      return own.length ? [[name, inOrder(rows, own)]] : []
    })
    return Object.fromEntries(found)
  }

  function sales({ query, principal }: Call) {
    const { state } = shop
    const [to, before] = [query.get('to'), query.get('before')]
    const limit = Math.min(MOST_RECEIPTS, Number(query.get('limit')) || USUAL_RECEIPTS)
    const isOwn = ofShops(state, readShops(shop, principal))
    const found = selected(query).filter(
      (row) => isOwn(row) && (!to || row.at < to) && (!before || cursorOf(row) < before),
    )
    const page = found.slice(0, limit)
    const last = page.at(-1)
    const related = relatedTo(state, page)
    const ids = [...page, ...related].map((row) => row.id)
    const shift = rowById(state.shifts, query.get('shiftId'))
    const { paymentCorrections: corrections = [], ...rows } = rowsAround(
      state,
      ids,
      shift && isOwn(shift) ? shift.id : null,
    )
    return {
      sales: page,
      related,
      corrections,
      rows,
      next: last && found.length > limit ? cursorOf(last) : null,
    }
  }

  return { 'GET /api/sales': [['owner', 'device', 'staff'], sales] }
}
