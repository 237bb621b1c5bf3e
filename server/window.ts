import { firstReceiptAt } from '../shared/cash/expected.ts'
import { dayWindow, shiftDay } from '../shared/core/business-day.ts'
import { rowById, rowsBetween } from '../shared/core/row-index.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import type { ReceiptRow } from '../shared/receipts/rows.ts'
import { voidOf } from '../shared/receipts/written.ts'
import { CUT_LISTS, HISTORY_DAYS, TIMESHEET_DAYS, WHOLE_LISTS } from '../shared/state/lists.ts'
import type { OpaqueRow, State } from '../shared/state/model.ts'
import type { SerialSummary } from '../shared/stock/document-rows.ts'
import { compedGoods, withMovement } from '../shared/stock/past-stock.ts'
import type { PastSlot, StockMovement } from '../shared/stock/rows.ts'
import { serialSummary } from '../shared/stock/serials.ts'
import { LOOKUPS } from './file/looked-for.ts'
import type { SavedFigures } from './file/store.ts'
import { selectHeldRows, type WindowBounds } from './held-rows.ts'
import { addAmounts, addGoods, emptyReceiptTotals, type ReceiptTotals } from './receipt-totals.ts'
import { createReuse, createSelections, type Select } from './selections.ts'
import type { Shop } from './shop.ts'
import { startSteps } from './steps.ts'
import { lastSaleTime } from './trusted-time.ts'

/**
 * The part of the shop that a till holds: rows that it works with, and sums of all older ones. Indexes make this as
 * fast in an old shop as in a new one.
 */

/** Start of the first day that devices hold. */
export function windowStart(now: number, days: number): string {
  return dayWindow(shiftDay(localDay(now), 1 - days)).from
}

/**
 * The end of a till's window. It is the last day with sales, in case the clock is ahead. For a short window it may be
 * today without sales yet, if there were sales yesterday.
 */
export function windowEnd(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>, days: number): number {
  const lastSale = lastSaleTime(shop)
  if (days >= shop.historyDays) return lastSale
  const now = shop.now()
  return lastSale < now && lastSale >= Date.parse(windowStart(now, 2)) ? now : lastSale
}

/** Days in a till's first, short download: today, and yesterday if a shift of that day is still open. */
export function startupDays(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>): number {
  const { state } = shop
  const today = windowStart(windowEnd(shop, 1), 1)
  return state.shifts.some((shift) => shift.status === 'open' && shift.openedAt < today) ? 2 : 1
}

/** Other tills bring a day's work, and a new till must know which of it the shop has. */
const MIN_DAYS: Readonly<Record<string, number>> = { audit: 2 }

// ---------- sums ----------

/** Tills' answers share a record, until a movement is added. */
const stockRecords = new WeakMap<Past['stock'], Record<string, PastSlot[]>>()

function sharedRecord(stock: Past['stock']): Record<string, PastSlot[]> {
  const record = stockRecords.get(stock) ?? Object.fromEntries(stock)
  stockRecords.set(stock, record)
  return record
}

function addMovements(stock: Past['stock'], state: State, rows: readonly StockMovement[]): void {
  if (rows.length) stockRecords.delete(stock)
  for (const row of rows) stock.set(row.itemId, withMovement(state, stock.get(row.itemId) ?? [], row))
}

const isVoid = (row: ReceiptRow) => voidOf(row) !== null
const hasFreeGoods = (row: ReceiptRow) => compedGoods(row).length > 0

/** Voided and free goods of receipts before the window, while the till still holds their stock movements. */
function goodsWithoutReceipt(select: Select, state: State, from: string, to: string) {
  /** The receipts since `from` that pass, which are few. */
  const selectReceipts = (name: string, isSelected: (row: ReceiptRow) => boolean) =>
    select(
      name,
      state.sales,
      from,
      (row) => row.at >= from && isSelected(row),
      () => rowsBetween(state.sales, 'at', from).filter(isSelected),
    )
  const isEarlier = (row: ReceiptRow | undefined) => row !== undefined && row.at >= from && row.at < to
  const voidedIds = selectReceipts('voids', isVoid).flatMap((row) => voidOf(row) ?? [])
  const freeSales = selectReceipts('free goods', hasFreeGoods).filter(isEarlier)
  const { voided = [], comped = {} } = state.history ?? {}
  return {
    voided: [...voided, ...voidedIds.filter((id) => isEarlier(rowById(state.sales, id)))],
    comped: { ...comped, ...Object.fromEntries(freeSales.map((sale) => [sale.id, compedGoods(sale)])) },
  }
}

function droppedSerials(state: State, recent: State): SerialSummary[] {
  const heldSerials = new Set(recent.serials)
  const serials = state.serials?.filter((unit) => !heldSerials.has(unit)) ?? []
  return serials.length ? serialSummary({ ...state, serials }) : (state.history?.serials ?? [])
}

function addReceipts(totals: ReceiptTotals, state: State, sales: readonly ReceiptRow[]): void {
  addGoods(totals, sales)
  addAmounts(totals, state, sales, 1)
}

/** Sums of all rows before the window, and how far each list was read. */
const emptyPast = () => ({
  receipts: emptyReceiptTotals(),
  stock: new Map<string, PastSlot[]>(),
  from: { sales: '', stockMovements: '' },
  read: { sales: 0, stockMovements: 0, paymentCorrections: 0, saleCustomers: 0 },
})
type Past = ReturnType<typeof emptyPast>
type SavedPast = Omit<Past, 'stock'> & { stock: Array<[string, PastSlot[]]> }

const SPAN_MS = 2 * DAY_MS

/** Splits a long time into spans, so that years of rows are never in memory at once. */
function* spanEnds(end: string, from: string): Generator<string> {
  for (let next = Date.parse(from) + SPAN_MS; next < Date.parse(end); next += SPAN_MS)
    yield new Date(next).toISOString()
  yield end
}

/** `saved` has the sums of an earlier run. */
export function createWindow(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>, saved?: SavedFigures) {
  const savedPast = saved?.past as SavedPast | undefined
  let isOutdated = saved?.isOutdated ?? (() => false)
  let past: Past = savedPast
    ? { ...savedPast, receipts: { ...emptyReceiptTotals(), ...savedPast.receipts }, stock: new Map(savedPast.stock) }
    : emptyPast()

  const [select, reuse] = [createSelections(), createReuse()]

  /** Returns the rows that have left the window since the last call, including late ones. */
  function takePastRows<Name extends 'sales' | 'stockMovements'>(figures: Past, name: Name, from: string): State[Name] {
    const rows = shop.state[name] as unknown as OpaqueRow[]
    const previousEnd = figures.from[name]
    // Before the first call no row is late. Looking for one would read the whole history.
    const lateRows = !previousEnd ? [] : rows.slice(figures.read[name]).filter((row) => String(row.at) < previousEnd)
    const pastRows = [...lateRows, ...(from > previousEnd ? rowsBetween(rows, 'at', previousEnd, from) : [])]
    figures.from[name] = from
    figures.read[name] = rows.length
    return pastRows as unknown as State[Name]
  }

  /** Adds the rows before `ends`, a span at a time. */
  function* addPast(figures: Past, state: State, ends: Past['from']): Generator<void> {
    const { sales, stockMovements } = figures.from
    for (const end of spanEnds(ends.sales, sales || (state.sales[0]?.at ?? ''))) {
      addReceipts(figures.receipts, state, takePastRows(figures, 'sales', end))
      yield
    }
    for (const end of spanEnds(ends.stockMovements, stockMovements || (state.stockMovements[0]?.at ?? ''))) {
      addMovements(figures.stock, state, takePastRows(figures, 'stockMovements', end))
      yield
    }
  }

  /** Corrects the sums for receipts that were changed after they were added. */
  function applyCorrections(): void {
    const { state } = shop
    const { read, from, receipts } = past
    const { paymentCorrections = [], saleCustomers = [] } = state
    if (read.paymentCorrections === paymentCorrections.length && read.saleCustomers === saleCustomers.length) return
    const earlier = {
      paymentCorrections: paymentCorrections.slice(0, read.paymentCorrections),
      saleCustomers: saleCustomers.slice(0, read.saleCustomers),
    }
    const paymentChanges = paymentCorrections.slice(read.paymentCorrections)
    const corrections = [...paymentChanges, ...saleCustomers.slice(read.saleCustomers)]
    const ids = new Set(corrections.map(({ saleId }) => saleId))
    // Receipts that aren't added yet will be read with their corrections.
    for (const { id } of state.sales.slice(read.sales)) ids.delete(id)
    const sales = [...ids].flatMap((id) => rowById(state.sales, id) ?? []).filter(({ at }) => at < from.sales)
    if (sales.length) {
      addAmounts(receipts, { ...state, ...earlier }, sales, -1)
      addAmounts(receipts, state, sales, 1)
    }
    read.paymentCorrections = paymentCorrections.length
    read.saleCustomers = saleCustomers.length
  }

  /** Computes the sums again if another version of the program made them. Until then the old ones are used. */
  async function renewFigures(): Promise<void> {
    if (!isOutdated()) return
    const pause = startSteps()
    const next = emptyPast()
    const { paymentCorrections = [], saleCustomers = [] } = shop.state
    next.read.paymentCorrections = paymentCorrections.length
    next.read.saleCustomers = saleCustomers.length
    // Corrections made meanwhile are applied afterwards.
    const lists = { paymentCorrections: [...paymentCorrections], saleCustomers: [...saleCustomers] }
    for (const _step of addPast(next, { ...shop.state, ...lists }, past.from)) await pause()
    past = next
    isOutdated = () => false
  }

  /**
   * The end of the usual window. It doesn't go back with a clock that is some days behind: the sums include the days
   * before the window, and adding up years again would stop all tills.
   */
  function usualEnd(): number {
    const lastSale = lastSaleTime(shop)
    const lastEnd = Date.parse(past.from.sales) + (shop.historyDays - 1) * DAY_MS
    return lastEnd - lastSale < HISTORY_DAYS * DAY_MS ? Math.max(lastEnd, lastSale) : lastSale
  }

  /**
   * The state that a till gets. With fewer `days`, lists that grow with receipts are shortened too, and other cut lists
   * go back `TIMESHEET_DAYS` at most.
   */
  function windowOf(days = shop.historyDays): State {
    const isStartup = days < shop.historyDays
    const startFrom = (now: number) => (count: number) =>
      windowStart(now, isStartup ? Math.min(count, TIMESHEET_DAYS) : count)
    const usualStart = startFrom(usualEnd())
    const start = isStartup ? startFrom(windowEnd(shop, days)) : usualStart
    const [from, usualFrom] = [start(days), usualStart(shop.historyDays)]
    if (usualFrom < past.from.sales) {
      // After the clock was set back, the window includes rows that were already added.
      past = emptyPast()
    }
    const { state } = shop
    const spanningShifts = state.shifts.filter(
      (shift) => firstReceiptAt(shift) < from && (shift.closedAt ?? from) >= from,
    )
    const window: WindowBounds = {
      start,
      days,
      tickets: state.tickets.map(({ id }) => id),
      shifts: spanningShifts.map(({ id }) => id),
    }
    // Not the shop's own lists, since these grow in place and this view is compared with the next one.
    const recent = { ...state } as State & Record<string, unknown>
    for (const [name, value] of Object.entries(state)) if (!Array.isArray(value)) recent[name] = reuse(name, value)
    for (const name of WHOLE_LISTS) {
      if (state[name]) recent[name as string] = select(name, state[name] as readonly object[], '', () => true)
    }
    const cut: string[] = []
    let [stockFrom, usualStockFrom] = [from, usualFrom]
    for (const [name, listCut] of CUT_LISTS) {
      const list = isStartup && name in LOOKUPS ? { ...listCut, days: MIN_DAYS[name] ?? days } : listCut
      const rows = state[name] as OpaqueRow[] | undefined
      if (rows) {
        const heldRows = selectHeldRows(select, name, rows, list, window)
        recent[name as string] = heldRows
        if (heldRows.length < rows.length) cut.push(name)
      }
      if (name !== 'stockMovements') continue
      stockFrom = start(list.days ?? days)
      usualStockFrom = usualStart(listCut.days ?? shop.historyDays)
    }
    applyCorrections()
    for (const _step of addPast(past, state, { sales: usualFrom, stockMovements: usualStockFrom }));
    const receipts = { ...past.receipts }
    addReceipts(receipts, state, rowsBetween(state.sales, 'at', usualFrom, from))
    const { count, ...carried } = receipts
    let { stock } = past
    if (stockFrom > usualStockFrom) {
      stock = new Map(stock)
      addMovements(stock, state, rowsBetween(state.stockMovements, 'at', usualStockFrom, stockFrom))
    }
    recent.history = {
      from,
      days,
      cut,
      partial: count > 0,
      ...carried,
      ...(isStartup && { begins: isStartup }),
      stockFrom,
      stock: sharedRecord(stock),
      serials: droppedSerials(state, recent),
      ...goodsWithoutReceipt(select, state, stockFrom, from),
    }
    return recent
  }

  /** The sums, to be saved for the next start. */
  function figures(): SavedFigures {
    windowOf()
    // Copied, since the sums change in place.
    const savedPast: SavedPast = structuredClone({ ...past, stock: [...past.stock] })
    return { past: savedPast, isOutdated }
  }

  return Object.assign(windowOf, { figures, renewFigures })
}

export type TillWindow = ReturnType<typeof createWindow>
