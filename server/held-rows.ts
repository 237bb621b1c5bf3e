import { recentRows } from '../shared/core/long-list.ts'
import { inListOrder, rowsBetween } from '../shared/core/row-index.ts'
import { type HistoryCut, rowsReferringTo } from '../shared/state/lists.ts'
import type { OpaqueRow } from '../shared/state/model.ts'
import type { Select } from './selections.ts'

/** The rows of a list that a till holds. */

export interface WindowBounds {
  start: (days: number) => string
  days: number
  tickets: readonly string[]
  /** Shifts that began before the window, and were still open when it began. */
  shifts: readonly string[]
}

/** Limits the late rows that a till holds, in case another till's clock was once ahead. */
const MAX_LATE_ROWS = 3_000

/** The first row that is no older than `from`, and all that arrived after it. */
function rowsSince(rows: readonly OpaqueRow[], time: string, from: string): OpaqueRow[] {
  const latest = recentRows(rows).slice(-MAX_LATE_ROWS - rowsBetween(rows, time, from).length)
  const first = latest.findIndex((row) => String(row[time]) >= from)
  return first < 0 ? [] : latest.slice(first)
}

export function selectHeldRows(
  select: Select,
  name: string,
  rows: readonly OpaqueRow[],
  cut: HistoryCut<OpaqueRow>,
  window: WindowBounds,
): OpaqueRow[] {
  const { time, isLeftOut, isHeldLonger, isOpen, isHeldByArrival } = cut
  const [from, receiptsFrom] = [window.start(cut.days ?? window.days), window.start(window.days)]
  const timeOf = typeof time === 'string' ? (row: OpaqueRow) => String(row[time]) : time
  const isKept = (row: OpaqueRow) =>
    !isLeftOut?.(row) &&
    (timeOf(row) >= from || (isHeldLonger?.(row) && timeOf(row) >= receiptsFrom) || isOpen?.(row) === true)
  const key = `${name} ${window.days}`
  const bounds = `${from} ${receiptsFrom}`
  if (isOpen || typeof time !== 'string') return select(key, rows, bounds, isKept)
  const isOlder = (row: OpaqueRow) => !isKept(row) && !isLeftOut?.(row)
  const referredRows = [
    ...window.tickets.flatMap((id) => rowsReferringTo(rows, cut.tickets, id)),
    ...window.shifts.flatMap((id) => rowsReferringTo(rows, cut.shifts, id)),
  ].filter(isOlder)

  function selectAll(): OpaqueRow[] {
    const recent = rowsBetween(rows, time as string, isHeldLonger && receiptsFrom < from ? receiptsFrom : from)
    const lateRows = isHeldByArrival ? rowsSince(rows, time as string, from).filter(isOlder) : []
    const older = [...referredRows, ...lateRows]
    return older.length ? inListOrder(rows, [...older, ...recent.filter(isKept)]) : recent.filter(isKept)
  }
  // Rows that arrive from now on arrive after newer ones.
  const isHeld = (row: OpaqueRow) => (isHeldByArrival ? !isLeftOut?.(row) : isKept(row))
  return select(key, rows, [bounds, ...referredRows.map(({ id }) => id)].join(' '), isHeld, selectAll)
}
