import { measured } from '../access/ceilings.ts'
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
import { rowNamed } from '../state/named.ts'
import { holdsShift, shiftExpected, shiftMethodExpected } from './expected.ts'
import type { DenominationCount, MethodCount, Shift } from './rows.ts'
import { assertOpenShift, noteOf } from './shift-rows.ts'

const MAX_GRID = 30
const MAX_SLIPS = 20

/** The counted notes and coins, largest first; a value counted 0 is not kept, and still may not be given twice. */
export function closeDenominations(value: unknown): DenominationCount[] {
  const path = 'data.denominations'
  const rows = assertEach(value, path, { max: MAX_GRID }, (entry, at): DenominationCount => {
    const data = allowKeys(entry, ['value', 'count'], at)
    const row = {
      value: assertMoney(data.value, `${at}.value`, { min: 1 }),
      count: assertQuantity(data.count, `${at}.count`, { integer: true, allowZero: true }),
    }
    assertMoney(row.value * row.count, at)
    return row
  })
  assertMoney(gridTotal(rows), path)
  assertUnique(rows, path, 'value', (row) => row.value)
  return rows.filter((row) => row.count > 0).sort((a, b) => b.value - a.value)
}

export const gridTotal = (rows: readonly DenominationCount[]): number => sum(rows, (row) => row.value * row.count)

/** What the slips of the other methods show, beside what they should. */
export function closeCounts(state: State, shift: Shift, value: unknown): MethodCount[] {
  const path = 'data.counts'
  const rows = assertEach(value, path, { max: MAX_SLIPS }, (entry, at): MethodCount => {
    const data = allowKeys(entry, ['methodId', 'actual'], at)
    const {
      id: methodId,
      name,
      type,
    } = rowNamed('payment method', state.paymentMethods, data.methodId, `${at}.methodId`)
    if (type === 'cash' || type === 'account') fail('INVALID_COUNT', `${at}: ${type} is not counted by slip`)
    const actual = assertMoney(data.actual, `${at}.actual`)
    const expected = shiftMethodExpected(state, shift, methodId)
    return { methodId, name, type, expected, actual, difference: actual - expected }
  })
  return assertUnique(rows, path, 'methodId', (row) => row.methodId)
}

function actualCashOf(value: unknown, grid: DenominationCount[] | null): number {
  if (value === undefined || value === null) {
    return grid ? gridTotal(grid) : fail('INVALID_MONEY', 'data.actualCash is required')
  }
  const actual = assertMoney(value, 'data.actualCash')
  if (grid && gridTotal(grid) !== actual) {
    fail('DENOMINATIONS_MISMATCH', `the counted notes and coins make ${gridTotal(grid)}, not ${actual}`)
  }
  return actual
}

/**
 * All that a close without a reason may have. Each counts alone: too much cash doesn't make up for a short slip. What a
 * till can't tell yet may be large: a close that the server refused later would take the next shift's sales with it.
 */
export function assertSmallDifferences(
  state: State,
  shift: Shift,
  cashDifference: number,
  slips: readonly MethodCount[],
): void {
  const threshold = rowById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const differences = [cashDifference, ...slips.map((slip) => slip.difference)]
  const large = !holdsShift(state, shift) || differences.some((gap) => Math.abs(gap) > threshold)
  if (threshold > 0 && large) {
    fail('DIFFERENCE_REASON_REQUIRED', `a difference above ${threshold} needs a reason`)
  }
}

/** Without its cash, that is what the counted notes and coins make. */
export interface ShiftClosing
  extends Pick<Shift, 'id'>,
    Partial<Pick<Shift, 'actualCash' | 'denominations' | 'differenceReason' | 'note'>> {
  counts?: Array<Pick<MethodCount, 'methodId' | 'actual'>>
}

export function closeShift(state: State, command: Command<ShiftClosing>): Shift {
  const keys = ['id', 'actualCash', 'note', 'denominations', 'counts', 'differenceReason'] as const
  const data = allowKeys(command.data, keys, 'data')
  const shift = assertOpenShift(state, data.id, 'data.id')
  const grid = data.denominations == null ? null : closeDenominations(data.denominations)
  const actualCash = actualCashOf(data.actualCash, grid)
  const expectedCash = shiftExpected(state, shift)
  const difference = actualCash - expectedCash
  const slips = data.counts == null ? [] : closeCounts(state, shift, data.counts)
  const reason =
    data.differenceReason == null
      ? ''
      : assertString(data.differenceReason, 'data.differenceReason', { max: 300 }).trim()
  if (!reason) assertSmallDifferences(state, shift, difference, slips)
  // A till that lacks its first sales leaves the comparison to the server, whose row comes with the next pull.
  const known = holdsShift(state, shift)
  return Object.assign(editRow(state.shifts, shift), {
    ...(known && { expectedCash }),
    actualCash,
    ...(known && { difference, variance: difference }),
    ...(grid && { denominations: grid }),
    ...(known && slips.length && { methodCounts: slips }),
    ...(reason && { differenceReason: reason }),
    closedAt: command.at,
    status: 'closed' as const,
    closeNote: noteOf(data.note),
  })
}

function countedCash(data: PlainObject): number | null {
  if (data.actualCash !== undefined && data.actualCash !== null) {
    return typeof data.actualCash === 'number' && Number.isFinite(data.actualCash) ? data.actualCash : null
  }
  if (!Array.isArray(data.denominations)) return null
  return sum(objectsIn(data.denominations), (row) => finiteOr0(row.value) * finiteOr0(row.count))
}

/** A drawer that was counted too far from what it should hold. */
export const differenceApproval: ApprovalRule = (state, { data }) => {
  const shift = findById(state.shifts, data.id)
  const counted = countedCash(data)
  if (shift?.status !== 'open' || counted === null) return []
  const limit = findById(state.stores, shift.storeId)?.maxCashDifference ?? 0
  const expected = limit > 0 ? measured(() => shiftExpected(state, shift)) : null
  if (expected === null) return []
  // The server, which knows the first sales of a long shift, may find one that this till can't.
  if (!holdsShift(state, shift)) return [{ action: 'cash.difference', limit }]
  if (Math.abs(counted - expected) <= limit) return []
  return [{ action: 'cash.difference', amount: counted - expected, limit }]
}
