/*
 * Derives views of receivable debt from the ledger's moves: statements, a summary and an aged
 * report of accounts, and CSV exports. `accountStatement` sorts the moves of one account and turns
 * them into lines with a running balance; `statementSinceSettled` and `statementBetween` then cut
 * a finished statement through `sliceLines`, without reading the state again. `receivablesSteps`
 * groups the moves of all accounts, ages and filters them, and yields in between so that its
 * caller can pause it; `receivablesReport` runs it in one go.
 */
import { escapeFormulas } from '../core/csv.ts'
import { fail } from '../core/errors.ts'
import { groupBy } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { assertISODate } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { type Account, findAccount, termsOf } from '../value/account.ts'
import { accountTitle, describeMove } from '../value/describe-move.ts'
import {
  AGE_BUCKETS,
  type AgedBalance,
  agedDues,
  byTime,
  computeDues,
  type DueRow,
  emptyAgedBalance,
  oldestFirst,
} from '../value/dues.ts'
import { receivableMoveSteps, receivableMoves } from '../value/ledger.ts'
import { accountPockets, type GroupBalance, groupBalance, type Pockets } from './pockets.ts'
import type { AccountKind, MoveDescription, ReceivableMove } from './rows.ts'

/** Statements of single accounts, and the report of all receivables. */

export interface StatementLine {
  id: string
  kind: ReceivableMove['kind']
  amount: number
  /** Debt after this line. */
  balance: number
  saleId: string | null
  number: string | null
  storeId: string | null
  at: string
  dueAt: string | null
  /** The earlier line that this one reverses. */
  undoes?: string
  about?: MoveDescription
}

export interface AccountStatement {
  account: Account
  from: string | null
  to: string | null
  opening: number
  /**
   * Equals `opening` plus the amounts of `lines`, also after `sliceLines` has cut them.
   */
  closing: number
  lines: StatementLine[]
  /** Open charges. */
  dues: DueRow[]
  /** Money paid beyond all charges. */
  credit: number
  aged: AgedBalance
  pockets: Pockets
  group?: GroupBalance
}

/**
 * Overdue debt, at most the balance: that is lower than the known charges if a refund belongs to a receipt that isn't
 * in this copy.
 */
export const overdueAmount = (aged: AgedBalance, balance: number): number =>
  Math.max(0, Math.min(aged.total - aged.current, balance))

interface Period {
  from?: string | null
  to?: string | null
  /** Instant for which dues are aged. */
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
  // Instants are compared as text, so they must share one ISO format. A move exactly at `from` is
  // a line, as is one exactly at `to`.
  const isBefore = (move: ReceivableMove) => from !== null && move.at < from
  const opening = sum(moves.filter(isBefore), (move) => move.amount)
  let balance = opening
  const lines = moves
    .filter((move) => !isBefore(move) && (to === null || move.at <= to))
    .map((move): StatementLine => {
      const { id, kind, amount, saleId, number = null, storeId = null, at: movedAt, dueAt = null, undoes } = move
      // Relies on the sort above and starts from the earlier moves' sum. After +500 and -200
      // before the period, `opening` is 300, and a charge of 100 gives a line with a balance of
      // 400.
      balance += amount
      const about = describeMove(state, move)
      const optionalFields = { ...(undoes && { undoes }), ...(about && { about }) }
      return { id, kind, amount, balance, saleId, number, storeId, at: movedAt, dueAt, ...optionalFields }
    })
  // Without `at`, the dues of a past period are aged as of its end, not as of now.
  const instant = at ?? to ?? new Date().toISOString()
  const dues = computeDues(moves, instant)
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

/** Keeps some lines, and adjusts the opening and closing balances. */
function sliceLines(statement: AccountStatement, first: number, end: number): AccountStatement {
  // Before the first line there is only `opening`, which serves for a count of 0. With line
  // balances of 100, 150 and 50, keeping just the second gives 100 as opening and 150 as closing.
  const balanceAfter = (count: number) => statement.lines[count - 1]?.balance ?? statement.opening
  const lines = statement.lines.slice(first, end)
  return { ...statement, lines, opening: balanceAfter(first), closing: balanceAfter(Math.max(first, end)) }
}

/**
 * Starts the statement where the account last owed nothing. A final payment is kept with the charges that it paid. If a
 * payment was reversed, the charges that it had paid are included, too.
 */
export function statementSinceSettled(statement: AccountStatement): AccountStatement {
  const { lines } = statement
  let first = Math.max(0, lines.length - 1)
  for (let next = first; next >= 0; ) {
    first = next
    // Walks back to the line after the last balance of 0 or less. Balances of 100, 0, 80, 0 keep
    // the last two lines: the charge and the payment that settled it.
    while (first > 0 && (lines[first - 1]?.balance ?? 0) > 0) first--
    const undoneIds = new Set(lines.slice(first).flatMap(({ undoes }) => undoes ?? []))
    // Jumps back to the earliest line that a kept one reverses, and the loop looks for a settled
    // balance before that one. Each jump goes further back, so it ends when no such line is left.
    next = undoneIds.size ? lines.slice(0, first).findIndex(({ id }) => undoneIds.has(id)) : -1
  }
  return first ? { ...sliceLines(statement, first, lines.length), from: lines[first]?.at ?? null } : statement
}

/** Cuts a longer statement to a period. */
export function statementBetween(statement: AccountStatement, from: string, to: string | null): AccountStatement {
  const first = statement.lines.findIndex(({ at }) => at >= from)
  const end = to === null ? -1 : statement.lines.findIndex(({ at }) => at > to)
  // Open charges from before `from` stay, as they are still owed; only those after `to` go.
  const [lineCount, dues] = [statement.lines.length, statement.dues.filter(({ at }) => to === null || at <= to)]
  // Not found means that the cut lies behind the last line. If no line reaches `from`, the result
  // has no lines, and both its balances are the longer statement's closing one.
  return { ...sliceLines(statement, first < 0 ? lineCount : first, end < 0 ? lineCount : end), from, to, dues }
}

export interface ReceivableRow extends AgedBalance {
  accountId: string
  kind: AccountKind
  label: string
  customerId: string | null
  status: 'open' | 'closed'
  balance: number
  termsDays: number
  /** Debt of a master and its members together. */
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
  /** `1` for overdue accounts only. */
  overdue?: string
}

const AGES = [...AGE_BUCKETS, 'total'] as const

/** Includes every account that was opened or ever charged. */
export function accountSummaries(state: State, at: string) {
  const accounts = groupBy(receivableMoves(state), ({ accountId }) => accountId)
  const opened = (state.accounts ?? []).filter((row) => row.kind !== 'customer').map((row) => row.id)
  // Opened accounts without moves are added here with a balance of 0; customers appear only
  // through their moves.
  const ids = new Set([...opened, ...accounts.keys()])
  return [...ids].flatMap((id) => {
    const account = findAccount(state, id)
    // An id without an account is left out here, while `receivablesSteps` lists it as a customer.
    if (!account) return []
    const moves = accounts.get(id) ?? []
    const aged = agedDues(computeDues(moves, at), at)
    const balance = sum(moves, (move) => move.amount)
    return [{ account, balance, overdue: overdueAmount(aged, balance) }]
  })
}

export type AccountSummary = ReturnType<typeof accountSummaries>[number]

export interface StatementAnswer {
  kind: 'receivables'
  at: string
  statement: AccountStatement
}

/** Returns the statement of one account if `accountId` is given, else the report of all. */
export function* receivablesAnswerSteps(
  state: State,
  { accountId, from, to, ...filters }: ReceivablesFilters & { accountId?: string; from?: string; to?: string },
): Generator<void, ReceivablesReport | StatementAnswer> {
  if (!accountId) return yield* receivablesSteps(state, filters)
  const at = filters.at ? assertISODate(filters.at, 'filters.at') : new Date().toISOString()
  // Without `to`, the lines end at the instant for which the dues are aged.
  const statement = accountStatement(state, accountId, { from: from ?? null, to: to ?? at, at })
  return { kind: 'receivables', at, statement }
}

/** Ages the debts of all accounts, the most overdue first. Yields after each receipt and each account. */
export function* receivablesSteps(state: State, filters: ReceivablesFilters = {}): Generator<void, ReceivablesReport> {
  const at = filters.at ? assertISODate(filters.at, 'filters.at') : new Date().toISOString()
  const { storeId = null, accountKind, overdue } = filters
  const accounts = groupBy(yield* receivableMoveSteps(state), ({ accountId }) => accountId)
  // Covers all accounts before filters apply, so that a group's total can count members that the
  // report leaves out.
  const balances = new Map([...accounts].map(([id, moves]) => [id, sum(moves, (move) => move.amount)]))
  const totals = { ...emptyAgedBalance(), credit: 0 }
  const rows: ReceivableRow[] = []
  for (const [accountId, moves] of accounts) {
    yield
    const account = findAccount(state, accountId)
    const kind = account?.kind ?? 'customer'
    // An account without shops of its own belongs to all, and so passes the filter.
    if (storeId && account?.storeIds.length && !account.storeIds.includes(storeId)) continue
    if (accountKind && accountKind !== kind) continue
    const balance = balances.get(accountId) ?? 0
    const aged = agedDues(computeDues(moves, at), at)
    // An account in credit can have no open charges and still needs its row for the balance.
    if (aged.total === 0 && balance === 0) continue
    if (overdue === '1' && aged.total === aged.current) continue
    // Added after the filters, so the totals match the listed rows.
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
  // Compares single age groups before totals: 10 in `over90` ranks above a total of 900 with
  // nothing there.
  const compareLateness = (a: ReceivableRow, b: ReceivableRow) =>
    b.over90 - a.over90 || b.d90 - a.d90 || b.total - a.total || a.label.localeCompare(b.label)
  return { kind: 'receivables', at, storeId, totals, rows: rows.sort(compareLateness) }
}

export const receivablesReport = (...report: Parameters<typeof receivablesSteps>) =>
  runToEnd(receivablesSteps(...report))

const NEEDS_QUOTES = /[",\n\r;]|^\s*[=+\-@]|^\t/
const WHOLE_NUMBER = /^-?\d+$/

/** Escapes formulas, but not negative amounts. */
function formatCell(value: string | number | null | undefined): string {
  // Null and undefined give an empty cell, but 0 stays `0`.
  const text = String(value ?? '')
  if (!NEEDS_QUOTES.test(text)) return text
  // A cell of -250 matches `NEEDS_QUOTES` by its sign and is quoted, but as a whole number it
  // isn't escaped. `-5+3` goes through `escapeFormulas`.
  return `"${(WHOLE_NUMBER.test(text) ? text : escapeFormulas(text)).replaceAll('"', '""')}"`
}

type Cells = ReadonlyArray<string | number | null | undefined>
const joinRows = (rows: readonly Cells[]) => rows.map((row) => row.map(formatCell).join(',')).join('\n')

export function receivablesCsv({ rows }: Pick<ReceivablesReport, 'rows'>): string {
  // Has to match `AGE_BUCKETS` in length and order, since the cells below are read by that list.
  const ages = ['current', 'd1_30', 'd31_60', 'd61_90', 'over90']
  return joinRows([
    ['account', 'kind', 'label', 'balance', ...ages, 'termsDays'],
    ...rows.map((row) => [
      ...[row.accountId, row.kind, row.label, row.balance],
      ...AGE_BUCKETS.map((age) => row[age]),
      row.termsDays,
    ]),
  ])
}

/** Exports the moves of one account, or of all if none is given. */
export function entriesCsv(state: State, accountId: string | null = null): string {
  return joinRows([
    ['at', 'account', 'bucket', 'amount', 'kind', 'source', 'dueAt', 'label'],
    ...receivableMoves(state, accountId)
      .sort(byTime)
      .map((move) => {
        const { at, accountId: account, amount, kind, saleId, id, dueAt } = move
        // The source is the receipt if there is one, else the record's own id.
        return [at, account, 'receivable', amount, kind, saleId ?? id, dueAt, accountTitle(state, account)]
      }),
  ])
}
