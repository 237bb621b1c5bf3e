import { businessDay, clockMinutes, shiftDay } from '../../shared/core/business-day.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { DAY_MONTH, formatDate, type TextKey, TIME_ZONE, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { type Content, factLine, html, joinFacts, type Markup } from '../ui/html.ts'
import { ghost, segmented } from '../ui/kit.ts'
import { phoneFold } from '../ui/states.ts'

/** Periods of reports: named ranges, or any dates. */

export interface Period {
  from: string
  to: string
}

const RANGES = ['1', 'yesterday', '7', '30'] as const
type Range = (typeof RANGES)[number]

/** Dates, or the name of a range that ends today whenever it is read. */
export type ChosenDays = Period | string

/** Current business day of a store: a bar's evening is the same day after midnight. */
export function currentBusinessDay(client: { state: Pick<State, 'stores'>; now(): string }, storeId: string): string {
  const { dayStartsAt } = findById(client.state.stores, storeId) ?? {}
  return businessDay(Date.parse(client.now()), dayStartsAt || '00:00', TIME_ZONE)
}

/**
 * Says when the business day starts, unless at midnight: figures count a night with its evening, while receipts are
 * listed by date.
 */
export function nightNote({ stores }: Pick<State, 'stores'>, storeId: string): Markup | false {
  const { dayStartsAt: time } = findById(stores, storeId) ?? {}
  return clockMinutes(time) > 0 && html`<p class="muted">${t('digest.dayStarts', { time })}</p>`
}

export const chosenPeriod = (chosen: ChosenDays, today: string): Period =>
  typeof chosen === 'string' ? periodOfRange(chosen, today) : chosen

export function periodOfRange(range: string, today: string): Period {
  if (range === 'month') return { from: `${today.slice(0, 8)}01`, to: today }
  if (range === 'yesterday') return { from: shiftDay(today, -1), to: shiftDay(today, -1) }
  return { from: shiftDay(today, 1 - (Number(range) || 1)), to: today }
}

/** Finds the named range that has the dates of a period. */
function findRange({ from, to }: Period, today: string): Range | null {
  const matches = (range: Range) => {
    const period = periodOfRange(range, today)
    return period.from === from && period.to === to
  }
  return RANGES.find(matches) ?? null
}

export const dayText = (day: string, options: Intl.DateTimeFormatOptions = {}): string =>
  formatDate(day, { ...DAY_MONTH, ...options })
export const weekdayText = (day: string): string => formatDate(day, { weekday: 'short' })

export const periodText = ({ from, to }: Period): string =>
  from === to ? dayText(to, { year: 'numeric' }) : `${dayText(from)} – ${dayText(to, { year: 'numeric' })}`

interface PeriodForm {
  /** Prefix of the names of its fields. */
  name: string
  period: Period
  today: string
  rangeAction: string
  applyAction: string
  /** Other filters, in words and as fields. */
  scope?: string
  fields?: Content
}

/** Chooses a period: a named range in one tap, or typed dates. Phones fold the fields behind a summary of them. */
export function periodForm({ name, period, today, rangeAction, applyAction, scope, fields }: PeriodForm): Markup {
  const currentRange = findRange(period, today)
  const options = RANGES.map((id) => ({ id, label: t(`reports.range.${id}` as TextKey) }))
  const foldLabel = html`<span>${factLine(joinFacts([periodText(period), scope]))}</span>`
  return html`<form class="report-filters" aria-label="${t('reports.filters')}">
    ${segmented({ label: t('reports.quickRange'), action: rangeAction, value: currentRange, options })}${phoneFold(foldLabel, !currentRange)}
    <div class="report-dates">
      ${field(`${name}-from`, t('dashboard.from'), period.from, 'date')}${field(`${name}-to`, t('dashboard.to'), period.to, 'date')}${fields}
      ${ghost(t('dashboard.apply'), applyAction)}
    </div></form>`
}

/**
 * Reads the typed dates. If they are those of a named range, returns its name, so that it still ends today tomorrow.
 * Throws if a date is missing, or if they are in the wrong order.
 */
export function typedDays(document: Document, prefix: string, today: string): ChosenDays {
  const value = (name: string) => document.querySelector<HTMLInputElement>(`#field-${prefix}-${name}`)?.value ?? ''
  const period = { from: value('from'), to: value('to') }
  if (!period.from || !period.to) throw new Error(t('reports.datesRequired'))
  if (period.from > period.to) throw new Error(t('action.dateOrder'))
  return findRange(period, today) ?? period
}
