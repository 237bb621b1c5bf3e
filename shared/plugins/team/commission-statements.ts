/*
 * Turns computed commissions into stored statements, ends them by payment or voiding, and exports
 * them as CSV. `commissionCommand` looks up the handler for a command, and the handlers replace
 * `state.commissionStatements` with a new array after their checks. Validation computes the
 * commissions again, compares the fingerprint with the one sent, and stores the resulting rows as
 * a snapshot. Payment and voiding share `endStatement`, which accepts a statement that is neither
 * paid nor voided. A voided statement stays in the list but no longer occupies its period.
 */
import { escapeFormulas } from '../../core/csv.ts'
import { fail } from '../../core/errors.ts'
import { sum } from '../../core/money.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertInteger,
  assertString,
  findById,
  isDayString,
  isPlainObject,
  MAX_MONEY,
} from '../../core/validate.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { requireAnyStore } from '../../state/require-row.ts'
import { saveRule } from './commission-rules.ts'
import { computeCommissions, zeroCommission } from './commissions.ts'
import type { CommissionAdjustment, CommissionStatement, StaffCommission } from './rows.ts'
import { countDays } from './wita.ts'

/**
 * Commission statements: the amounts that the shop owes its sellers for a period. A validated one can be paid or
 * voided, and is never recalculated.
 */

export const MAX_STATEMENT_DAYS = 93
const MAX_ADJUSTMENTS = 200
/**
 * Counted after trimming, whereas the `min: 1` given to `assertString` applies to the raw text.
 * Padding a short reason with spaces doesn't help.
 */
const MIN_REASON = 3
const MAX_REASON = 200

type StatementRow = CommissionStatement['rows'][number]

/** Statements of a store that share days with the period, and weren't voided. */
export function standingStatements(
  { commissionStatements }: Partial<Pick<State, 'commissionStatements'>>,
  storeId: string,
  { from, to }: { from: string; to: string },
): CommissionStatement[] {
  // Both ends are inclusive, so 1 to 31 March and 31 March to 30 April overlap on the shared day.
  // Periods that merely follow each other don't.
  return (commissionStatements ?? []).filter(
    (row) => row.storeId === storeId && row.status !== 'voided' && row.from <= to && row.to >= from,
  )
}

export function parseVoidReason(value: unknown): string {
  const reason = assertString(value, 'data.reason', { min: 1, max: MAX_REASON }).trim()
  return reason.length < MIN_REASON ? fail('INVALID_REASON', 'A void needs a reason') : reason
}

function parsePeriod(from: unknown, to: unknown): { from: string; to: string } {
  // `from > to` compares text, which is sound only after both are known to be YYYY-MM-DD days. A
  // period of one day is allowed.
  if (!isDayString(from) || !isDayString(to) || from > to) {
    return fail('INVALID_PERIOD', 'from and to must be YYYY-MM-DD days, from first')
  }
  // Both end days count: 2026-03-01 to 2026-06-02 is 31 + 30 + 31 + 2 = 94 days, one too many.
  if (countDays(from, to) > MAX_STATEMENT_DAYS) {
    fail('INVALID_PERIOD', `A statement covers at most ${MAX_STATEMENT_DAYS} days`)
  }
  return { from, to }
}

function parseAdjustments(state: State, value: unknown, commissions: readonly StaffCommission[], actor: string) {
  const rows = value === undefined ? [] : assertArray(value, 'data.adjustments', { max: MAX_ADJUSTMENTS })
  return rows.map((entry, index): CommissionAdjustment => {
    const path = `data.adjustments[${index}]`
    if (!isPlainObject(entry)) return fail('INVALID_ADJUSTMENT', `${path} must be an object`)
    const row = allowKeys(entry, ['staffId', 'amount', 'reason'], path)
    const staffId = assertId(row.staffId, `${path}.staffId`)
    // A seller who earned in the period can be adjusted even if the staff list no longer has them.
    if (!findById(state.staff, staffId) && !commissions.some((member) => member.staffId === staffId)) {
      fail('UNKNOWN_STAFF', `Unknown staff member ${staffId}`)
    }
    // Negative amounts are deductions, such as an advance already paid out.
    const amount = assertInteger(row.amount, `${path}.amount`, { min: -MAX_MONEY, max: MAX_MONEY })
    if (amount === 0) fail('INVALID_ADJUSTMENT', 'An adjustment is not zero')
    const reason = assertString(row.reason, `${path}.reason`, { min: 1, max: MAX_REASON }).trim()
    if (reason.length < MIN_REASON) fail('INVALID_ADJUSTMENT', 'An adjustment needs a reason')
    // `by` comes from the command's actor. A client can't send it, since `allowKeys` above doesn't
    // list it.
    return { staffId, amount, reason, by: actor }
  })
}

function statementRows(
  commissions: readonly StaffCommission[],
  adjustments: readonly CommissionAdjustment[],
): StatementRow[] {
  // Staff with an adjustment but no commission still need a row, or their amount would be missing
  // from the total. They get a zero commission after the earners, once each, however many
  // adjustments they have.
  const earnedIds = new Set(commissions.map(({ staffId }) => staffId))
  const adjustedIds = [...new Set(adjustments.map(({ staffId }) => staffId))].filter((id) => !earnedIds.has(id))
  return [...commissions, ...adjustedIds.map(zeroCommission)].map((row) => {
    // Several adjustments for one person are all kept and added up: a commission of 5,000 with
    // -2,000 and 500 totals 3,500. The total may be negative.
    const staffAdjustments = adjustments.filter(({ staffId }) => staffId === row.staffId)
    return {
      ...row,
      adjustments: staffAdjustments,
      total: row.commission + sum(staffAdjustments, ({ amount }) => amount),
    }
  })
}

const VALIDATION_FIELDS = ['id', 'storeId', 'from', 'to', 'fingerprint', 'adjustments', 'note'] as const

/**
 * Amounts aren't part of the request: the client sends only the fingerprint of what it previewed,
 * plus its adjustments.
 */
export interface StatementValidation
  extends Pick<CommissionStatement, 'id' | 'storeId' | 'from' | 'to' | 'fingerprint'> {
  adjustments?: Array<Omit<CommissionAdjustment, 'by'>>
  note?: string
}

/**
 * `team.commission.validate`: stores the statement that a manager previewed. Refused if sales or rules have changed
 * since.
 */
function validateStatement(state: State, command: Command<StatementValidation>): void {
  const { actor, at } = command
  const data = allowKeys(command.data, VALIDATION_FIELDS, 'data')
  const id = assertId(data.id, 'data.id')
  const statements = state.commissionStatements ?? []
  // Voided statements are still in the list, so their ids can't be used again.
  if (findById(statements, id)) fail('DUPLICATE', 'Statement already exists')
  const storeId = requireAnyStore(state, data.storeId).id
  const period = parsePeriod(data.from, data.to)
  // Prevents the same sales of a store from being owed twice. A statement that was paid blocks its
  // period just like one that was only validated.
  if (standingStatements(state, storeId, period).length) {
    fail('TEAM_COMMISSION_OVERLAP', 'This period overlaps a validated statement')
  }
  // Computed from the current state, so the stored amounts are those of this moment and not
  // figures sent by the client.
  const preview = computeCommissions(state, storeId, period.from, period.to)
  if (assertString(data.fingerprint, 'data.fingerprint', { min: 1, max: 64 }) !== preview.fingerprint) {
    fail('TEAM_COMMISSION_STALE', 'Sales or rules changed since the preview: preview again')
  }
  // Adjustments aren't passed to `computeCommissions`, so changing them after the preview doesn't
  // make the fingerprint stale.
  const rows = statementRows(preview.rows, parseAdjustments(state, data.adjustments, preview.rows, actor))
  const note = data.note === undefined ? '' : assertString(data.note, 'data.note', { max: 500 })
  // `commission` is the sum before adjustments and `total` the sum after them: 5,000 earned with
  // an adjustment of -2,000 gives 5,000 and 3,000.
  const statement: CommissionStatement = {
    id,
    storeId,
    ...period,
    rows,
    commission: preview.total,
    total: sum(rows, ({ total }) => total),
    fingerprint: preview.fingerprint,
    note,
    status: 'validated',
    validatedBy: actor,
    at,
  }
  state.commissionStatements = [...statements, statement]
}

/** Pays or voids a statement, which can happen once. `getChanges` runs after the checks of the statement. */
function endStatement(
  state: State,
  data: Partial<Record<'id' | 'storeId', unknown>>,
  getChanges: () => Partial<CommissionStatement>,
): void {
  const statements = state.commissionStatements ?? []
  const statement = findById(statements, data.id)
  if (!statement) fail('TEAM_COMMISSION_UNKNOWN', 'Unknown statement')
  // The store is optional. If it is sent, it must be that of the statement; null or undefined
  // skips the check.
  if (data.storeId != null && data.storeId !== statement.storeId) {
    fail('TEAM_COMMISSION_UNKNOWN', 'This statement belongs to another store')
  }
  if (statement.status === 'voided') fail('TEAM_COMMISSION_VOIDED', 'This statement was voided')
  if (statement.status === 'paid') fail('TEAM_COMMISSION_PAID', 'This statement is already paid')
  // The changes are built before the state is assigned, so a bad reference or reason leaves the
  // statement as it was. Calling this late also means that a paid statement is reported as paid,
  // even if the reason is invalid too.
  const updated = { ...statement, ...getChanges() }
  // Matches by identity, so the other rows keep their objects.
  state.commissionStatements = statements.map((row) => (row === statement ? updated : row))
}

export interface StatementPayment {
  id: string
  storeId?: string | null
  reference?: string
}

/** `team.commission.pay`; the money itself goes out with the wages or by transfer. */
function markStatementPaid(state: State, { data: payload, actor, at }: Command<StatementPayment>): void {
  const data = allowKeys(payload, ['id', 'storeId', 'reference'], 'data')
  // `data` has only its keys checked at this point; `endStatement` looks the statement up before
  // the reference is parsed.
  endStatement(state, data, () => {
    const reference = data.reference === undefined ? '' : assertString(data.reference, 'data.reference', { max: 120 })
    return { status: 'paid', paidBy: actor, paidAt: at, reference }
  })
}

/** Data of the commands that void a statement or a pool. */
export interface Void {
  id: string
  storeId?: string | null
  reason: string
}

/** `team.commission.void`: a statement that was paid can't be voided. */
function voidStatement(state: State, { data: payload, actor, at }: Command<Void>): void {
  const data = allowKeys(payload, ['id', 'storeId', 'reason'], 'data')
  endStatement(state, data, () => ({
    status: 'voided',
    voidedBy: actor,
    voidedAt: at,
    voidReason: parseVoidReason(data.reason),
  }))
}

/**
 * The single list of commands: a handler added here is also accepted by `commissionCommand` and
 * appears in `COMMISSION_COMMANDS`.
 */
const HANDLERS = {
  'team.commission.rule': saveRule,
  'team.commission.validate': validateStatement,
  'team.commission.void': voidStatement,
  'team.commission.pay': markStatementPaid,
} as const

export const COMMISSION_COMMANDS = Object.keys(HANDLERS) as ReadonlyArray<keyof typeof HANDLERS>

/** Runs any command of the commissions. */
export function commissionCommand(state: State, command: Command): void {
  // Searching the known keys, rather than indexing `HANDLERS` with the raw type, keeps inherited
  // names such as `toString` from being taken for a command. It also narrows the type for the
  // lookup below.
  const commandType = COMMISSION_COMMANDS.find((type) => type === command.type)
  if (!commandType) fail('UNKNOWN_COMMAND', `Unknown command: ${command.type}`)
  HANDLERS[commandType](state, command)
}

// ---------- payroll ----------

const CSV_COLUMNS = [
  ...['statement', 'store', 'from', 'to', 'status', 'staff_id', 'staff', 'base', 'returns', 'commission'],
  ...['adjustments', 'adjustment_reasons', 'total'],
]

/** Adds quotes only where they are needed, as payroll programs expect. */
function formatCell(value: string | number): string {
  // Numbers skip the formula escaping, so -2000 stays a number that can be added up instead of
  // becoming text.
  const text = typeof value === 'number' ? String(value) : escapeFormulas(value)
  // Text that the escaping changed is quoted even without a separator. The semicolon counts as one
  // too, since some spreadsheet locales split on it. Quotes inside the text are doubled, as CSV
  // requires.
  return text !== String(value) || /[",\r\n;]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

export function statementCsv(statement: CommissionStatement, staffName = (staffId: string): string => staffId): string {
  const { id, storeId, from, to, status } = statement
  // The values must stay in the order of `CSV_COLUMNS`, since nothing else ties them to their
  // headings. The reasons of several adjustments share one cell, and their amounts are summed in
  // another.
  const lines = statement.rows.map((row) => [
    ...[id, storeId, from, to, status, row.staffId, staffName(row.staffId), row.sold ?? row.base, row.returns],
    ...[row.commission, sum(row.adjustments, ({ amount }) => amount)],
    ...[row.adjustments.map(({ reason }) => reason).join(' | '), row.total],
  ])
  // Each line ends with a newline, including the last.
  return [CSV_COLUMNS, ...lines].map((line) => `${line.map(formatCell).join(',')}\n`).join('')
}
