import type { ReceivableMove } from '../accounts/rows.ts'
import { compareStrings } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { DAY_MS, parseInstant } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { receivableMoves } from './ledger.ts'

/** Open amounts of an account's charges, and how overdue they are. */

export const AGE_BUCKETS = ['current', 'd30', 'd60', 'd90', 'over90'] as const
export type AgeBucket = (typeof AGE_BUCKETS)[number]
export type AgedBalance = Record<AgeBucket | 'total', number>

export interface DueRow {
  /** A receipt, or the id of another charge. */
  saleId: string
  number: string | null
  at: string
  dueAt: string
  storeId?: string | null
  charged: number
  refunded: number
  settled: number
  /** Taken over from a closed account or from records that aren't in this copy. */
  carry?: true
  /** Stands for receipts that aren't in this copy: the due date is unknown. */
  leftOut?: true
  kind?: ReceivableMove['kind']
  remaining: number
  overdueDays: number
}

interface Dues {
  /** Oldest first, including paid charges. */
  rows: DueRow[]
  /** Money paid beyond all charges. */
  credit: number
}

export const byTime = (a: { at: string }, b: { at: string }) => compareStrings(a.at, b.at)

/** Records that aren't in this copy are older than all that are. */
export const oldestFirst = (a: { at: string; leftOut?: true }, b: { at: string; leftOut?: true }) =>
  Number(b.leftOut ?? false) - Number(a.leftOut ?? false) || byTime(a, b)

const unpaidAmount = (row: DueRow) => Math.max(0, row.charged - row.refunded - row.settled)

function newDueRow(saleId: string, at: string): DueRow {
  const amounts = { charged: 0, refunded: 0, settled: 0, remaining: 0, overdueDays: 0 }
  return { saleId, number: null, at, dueAt: at, ...amounts }
}

/** Charges with their refunds, by the id of the receipt or charge. */
function chargesWithRefunds(moves: readonly ReceivableMove[]): Map<string, DueRow> {
  const rows = new Map<string, DueRow>()
  let leftOut: DueRow | null = null
  for (const move of moves) {
    const { kind, amount, at, storeId } = move
    const isCharge = kind === 'charge'
    if (!isCharge && kind !== 'refund' && amount <= 0) continue
    const key = (isCharge || kind === 'refund' ? move.saleId : null) ?? move.id
    const row = rows.get(key) ?? newDueRow(key, at)
    rows.set(key, row)
    if (kind === 'refund') {
      row.refunded -= amount
      continue
    }
    row.charged += amount
    row.number = move.number ?? null
    row.at = at
    row.dueAt = move.dueAt || at
    if (isCharge || storeId) row.storeId = storeId
    if (kind === 'carry') row.carry = true
    else if (!isCharge) row.kind = kind
    if (!move.leftOut) continue
    row.leftOut = true
    leftOut = row
  }
  if (!leftOut) return rows
  // Refunds of receipts that aren't in this copy count for the row that stands for them.
  for (const [key, { charged, refunded }] of rows) {
    if (charged || !refunded) continue
    leftOut.refunded += refunded
    rows.delete(key)
  }
  return rows
}

/** Called for each payment, transfer or write-off that settles a part of a charge. */
type OnSettled = (row: DueRow, credit: ReceivableMove, amount: number) => void

/**
 * Settles the charges that a payment names, then the oldest. If a named charge was refunded since, the money pays
 * others. Returns the unused credit.
 */
function settleCharges(
  rows: readonly DueRow[],
  byKey: ReadonlyMap<string, DueRow>,
  credits: readonly ReceivableMove[],
  undone: ReadonlyMap<string, number>,
  onSettled?: OnSettled,
): number {
  let unusedCredit = 0
  let oldest = 0
  for (const credit of credits) {
    const { allocations } = credit
    let remaining = -credit.amount - (undone.get(credit.id) ?? 0)
    const pay = (row: DueRow, limit: number) => {
      const share = Math.min(limit, remaining, unpaidAmount(row))
      row.settled += share
      remaining -= share
      if (share > 0) onSettled?.(row, credit, share)
    }
    // A reversed part is missing from the last charges named, also if this copy lacks the first ones.
    let remainingNamed = remaining
    for (const { saleId, amount } of allocations ?? []) {
      const row = byKey.get(saleId)
      const limit = Math.min(amount, remainingNamed)
      remainingNamed -= limit
      if (row) pay(row, limit)
    }
    for (; remaining > 0 && oldest < rows.length; oldest++) {
      const row = rows[oldest] as DueRow
      pay(row, remaining)
      if (unpaidAmount(row) > 0) break
    }
    unusedCredit += remaining
  }
  return unusedCredit
}

/** Reversed amount per credit. If this copy lacks the credit, its reversal counts as a charge. */
function undoneAmounts(moves: readonly ReceivableMove[], credits: readonly ReceivableMove[]): Map<string, number> {
  const undone = new Map<string, number>()
  for (const { undoes, amount } of moves) {
    if (undoes === undefined || !credits.some(({ id }) => id === undoes)) continue
    undone.set(undoes, (undone.get(undoes) ?? 0) + amount)
  }
  return undone
}

/** Derives dues from the moves of one account. Overdue days are only counted if `at` is given. */
export function computeDues(moves: readonly ReceivableMove[], at: string | null = null, onSettled?: OnSettled): Dues {
  const credits = moves.filter((move) => move.amount < 0 && move.kind !== 'refund' && move.kind !== 'charge')
  const undone = undoneAmounts(moves, credits)
  const byKey = chargesWithRefunds(moves.filter(({ undoes }) => undoes === undefined || !undone.has(undoes)))
  // Oldest first. The row for receipts that aren't in this copy comes before all others: they are settled, and payments
  // that name no receipt went there first.
  const rows = [...byKey.values()].sort(oldestFirst)
  const credit = settleCharges(rows, byKey, credits.sort(byTime), undone, onSettled)
  const now = at === null ? 0 : Date.parse(at)
  for (const row of rows) {
    row.remaining = row.charged - row.refunded - row.settled
    if (at !== null && row.remaining > 0) {
      row.overdueDays = Math.max(0, Math.floor((now - parseInstant(row.dueAt)) / DAY_MS))
    }
  }
  return { rows, credit }
}

export interface Charge {
  row: DueRow
  /** Transfers and write-offs that settled it instead of money. */
  offsets: Array<{ credit: ReceivableMove; amount: number }>
}

/** Returns a cached lookup of an account's debt and its charges by receipt. */
export function createChargeLookup(state: State) {
  const accounts = new Map<string, { owed: number; charges: ReadonlyMap<string, Charge> }>()

  return function chargesOf(accountId: string) {
    const cached = accounts.get(accountId)
    if (cached) return cached
    const offsets = new Map<DueRow, Charge['offsets']>()
    const moves = receivableMoves(state, accountId)
    const { rows } = computeDues(moves, null, (row, credit, amount) => {
      if (credit.kind !== 'settlement') offsets.set(row, [...(offsets.get(row) ?? []), { credit, amount }])
    })
    const charges = new Map(rows.map((row) => [row.saleId, { row, offsets: offsets.get(row) ?? [] }]))
    const result = { owed: sum(moves, (move) => move.amount), charges }
    accounts.set(accountId, result)
    return result
  }
}

export type ChargeLookup = ReturnType<typeof createChargeLookup>

export function accountDuesOf(state: State, accountId: string, at: string | null = null): Dues {
  return computeDues(receivableMoves(state, accountId), at)
}

export function ageBucket(days: number, notDue: boolean): AgeBucket {
  if (notDue || days < 1) return 'current'
  if (days <= 30) return 'd30'
  if (days <= 60) return 'd60'
  return days <= 90 ? 'd90' : 'over90'
}

export const emptyAgedBalance = (): AgedBalance => ({ current: 0, d30: 0, d60: 0, d90: 0, over90: 0, total: 0 })

/** Open amounts by days overdue. */
export function agedDues({ rows }: Dues, at: string): AgedBalance {
  const aged = emptyAgedBalance()
  const now = Date.parse(at)
  for (const { remaining, overdueDays, dueAt } of rows) {
    if (remaining <= 0) continue
    aged[ageBucket(overdueDays, now <= parseInstant(dueAt))] += remaining
    aged.total += remaining
  }
  return aged
}

/** @public */
export const agedOf = (state: State, accountId: string, at: string): AgedBalance =>
  agedDues(accountDuesOf(state, accountId, at), at)

/** Total of the open charges. */
export const totalOwed = ({ rows }: Dues): number => sum(rows, (row) => Math.max(0, row.remaining))
