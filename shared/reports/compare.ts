import { isDay, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { finiteOr0, isPlainObject } from '../core/validate.ts'
import { assertFilters, type ReportFilters } from '../receipts/filters.ts'

/** A figure of a report, and the same figure a week earlier. */
interface FigureComparison {
  current: number
  previous: number
  delta: number
  /** Null if the previous figure is 0 and the current one isn't. */
  percent: number | null
}

type Comparison = Record<string, FigureComparison>

export interface WithComparison<Report> {
  comparison?: Comparison
  previous?: Report
}

/** Moves the filters back by seven days. */
export function previousWeek(filters: ReportFilters): ReportFilters {
  const { compare: _compare, ...rest } = filters
  const { from, to } = rest
  if (!isDay(from) || !isDay(to)) return fail('INVALID_FILTER', 'Comparison requires business-day dates')
  return { ...rest, from: shiftDay(from, -7), to: shiftDay(to, -7) }
}

/** The summary or the totals of a report, if it has them. */
function reportFigures(report: object): Record<string, unknown> {
  const { summary, totals } = report as { summary?: unknown; totals?: unknown }
  if (isPlainObject(summary)) return summary
  return isPlainObject(totals) ? totals : (report as Record<string, unknown>)
}

function percentChange(delta: number, current: number, previous: number): number | null {
  if (previous !== 0) return (delta / Math.abs(previous)) * 100
  return current === 0 ? 0 : null
}

/** Compares the numbers of two reports, but not their lists. */
export function compare(current: object, previous: object): Comparison {
  const previousFigures = reportFigures(previous)
  const entries = Object.entries(reportFigures(current)).flatMap(([name, value]) => {
    if (typeof value !== 'number' || !Number.isFinite(value)) return []
    const previousValue = finiteOr0(previousFigures[name])
    const delta = value - previousValue
    return [
      [
        name,
        { current: value, previous: previousValue, delta, percent: percentChange(delta, value, previousValue) },
      ] as const,
    ]
  })
  return Object.fromEntries(entries)
}

/** Builds a report and, if the filters ask for a comparison, that of the week before. */
export function* buildWithComparison<Report extends object>(
  filters: ReportFilters,
  build: (filters: ReportFilters) => Generator<void, Report>,
): Generator<void, Report & WithComparison<Report>> {
  assertFilters(filters)
  if (!filters.compare) return yield* build(filters)
  if (filters.compare !== 'week') fail('INVALID_FILTER', 'Unknown comparison')
  const { compare: _compare, ...reportFilters } = filters
  const current = yield* build(reportFilters)
  const previous = yield* build(previousWeek(reportFilters))
  return { ...current, comparison: compare(current, previous), previous }
}
