import { receivableMoves } from '../../shared/accounts/ledger.ts'
import { accountCustomerId } from '../../shared/accounts/model.ts'
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { rowById, rowsWith } from '../../shared/core/row-index.ts'
import { localDay } from '../../shared/core/time.ts'
import { findSales } from '../../shared/sale/find-sales.ts'
import type { ReceiptRow } from '../../shared/sale/receipt-rows.ts'
import type { HistoryWindow, State } from '../../shared/state/model.ts'
import type { Call, Routes } from './call.ts'
import type { Shop } from './shop.ts'
import { ofShops, readShops } from './views.ts'

/** Devices hold the receipts of the last days only; the older ones are read here, page by page. */

const MOST_RECEIPTS = 200
const USUAL_RECEIPTS = 50

/** The first instant that devices hold. */
export function windowStart(now: number, days: number): string {
  return dayWindow(shiftDay(localDay(now), 1 - days)).from
}

function addTo(lists: Record<string, string[]>, key: string, value: string | null | undefined): void {
  const list = lists[key] ?? []
  lists[key] = list
  if (value && !list.includes(value)) list.push(value)
}

/** What rules still need to know of the receipts that are left out. */
function markerOf(state: State, older: readonly ReceiptRow[], from: string, days: number): HistoryWindow {
  const ingredients: Record<string, string[]> = {}
  const units: Record<string, string[]> = {}
  const receiptNumbers: Record<string, number> = {}
  for (const row of older) {
    for (const line of row.lines) {
      if (line.unitId) addTo(units, line.itemId, line.unitId)
      for (const part of line.stockComponents ?? []) addTo(ingredients, part.itemId, part.variantId)
    }
    const [prefix = '', rank] = row.type === 'SALE' && !row.archived ? (row.number?.split('-') ?? []) : []
    if (rank) receiptNumbers[prefix] = Math.max(receiptNumbers[prefix] ?? 0, Number(rank))
  }
  const accountCarry: Record<string, number> = {}
  for (const { accountId, kind, amount } of receivableMoves({ ...state, sales: [...older] })) {
    const customerId = kind === 'charge' || kind === 'refund' ? accountCustomerId(accountId) : null
    if (customerId) accountCarry[customerId] = (accountCarry[customerId] ?? 0) + amount
  }
  return { from, days, partial: older.length > 0, accountCarry, ingredients, units, receiptNumbers }
}

/** The state with the receipts of the last days, and of the shops whose books the reader may see. */
export function recentState(state: State, now: number, days: number, shops: readonly string[] | null = null): State {
  const from = windowStart(now, days)
  const isOwn = ofShops(state, shops)
  const isHeld = (row: ReceiptRow) => row.at >= from && isOwn(row)
  const leftOut = state.sales.filter((row) => !isHeld(row))
  return { ...state, sales: state.sales.filter(isHeld), history: markerOf(state, leftOut, from, days) }
}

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
    const ids = new Set([...page, ...related].map((row) => row.id))
    return {
      sales: page,
      related,
      corrections: (state.paymentCorrections ?? []).filter((row) => ids.has(row.saleId)),
      next: last && found.length > limit ? cursorOf(last) : null,
    }
  }

  return { 'GET /api/sales': [['owner', 'device', 'staff'], sales] }
}
