import type { OpenedAccount } from '../../accounts/rows.ts'
import { isDay, shiftDay } from '../../core/business-day.ts'
import { sum } from '../../core/money.ts'
import { rowById, rowsWhere } from '../../core/row-index.ts'
import { DEFAULT_TIME_ZONE, localDay, parseInstant } from '../../core/time.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import { missesTransfer, paymentReviewRows } from '../../payments/review.ts'
import { unproven } from '../../payments/unproven.ts'
import { getOrCreate } from '../../receipts/amounts.ts'
import { netAmount, voidedSaleIds } from '../../receipts/figures.ts'
import { currentDishNames } from '../../receipts/names.ts'
import { effectiveSale } from '../../receipts/records.ts'
import type { EffectiveSale, RefundRow } from '../../receipts/rows.ts'
import { receiptsBetween, utcDaysAround } from '../../receipts/scope.ts'
import type { PaymentRow } from '../../sale/rows.ts'
import type { Item } from '../../schemas/items.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import { stockOf } from '../../stock/ledger.ts'
import { customerAccountId } from '../../value/account.ts'
import { receivableBalances, settlementPieces, settlementRefunds } from '../../value/ledger.ts'

/**
 * What a shop that sells on notas runs on: what was sold, what money came in, and who still owes. Days are those of the
 * calendar, since such a shop writes the day on each nota.
 */

export interface TradeOptions {
  /** Null is every store. */
  storeId?: string | null
  /** Days, both included; empty is open. */
  from?: string
  to?: string
  timeZone?: string
}

interface Debtor {
  /** Of the customer, or of an account that is no customer's. */
  id: string
  name: string
  due: number
  accountId?: string
}

export interface TradeBuyer {
  /** Null for whoever gave no name. */
  id: string | null
  name: string
  notas: number
  amount: number
  due: number
}

type Sale = EffectiveSale | RefundRow
/** Older rows have one of the two. */
type Dated = { storeId?: string | null; at?: string; createdAt?: string }

const MOST_DAYS = 62
const signOf = ({ type }: { type: string }) => (type === 'REFUND' || type === 'SETTLEMENT_REFUND' ? -1 : 1)

/** Money that came in; what was put on an account or taken off a card is none. */
const RECEIVED: Readonly<Record<string, 'cash' | 'transfer' | 'other'>> = {
  cash: 'cash',
  transfer: 'transfer',
  card: 'other',
  qris: 'other',
  ewallet: 'other',
  other: 'other',
}

/** The days of a period, the oldest first; of a long one the last. */
export function daysOf(from: string, to: string, cap = MOST_DAYS): string[] {
  if (!isDay(from) || !isDay(to)) return []
  const days: string[] = []
  for (let day = to; day >= from && days.length < cap; day = shiftDay(day, -1)) days.push(day)
  return days.reverse()
}

function scopeOf({ storeId = null, from = '', to = '', timeZone = DEFAULT_TIME_ZONE }: TradeOptions) {
  const dayOf = ({ at, createdAt }: Dated) => {
    const instant = parseInstant(at || createdAt || '')
    return Number.isNaN(instant) ? '' : localDay(instant, timeZone)
  }
  function holds(row: Dated): boolean {
    if (storeId && row.storeId && row.storeId !== storeId) return false
    const day = dayOf(row)
    return day !== '' && (!from || day >= from) && (!to || day <= to)
  }
  return { dayOf, holds }
}

function salesIn(state: State, { from = '', to = '' }: TradeOptions, holds: (row: Dated) => boolean): Sale[] {
  return receiptsBetween(state, ...utcDaysAround(from, to))
    .filter(holds)
    .map((sale) => effectiveSale(state, sale))
}

// ---------- by product and by customer ----------

function productOf(state: State, line: Sale['lines'][number]) {
  const { itemId = null, variantId = null } = line
  const named = itemId ? currentDishNames(state, { ...line, itemId }) : line
  const name = named.variantName ? `${named.name} · ${named.variantName}` : named.name || ''
  const unit = rowById(state.items, itemId)?.unit || ('unit' in line && line.unit) || ''
  // The quantity is in the unit that the item is kept in.
  return { itemId, variantId, name, unit, quantity: 0, amount: 0, sold: new Set<string>() }
}

function productsOf(state: State, sales: readonly Sale[]) {
  const rows = new Map<string, ReturnType<typeof productOf>>()
  for (const sale of sales) {
    const sign = signOf(sale)
    for (const line of sale.lines ?? []) {
      const key = JSON.stringify([line.itemId || line.name, line.variantId ?? null])
      const row = getOrCreate(rows, key, () => productOf(state, line))
      row.quantity = roundQuantity(row.quantity + sign * (line.baseQuantity ?? line.quantity ?? 0))
      row.amount += sign * (line.total ?? 0)
      if (sign > 0) row.sold.add(sale.id)
    }
  }
  return [...rows.values()]
    .map(({ sold, ...row }) => ({ ...row, notas: sold.size }))
    .sort((a, b) => b.amount - a.amount || b.quantity - a.quantity)
}

type Balances = ReadonlyMap<string, number>
const owedBy = (balances: Balances, customerId: string) => Math.max(0, balances.get(customerAccountId(customerId)) ?? 0)

function buyersOf(state: State, sales: readonly Sale[], balances: Balances): TradeBuyer[] {
  const rows = new Map<string | null, TradeBuyer>()
  for (const sale of sales) {
    const id = sale.customerId || null
    const row = getOrCreate(rows, id, () => ({ id, name: '', notas: 0, amount: 0, due: 0 }))
    row.name ||= sale.customerName ?? ''
    row.amount += signOf(sale) * (sale.total ?? 0)
    if (signOf(sale) > 0) row.notas += 1
  }
  for (const row of rows.values()) {
    if (!row.id) continue
    row.name = findById(state.customers, row.id)?.name || row.name
    row.due = owedBy(balances, row.id)
  }
  return [...rows.values()].sort((a, b) => b.amount - a.amount)
}

/** Of sales as they were put right. */
export function tradeSales(state: State, sales: readonly Sale[], balances = receivableBalances(state)) {
  return { products: productsOf(state, sales), buyers: buyersOf(state, sales, balances) }
}

export type TradeBreakdown = ReturnType<typeof tradeSales>
export type TradeProduct = TradeBreakdown['products'][number]

export function tradeBreakdown(state: State, options: TradeOptions = {}) {
  return tradeSales(state, salesIn(state, options, scopeOf(options).holds))
}

// ---------- the whole ----------

function missingTransfers(state: State, storeId: string) {
  const voided = voidedSaleIds(state)
  // A photo may have come or gone since.
  const touched = new Set((state.paymentProofs ?? []).map(({ saleId }) => saleId))
  const others = rowsWhere(state.sales, unproven, Boolean).filter(({ id }) => !touched.has(id))
  const found = [...others, ...Array.from(touched).flatMap((id) => rowById(state.sales, id) ?? [])]
  const sales = found.filter(({ id }) => !voided.has(id))
  return paymentReviewRows({ ...state, sales }, { storeId }).filter(missesTransfer)
}

/** Whoever owes something now, wherever they bought: customers, companies and guests; the largest debt first. */
export function debtorsOf(state: State, balances: Balances = receivableBalances(state)): Debtor[] {
  const opened = (state.accounts ?? []).filter((row): row is OpenedAccount => row.kind !== 'customer')
  return [
    ...state.customers.map(({ id, name }): Debtor => ({ id, name, due: owedBy(balances, id) })),
    ...opened.map(({ id, label }): Debtor => ({ id, name: label, due: balances.get(id) ?? 0, accountId: id })),
  ]
    .filter(({ due }) => due > 0)
    .sort((a, b) => b.due - a.due)
}

/** Goods that the shop counts. */
export const countedItems = ({ items }: Pick<State, 'items'>): Item[] =>
  items.filter((item) => !item.deleted && item.active !== false && item.trackStock !== false)

export function tradeSummary(state: State, options: TradeOptions = {}) {
  const { storeId = MAIN_STORE, from = '', to = '' } = options
  const { holds, dayOf } = scopeOf({ ...options, storeId })
  const here = storeId ?? MAIN_STORE
  const balances = receivableBalances(state)
  const sales = salesIn(state, options, holds)
  // What a customer pays on their account stands in one list or in the other.
  const settlements = [
    ...(state.accountPayments ?? []),
    ...settlementPieces(state),
    ...settlementRefunds(state),
  ].filter(holds)
  const byDay = daysOf(from, to).map((date) => ({ date, sales: 0, collected: 0, notas: 0 }))
  const days = new Map(byDay.map((day) => [day.date, day]))
  const received = { cash: 0, transfer: 0, other: 0 }
  let [revenue, net, cost, transactions] = [0, 0, 0, 0]

  for (const sale of sales) {
    const sign = signOf(sale)
    const total = sign * (sale.total ?? 0)
    revenue += total
    net += sign * netAmount({ total: sale.total ?? 0, tax: sale.tax ?? 0, serviceCharge: sale.serviceCharge ?? 0 })
    cost += sign * sum<{ costTotal: number }>(sale.lines ?? [], (line) => line.costTotal ?? 0)
    if (sign > 0) transactions += 1
    const day = days.get(dayOf(sale))
    if (!day) continue
    day.sales += total
    if (sign > 0) day.notas += 1
  }
  for (const row of [...sales, ...settlements]) {
    const day = days.get(dayOf(row))
    for (const { type, amount } of (row.payments ?? []) as readonly PaymentRow[]) {
      const means = type && RECEIVED[type]
      if (!means) continue
      const money = signOf(row) * (amount ?? 0)
      received[means] += money
      if (day) day.collected += money
    }
  }

  const outs = state.cashMovements.filter((row) => row.type === 'out' && holds(row))
  const expenses = sum(outs, ({ amount }) => amount)
  const customers = debtorsOf(state, balances)
  const missing = missingTransfers(state, here)
  const shopThreshold = Number(state.settings.lowStockThreshold) || 0
  return {
    revenue,
    received,
    totalReceived: received.cash + received.transfer + received.other,
    expenses,
    cost,
    // Taxes were never the shop's own.
    margin: net - cost,
    netEstimate: net - cost - expenses,
    due: sum(customers, ({ due }) => due),
    customers,
    missingCount: missing.length,
    missingAmount: sum(missing, ({ amount }) => amount),
    stock: countedItems(state).map((item) => ({
      id: item.id,
      name: item.name,
      quantity: stockOf(item, here),
      threshold: item.lowStockThreshold ?? shopThreshold,
    })),
    transactions,
    byDay,
    ...tradeSales(state, sales, balances),
  }
}

export type TradeSummary = ReturnType<typeof tradeSummary>
export type TradeDay = TradeSummary['byDay'][number]
