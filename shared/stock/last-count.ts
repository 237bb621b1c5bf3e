import { fail } from '../core/errors.ts'
import { newestWith } from '../core/row-index.ts'
import { parseInstant } from '../core/time.ts'
import { assertISODate } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { StockMovement } from './rows.ts'

export const COUNT = 'inventory_count'
/** What the staff counted, and a manager approved. */
export const STAFF_COUNT = 'staff_inventory_count'
/** Nobody found any of it in a full count. */
export const UNCOUNTED = 'staff_count_zero'

const COUNTS: readonly string[] = [COUNT, STAFF_COUNT, UNCOUNTED]
/** Whether a movement says what lay on the shelf. */
export const isCount = ({ type }: Pick<StockMovement, 'type'>): boolean => COUNTS.includes(type)
const NEWEST = 2

/** When it happened on the shelf: a manager may approve it hours after somebody wrote it down. */
export const movedAt = ({ at, countedAt }: StockMovement): number => parseInstant(countedAt ?? at)

/** How far a phone's clock may run ahead of itself between a line and its report. */
const CLOCK_TOLERANCE = 60_000

/** When a shelf was counted: somebody writes that down line by line, while the shop goes on selling. */
export function countTime(value: unknown, at: string): string {
  if (value == null) return at
  const counted = assertISODate(value, 'countedAt')
  if (parseInstant(counted) - parseInstant(at) > CLOCK_TOLERANCE) {
    fail('COUNT_TIME_IN_FUTURE', 'A count cannot be after its submission')
  }
  return counted
}

/** A device whose clock was ahead, and was put right during a count, would send it from the future. */
export const countedBy = (countedAt: string, now: string): string => (countedAt < now ? countedAt : now)

/**
 * The count that already saw what moved at an instant: a till without a network tells of its sales later. One of the last
 * two rows of a slot is never older than its last count, so that what comes in time reads no more of them.
 */
export function countAfter(
  state: State,
  { itemId, storeId, variantId }: Pick<StockMovement, 'itemId' | 'storeId' | 'variantId'>,
  at: string,
): StockMovement | undefined {
  const instant = parseInstant(at)
  let last: StockMovement | undefined
  let read = 0
  let isLate = false
  for (const row of newestWith(state.stockMovements, 'itemId', itemId)) {
    if (row.storeId !== storeId || row.variantId !== variantId) continue
    const moved = movedAt(row)
    if (moved > instant) isLate = true
    if (++read === NEWEST && !isLate) return undefined
    if (isCount(row) && moved > instant && (!last || moved > movedAt(last))) last = row
  }
  return last
}
