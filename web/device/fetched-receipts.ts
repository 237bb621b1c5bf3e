import { firstReceiptAt, hasAllReceipts } from '../../shared/cash/expected.ts'
import { rowById, rowsWith } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { isPlainObject, valueById } from '../../shared/core/validate.ts'
import { createCustomerLookup } from '../../shared/customers/sale-customer.ts'
import { addStats, customerStats } from '../../shared/customers/search.ts'
import { signedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { PaymentCorrection, ReceiptRow } from '../../shared/receipts/rows.ts'
import { CUT_LISTS, rowsReferringTo } from '../../shared/state/lists.ts'
import type { HistoryWindow, OpaqueRow, State } from '../../shared/state/model.ts'
import { accountCustomerId } from '../../shared/value/account.ts'
import { receivableMoves } from '../../shared/value/ledger.ts'
import { openedLots, prepaidLots } from '../../shared/value/lots.ts'
import { addToCarry, receiptValueMoves } from '../../shared/value/receipt-moves.ts'

/** A pull brings only the receipts of the last days. Older ones that were fetched separately are kept beside them. */

export const MAX_FETCHED = 500
/** Limits the receipts of a shift that is never closed. */
const MAX_OF_SHIFT = 2_000

/**
 * Lists whose older rows come with their receipts. Our server sends the last two whole with each pull; third-party
 * servers may not.
 */
const FETCHED_LISTS: typeof CUT_LISTS = [
  ...CUT_LISTS,
  ['paymentProofs', { time: 'at', receipts: ['saleId'] }],
  ['saleCustomers', { time: 'at', receipts: ['saleId'] }],
]

const byTime = (a: { at: string }, b: { at: string }) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0)

/** True if the server has receipts that this device lacks. */
export const partialHistory = (state: State | null | undefined): boolean => Boolean(state?.history?.partial)

const fetchedIds = ({ history }: State): string[] => (Array.isArray(history?.fetched) ? history.fetched : [])

/** Rows that aren't in the list yet, without duplicates. */
function newRows<Row extends { id: string }>(existing: readonly Row[], rows: readonly Row[]): Row[] {
  if (!rows.length) return []
  const ids = new Set(existing.map((row) => row.id))
  return rows.filter((row) => {
    const isNew = Boolean(row?.id) && !ids.has(row.id)
    if (isNew) ids.add(row.id)
    return isNew
  })
}

type CarriedFigures = Pick<HistoryWindow, 'bought' | 'accountCarry' | 'valueCarry' | 'prepaidCarry'>

/** Subtracts added receipts from the sums that stood for them. */
function carryWithout(state: State, added: readonly ReceiptRow[]): CarriedFigures {
  const stored = state.history?.accountCarry
  const accountCarry = { ...(isPlainObject(stored) ? stored : {}) }
  const valueCarry = { ...state.history?.valueCarry }
  const { history: _carried, ...books } = state
  // Other rows are already in the state.
  const addedBooks = { ...books, accountPayments: [], valueReceipts: [], valueEntries: [], sales: [...added] }
  for (const { accountId, amount } of receivableMoves(addedBooks)) {
    const customerId = accountCustomerId(accountId)
    const account = valueById(valueCarry, accountId)
    const remaining = ((customerId ? valueById(accountCarry, customerId) : account?.receivable) ?? 0) - amount
    if (!customerId) valueCarry[accountId] = { ...account, receivable: remaining }
    else if (remaining) accountCarry[customerId] = remaining
    else delete accountCarry[customerId]
  }
  const prepaidCarry = { ...state.history?.prepaidCarry }
  for (const { id, amount, units } of added.flatMap((row) => receiptValueMoves(state, row))) {
    prepaidCarry[id] = addToCarry(valueById(prepaidCarry, id), { amount: -amount, ...(units && { units: -units }) })
  }
  // The balances of the state already include what is left of the credit from these refunds.
  for (const { lotId, remaining } of prepaidLots(state, { opened: openedLots(addedBooks) })) {
    prepaidCarry[lotId] = addToCarry(valueById(prepaidCarry, lotId), { amount: -remaining })
  }
  const bought = { ...state.history?.bought }
  for (const [id, stats] of customerStats(added, signedTotal, createCustomerLookup(state))) {
    const formerStats = valueById(bought, id)
    if (formerStats) bought[id] = addStats(formerStats, stats, -1)
  }
  return {
    accountCarry,
    ...(state.history?.bought && { bought }),
    ...(state.history?.valueCarry && { valueCarry }),
    ...(state.history?.prepaidCarry && { prepaidCarry }),
  }
}

/** Replaces old receipts that were fetched again, with the current state of their charges. */
function withCurrentCharges(state: State, rows: readonly ReceiptRow[]): State {
  const from = String(state.history?.from ?? '')
  const updated = rows.filter((row) => 'toldCharges' in row && row.at < from && rowById(state.sales, row.id))
  if (!updated.length) return state
  return { ...state, sales: state.sales.map((row) => updated.find(({ id }) => id === row.id) ?? row) }
}

/** Adds receipts. Those older than the window are sorted by time. */
export function mergeSales(original: State, rows: readonly ReceiptRow[]): State {
  const state = withCurrentCharges(original, rows)
  const added = newRows(state.sales, rows)
  if (!added.length) return state
  const from = typeof state.history?.from === 'string' ? state.history.from : ''
  const isOlder = (row: ReceiptRow) => row.at < from
  const split = (list: readonly ReceiptRow[]) => [list.filter(isOlder), list.filter((row) => !isOlder(row))] as const
  const [ownOlder = [], own = []] = split(state.sales)
  const [older = [], recent = []] = split(added)
  const history: HistoryWindow = {
    ...state.history,
    ...carryWithout(state, added),
    fetched: [...fetchedIds(state), ...added.map((row) => row.id)].slice(-MAX_FETCHED),
  }
  return { ...state, sales: [...[...ownOlder, ...older].sort(byTime), ...own, ...recent], history }
}

export function mergeCorrections(state: State, rows: readonly PaymentCorrection[]): State {
  const existing = state.paymentCorrections ?? []
  const added = newRows(
    existing,
    rows.filter((row) => row?.saleId),
  )
  return added.length ? { ...state, paymentCorrections: [...existing, ...added].sort(byTime) } : state
}

/** Adds rows of older receipts and shifts before the newer ones. */
export function mergeRows(state: State, rows: Readonly<Record<string, readonly OpaqueRow[]>>): State {
  const merged = FETCHED_LISTS.flatMap(([name]) => {
    const existing = (state[name] ?? []) as readonly OpaqueRow[]
    const added = newRows(existing, rows[name] ?? [])
    return added.length ? [[name, [...added, ...existing]]] : []
  })
  return merged.length ? { ...state, ...Object.fromEntries(merged) } : state
}

/** Rows about these receipts from before the window. Later ones are in the pulled state or still queued. */
function olderRowsAbout(saleIds: ReadonlySet<string>, previous: State, from: string) {
  const entries = FETCHED_LISTS.map(([name, { time, receipts }]) => {
    const isOlder = (row: OpaqueRow) => String(typeof time === 'string' ? row[time] : time(row)) < from
    const rows = (previous[name] ?? []) as readonly OpaqueRow[]
    return [name, [...saleIds].flatMap((id) => rowsReferringTo(rows, receipts, id)).filter(isOlder)]
  })
  return Object.fromEntries(entries)
}

/** Records that all receipts of these shifts are present. */
export function withWholeShifts(state: State, ids: readonly string[]): State {
  const wholeShifts = [...new Set([...(state.history?.wholeShifts ?? []), ...ids])]
  return ids.length ? { ...state, history: { ...state.history, wholeShifts } } : state
}

/**
 * Shifts that began before the pulled window, lasted into it, and were complete in the previous state. The pull adds
 * their later sales. None if the previous state is older than the window, since sales between them would be missing.
 */
function wholeShiftIds({ shifts, history }: State, previous: State): string[] {
  const from = String(history?.from ?? '')
  const { from: previousFrom, days } = previous.history ?? {}
  const pulledAfter = Date.parse(String(previousFrom)) + (Number(days) - 1) * DAY_MS
  if (!(Date.parse(from) <= pulledAfter)) return []
  return shifts
    .filter(
      (shift) => firstReceiptAt(shift) < from && (shift.closedAt ?? from) >= from && hasAllReceipts(previous, shift),
    )
    .map((shift) => shift.id)
    .filter((id) => rowsWith(previous.sales, 'shiftId', id).length <= MAX_OF_SHIFT)
}

/**
 * Adds the previous state's fetched receipts to a pulled one, and those of shifts that it had completely, with their
 * refunds.
 */
export function keepFetched(pulled: State, previous: State): State {
  if (!partialHistory(pulled)) return pulled
  const from = String(pulled.history?.from ?? '')
  const fetched = new Set(fetchedIds(previous))
  const shifts = wholeShiftIds(pulled, previous)
  if (!fetched.size && !shifts.length) return pulled
  const isKept = (row: ReceiptRow) => fetched.has(row.id) || (row.at < from && shifts.includes(row.shiftId ?? ''))
  const ids = new Set(previous.sales.filter(isKept).map((row) => row.id))
  // Later refunds are in the pulled state or still queued.
  const isLostRefund = (row: ReceiptRow) => row.type === 'REFUND' && row.at < from && ids.has(row.originalSaleId)
  const sales = previous.sales.filter((row) => ids.has(row.id) || isLostRefund(row))
  return withWholeShifts(mergeSales(mergeRows(pulled, olderRowsAbout(ids, previous, from)), sales), shifts)
}
