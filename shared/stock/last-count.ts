import { fail } from '../core/errors.ts'
import { newestWith } from '../core/row-index.ts'
import { parseInstant } from '../core/time.ts'
import { assertISODate } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { StockMovement } from './rows.ts'

export const COUNT_TYPE = 'inventory_count'
/** Counted by staff, and approved by a manager. */
export const STAFF_COUNT_TYPE = 'staff_inventory_count'
/** Goods that weren't found in a full count. */
export const ZERO_COUNT_TYPE = 'staff_count_zero'

const COUNT_TYPES: readonly string[] = [COUNT_TYPE, STAFF_COUNT_TYPE, ZERO_COUNT_TYPE]
export const isCount = ({ type }: Pick<StockMovement, 'type'>): boolean => COUNT_TYPES.includes(type)
const ROWS_TO_READ = 2

/**
 * When the shelf was counted, or its stock changed. The row's `at` may be hours later, such as for a count that a
 * manager had to approve.
 */
export const movedAt = ({ at, countedAt }: StockMovement): number => parseInstant(countedAt ?? at)

/** A phone's clock may be corrected by this much between counting a line and sending the count. */
const CLOCK_TOLERANCE_MS = 60_000

/**
 * Lines have count times of their own, since the shop goes on selling during a count. Returns `at` if a line has none,
 * and refuses a time that is more than a minute after it.
 */
export function parseCountTime(value: unknown, at: string): string {
  if (value == null) return at
  const countedAt = assertISODate(value, 'countedAt')
  if (parseInstant(countedAt) - parseInstant(at) > CLOCK_TOLERANCE_MS) {
    fail('COUNT_TIME_IN_FUTURE', 'A count cannot be after its submission')
  }
  return countedAt
}

/** Avoids times in the future, which a device would send if its clock was ahead and was corrected during the count. */
export const clampCountTime = (countedAt: string, now: string): string => (countedAt < now ? countedAt : now)

/**
 * Finds the latest count of a slot after `at`: it already included a movement that an offline till reports only now.
 * One of the last two rows of a slot is never older than its last count, so a movement that is reported in time reads
 * no more than these.
 */
export function findCountAfter(
  state: State,
  { itemId, storeId, variantId }: Pick<StockMovement, 'itemId' | 'storeId' | 'variantId'>,
  at: string,
): StockMovement | undefined {
  const instant = parseInstant(at)
  let last: StockMovement | undefined
  let rowsRead = 0
  let isLate = false
  for (const row of newestWith(state.stockMovements, 'itemId', itemId)) {
    if (row.storeId !== storeId || row.variantId !== variantId) continue
    const rowInstant = movedAt(row)
    if (rowInstant > instant) isLate = true
    if (++rowsRead === ROWS_TO_READ && !isLate) return undefined
    if (isCount(row) && rowInstant > instant && (!last || rowInstant > movedAt(last))) last = row
  }
  return last
}
