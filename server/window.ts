import { firstReceiptAt } from '../shared/cash/expected.ts'
import { dayWindow, shiftDay } from '../shared/core/business-day.ts'
import { inListOrder, rowById, rowsBetween } from '../shared/core/row-index.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import { valueById } from '../shared/core/validate.ts'
import { customersOf } from '../shared/customers/sale-customer.ts'
import { addStats, type CustomerStats, customerStats } from '../shared/customers/search.ts'
import { signedTotal } from '../shared/receipts/receipt-lists.ts'
import type { ReceiptRow } from '../shared/receipts/rows.ts'
import { voidOf } from '../shared/receipts/written.ts'
import { CUT_LISTS, type Cut, rowsAbout, TIMESHEET_DAYS, WHOLE_LISTS } from '../shared/state/lists.ts'
import type { HistoryWindow, OpaqueRow, State } from '../shared/state/model.ts'
import type { SerialSummary } from '../shared/stock/document-rows.ts'
import { compedGoods, withMovement } from '../shared/stock/past-stock.ts'
import type { PastSlot, StockMovement } from '../shared/stock/rows.ts'
import { serialSummary } from '../shared/stock/serials.ts'
import { accountCustomerId } from '../shared/value/account.ts'
import { receivableMoves } from '../shared/value/ledger.ts'
import { addToCarry, receiptValueMoves } from '../shared/value/receipt-moves.ts'
import { LISTS } from './file/looked-for.ts'
import type { KeptFigures } from './file/store.ts'
import type { Shop } from './shop.ts'
import { startSteps } from './steps.ts'
import { ofShops } from './views.ts'
import { lastWorked } from './worked-days.ts'

/**
 * What a till holds of the shop: the rows that it works with, and the figures that its rules need of all the others. Both
 * are found without reading the years before: they take as long in an old shop as in a new one.
 */

/** The first instant that devices hold. */
export function windowStart(now: number, days: number): string {
  return dayWindow(shiftDay(localDay(now), 1 - days)).from
}

/**
 * The day from which a till counts back. One that begins in the morning needs nothing of yesterday: it has that a moment
 * later. Where nobody sold yesterday either, the clock may be ahead.
 */
export function countedFrom(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>, days: number): number {
  const last = lastWorked(shop)
  if (days >= shop.historyDays) return last
  const now = shop.now()
  return last < now && last >= Date.parse(windowStart(now, 2)) ? now : last
}

/** With today a till begins to sell, however old its shop; with yesterday too, where that day's shifts are still at work. */
export function firstDays(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>): number {
  const { state } = shop
  const today = windowStart(countedFrom(shop, 1), 1)
  return state.shifts.some((shift) => shift.status === 'open' && shift.openedAt < today) ? 2 : 1
}

/** The other tills of a room tell a new one their work of a day: it has to know what of it the shop has. */
const LEAST_DAYS: Readonly<Record<string, number>> = { audit: 2 }

// ---------- rows ----------

interface Window {
  start: (days: number) => string
  days: number
  tickets: readonly string[]
  /** Those at work in the window that began before it. */
  shifts: readonly string[]
}

function cutRows(rows: readonly OpaqueRow[], cut: Cut<OpaqueRow>, window: Window): OpaqueRow[] {
  const { since, never, longer, open } = cut
  const [from, receiptsFrom] = [window.start(cut.days ?? window.days), window.start(window.days)]
  const timeOf = typeof since === 'string' ? (row: OpaqueRow) => String(row[since]) : since
  const isKept = (row: OpaqueRow) =>
    !never?.(row) && (timeOf(row) >= from || (longer?.(row) && timeOf(row) >= receiptsFrom) || open?.(row) === true)
  if (open || typeof since !== 'string') return rows.filter(isKept)
  const first = longer && receiptsFrom < from ? receiptsFrom : from
  const recent = rowsBetween(rows, since, first).filter(isKept)
  const older = [
    ...window.tickets.flatMap((id) => rowsAbout(rows, cut.tickets, id)),
    ...window.shifts.flatMap((id) => rowsAbout(rows, cut.shifts, id)),
  ].filter((row) => !isKept(row))
  return older.length ? inListOrder(rows, [...older, ...recent]) : recent
}

// ---------- figures ----------

type Lists = Record<string, string[]>

function addTo(lists: Lists, key: string, value: string | null | undefined): void {
  const list = valueById(lists, key) ?? []
  lists[key] = list
  if (value && !list.includes(value)) list.push(value)
}

/** What rules still need to know of receipts that are left out. */
const noReceipts = () => ({
  count: 0,
  accountCarry: {} as Record<string, number>,
  bought: {} as Record<string, CustomerStats>,
  valueCarry: {} as NonNullable<HistoryWindow['valueCarry']>,
  prepaidCarry: {} as NonNullable<HistoryWindow['prepaidCarry']>,
  ingredients: {} as Lists,
  units: {} as Lists,
  receiptNumbers: {} as Record<string, number>,
})
type PastReceipts = ReturnType<typeof noReceipts>

/** What receipts moved on accounts and lots, and whose they are, or with a sign what they no longer do. */
function addMoney(past: PastReceipts, state: State, sales: ReceiptRow[], sign = 1): void {
  for (const [id, stats] of customerStats(sales, signedTotal, customersOf(state))) {
    past.bought[id] = addStats(valueById(past.bought, id), stats, sign)
  }
  for (const { id, amount = 0, units } of sales.flatMap((row) => receiptValueMoves(state, row))) {
    const move = { amount: sign * amount, ...(units !== undefined && { units: sign * units }) }
    past.prepaidCarry[id] = addToCarry(valueById(past.prepaidCarry, id), move)
  }
  const books = { accountPayments: [], valueReceipts: [], valueEntries: [] }
  // What tills held when the state was kept tells of earlier receipts, which count already.
  const { history: _told, ...own } = state
  for (const move of receivableMoves({ ...own, ...books, sales })) {
    const amount = sign * move.amount
    const customerId = accountCustomerId(move.accountId)
    if (customerId) past.accountCarry[customerId] = (valueById(past.accountCarry, customerId) ?? 0) + amount
    else {
      const { receivable = 0 } = valueById(past.valueCarry, move.accountId) ?? {}
      past.valueCarry[move.accountId] = { receivable: receivable + amount }
    }
  }
}

function addReceipts(past: PastReceipts, state: State, sales: ReceiptRow[]): void {
  if (!sales.length) return
  past.count += sales.length
  for (const row of sales) {
    for (const line of row.lines) {
      if (line.unitId) addTo(past.units, line.itemId, line.unitId)
      for (const part of line.stockComponents ?? []) addTo(past.ingredients, part.itemId, part.variantId)
    }
    const [prefix = '', rank] = row.type === 'SALE' && !row.archived ? (row.number?.split('-') ?? []) : []
    if (rank) past.receiptNumbers[prefix] = Math.max(valueById(past.receiptNumbers, prefix) ?? 0, Number(rank))
  }
  addMoney(past, state, sales)
}

function addMovements(stock: Past['stock'], state: State, rows: readonly StockMovement[]): void {
  for (const row of rows) stock.set(row.itemId, withMovement(state, stock.get(row.itemId) ?? [], row))
}

/** What was sold before the receipts of a till begin, while it still holds the movements. */
function goodsWithoutReceipt(state: State, from: string, to: string): Pick<HistoryWindow, 'voided' | 'comped'> {
  const sales = rowsBetween(state.sales, 'at', from, to)
  const voided = new Set(rowsBetween(state.sales, 'at', from).flatMap((row) => voidOf(row) ?? []))
  const comped = sales.map((sale) => [sale.id, compedGoods(sale)] as const).filter(([, goods]) => goods.length)
  const { voided: before = [], comped: given = {} } = state.history ?? {}
  return {
    voided: [...before, ...sales.flatMap(({ id }) => (voided.has(id) ? id : []))],
    comped: { ...given, ...Object.fromEntries(comped) },
  }
}

function goneSerials(state: State, recent: State): SerialSummary[] {
  const known = new Set(recent.serials)
  const serials = state.serials?.filter((unit) => !known.has(unit)) ?? []
  return serials.length ? serialSummary({ ...state, serials }) : (state.history?.serials ?? [])
}

/** Figures of all that left the tills up to an instant, and how far each list was read for them. */
const nothingPast = () => ({
  receipts: noReceipts(),
  stock: new Map<string, PastSlot[]>(),
  from: { sales: '', stockMovements: '' },
  read: { sales: 0, stockMovements: 0, paymentCorrections: 0, saleCustomers: 0 },
})
type Past = ReturnType<typeof nothingPast>
type KeptPast = Omit<Past, 'stock'> & { stock: Array<[string, PastSlot[]]> }

const SPAN = 2 * DAY_MS

/** Instants up to which rows are read, some days after the other: years of them never stand in memory. */
function* spansTo(end: string, from: string): Generator<string> {
  for (let next = Date.parse(from) + SPAN; next < Date.parse(end); next += SPAN) yield new Date(next).toISOString()
  yield end
}

/** `before` are the sums as they were kept last. */
export function createWindow(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>, before?: KeptFigures) {
  const kept = before?.past as KeptPast | undefined
  let isOlder = before?.isOlder ?? (() => false)
  let past: Past = kept
    ? { ...kept, receipts: { ...noReceipts(), ...kept.receipts }, stock: new Map(kept.stock) }
    : nothingPast()

  /** Rows that are older than a till's now and were not when this was asked last, or that came late. */
  function leaving<Name extends 'sales' | 'stockMovements'>(figures: Past, name: Name, from: string): State[Name] {
    const rows = shop.state[name] as unknown as OpaqueRow[]
    const before = figures.from[name]
    // Where nothing has left yet, nothing is late: whoever looked for it would read all the years at once.
    const late = !before ? [] : rows.slice(figures.read[name]).filter((row) => String(row.at) < before)
    const left = [...late, ...(from > before ? rowsBetween(rows, 'at', before, from) : [])]
    figures.from[name] = from
    figures.read[name] = rows.length
    return left as unknown as State[Name]
  }

  /** Adds up what left the tills until these instants, some days at a time. */
  function* added(figures: Past, state: State, ends: Past['from']): Generator<void> {
    const { sales, stockMovements } = figures.from
    for (const end of spansTo(ends.sales, sales || (state.sales[0]?.at ?? ''))) {
      addReceipts(figures.receipts, state, leaving(figures, 'sales', end))
      yield
    }
    for (const end of spansTo(ends.stockMovements, stockMovements || (state.stockMovements[0]?.at ?? ''))) {
      addMovements(figures.stock, state, leaving(figures, 'stockMovements', end))
      yield
    }
  }

  /** A receipt may be put right after its money was added up. */
  function correct(): void {
    const { state } = shop
    const { read, from, receipts } = past
    const { paymentCorrections = [], saleCustomers = [] } = state
    const before = {
      paymentCorrections: paymentCorrections.slice(0, read.paymentCorrections),
      saleCustomers: saleCustomers.slice(0, read.saleCustomers),
    }
    const corrected = paymentCorrections.slice(read.paymentCorrections)
    const later = [...corrected, ...saleCustomers.slice(read.saleCustomers)]
    const ids = new Set(later.map(({ saleId }) => saleId))
    // Those that came since are added up as they read now.
    for (const { id } of state.sales.slice(read.sales)) ids.delete(id)
    const sales = [...ids].flatMap((id) => rowById(state.sales, id) ?? []).filter(({ at }) => at < from.sales)
    if (sales.length) {
      addMoney(receipts, { ...state, ...before }, sales, -1)
      addMoney(receipts, state, sales)
    }
    read.paymentCorrections = paymentCorrections.length
    read.saleCustomers = saleCustomers.length
  }

  /** Those that another version of the program added up serve until this one has done so. */
  async function renewFigures(): Promise<void> {
    if (!isOlder()) return
    const due = startSteps()
    const next = nothingPast()
    const { paymentCorrections = [], saleCustomers = [] } = shop.state
    next.read.paymentCorrections = paymentCorrections.length
    next.read.saleCustomers = saleCustomers.length
    // What is put right meanwhile counts afterwards.
    const lists = { paymentCorrections: [...paymentCorrections], saleCustomers: [...saleCustomers] }
    for (const _step of added(next, { ...shop.state, ...lists }, past.from)) await due()
    past = next
    isOlder = () => false
  }

  /**
   * The state as tills hold it, with the receipts of some shops only where the reader may see no others. A till that begins
   * with fewer days has no more of what grows with every receipt, and of nothing a whole year.
   */
  function windowOf(shops: readonly string[] | null = null, days = shop.historyDays): State {
    const begins = days < shop.historyDays
    const startFrom = (now: number) => (count: number) =>
      windowStart(now, begins ? Math.min(count, TIMESHEET_DAYS) : count)
    const usualStart = startFrom(lastWorked(shop))
    const start = begins ? startFrom(countedFrom(shop, days)) : usualStart
    const [from, usualFrom] = [start(days), usualStart(shop.historyDays)]
    if (usualFrom < past.from.sales) {
      // A clock that was put back brings rows back too.
      past = nothingPast()
    }
    const { state } = shop
    const atWork = state.shifts.filter((shift) => firstReceiptAt(shift) < from && (shift.closedAt ?? from) >= from)
    const window: Window = {
      start,
      days,
      tickets: state.tickets.map(({ id }) => id),
      shifts: atWork.map(({ id }) => id),
    }
    // The shop's own lists grow, and this copy is compared with the next one.
    const recent = { ...state } as State & Record<string, unknown>
    for (const name of WHOLE_LISTS) if (state[name]) recent[name as string] = [...(state[name] as unknown[])]
    const cut: string[] = []
    let [stockFrom, usualStockFrom] = [from, usualFrom]
    for (const [name, usual] of CUT_LISTS) {
      const list = begins && name in LISTS ? { ...usual, days: LEAST_DAYS[name] ?? days } : usual
      const rows = state[name] as OpaqueRow[] | undefined
      if (rows) {
        const some = cutRows(rows, list, window)
        recent[name as string] = some
        if (some.length < rows.length) cut.push(name)
      }
      if (name !== 'stockMovements') continue
      stockFrom = start(list.days ?? days)
      usualStockFrom = usualStart(usual.days ?? shop.historyDays)
    }
    correct()
    for (const _step of added(past, state, { sales: usualFrom, stockMovements: usualStockFrom }));
    const [receipts, stock] = [structuredClone(past.receipts), new Map(past.stock)]
    addReceipts(receipts, state, rowsBetween(state.sales, 'at', usualFrom, from))
    addMovements(stock, state, rowsBetween(state.stockMovements, 'at', usualStockFrom, stockFrom))
    if (shops) {
      const isOwn = ofShops(state, shops)
      const others = recent.sales.filter((row) => !isOwn(row))
      addReceipts(receipts, state, others)
      recent.sales = recent.sales.filter(isOwn)
    }
    const { count, ...carried } = receipts
    recent.history = {
      from,
      days,
      cut,
      partial: count > 0,
      ...carried,
      ...(begins && { begins }),
      stockFrom,
      stock: Object.fromEntries(stock),
      serials: goneSerials(state, recent),
      ...goodsWithoutReceipt(state, stockFrom, from),
    }
    return recent
  }

  /** The sums of what left the tills, to be kept. */
  function figures(): KeptFigures {
    windowOf()
    // A copy: these figures grow in place.
    const kept: KeptPast = structuredClone({ ...past, stock: [...past.stock] })
    return { past: kept, isOlder }
  }

  return Object.assign(windowOf, { figures, renewFigures })
}

/** Gives the state as tills hold it. */
export type TillWindow = ReturnType<typeof createWindow>
