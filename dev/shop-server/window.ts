import { receivableMoves } from '../../shared/accounts/ledger.ts'
import { accountCustomerId } from '../../shared/accounts/model.ts'
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { inOrder, rowById, rowsWhere } from '../../shared/core/row-index.ts'
import { localDay } from '../../shared/core/time.ts'
import { voidedSales } from '../../shared/reports/receipts.ts'
import type { ReceiptRow } from '../../shared/sale/receipt-rows.ts'
import { HELD_LISTS, type Held, rowsOf, WHOLE_LISTS } from '../../shared/state/lists.ts'
import type { HistoryWindow, OpaqueRow, State } from '../../shared/state/model.ts'
import type { SerialSummary } from '../../shared/stock/document-rows.ts'
import { compedGoods, withMovement } from '../../shared/stock/past-stock.ts'
import type { PastSlot } from '../../shared/stock/rows.ts'
import { serialSummary } from '../../shared/stock/serials.ts'
import { carryMove, valueMoves } from '../../shared/value/receipt-moves.ts'
import type { Shop } from './shop.ts'
import { ofShops } from './views.ts'

/**
 * What a till holds of the shop: the rows that it works with, and the figures that its rules need of all the others. Both
 * are found without reading the years before: they take as long in an old shop as in a new one.
 */

/** The first instant that devices hold. */
export function windowStart(now: number, days: number): string {
  return dayWindow(shiftDay(localDay(now), 1 - days)).from
}

// ---------- rows ----------

/** Every day that a row may be of, by the member that holds its time: an index is kept by the reading itself. */
const dayReadings = new Map<string, (row: OpaqueRow) => string>()

function dayOf(member: string): (row: OpaqueRow) => string {
  const known = dayReadings.get(member) ?? ((row: OpaqueRow) => String(row[member] ?? '').slice(0, 10))
  dayReadings.set(member, known)
  return known
}

/** Rows whose time lies between two instants, the last one not included. */
export function between(rows: readonly OpaqueRow[], member: string, from: string, to = '~'): OpaqueRow[] {
  const found = rowsWhere(rows, dayOf(member), (day) => day >= from.slice(0, 10) && day <= to)
  return found.filter((row) => String(row[member]) >= from && String(row[member]) < to)
}

interface Window {
  start: (days: number) => string
  days: number
  tickets: readonly string[]
  /** Those at work in the window that began before it. */
  shifts: readonly string[]
}

function heldRows(rows: readonly OpaqueRow[], held: Held<OpaqueRow>, window: Window): OpaqueRow[] {
  const { since, never, longer, open } = held
  const [from, receiptsFrom] = [window.start(held.days ?? window.days), window.start(window.days)]
  const timeOf = typeof since === 'string' ? (row: OpaqueRow) => String(row[since]) : since
  const isHeld = (row: OpaqueRow) =>
    !never?.(row) && (timeOf(row) >= from || (longer?.(row) && timeOf(row) >= receiptsFrom) || open?.(row) === true)
  if (open || typeof since !== 'string') return rows.filter(isHeld)
  const first = longer && receiptsFrom < from ? receiptsFrom : from
  const recent = between(rows, since, first).filter(isHeld)
  const older = [
    ...window.tickets.flatMap((id) => rowsOf(rows, held.tickets, id)),
    ...window.shifts.flatMap((id) => rowsOf(rows, held.shifts, id)),
  ].filter((row) => !isHeld(row))
  return older.length ? inOrder(rows, [...older, ...recent]) : recent
}

// ---------- figures ----------

type Lists = Record<string, string[]>

function addTo(lists: Lists, key: string, value: string | null | undefined): void {
  const list = lists[key] ?? []
  lists[key] = list
  if (value && !list.includes(value)) list.push(value)
}

/** What rules still need to know of receipts that are left out. */
interface PastReceipts {
  count: number
  accountCarry: Record<string, number>
  valueCarry: NonNullable<HistoryWindow['valueCarry']>
  prepaidCarry: NonNullable<HistoryWindow['prepaidCarry']>
  ingredients: Lists
  units: Lists
  receiptNumbers: Record<string, number>
}

const noReceipts = (): PastReceipts => ({
  ...{ count: 0, accountCarry: {}, valueCarry: {}, prepaidCarry: {}, ingredients: {}, units: {}, receiptNumbers: {} },
})

function addReceipts(past: PastReceipts, state: State, sales: ReceiptRow[]): void {
  if (!sales.length) return
  past.count += sales.length
  for (const row of sales) {
    for (const line of row.lines) {
      if (line.unitId) addTo(past.units, line.itemId, line.unitId)
      for (const part of line.stockComponents ?? []) addTo(past.ingredients, part.itemId, part.variantId)
    }
    for (const move of valueMoves(state, row)) past.prepaidCarry[move.id] = carryMove(past.prepaidCarry[move.id], move)
    const [prefix = '', rank] = row.type === 'SALE' && !row.archived ? (row.number?.split('-') ?? []) : []
    if (rank) past.receiptNumbers[prefix] = Math.max(past.receiptNumbers[prefix] ?? 0, Number(rank))
  }
  const books = { accountPayments: [], valueReceipts: [], valueEntries: [] }
  for (const { accountId, amount } of receivableMoves({ ...state, ...books, sales })) {
    const customerId = accountCustomerId(accountId)
    if (customerId) past.accountCarry[customerId] = (past.accountCarry[customerId] ?? 0) + amount
    else past.valueCarry[accountId] = { receivable: (past.valueCarry[accountId]?.receivable ?? 0) + amount }
  }
}

/** What was sold before the receipts of a till begin, while it still holds the movements. */
function goodsWithoutReceipt(state: State, from: string, to: string): Pick<HistoryWindow, 'voided' | 'comped'> {
  const sales = between(state.sales as unknown as OpaqueRow[], 'at', from, to) as unknown as ReceiptRow[]
  const voided = voidedSales(state)
  const comped = sales.map((sale) => [sale.id, compedGoods(sale)] as const).filter(([, goods]) => goods.length)
  const { voided: before = [], comped: given = {} } = state.history ?? {}
  return {
    voided: [...before, ...sales.flatMap(({ id }) => (voided.has(id) ? id : []))],
    comped: { ...given, ...Object.fromEntries(comped) },
  }
}

function goneSerials(state: State, held: State): SerialSummary[] {
  const known = new Set(held.serials)
  const serials = state.serials?.filter((unit) => !known.has(unit)) ?? []
  return serials.length ? serialSummary({ ...state, serials }) : []
}

/** Figures of all that left the tills up to an instant, and how far each list was read for them. */
interface Past {
  receipts: PastReceipts
  stock: Map<string, PastSlot[]>
  from: { sales: string; stockMovements: string }
  read: { sales: number; stockMovements: number; paymentCorrections: number; saleCustomers: number }
}
type KeptPast = Omit<Past, 'stock'> & { stock: Array<[string, PastSlot[]]> }

const nothingPast = (): Past => ({
  receipts: noReceipts(),
  stock: new Map(),
  from: { sales: '', stockMovements: '' },
  read: { sales: 0, stockMovements: 0, paymentCorrections: 0, saleCustomers: 0 },
})

type WindowShop = Pick<Shop, 'state' | 'historyDays' | 'now'> & Partial<Pick<Shop, 'changes' | 'memory' | 'window'>>

export function createWindow(shop: WindowShop) {
  let { memory } = shop
  const keptPast = memory?.held && (memory.past as KeptPast)
  let past: Past = keptPast ? { ...keptPast, stock: new Map(keptPast.stock) } : nothingPast()

  /** What tills held when the state was kept, as long as nothing has changed since. */
  const heldThen = (): State | undefined => (shop.changes === memory?.changes ? memory?.held : undefined)

  /** Rows that are older than a till's now and were not when this was asked last, or that came late. */
  function leaving<Name extends 'sales' | 'stockMovements'>(name: Name, from: string): State[Name] {
    const kept = heldThen()
    const rows = (kept ?? shop.state)[name] as unknown as OpaqueRow[]
    const before = past.from[name]
    const late = kept ? [] : rows.slice(past.read[name]).filter((row) => String(row.at) < before)
    const left = [...late, ...(from > before ? between(rows, 'at', before, from) : [])]
    past.from[name] = from
    if (!kept) past.read[name] = rows.length
    return left as unknown as State[Name]
  }

  /** A receipt may be put right after its figures were added up. */
  function changedSince(name: 'paymentCorrections' | 'saleCustomers'): boolean {
    if (heldThen()) return false
    const rows = shop.state[name] ?? []
    const added = rows.slice(past.read[name])
    past.read[name] = rows.length
    return added.some(({ saleId }) => (rowById(shop.state.sales, saleId)?.at ?? '~') < past.from.sales)
  }

  function pastUntil(from: string, stockFrom: string): Past {
    const state = heldThen() ?? shop.state
    const corrected = [changedSince('paymentCorrections'), changedSince('saleCustomers')].includes(true)
    if (corrected) {
      past = nothingPast()
      changedSince('paymentCorrections')
      changedSince('saleCustomers')
    }
    addReceipts(past.receipts, state, leaving('sales', from))
    for (const row of leaving('stockMovements', stockFrom)) {
      past.stock.set(row.itemId, withMovement(state, past.stock.get(row.itemId) ?? [], row))
    }
    return past
  }

  /** The state as tills hold it, with the receipts of some shops only where the reader may see no others. */
  function held(shops: readonly string[] | null = null): State {
    const { historyDays: days } = shop
    const now = shop.now()
    const start = (count: number) => windowStart(now, count)
    const from = start(days)
    if (from < past.from.sales) {
      // A clock that was put back brings rows back too.
      memory = undefined
      past = nothingPast()
    }
    const state = (!shops && heldThen()) || shop.state
    const atWork = state.shifts.filter((shift) => shift.openedAt < from && (shift.closedAt ?? from) >= from)
    const window: Window = {
      ...{ start, days, tickets: state.tickets.map(({ id }) => id), shifts: atWork.map(({ id }) => id) },
    }
    // The shop's own lists grow, and this copy is compared with the next one.
    const recent = { ...state } as State & Record<string, unknown>
    for (const name of WHOLE_LISTS) if (state[name]) recent[name as string] = [...(state[name] as unknown[])]
    let stockFrom = from
    for (const [name, list] of HELD_LISTS) {
      const rows = state[name] as OpaqueRow[] | undefined
      if (rows) recent[name as string] = heldRows(rows, list, window)
      if (name === 'stockMovements') stockFrom = start(list.days ?? days)
    }
    const known = pastUntil(from, stockFrom)
    const receipts = structuredClone(known.receipts)
    if (shops) {
      const isOwn = ofShops(state, shops)
      const others = recent.sales.filter((row) => !isOwn(row))
      addReceipts(receipts, state, others)
      recent.sales = recent.sales.filter(isOwn)
    }
    const { count, ...carried } = receipts
    recent.history = {
      ...{ from, days, partial: count > 0, ...carried },
      ...{ stockFrom, stock: Object.fromEntries(known.stock), serials: goneSerials(state, recent) },
      ...goodsWithoutReceipt(state, stockFrom, from),
    }
    return recent
  }

  shop.window = () => ({ held: held(), past: { ...past, stock: [...past.stock] } satisfies KeptPast })
  return held
}
