import { shiftDay } from '../../../shared/core/business-day.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { isForgotten, isLive } from '../../../shared/plugins/team/time-entries.ts'
import { nameOfStaff, type SheetEntry, type SheetRow, type Timesheet } from '../../../shared/plugins/team/timesheet.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import type { State } from '../../../shared/state/model.ts'
import { formatDate, type TextKey, t } from '../../i18n.ts'
import { attributes, type Content, classes, html, type Markup } from '../../ui/html.ts'
import { tag } from '../../ui/states.ts'
import { actionsHeader } from '../../ui/tables.ts'
import { clockAction, dayWithWeekday, duration, noon, timeText } from './clock-words.ts'

/** The week as whoever pays it reads it: a person a row, a day a column; then each entry by itself. */

export interface WeekView {
  state: Pick<State, 'staff'>
  sheet: Timesheet
  now: number
  /** Managers see everybody, and correct what they see while the plugin is on. */
  manages: boolean
  corrects: boolean
  photoSrc(photo: string): string
}

const weekday = (day: string) => formatDate(noon(day), { weekday: 'short' })
const openTag = (forgotten: boolean) => tag(t('timeclock.open'), forgotten ? 'orange' : 'green')

function dayCell({ sheet, now, corrects, state }: WeekView, { staffId }: SheetRow, day: string): Markup {
  const label = attributes({ 'data-label': weekday(day) })
  const entries = sheet.entries.filter((entry) => entry.staffId === staffId && entry.day === day && isLive(entry))
  const [first, last] = [entries[0], entries.at(-1)]
  if (!first || !last) return html`<td class="day is-free" ${label}></td>`
  const forgotten = isForgotten(last, now)
  const late = entries.some((entry) => entry.lateMinutes > 0)
  const look = classes('day', forgotten && 'is-forgotten', last.open && !forgotten && 'is-working', late && 'is-late')
  const out = last.clockOut
    ? timeText(last.clockOut)
    : html`<span class="visually-hidden">${t('timeclock.open')}</span>`
  const worked = duration(entries.reduce((sum, { workedMinutes }) => sum + workedMinutes, 0))
  const inside = html`<b class="amount">${worked}</b><small><span class="day-in">${timeText(first.clockIn)}</span><span class="day-out">–${out}</span></small>`
  if (!corrects) return html`<td class="${look}" ${label}><span>${inside}</span></td>`
  const name = `${t('timeclock.correct')} · ${nameOfStaff(state, staffId, first.staffName)} · ${weekday(day)}`
  return html`<td class="${look}" ${label}><button type="button" ${clockAction('correct', { 'data-id': last.id })} ><span class="visually-hidden">${name} </span>${inside}</button></td>`
}

function memberRow(view: WeekView, row: SheetRow, days: readonly string[]): Markup {
  const { staffId, name, open, lateCount: count, lateMinutes: minutes } = row
  const forgot = view.sheet.entries.some((entry) => entry.staffId === staffId && isForgotten(entry, view.now))
  return html`<tr class="${forgot && 'is-forgotten'}"><th scope="row">${name}${open && html` ${openTag(forgot)}`}</th>
    ${days.map((day) => dayCell(view, row, day))}
    <td class="amount days" data-label="${t('timeclock.days')}">${row.days}</td>
    <td class="amount worked">${duration(row.workedMinutes)}</td>
    <td class="amount rests" data-label="${t('timeclock.breaks')}">${duration(row.breakMinutes)}</td>
    <td class="${classes('lates', count ? 'is-late' : 'nil')}">${count ? t('timeclock.lateCount', { count, minutes }) : '—'}</td></tr>`
}

export function weekTotals(view: WeekView): Markup {
  const { sheet, now } = view
  if (!sheet.rows.length) {
    return html`<section class="panel"><h2>${t('timeclock.summary')}</h2><p class="muted">${t('timeclock.noEntries')}</p></section>`
  }
  const days = Array.from({ length: 7 }, (_, at) => shiftDay(sheet.week.start, at))
  const today = witaDay(now)
  const heads = days.map(
    (day) =>
      html`<th scope="col" class="${classes('day', day === today && 'is-today')}">${weekday(day)} <span>${Number(day.slice(8))}</span></th>`,
  )
  return html`<div class="table-wrap week-table"><table><caption class="visually-hidden">${t('timeclock.summary')}</caption><thead><tr><th scope="col">${t('reports.col.employee')}</th>${heads}<th class="amount days">${t('timeclock.days')}</th><th class="amount worked">${t('timeclock.worked')}</th><th class="amount rests">${t('timeclock.breaks')}</th><th class="lates">${t('timeclock.late')}</th></tr></thead><tbody>${sheet.rows.map((row) => memberRow(view, row, days))}</tbody></table></div>`
}

// ---------- one entry a row ----------

function leftCell(entry: SheetEntry, now: number): Content {
  const { clockOut, day } = entry
  if (!clockOut) return openTag(isForgotten(entry, now))
  const [left, time] = [witaDay(clockOut), timeText(clockOut)]
  return left === day ? time : `${formatDate(noon(left), { day: '2-digit', month: 'short' })} ${time}`
}

const marks = ({ source, corrected, corrections }: TimeEntry): Content[] => [
  source === 'manual' && html`${tag(t('timeclock.manual'))} `,
  corrected &&
    html`<span title="${corrections.map(({ reason }) => reason).join(' | ')}">${tag(t('timeclock.corrected'))}</span>`,
]

function entryRow({ state, now, manages, corrects, photoSrc }: WeekView, entry: SheetEntry): Markup {
  const { id, voided, lateMinutes: minutes, breakMinutes, photos } = entry
  const look = classes(isForgotten(entry, now) && 'is-forgotten', voided && 'is-cancelled')
  const [photo] = photos
  const face =
    photo && html`<img class="entry-face" src="${photoSrc(photo)}" alt="${t('timeclock.selfieAlt')}" loading="lazy">`
  return html`<tr class="${look}"><td data-cell="${manages ? 'meta' : 'title'}">${dayWithWeekday(noon(entry.day))}</td><td data-cell="${manages ? 'title' : 'self'}">${face}${nameOfStaff(state, entry.staffId, entry.staffName)}</td>
    <td data-cell="meta" data-label="${t('timeclock.in')}">${timeText(entry.clockIn)}${minutes > 0 && html` ${tag(t('timeclock.lateBy', { minutes }), 'orange')}`}</td>
    <td data-cell="meta" data-label="${t('timeclock.out')}">${leftCell(entry, now)}</td>
    <td class="amount" data-cell="meta" data-label="${t('timeclock.breaks')}" data-optional>${breakMinutes > 0 && duration(breakMinutes)}</td>
    <td class="amount" data-cell="amount">${voided ? t('timeclock.voided') : duration(entry.workedMinutes)}</td><td data-cell="meta">${marks(entry)}</td>
    ${corrects && html`<td data-cell="action">${!voided && html`<button type="button" class="text-button small" ${clockAction('correct', { 'data-id': id })}>${t('timeclock.correct')}</button>`}</td>`}</tr>`
}

const HEADS: ReadonlyArray<TextKey | ''> = [
  ...(['common.date', 'reports.col.employee', 'timeclock.in', 'timeclock.out'] as const),
  ...(['timeclock.breaks', 'timeclock.worked', ''] as const),
]

/** Newest first: who looks for one punch finds it here. */
export function entryList(view: WeekView): Markup | '' {
  const { sheet, corrects } = view
  if (!sheet.entries.length) return ''
  const heads = HEADS.map(
    (key) =>
      html`<th class="${(key === 'timeclock.breaks' || key === 'timeclock.worked') && 'amount'}" ${key === 'timeclock.breaks' && html`data-optional`}>${key ? t(key) : html`<span class="visually-hidden">${t('common.status')}</span>`}</th>`,
  )
  const rows = sheet.entries.toReversed().map((entry) => entryRow(view, entry))
  return html`<section class="entries"><h2>${t('timeclock.entries')}</h2><div class="table-wrap as-cards dense"><table><thead><tr>${heads}${corrects && actionsHeader()}</tr></thead><tbody>${rows}</tbody></table></div></section>`
}
