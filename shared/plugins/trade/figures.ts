/*
 * Turns the receipts, payments and balances of the state into trade figures. A scope made from the
 * options decides by store and local day which rows count; the sales it lets through are then
 * grouped by product and by customer, and the summary adds received money, payouts, debts, missing
 * proofs and stock. The work is done in generators that yield between rows, so a caller can spread
 * it out, while the plain functions run the same generators to their end. Debts, stock and missing
 * proofs describe the present state, whatever period is asked for.
 */
import type { OpenedAccount } from '../../accounts/rows.ts'
import { isDay, shiftDay } from '../../core/business-day.ts'
import { getOrCreate } from '../../core/groups.ts'
import { runToEnd, type StepsResult } from '../../core/incremental-sum.ts'
import { sum } from '../../core/money.ts'
import { eachWhere, rowById, rowsWith } from '../../core/row-index.ts'
import { DEFAULT_TIME_ZONE, localDay, parseInstant } from '../../core/time.ts'
import { findById, roundQuantity } from '../../core/validate.ts'
import { isUnprovenTransfer, paymentReviewRows } from '../../payments/review.ts'
import { unproven } from '../../payments/unproven-transfers.ts'
import { netAmount, voidedSaleIds } from '../../receipts/figures.ts'
import { heldPart } from '../../receipts/held-parts.ts'
import { currentDishNames } from '../../receipts/names.ts'
import { effectiveSale } from '../../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../../receipts/rows.ts'
import { eachReceiptBetween, utcDaysAround } from '../../receipts/scope.ts'
import type { PaymentRow } from '../../sale/rows.ts'
import type { Item } from '../../schemas/items.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import { stockOf } from '../../stock/ledger.ts'
import type { TicketPayment } from '../../tickets/rows.ts'
import { customerAccountId } from '../../value/account.ts'
import { receivableBalanceSteps, receivableBalances, settlementPieces, settlementRefunds } from '../../value/ledger.ts'
import type { ValueReceipt } from '../../value/rows.ts'

/**
 * Figures of a shop that sells on notas: sales, money received, and debts. Days are calendar days, since such a shop
 * writes the day on each nota.
 */

export interface TradeOptions {
  /** Null for all stores. */
  storeId?: string | null
  /** Days, both included; empty for no limit. */
  from?: string
  to?: string
  timeZone?: string
}

interface Debtor {
  /** Id of the customer, or of an account that belongs to no customer. */
  id: string
  name: string
  due: number
  accountId?: string
}

export interface TradeBuyer {
  /** Null for sales without a customer. */
  id: string | null
  name: string
  notas: number
  amount: number
  due: number
}

type Sale = EffectiveSale | RefundRow
/** Older rows have either `at` or `createdAt`. */
type DatedRow = { storeId?: string | null; at?: string; createdAt?: string }

const MAX_DAYS = 62
const REFUND_TYPES: readonly string[] = ['REFUND', 'SETTLEMENT_REFUND', 'DEPOSIT_REFUND']
/**
 * Refund rows hold positive amounts, so sums must multiply by this sign. A type that isn't listed
 * counts as money or goods going the normal way.
 */
const refundSign = ({ type }: { type: string }) => (REFUND_TYPES.includes(type) ? -1 : 1)
/** Money that is paid in advance. The sale that uses it brings none. */
const ADVANCE_TYPES = ['DEPOSIT', 'DEPOSIT_REFUND', 'PREPAID_ISSUE'] as const
type Advance = Extract<ValueReceipt, { type: (typeof ADVANCE_TYPES)[number] }>

/** Payment types that bring money in. Charges on an account and payments with prepaid value don't. */
const GROUP_BY_PAYMENT_TYPE: Readonly<Record<string, 'cash' | 'transfer' | 'other'>> = {
  cash: 'cash',
  transfer: 'transfer',
  card: 'other',
  qris: 'other',
  ewallet: 'other',
  other: 'other',
}

/** Days of a period, oldest first. Of a long period, only the last `cap` days. */
export function daysOf(from: string, to: string, cap = MAX_DAYS): string[] {
  // An empty limit or a day that doesn't exist gives no days at all, so a period open at one end
  // has no daily figures.
  if (!isDay(from) || !isDay(to)) return []
  const days: string[] = []
  // Walks back from `to`, so that the cap drops the oldest days: from 2024-01-01 to 2024-03-31 the
  // list starts at 2024-01-30. Days in this format compare correctly as text.
  for (let day = to; day >= from && days.length < cap; day = shiftDay(day, -1)) days.push(day)
  return days.reverse()
}

function createScope({ storeId = null, from = '', to = '', timeZone = DEFAULT_TIME_ZONE }: TradeOptions) {
  const toLocalDay = ({ at, createdAt }: DatedRow) => {
    // A row with no readable time gets '' as its day, which `includes` turns down even when the
    // period has no limits.
    const instant = parseInstant(at || createdAt || '')
    return Number.isNaN(instant) ? '' : localDay(instant, timeZone)
  }
  function includes(row: DatedRow): boolean {
    // A row that names no store passes for whichever store is asked.
    if (storeId && row.storeId && row.storeId !== storeId) return false
    const day = toLocalDay(row)
    return day !== '' && (!from || day >= from) && (!to || day <= to)
  }
  return { toLocalDay, includes }
}

/** Like all steps here, yields after each receipt: an owner may ask for years of them. */
function* saleSteps(
  state: State,
  { from = '', to = '' }: TradeOptions,
  includes: (row: DatedRow) => boolean,
): Generator<void, Sale[]> {
  const sales: Sale[] = []
  // The range in UTC days only narrows the search; `includes` makes the exact choice by local day.
  // A sale at 23:30 UTC on 1 May belongs to 2 May in the default time zone.
  for (const sale of eachReceiptBetween(state, ...utcDaysAround(from, to))) {
    if (includes(sale)) sales.push(effectiveSale(state, sale))
    yield
  }
  return sales
}

// ---------- by product and by customer ----------

function createProductRow(state: State, line: Sale['lines'][number]) {
  const { itemId = null, variantId = null } = line
  // A line with an item goes by the names `currentDishNames` finds; a line typed in by hand has
  // only its own.
  const names = itemId ? currentDishNames(state, { ...line, itemId }) : line
  const name = names.variantName ? `${names.name} · ${names.variantName}` : names.name || ''
  const unit = rowById(state.items, itemId)?.unit || ('unit' in line && line.unit) || ''
  // Quantities are in the item's stock unit.
  return { itemId, variantId, name, unit, quantity: 0, amount: 0, saleIds: new Set<string>() }
}

function* productSteps(state: State, sales: readonly Sale[]) {
  const rows = new Map<string, ReturnType<typeof createProductRow>>()
  for (const sale of sales) {
    const sign = refundSign(sale)
    for (const line of sale.lines ?? []) {
      // Lines without an item are grouped by name. Each variant has its own row, and encoding the
      // pair as JSON keeps the two parts from running into each other.
      const key = JSON.stringify([line.itemId || line.name, line.variantId ?? null])
      const row = getOrCreate(rows, key, () => createProductRow(state, line))
      // `baseQuantity` wins where it is set: two packs of five add 10, not 2. Rounding at each
      // step keeps small fractions from piling up.
      row.quantity = roundQuantity(row.quantity + sign * (line.baseQuantity ?? line.quantity ?? 0))
      row.amount += sign * (line.total ?? 0)
      // A set, because a sale may hold the same product on several lines and is still one nota.
      // Refunds lower the quantity and amount but not this count.
      if (sign > 0) row.saleIds.add(sale.id)
    }
    yield
  }
  return [...rows.values()]
    .map(({ saleIds, ...row }) => ({ ...row, notas: saleIds.size }))
    .sort((a, b) => b.amount - a.amount || b.quantity - a.quantity)
}

type Balances = ReadonlyMap<string, number>
/**
 * A balance below zero is credit of the customer, not debt, and must not reduce what others owe.
 */
const owedBy = (balances: Balances, customerId: string) => Math.max(0, balances.get(customerAccountId(customerId)) ?? 0)

function* buyerSteps(state: State, sales: readonly Sale[], balances: Balances): Generator<void, TradeBuyer[]> {
  const rows = new Map<string | null, TradeBuyer>()
  for (const sale of sales) {
    // Sales without a customer share one row under null, for which no debt is looked up.
    const id = sale.customerId || null
    const row = getOrCreate(rows, id, () => ({ id, name: '', notas: 0, amount: 0, due: 0 }))
    // The first name found on a sale is only a fallback: the name in the customer list replaces it
    // below.
    row.name ||= sale.customerName ?? ''
    row.amount += refundSign(sale) * (sale.total ?? 0)
    if (refundSign(sale) > 0) row.notas += 1
    yield
  }
  for (const row of rows.values()) {
    if (!row.id) continue
    row.name = findById(state.customers, row.id)?.name || row.name
    // The whole debt as it stands now, which may come from sales outside the period or in other
    // stores.
    row.due = owedBy(balances, row.id)
  }
  return [...rows.values()].sort((a, b) => b.amount - a.amount)
}

function* tradeSaleSteps(state: State, sales: readonly Sale[], balances: Balances) {
  return { products: yield* productSteps(state, sales), buyers: yield* buyerSteps(state, sales, balances) }
}

/** Expects sales with their corrections (`effectiveSale`). @public */
export const tradeSales = (state: State, sales: readonly Sale[]) =>
  runToEnd(tradeSaleSteps(state, sales, receivableBalances(state)))

export type TradeBreakdown = StepsResult<typeof tradeSaleSteps>
export type TradeProduct = TradeBreakdown['products'][number]

export function* tradeBreakdownSteps(state: State, options: TradeOptions = {}) {
  // Without a `storeId` the scope takes all stores, unlike the summary, which then takes the main
  // one.
  const sales = yield* saleSteps(state, options, createScope(options).includes)
  return yield* tradeSaleSteps(state, sales, yield* receivableBalanceSteps(state))
}

/** @public */
export const tradeBreakdown = (...question: Parameters<typeof tradeBreakdownSteps>) =>
  runToEnd(tradeBreakdownSteps(...question))

// ---------- summary ----------

function* unprovenTransferSteps(state: State, storeId: string) {
  const voided = voidedSaleIds(state)
  // Photos may have been added or removed since the sale, and payments corrected.
  const { paymentProofs = [], paymentCorrections = [] } = state
  // Sales with a later photo or correction are left out of the first loop and added by the second,
  // so each is a candidate once, whether or not `unproven` picks it.
  const changedIds = new Set([...paymentProofs, ...paymentCorrections].map(({ saleId }) => saleId))
  const candidates: ReceiptRow[] = []
  for (const sale of eachWhere(state.sales, unproven, Boolean)) {
    if (!changedIds.has(sale.id)) candidates.push(sale)
    yield
  }
  for (const id of changedIds) {
    const sale = rowById(state.sales, id)
    if (sale) candidates.push(sale)
    yield
  }
  const sales = candidates.filter(({ id }) => !voided.has(id))
  // The review sees a state with just the candidates as its sales, which spares it the rest.
  // `isUnprovenTransfer` has the last word on each payment.
  return paymentReviewRows({ ...state, sales }, { storeId }).filter(isUnprovenTransfer)
}

/** Customers, companies and guests who owe money now, in any store; the largest debt first. */
export function findDebtors(state: State, balances: Balances = receivableBalances(state)): Debtor[] {
  // Accounts of customers are left out here, because `state.customers` already brings their debts;
  // with both, `due` would count them twice.
  const openedAccounts = (state.accounts ?? []).filter((row): row is OpenedAccount => row.kind !== 'customer')
  return [
    ...state.customers.map(({ id, name }): Debtor => ({ id, name, due: owedBy(balances, id) })),
    ...openedAccounts.map(({ id, label }): Debtor => ({ id, name: label, due: balances.get(id) ?? 0, accountId: id })),
  ]
    .filter(({ due }) => due > 0)
    .sort((a, b) => b.due - a.due)
}

/**
 * Items without `active` or `trackStock` count as active and tracked; only an explicit false
 * leaves them out.
 */
export const trackedItems = ({ items }: Pick<State, 'items'>): Item[] =>
  items.filter((item) => !item.deleted && item.active !== false && item.trackStock !== false)

/** A payment for a ticket that stays open, or its refund. */
const shareReceipt = (share: TicketPayment) => ({
  storeId: share.storeId,
  at: share.at,
  type: share.kind === 'refund' ? 'REFUND' : 'SALE',
  payments: [share],
})

export function* tradeSummarySteps(state: State, options: TradeOptions = {}) {
  const { storeId = MAIN_STORE, from = '', to = '' } = options
  // The store is passed on with its default filled in, as the scope's own default would be all
  // stores. A null from the caller stays null.
  const { includes, toLocalDay } = createScope({ ...options, storeId })
  // Stock and missing proofs are asked for one store, so a summary of all stores shows those of
  // the main one.
  const stockStoreId = storeId ?? MAIN_STORE
  const balances = yield* receivableBalanceSteps(state)
  const sales = yield* saleSteps(state, options, includes)
  // Each payment on an account is in one of the first three lists.
  const paymentsOutsideSales = [
    ...(state.accountPayments ?? []),
    ...settlementPieces(state),
    ...settlementRefunds(state),
    ...ADVANCE_TYPES.flatMap((type) => rowsWith(state.valueReceipts, 'type', type) as Advance[]),
    ...(state.ticketPayments ?? []).map(shareReceipt),
  ].filter(includes)
  // Empty unless both limits are set, and at most the last 62 days of the period.
  const byDay = daysOf(from, to).map((date) => ({ date, sales: 0, collected: 0, notas: 0 }))
  // The map holds the same objects as `byDay`, so adding to a day here fills the list that is
  // returned.
  const days = new Map(byDay.map((day) => [day.date, day]))
  const received = { cash: 0, transfer: 0, other: 0 }
  let [revenue, net, cost, transactions] = [0, 0, 0, 0]

  for (const sale of sales) {
    yield
    const sign = refundSign(sale)
    const total = sign * (sale.total ?? 0)
    revenue += total
    // Tax is taken off before the margin: a sale of 666_000 with 66_000 tax and a cost of 400_000
    // leaves 200_000.
    net += sign * netAmount({ total: sale.total ?? 0, tax: sale.tax ?? 0, serviceCharge: sale.serviceCharge ?? 0 })
    cost += sign * sum<{ costTotal: number }>(sale.lines ?? [], (line) => line.costTotal ?? 0)
    if (sign > 0) transactions += 1
    const day = days.get(toLocalDay(sale))
    // Must come after the totals: a sale on a day that isn't in the list still counts for the
    // period.
    if (!day) continue
    day.sales += total
    if (sign > 0) day.notas += 1
  }
  // Sales bring what was paid at the till, the other rows what was paid before or after. Sales and
  // refunds are signed by the same rule, so a refunded deposit cancels out.
  for (const row of [...sales, ...paymentsOutsideSales]) {
    yield
    const day = days.get(toLocalDay(row))
    for (const payment of (row.payments ?? []) as readonly PaymentRow[]) {
      const group = payment.type && GROUP_BY_PAYMENT_TYPE[payment.type]
      // Types missing from the table, such as a charge on an account, bring no money. Held parts
      // are skipped too: of a 60_000 ticket with 20_000 paid ahead, the sale adds 40_000, and the
      // 20_000 counts on the day it came.
      if (!group || heldPart(payment)) continue
      const signedAmount = refundSign(row) * (payment.amount ?? 0)
      received[group] += signedAmount
      if (day) day.collected += signedAmount
    }
  }

  // Payouts follow the same store and period as the sales, since they are subtracted from their
  // margin.
  const payouts = state.cashMovements.filter((row) => row.type === 'out' && includes(row))
  const expenses = sum(payouts, ({ amount }) => amount)
  const customers = findDebtors(state, balances)
  const missingProofs = yield* unprovenTransferSteps(state, stockStoreId)
  // A missing or unreadable setting becomes 0. An item's own threshold goes first, even if it is
  // 0.
  const shopThreshold = Number(state.settings.lowStockThreshold) || 0
  return {
    revenue,
    received,
    totalReceived: received.cash + received.transfer + received.other,
    expenses,
    cost,
    // `net` is without taxes, which never belonged to the shop.
    margin: net - cost,
    netEstimate: net - cost - expenses,
    due: sum(customers, ({ due }) => due),
    customers,
    missingCount: missingProofs.length,
    missingAmount: sum(missingProofs, ({ amount }) => amount),
    stock: trackedItems(state).map((item) => ({
      id: item.id,
      name: item.name,
      quantity: stockOf(item, stockStoreId),
      threshold: item.lowStockThreshold ?? shopThreshold,
    })),
    transactions,
    byDay,
    ...(yield* tradeSaleSteps(state, sales, balances)),
  }
}

export const tradeSummary = (...question: Parameters<typeof tradeSummarySteps>) =>
  runToEnd(tradeSummarySteps(...question))

/**
 * Derived from the code, so a change to the returned object changes this type for its users too.
 */
export type TradeSummary = ReturnType<typeof tradeSummary>
export type TradeDay = TradeSummary['byDay'][number]
