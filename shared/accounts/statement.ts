import { guarded } from '../core/csv.ts'
import { fail } from '../core/errors.ts'
import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { assertISODate } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { aboutMove, accountTitle } from '../value/about-line.ts'
import { type Account, findAccount, termsOf } from '../value/account.ts'
import {
  AGE_BUCKETS,
  type AgedBalance,
  agedDues,
  byTime,
  type DueRow,
  duesOf,
  nothingDue,
  oldestFirst,
} from '../value/dues.ts'
import { receivableMoves } from '../value/ledger.ts'
import { accountPockets, type GroupBalance, groupBalance, type Pockets } from './pockets.ts'
import type { AccountKind, LineAbout, ReceivableMove } from './rows.ts'

/** What an account did over a period, and what every account owes. */

export interface StatementLine {
  id: string
  kind: ReceivableMove['kind']
  amount: number
  /** What was owed after it. */
  balance: number
  saleId: string | null
  number: string | null
  storeId: string | null
  at: string
  dueAt: string | null
  /** The earlier line that it takes back. */
  undoes?: string
  about?: LineAbout
}

export interface AccountStatement {
  account: Account
  from: string | null
  to: string | null
  opening: number
  closing: number
  lines: StatementLine[]
  /** What is still to pay. */
  dues: DueRow[]
  /** Paid beyond every charge. */
  credit: number
  aged: AgedBalance
  pockets: Pockets
  group?: GroupBalance
}

/**
 * What is late of what is owed. Where a refund came back for a receipt that this copy doesn't hold, less is owed than the
 * charges that it knows of.
 */
export const overdueOf = (aged: AgedBalance, balance: number): number =>
  Math.max(0, Math.min(aged.total - aged.current, balance))

interface Period {
  from?: string | null
  to?: string | null
  /** When its dues are read. */
  at?: string | null
}

export function accountStatement(
  state: State,
  accountId: string,
  { from = null, to = null, at = null }: Period = {},
): AccountStatement {
  const account = findAccount(state, accountId)
  if (!account) return fail('UNKNOWN_ACCOUNT', `Unknown account "${accountId}"`)
  const moves = receivableMoves(state, accountId).sort(oldestFirst)
  const isBefore = (move: ReceivableMove) => from !== null && move.at < from
  const opening = sum(moves.filter(isBefore), (move) => move.amount)
  let balance = opening
  const lines = moves
    .filter((move) => !isBefore(move) && (to === null || move.at <= to))
    .map((move): StatementLine => {
      const { id, kind, amount, saleId, number = null, storeId = null, at: when, dueAt = null, undoes } = move
      balance += amount
      const about = aboutMove(state, move)
      const more = { ...(undoes && { undoes }), ...(about && { about }) }
      return { id, kind, amount, balance, saleId, number, storeId, at: when, dueAt, ...more }
    })
  const instant = at ?? to ?? new Date().toISOString()
  const dues = duesOf(moves, instant)
  const group = state.accounts ? groupBalance(state, accountId) : null
  return {
    account,
    from,
    to,
    opening,
    closing: balance,
    lines,
    dues: dues.rows.filter((row) => row.remaining > 0),
    credit: dues.credit,
    aged: agedDues(dues, instant),
    pockets: accountPockets(state, accountId, instant),
    ...(group && { group }),
  }
}

/** Some of its lines, with what was owed before them. */
function cut(read: AccountStatement, first: number, end: number): AccountStatement {
  const balanceAfter = (count: number) => read.lines[count - 1]?.balance ?? read.opening
  const lines = read.lines.slice(first, end)
  return { ...read, lines, opening: balanceAfter(first), closing: balanceAfter(Math.max(first, end)) }
}

/**
 * Its lines since nothing was owed; what was paid last still stands there. A payment that was taken back had settled nothing:
 * what it was for is told as well.
 */
export function sinceSettled(read: AccountStatement): AccountStatement {
  const { lines } = read
  let first = Math.max(0, lines.length - 1)
  for (let next = first; next >= 0; ) {
    first = next
    while (first > 0 && (lines[first - 1]?.balance ?? 0) > 0) first--
    const undone = new Set(lines.slice(first).flatMap(({ undoes }) => undoes ?? []))
    next = undone.size ? lines.slice(0, first).findIndex(({ id }) => undone.has(id)) : -1
  }
  return first ? { ...cut(read, first, lines.length), from: lines[first]?.at ?? null } : read
}

/** Its lines of some time, out of more that were read. */
export function statementBetween(read: AccountStatement, from: string, to: string | null): AccountStatement {
  const first = read.lines.findIndex(({ at }) => at >= from)
  const after = to === null ? -1 : read.lines.findIndex(({ at }) => at > to)
  const [all, dues] = [read.lines.length, read.dues.filter(({ at }) => to === null || at <= to)]
  return { ...cut(read, first < 0 ? all : first, after < 0 ? all : after), from, to, dues }
}

export interface ReceivableRow extends AgedBalance {
  accountId: string
  kind: AccountKind
  label: string
  customerId: string | null
  status: 'open' | 'closed'
  balance: number
  termsDays: number
  /** What a master and its members owe together. */
  groupBalance?: number
  parentId?: string
}

export interface ReceivablesReport {
  kind: 'receivables'
  at: string
  storeId: string | null
  totals: AgedBalance & { credit: number }
  rows: ReceivableRow[]
}

export interface ReceivablesFilters {
  at?: string
  storeId?: string
  accountKind?: string
  /** `1` for accounts with something past due. */
  overdue?: string
}

const AGES = [...AGE_BUCKETS, 'total'] as const

const movesByAccount = (state: State) => groupBy(receivableMoves(state), ({ accountId }) => accountId)

/** Every account that was opened, or that ever owed something. */
export function accountSummaries(state: State, at: string) {
  const accounts = movesByAccount(state)
  const opened = (state.accounts ?? []).filter((row) => row.kind !== 'customer').map((row) => row.id)
  const ids = new Set([...opened, ...accounts.keys()])
  return [...ids].flatMap((id) => {
    const account = findAccount(state, id)
    if (!account) return []
    const moves = accounts.get(id) ?? []
    const aged = agedDues(duesOf(moves, at), at)
    const balance = sum(moves, (move) => move.amount)
    return [{ account, balance, overdue: overdueOf(aged, balance) }]
  })
}

export type AccountSummary = ReturnType<typeof accountSummaries>[number]

export interface StatementAnswer {
  kind: 'receivables'
  at: string
  statement: AccountStatement
}

/** What a report is asked for as text: of one account, or of all of them. */
export function receivablesAnswer(
  state: State,
  { accountId, from, to, ...filters }: ReceivablesFilters & { accountId?: string; from?: string; to?: string },
): ReceivablesReport | StatementAnswer {
  if (!accountId) return receivablesReport(state, filters)
  const at = filters.at ? assertISODate(filters.at, 'filters.at') : new Date().toISOString()
  const statement = accountStatement(state, accountId, { from: from ?? null, to: to ?? at, at })
  return { kind: 'receivables', at, statement }
}

/** How late every account is, the latest first. */
export function receivablesReport(state: State, filters: ReceivablesFilters = {}): ReceivablesReport {
  const at = filters.at ? assertISODate(filters.at, 'filters.at') : new Date().toISOString()
  const { storeId = null, accountKind, overdue } = filters
  const accounts = movesByAccount(state)
  const balances = new Map([...accounts].map(([id, moves]) => [id, sum(moves, (move) => move.amount)]))
  const totals = { ...nothingDue(), credit: 0 }
  const rows: ReceivableRow[] = []
  for (const [accountId, moves] of accounts) {
    const account = findAccount(state, accountId)
    const kind = account?.kind ?? 'customer'
    if (storeId && account?.storeIds.length && !account.storeIds.includes(storeId)) continue
    if (accountKind && accountKind !== kind) continue
    const balance = balances.get(accountId) ?? 0
    const aged = agedDues(duesOf(moves, at), at)
    if (aged.total === 0 && balance === 0) continue
    if (overdue === '1' && aged.total === aged.current) continue
    for (const age of AGES) totals[age] += aged[age]
    if (balance < 0) totals.credit -= balance
    const group = account && state.accounts ? groupBalance(state, accountId, balances) : null
    rows.push({
      accountId,
      kind,
      label: accountTitle(state, accountId) || accountId,
      customerId: account?.customerId ?? null,
      status: account?.status ?? 'open',
      balance,
      ...aged,
      termsDays: account ? termsOf(state, account, storeId) : 0,
      ...(group && { groupBalance: group.total }),
      ...(account?.parentId && { parentId: account.parentId }),
    })
  }
  const later = (a: ReceivableRow, b: ReceivableRow) =>
    b.over90 - a.over90 || b.d90 - a.d90 || b.total - a.total || a.label.localeCompare(b.label)
  return { kind: 'receivables', at, storeId, totals, rows: rows.sort(later) }
}

const NEEDS_QUOTES = /[",\n\r;]|^\s*[=+\-@]|^\t/
const WHOLE_NUMBER = /^-?\d+$/

/** A spreadsheet runs what begins like a formula; only a plain amount may. */
function cell(value: string | number | null | undefined): string {
  const text = String(value ?? '')
  if (!NEEDS_QUOTES.test(text)) return text
  return `"${(WHOLE_NUMBER.test(text) ? text : guarded(text)).replaceAll('"', '""')}"`
}

type Cells = ReadonlyArray<string | number | null | undefined>
const table = (rows: readonly Cells[]) => rows.map((row) => row.map(cell).join(',')).join('\n')

export function receivablesCsv({ rows }: Pick<ReceivablesReport, 'rows'>): string {
  const ages = ['current', 'd1_30', 'd31_60', 'd61_90', 'over90']
  return table([
    ['account', 'kind', 'label', 'balance', ...ages, 'termsDays'],
    ...rows.map((row) => [
      ...[row.accountId, row.kind, row.label, row.balance],
      ...AGE_BUCKETS.map((age) => row[age]),
      row.termsDays,
    ]),
  ])
}

/** Every change of what an account owes, or of what all of them do. */
export function entriesCsv(state: State, accountId: string | null = null): string {
  return table([
    ['at', 'account', 'bucket', 'amount', 'kind', 'source', 'dueAt', 'label'],
    ...receivableMoves(state, accountId)
      .sort(byTime)
      .map((move) => {
        const { at, accountId: account, amount, kind, saleId, id, dueAt } = move
        return [at, account, 'receivable', amount, kind, saleId ?? id, dueAt, accountTitle(state, account)]
      }),
  ])
}
