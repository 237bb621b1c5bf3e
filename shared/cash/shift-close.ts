import { tryMeasure } from '../access/ceilings.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { editRow, rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertEach,
  assertMoney,
  assertQuantity,
  assertString,
  assertUnique,
  findById,
  finiteOr0,
  objectsIn,
  type PlainObject,
} from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { hasAllReceipts, shiftExpected, shiftMethodExpected } from './expected.ts'
import type { DenominationCount, MethodCount, Shift } from './rows.ts'
import { assertOpenShift, parseNote } from './shift-rows.ts'

const MAX_DENOMINATIONS = 30
const MAX_SLIPS = 20

/**
 * Validates the counted notes and coins, and sorts them, largest first. Rows with a count of 0 are dropped after the
 * check for duplicates.
 */
export function closeDenominations(value: unknown): DenominationCount[] {
  const path = 'data.denominations'
  const rows = assertEach(value, path, { max: MAX_DENOMINATIONS }, (entry, at): DenominationCount => {
    const data = allowKeys(entry, ['value', 'count'], at)
    const row = {
      value: assertMoney(data.value, `${at}.value`, { min: 1 }),
      count: assertQuantity(data.count, `${at}.count`, { integer: true, allowZero: true }),
    }
    assertMoney(row.value * row.count, at)
    return row
  })
  assertMoney(sumDenominations(rows), path)
  assertUnique(rows, path, 'value', (row) => row.value)
  return rows.filter((row) => row.count > 0).sort((a, b) => b.value - a.value)
}

export const sumDenominations = (rows: readonly DenominationCount[]): number =>
  sum(rows, (row) => row.value * row.count)

/** Validates the totals on the slips of payment methods other than cash, and compares them with the expected ones. */
export function closeCounts(state: State, shift: Shift, value: unknown): MethodCount[] {
  const path = 'data.counts'
  const rows = assertEach(value, path, { max: MAX_SLIPS }, (entry, at): MethodCount => {
    const data = allowKeys(entry, ['methodId', 'actual'], at)
    const {
      id: methodId,
      name,
      type,
    } = requireRow('payment method', state.paymentMethods, data.methodId, `${at}.methodId`)
    if (type === 'cash' || type === 'account') fail('INVALID_COUNT', `${at}: ${type} is not counted by slip`)
    const actual = assertMoney(data.actual, `${at}.actual`)
    const expected = shiftMethodExpected(state, shift, methodId)
    return { methodId, name, type, expected, actual, difference: actual - expected }
  })
  return assertUnique(rows, path, 'methodId', (row) => row.methodId)
}

function parseActualCash(value: unknown, grid: DenominationCount[] | null): number {
  if (value === undefined || value === null) {
    return grid ? sumDenominations(grid) : fail('INVALID_MONEY', 'data.actualCash is required')
  }
  const actual = assertMoney(value, 'data.actualCash')
  if (grid && sumDenominations(grid) !== actual) {
    fail('DENOMINATIONS_MISMATCH', `the counted notes and coins make ${sumDenominations(grid)}, not ${actual}`)
  }
  return actual
}

/**
 * Fails if a difference is large enough to need a reason. Each counts alone: surplus cash doesn't make up for a short
 * slip. If this till lacks receipts of the shift, a difference may be large: if the server refused the close later, the
 * next shift's sales would be refused with it.
 */
export function assertSmallDifferences(
  state: State,
  shift: Shift,
  cashDifference: number,
  slips: readonly MethodCount[],
): void {
  const threshold = rowById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const differences = [cashDifference, ...slips.map((slip) => slip.difference)]
  const isLarge = !hasAllReceipts(state, shift) || differences.some((gap) => Math.abs(gap) > threshold)
  if (threshold > 0 && isLarge) {
    fail('DIFFERENCE_REASON_REQUIRED', `a difference above ${threshold} needs a reason`)
  }
}

/** Without `actualCash`, the counted notes and coins are added up. */
export interface ShiftClosing
  extends Pick<Shift, 'id'>,
    Partial<Pick<Shift, 'actualCash' | 'denominations' | 'differenceReason' | 'note'>> {
  counts?: Array<Pick<MethodCount, 'methodId' | 'actual'>>
  /** Ignored. Tills of earlier versions still send it after a second count. */
  recounts?: number
}

export function closeShift(state: State, command: Command<ShiftClosing>): Shift {
  const keys = ['id', 'actualCash', 'note', 'denominations', 'counts', 'differenceReason', 'recounts'] as const
  const data = allowKeys(command.data, keys, 'data')
  const shift = assertOpenShift(state, data.id, 'data.id')
  const grid = data.denominations == null ? null : closeDenominations(data.denominations)
  const actualCash = parseActualCash(data.actualCash, grid)
  const expectedCash = shiftExpected(state, shift)
  const difference = actualCash - expectedCash
  const slips = data.counts == null ? [] : closeCounts(state, shift, data.counts)
  const reason =
    data.differenceReason == null
      ? ''
      : assertString(data.differenceReason, 'data.differenceReason', { max: 300 }).trim()
  if (!reason) assertSmallDifferences(state, shift, difference, slips)
  // If receipts are missing here, the server computes the differences, and its row arrives with the next pull.
  const isComplete = hasAllReceipts(state, shift)
  return Object.assign(editRow(state.shifts, shift), {
    ...(isComplete && { expectedCash }),
    actualCash,
    ...(isComplete && { difference, variance: difference }),
    ...(grid && { denominations: grid }),
    ...(isComplete && slips.length && { methodCounts: slips }),
    ...(reason && { differenceReason: reason }),
    closedAt: command.at,
    status: 'closed' as const,
    closeNote: parseNote(data.note),
  })
}

/** Reads a command that isn't validated yet. Null if it has no count. */
function countedCash(data: PlainObject): number | null {
  if (data.actualCash !== undefined && data.actualCash !== null) {
    return typeof data.actualCash === 'number' && Number.isFinite(data.actualCash) ? data.actualCash : null
  }
  if (!Array.isArray(data.denominations)) return null
  return sum(objectsIn(data.denominations), (row) => finiteOr0(row.value) * finiteOr0(row.count))
}

/**
 * A close needs approval if the counted cash differs by more than the shop allows, or if this till lacks receipts of
 * the shift.
 */
export const differenceApproval: ApprovalRule = (state, { data }) => {
  const shift = findById(state.shifts, data.id)
  const actual = countedCash(data)
  if (shift?.status !== 'open' || actual === null) return []
  const limit = findById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const expected = limit > 0 ? tryMeasure(() => shiftExpected(state, shift)) : null
  if (expected === null) return []
  // The server has all receipts, and may find a difference that this till can't see.
  if (!hasAllReceipts(state, shift)) return [{ action: 'cash.difference', limit }]
  if (Math.abs(actual - expected) <= limit) return []
  return [{ action: 'cash.difference', amount: actual - expected, limit }]
}
