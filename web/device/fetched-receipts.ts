import { firstReceiptAt, hasAllReceipts } from '../../shared/cash/expected.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById, rowsWith } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { isPlainObject, valueById } from '../../shared/core/validate.ts'
import { customersOf } from '../../shared/customers/sale-customer.ts'
import { addStats, customerStats } from '../../shared/customers/search.ts'
import { signedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { PaymentCorrection, ReceiptRow } from '../../shared/receipts/rows.ts'
import { CUT_LISTS, rowsAbout } from '../../shared/state/lists.ts'
import type { HistoryWindow, OpaqueRow, State } from '../../shared/state/model.ts'
import { accountCustomerId } from '../../shared/value/account.ts'
import { receivableMoves } from '../../shared/value/ledger.ts'
import { addToCarry, receiptValueMoves, valueMovesOf } from '../../shared/value/receipt-moves.ts'

/** The server sends the receipts of the last days; those that were fetched one by one are kept beside them. */

export const MAX_FETCHED = 500
/** A shift that nobody ever closes must not fill the device. */
const MAX_OF_SHIFT = 2_000

const byTime = (a: { at: string }, b: { at: string }) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0)

/** Whether the server holds receipts that this copy lacks. */
export const partialHistory = (state: State | null | undefined): boolean => Boolean(state?.history?.partial)

const fetchedIds = ({ history }: State): string[] => (Array.isArray(history?.fetched) ? history.fetched : [])

/** Rows that are not there yet, each id once. */
function newRows<Row extends { id: string }>(known: readonly Row[], rows: readonly Row[]): Row[] {
  if (!rows.length) return []
  const ids = new Set(known.map((row) => row.id))
  return rows.filter((row) => {
    const fresh = Boolean(row?.id) && !ids.has(row.id)
    if (fresh) ids.add(row.id)
    return fresh
  })
}

type Carries = Pick<HistoryWindow, 'bought' | 'accountCarry' | 'valueCarry' | 'prepaidCarry'>

/** What an added receipt charges, or takes from a deposit, no longer comes from the figure that stood in for it. */
function carryWithout(state: State, added: readonly ReceiptRow[]): Carries {
  const stored = state.history?.accountCarry
  const accountCarry = { ...(isPlainObject(stored) ? stored : {}) }
  const valueCarry = { ...state.history?.valueCarry }
  const { history: _carried, ...books } = state
  // All that isn't a receipt is here already.
  const others = { accountPayments: [], valueReceipts: [], valueEntries: [] }
  for (const { accountId, amount } of receivableMoves({ ...books, ...others, sales: [...added] })) {
    const customerId = accountCustomerId(accountId)
    const account = valueById(valueCarry, accountId)
    const left = ((customerId ? valueById(accountCarry, customerId) : account?.receivable) ?? 0) - amount
    if (!customerId) valueCarry[accountId] = { ...account, receivable: left }
    else if (left) accountCarry[customerId] = left
    else delete accountCarry[customerId]
  }
  const prepaidCarry = { ...state.history?.prepaidCarry }
  for (const { id, amount, units } of added.flatMap((row) => receiptValueMoves(state, row))) {
    prepaidCarry[id] = addToCarry(valueById(prepaidCarry, id), { amount: -amount, ...(units && { units: -units }) })
  }
  // The credit that they left stands in the balances that came with the state, less what was spent of it since.
  for (const { newLot } of added.flatMap((row) => (row.type === 'REFUND' ? row.payments : []))) {
    if (!newLot) continue
    const left = newLot.amount + sum(valueMovesOf(books, newLot.lotId), (move) => move.amount)
    prepaidCarry[newLot.lotId] = addToCarry(valueById(prepaidCarry, newLot.lotId), { amount: -left })
  }
  const bought = { ...state.history?.bought }
  for (const [id, stats] of customerStats(added, signedTotal, customersOf(state))) {
    const before = valueById(bought, id)
    if (before) bought[id] = addStats(before, stats, -1)
  }
  return {
    accountCarry,
    ...(state.history?.bought && { bought }),
    ...(state.history?.valueCarry && { valueCarry }),
    ...(state.history?.prepaidCarry && { prepaidCarry }),
  }
}

/** What became of the charges of an old receipt is told anew whenever somebody opens it. */
function retold(state: State, rows: readonly ReceiptRow[]): State {
  const from = String(state.history?.from ?? '')
  const told = rows.filter((row) => 'toldCharges' in row && row.at < from && rowById(state.sales, row.id))
  if (!told.length) return state
  return { ...state, sales: state.sales.map((row) => told.find(({ id }) => id === row.id) ?? row) }
}

/** Adds receipts, those older than the window in their place in time. */
export function mergeSales(before: State, rows: readonly ReceiptRow[]): State {
  const state = retold(before, rows)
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
  const known = state.paymentCorrections ?? []
  const added = newRows(
    known,
    rows.filter((row) => row?.saleId),
  )
  return added.length ? { ...state, paymentCorrections: [...known, ...added].sort(byTime) } : state
}

/** Adds what belongs to older receipts and shifts, before all that is newer. */
export function mergeRows(state: State, rows: Readonly<Record<string, readonly OpaqueRow[]>>): State {
  const merged = CUT_LISTS.flatMap(([name]) => {
    const known = (state[name] ?? []) as readonly OpaqueRow[]
    const added = newRows(known, rows[name] ?? [])
    return added.length ? [[name, [...added, ...known]]] : []
  })
  return merged.length ? { ...state, ...Object.fromEntries(merged) } : state
}

/** What a copy holds around some receipts, where another one knows nothing of it. */
function rowsAround(before: State, pulled: State, saleIds: ReadonlySet<string>) {
  const listed = CUT_LISTS.filter(([name, { receipts }]) => receipts && name !== 'paymentCorrections')
  const found = listed.map(([name, { receipts }]) => {
    const [own, known] = [before, pulled].map((state) => (state[name] ?? []) as readonly OpaqueRow[])
    const rows = [...saleIds].flatMap((id) => {
      const around = rowsAbout(own ?? [], receipts, id)
      return around.length && rowsAbout(known ?? [], receipts, id).length ? [] : around
    })
    return [name, rows]
  })
  return Object.fromEntries(found)
}

/** Notes that every receipt of some shifts is here. */
export function withWholeShifts(state: State, ids: readonly string[]): State {
  const wholeShifts = [...new Set([...(state.history?.wholeShifts ?? []), ...ids])]
  return ids.length ? { ...state, history: { ...state.history, wholeShifts } } : state
}

/**
 * The shifts at work in the pulled window that began before it, and that the copy before held whole. The pull brings what
 * other tills sold in them since, unless that copy was made before the window.
 */
function keptShifts({ shifts, history }: State, previous: State): string[] {
  const from = String(history?.from ?? '')
  const { from: start, days } = previous.history ?? {}
  const madeAfter = Date.parse(String(start)) + (Number(days) - 1) * DAY_MS
  if (!(Date.parse(from) <= madeAfter)) return []
  return shifts
    .filter(
      (shift) => firstReceiptAt(shift) < from && (shift.closedAt ?? from) >= from && hasAllReceipts(previous, shift),
    )
    .map((shift) => shift.id)
    .filter((id) => rowsWith(previous.sales, 'shiftId', id).length <= MAX_OF_SHIFT)
}

/** A pulled state with what the copy before it had fetched or has to keep, and what was given back of it since. */
export function keepFetched(pulled: State, previous: State): State {
  if (!partialHistory(pulled)) return pulled
  const from = pulled.history?.from ?? ''
  const fetched = new Set(fetchedIds(previous))
  const shifts = keptShifts(pulled, previous)
  if (!fetched.size && !shifts.length) return pulled
  const isKept = (row: ReceiptRow) => fetched.has(row.id) || (row.at < from && shifts.includes(row.shiftId ?? ''))
  const ids = new Set(previous.sales.filter(isKept).map((row) => row.id))
  // A later refund comes with the pull, or isn't the server's yet.
  const isLostRefund = (row: ReceiptRow) => row.type === 'REFUND' && row.at < from && ids.has(row.originalSaleId)
  const sales = previous.sales.filter((row) => ids.has(row.id) || isLostRefund(row))
  const corrections = previous.paymentCorrections?.filter((row) => ids.has(row.saleId)) ?? []
  const around = mergeRows(mergeCorrections(pulled, corrections), rowsAround(previous, pulled, ids))
  return withWholeShifts(mergeSales(around, sales), shifts)
}
