import type { AccountStatement } from '../../shared/accounts/statement.ts'
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { dayOf } from '../client/page-memory.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Which days a statement is about: since nothing was owed, or all of them, or a month that somebody asks for. */

const MONTH = 'YYYY-MM'.length
const monthOf = (at: string) => dayOf(at).slice(0, MONTH)

const nameOf = (month: string) => formatDate(`${month}-15`, { month: 'long', year: 'numeric' })

/** The months in which something happened, the newest first; all of it is named by its first instant. */
export function monthField({ lines }: Pick<AccountStatement, 'lines'>, chosen: string): Markup {
  const months = new Set(lines.flatMap(({ at }) => (at ? monthOf(at) : [])))
  const begins = lines.find(({ at }) => at)?.at
  const options = [
    { id: '', name: t('statement.sinceSettled') },
    ...[...months].reverse().map((id) => ({ id, name: nameOf(id) })),
    ...(begins ? [{ id: begins, name: t('statement.everything') }] : []),
  ]
  return field('month', t('statement.days'), chosen, 'select', { options, full: true })
}

/** A month's first instant and its last, by the clock of the shops; anything else runs until now. */
export function monthPeriod(month: string, now: string): { from: string | null; to: string } {
  if (month.length !== MONTH) return { from: month || null, to: now }
  const next = `${shiftDay(`${month}-28`, 4).slice(0, MONTH)}-01`
  return { from: dayWindow(`${month}-01`).from, to: dayWindow(shiftDay(next, -1)).to }
}
