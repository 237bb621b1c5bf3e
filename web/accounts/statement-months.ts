import type { AccountStatement } from '../../shared/accounts/statement.ts'
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { dayOf } from '../client/page-memory.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** The period of a statement: since the account was last settled, a month, or everything. */

const MONTH_LENGTH = 'YYYY-MM'.length
const monthKey = (at: string) => dayOf(at).slice(0, MONTH_LENGTH)

const monthName = (month: string) => formatDate(`${month}-15`, { month: 'long', year: 'numeric' })

/** Offers the months that have lines, the newest first. The option for everything has the first instant as its id. */
export function monthField({ lines }: Pick<AccountStatement, 'lines'>, chosen: string): Markup {
  const months = new Set(lines.flatMap(({ at }) => (at ? monthKey(at) : [])))
  const firstAt = lines.find(({ at }) => at)?.at
  const options = [
    { id: '', name: t('statement.sinceSettled') },
    ...[...months].reverse().map((id) => ({ id, name: monthName(id) })),
    ...(firstAt ? [{ id: firstAt, name: t('statement.everything') }] : []),
  ]
  return field('month', t('statement.days'), chosen, 'select', { options, full: true })
}

/**
 * First and last instant of a month, in the time zone of the shops. Any other value is an instant, or empty, and the
 * period ends now.
 */
export function monthPeriod(month: string, now: string): { from: string | null; to: string } {
  if (month.length !== MONTH_LENGTH) return { from: month || null, to: now }
  const nextMonth = `${shiftDay(`${month}-28`, 4).slice(0, MONTH_LENGTH)}-01`
  return { from: dayWindow(`${month}-01`).from, to: dayWindow(shiftDay(nextMonth, -1)).to }
}
