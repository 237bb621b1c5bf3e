import type { AccountStatement } from '../../shared/accounts/statement.ts'
import { dayWindow, shiftDay } from '../../shared/core/business-day.ts'
import { dayOf } from '../app/page-memory.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'

/** Which days a statement is about: since nothing was owed, or a month that somebody asks for. */

const monthOf = (at: string) => dayOf(at).slice(0, 7)

const nameOf = (month: string) => formatDate(`${month}-15T04:00:00Z`, { month: 'long', year: 'numeric' })

/** The months in which something happened, the newest first. */
export function monthField({ lines }: Pick<AccountStatement, 'lines'>, chosen: string): Markup {
  const months = new Set(lines.flatMap(({ at }) => (at ? monthOf(at) : [])))
  const options = [
    { id: '', name: t('statement.sinceSettled') },
    ...[...months].reverse().map((id) => ({ id, name: nameOf(id) })),
  ]
  return field('month', t('statement.days'), chosen, 'select', { options, full: true })
}

/** A month's first instant and its last, by the clock of the shops; without one nobody chose. */
export function monthPeriod(month: string, now: string): { from: string | null; to: string } {
  if (!month) return { from: null, to: now }
  const next = `${shiftDay(`${month}-28`, 4).slice(0, 7)}-01`
  return { from: dayWindow(`${month}-01`).from, to: dayWindow(shiftDay(next, -1)).to }
}
