import { isDay, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { isPlainObject } from '../core/validate.ts'
import { assertFilters, type ReportFilters } from '../receipts/filters.ts'

/** One figure beside the same figure a week earlier. */
interface Compared {
  current: number
  previous: number
  delta: number
  /** Null where nothing was there to compare with. */
  percent: number | null
}

type Comparison = Record<string, Compared>

export interface WithComparison<Report> {
  comparison?: Comparison
  previous?: Report
}

/** The same filters seven days earlier. */
export function previousWeek(filters: ReportFilters): ReportFilters {
  const { compare: _compare, ...rest } = filters
  const { from, to } = rest
  if (!isDay(from) || !isDay(to)) return fail('INVALID_FILTER', 'Comparison requires business-day dates')
  return { ...rest, from: shiftDay(from, -7), to: shiftDay(to, -7) }
}

function figuresOf(report: object): Record<string, unknown> {
  const { summary, totals } = report as { summary?: unknown; totals?: unknown }
  if (isPlainObject(summary)) return summary
  return isPlainObject(totals) ? totals : (report as Record<string, unknown>)
}

function percentOf(delta: number, current: number, previous: number): number | null {
  if (previous !== 0) return (delta / Math.abs(previous)) * 100
  return current === 0 ? 0 : null
}

/** The plain numbers of two reports side by side; lists are not compared. */
export function compare(current: object, previous: object): Comparison {
  const before = figuresOf(previous)
  const entries = Object.entries(figuresOf(current)).flatMap(([name, now]) => {
    if (typeof now !== 'number' || !Number.isFinite(now)) return []
    const then = before[name]
    const past = typeof then === 'number' && Number.isFinite(then) ? then : 0
    const delta = now - past
    return [[name, { current: now, previous: past, delta, percent: percentOf(delta, now, past) }] as const]
  })
  return Object.fromEntries(entries)
}

/** The report, with that of the week before when the filters ask for it. */
export function compared<Report extends object>(
  filters: ReportFilters,
  build: (filters: ReportFilters) => Report,
): Report & WithComparison<Report> {
  assertFilters(filters)
  if (!filters.compare) return build(filters)
  if (filters.compare !== 'week') fail('INVALID_FILTER', 'Unknown comparison')
  const { compare: _compare, ...own } = filters
  const current = build(own)
  const previous = build(previousWeek(own))
  return { ...current, comparison: compare(current, previous), previous }
}
