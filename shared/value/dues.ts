import type { ReceivableMove } from '../accounts/rows.ts'
import { byText } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { DAY_MS, instantAt } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { receivableMoves } from './ledger.ts'

/** What each charge of an account still owes, and how late it is. */

export const AGE_BUCKETS = ['current', 'd30', 'd60', 'd90', 'over90'] as const
export type AgeBucket = (typeof AGE_BUCKETS)[number]
export type AgedBalance = Record<AgeBucket | 'total', number>

export interface DueRow {
  /** The receipt, or another charge by its own id. */
  saleId: string
  number: string | null
  at: string
  dueAt: string
  storeId?: string | null
  charged: number
  refunded: number
  settled: number
  /** Charges that this copy doesn't hold one by one. */
  carry?: true
  /** Nobody here knows when it falls due. */
  leftOut?: true
  kind?: ReceivableMove['kind']
  remaining: number
  /** Whole days. */
  overdueDays: number
}

interface Dues {
  /** Oldest first, those that are paid included. */
  rows: DueRow[]
  /** Paid beyond every charge. */
  credit: number
}

export const byTime = (a: { at: string }, b: { at: string }) => byText(a.at, b.at)

/** What this copy leaves out came before all that it holds. */
export const oldestFirst = (a: { at: string; leftOut?: true }, b: { at: string; leftOut?: true }) =>
  Number(b.leftOut ?? false) - Number(a.leftOut ?? false) || byTime(a, b)

const left = (row: DueRow) => Math.max(0, row.charged - row.refunded - row.settled)

function newRow(saleId: string, at: string): DueRow {
  const amounts = { charged: 0, refunded: 0, settled: 0, remaining: 0, overdueDays: 0 }
  return { saleId, number: null, at, dueAt: at, ...amounts }
}

/** The charges of an account with what refunds took back of them. */
function chargesOf(moves: readonly ReceivableMove[]): Map<string, DueRow> {
  const rows = new Map<string, DueRow>()
  let leftOut: DueRow | null = null
  for (const move of moves) {
    const { kind, amount, at, storeId } = move
    const charge = kind === 'charge'
    if (!charge && kind !== 'refund' && amount <= 0) continue
    const key = (charge || kind === 'refund' ? move.saleId : null) ?? move.id
    const row = rows.get(key) ?? newRow(key, at)
    rows.set(key, row)
    if (kind === 'refund') {
      row.refunded -= amount
      continue
    }
    row.charged += amount
    row.number = move.number ?? null
    row.at = at
    row.dueAt = move.dueAt || at
    if (charge || storeId) row.storeId = storeId
    if (kind === 'carry') row.carry = true
    else if (!charge) row.kind = kind
    if (!move.leftOut) continue
    row.leftOut = true
    leftOut = row
  }
  if (!leftOut) return rows
  // What came back of receipts that this copy leaves out is no longer paid for them.
  for (const [key, { charged, refunded }] of rows) {
    if (charged || !refunded) continue
    leftOut.refunded += refunded
    rows.delete(key)
  }
  return rows
}

/** Learns which payment, transfer or write-off settled how much of a charge. */
type SettledBy = (row: DueRow, credit: ReceivableMove, amount: number) => void

/**
 * Pays the charges: first those that a payment names, then the oldest. What it named and was given back since pays the
 * others.
 */
function settle(
  rows: readonly DueRow[],
  byKey: ReadonlyMap<string, DueRow>,
  credits: readonly ReceivableMove[],
  undone: ReadonlyMap<string, number>,
  settledBy?: SettledBy,
): number {
  let unused = 0
  let oldest = 0
  for (const credit of credits) {
    const { allocations } = credit
    let rest = -credit.amount - (undone.get(credit.id) ?? 0)
    const pay = (row: DueRow, most: number) => {
      const share = Math.min(most, rest, left(row))
      row.settled += share
      rest -= share
      if (share > 0) settledBy?.(row, credit, share)
    }
    // What was taken back is missing from the last that it named, also where a copy lacks the others.
    let named = rest
    for (const { saleId, amount } of allocations ?? []) {
      const row = byKey.get(saleId)
      const most = Math.min(amount, named)
      named -= most
      if (row) pay(row, most)
    }
    for (; rest > 0 && oldest < rows.length; oldest++) {
      const row = rows[oldest] as DueRow
      pay(row, rest)
      if (left(row) > 0) break
    }
    unused += rest
  }
  return unused
}

/** How much of each credit was taken back since. Where this copy lacks the credit, that is a charge like any other. */
function undoneOf(moves: readonly ReceivableMove[], credits: readonly ReceivableMove[]): Map<string, number> {
  const undone = new Map<string, number>()
  for (const { undoes, amount } of moves) {
    if (undoes === undefined || !credits.some(({ id }) => id === undoes)) continue
    undone.set(undoes, (undone.get(undoes) ?? 0) + amount)
  }
  return undone
}

/** The dues that follow from the moves of one account. Days are counted where an instant is given. */
export function duesOf(moves: readonly ReceivableMove[], at: string | null = null, settledBy?: SettledBy): Dues {
  const credits = moves.filter((move) => move.amount < 0 && move.kind !== 'refund' && move.kind !== 'charge')
  const undone = undoneOf(moves, credits)
  const byKey = chargesOf(moves.filter(({ undoes }) => undoes === undefined || !undone.has(undoes)))
  // What is left out is paid already: whatever names no receipt went there first.
  const rows = [...byKey.values()].sort(oldestFirst)
  const credit = settle(rows, byKey, credits.sort(byTime), undone, settledBy)
  const now = at === null ? 0 : Date.parse(at)
  for (const row of rows) {
    row.remaining = row.charged - row.refunded - row.settled
    if (at !== null && row.remaining > 0) {
      row.overdueDays = Math.max(0, Math.floor((now - instantAt(row.dueAt)) / DAY_MS))
    }
  }
  return { rows, credit }
}

export interface Charge {
  row: DueRow
  /** What it was settled with that is no money. */
  without: Array<{ credit: ReceivableMove; amount: number }>
}

/** What accounts owe and the charges behind it, by receipt. Each account is read once. */
export function createCharges(state: State) {
  const accounts = new Map<string, { owed: number; charges: ReadonlyMap<string, Charge> }>()

  return function chargesOf(accountId: string) {
    const known = accounts.get(accountId)
    if (known) return known
    const without = new Map<DueRow, Charge['without']>()
    const moves = receivableMoves(state, accountId)
    const { rows } = duesOf(moves, null, (row, credit, amount) => {
      if (credit.kind !== 'settlement') without.set(row, [...(without.get(row) ?? []), { credit, amount }])
    })
    const charges = new Map(rows.map((row) => [row.saleId, { row, without: without.get(row) ?? [] }]))
    const read = { owed: sum(moves, (move) => move.amount), charges }
    accounts.set(accountId, read)
    return read
  }
}

export type ChargesOf = ReturnType<typeof createCharges>

export function accountDuesOf(state: State, accountId: string, at: string | null = null): Dues {
  return duesOf(receivableMoves(state, accountId), at)
}

export function ageBucket(days: number, notDue: boolean): AgeBucket {
  if (notDue || days < 1) return 'current'
  if (days <= 30) return 'd30'
  if (days <= 60) return 'd60'
  return days <= 90 ? 'd90' : 'over90'
}

export const nothingDue = (): AgedBalance => ({ current: 0, d30: 0, d60: 0, d90: 0, over90: 0, total: 0 })

/** What is still owed, by how late it is. */
export function agedDues({ rows }: Dues, at: string): AgedBalance {
  const aged = nothingDue()
  const now = Date.parse(at)
  for (const { remaining, overdueDays, dueAt } of rows) {
    if (remaining <= 0) continue
    aged[ageBucket(overdueDays, now <= instantAt(dueAt))] += remaining
    aged.total += remaining
  }
  return aged
}

/** @public */
export const agedOf = (state: State, accountId: string, at: string): AgedBalance =>
  agedDues(accountDuesOf(state, accountId, at), at)

/** What the charges of an account that can still be paid add up to. */
export const owedOf = ({ rows }: Dues): number => sum(rows, (row) => Math.max(0, row.remaining))
