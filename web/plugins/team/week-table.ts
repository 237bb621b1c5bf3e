/*
 * Renders a timesheet week as two pieces of markup: `weekTotals` gives the table of members and
 * days, `entryList` the single entries below it. Both take the same `WeekView` and change nothing;
 * correct buttons carry an entry's id for a handler elsewhere. The table picks its cells out of
 * `sheet.entries` by member and day, while the totals at the end of a row come ready from
 * `sheet.rows`. The entries must be sorted oldest first, because a day's cell takes the first and
 * last of them and the list reverses them.
 */
import { shiftDay } from '../../../shared/core/business-day.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { isClockOutForgotten, isNotVoided } from '../../../shared/plugins/team/time-entries.ts'
import { nameOfStaff, type SheetEntry, type SheetRow, type Timesheet } from '../../../shared/plugins/team/timesheet.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import type { State } from '../../../shared/state/model.ts'
import { DAY_MONTH, formatDate, type TextKey, t } from '../../i18n.ts'
import { attributes, type Content, classes, html, type Markup } from '../../ui/html.ts'
import { tag } from '../../ui/states.ts'
import { actionsHeader } from '../../ui/tables.ts'
import { clockAction, dayWithWeekday, formatDuration, noon, timeText } from './clock-status.ts'

/** The week for payroll: a table with a row per member and a column per day, and a list of all entries. */

export interface WeekView {
  /**
   * Needed for looking up staff names; the entry's own `staffName` is handed along with it.
   */
  state: Pick<State, 'staff'>
  sheet: Timesheet
  /**
   * One moment for the whole rendering, so that the table and the list agree on which clock-outs
   * count as forgotten.
   */
  now: number
  /** Managers see everybody. They can correct entries while the plugin is on. */
  isManager: boolean
  /**
   * Turns the day cells into buttons and adds the action column to the list.
   */
  canCorrect: boolean
  photoSrc(photo: string): string
}

const weekday = (day: string) => formatDate(noon(day), { weekday: 'short' })
/**
 * Orange for a forgotten clock-out, green for somebody who is still at work.
 */
const openEntryTag = (isForgotten: boolean) => tag(t('timeclock.open'), isForgotten ? 'orange' : 'green')

function dayCell({ sheet, now, canCorrect, state }: WeekView, { staffId }: SheetRow, day: string): Markup {
  const label = attributes({ 'data-label': weekday(day) })
  // Voided entries are left out, so a day that has nothing else is drawn as free.
  const entries = sheet.entries.filter((entry) => entry.staffId === staffId && entry.day === day && isNotVoided(entry))
  // With a single entry both are the same one. The order of `sheet.entries` matters here: in
  // another order the cell would show wrong start and end times.
  const [first, last] = [entries[0], entries.at(-1)]
  if (!first || !last) return html`<td class="day is-free" ${label}></td>`
  const isForgotten = isClockOutForgotten(last, now)
  const isLate = entries.some((entry) => entry.lateMinutes > 0)
  // Forgotten and working exclude each other, but lateness can be added to either. One late entry
  // is enough to mark the day.
  const classNames = classes(
    'day',
    isForgotten && 'is-forgotten',
    last.open && !isForgotten && 'is-working',
    isLate && 'is-late',
  )
  // While the last entry is open, the dash has no time after it, and screen readers get the word
  // instead.
  const clockOutText = last.clockOut
    ? timeText(last.clockOut)
    : html`<span class="visually-hidden">${t('timeclock.open')}</span>`
  // Adds the worked minutes of the day's entries: 240 and 180 give 420. The times beside it run
  // from the first clock-in to the last clock-out, so a gap between two entries shows in the span
  // but not in this sum.
  const worked = formatDuration(entries.reduce((sum, { workedMinutes }) => sum + workedMinutes, 0))
  const content = html`<b class="amount">${worked}</b><small><span class="day-in">${timeText(first.clockIn)}</span><span class="day-out">–${clockOutText}</span></small>`
  if (!canCorrect) return html`<td class="${classNames}" ${label}><span>${content}</span></td>`
  const name = `${t('timeclock.correct')} · ${nameOfStaff(state, staffId, first.staffName)} · ${weekday(day)}`
  // The button corrects the last entry of the day. Earlier entries of that day are reached through
  // their own buttons in the list.
  return html`<td class="${classNames}" ${label}><button type="button" ${clockAction('correct', { 'data-id': last.id })} ><span class="visually-hidden">${name} </span>${content}</button></td>`
}

function memberRow(view: WeekView, row: SheetRow, days: readonly string[]): Markup {
  const { staffId, name, open, lateCount: count, lateMinutes: minutes } = row
  // Looks at the member's entries of the whole sheet, whereas `dayCell` judges the last one of a
  // day. A single forgotten clock-out therefore marks the row and turns its tag orange.
  const isForgotten = view.sheet.entries.some(
    (entry) => entry.staffId === staffId && isClockOutForgotten(entry, view.now),
  )
  return html`<tr class="${isForgotten && 'is-forgotten'}"><th scope="row">${name}${open && html` ${openEntryTag(isForgotten)}`}</th>
    ${days.map((day) => dayCell(view, row, day))}
    <td class="amount days" data-label="${t('timeclock.days')}">${row.days}</td>
    <td class="amount worked">${formatDuration(row.workedMinutes)}</td>
    <td class="amount rests" data-label="${t('timeclock.breaks')}">${formatDuration(row.breakMinutes)}</td>
    <td class="${classes('lates', count ? 'is-late' : 'nil')}">${count ? t('timeclock.lateCount', { count, minutes }) : '—'}</td></tr>`
}

export function weekTotals(view: WeekView): Markup {
  const { sheet, now } = view
  // Without rows a short panel takes the place of the table.
  if (!sheet.rows.length) {
    return html`<section class="panel"><h2>${t('timeclock.summary')}</h2><p class="muted">${t('timeclock.noEntries')}</p></section>`
  }
  // Index 0 is the start of the week and index 6 its last day. The same list feeds the headings
  // and the rows, which keeps the columns aligned.
  const days = Array.from({ length: 7 }, (_, index) => shiftDay(sheet.week.start, index))
  const today = witaDay(now)
  // The order must match the cells of `memberRow`: name, seven days, then days, worked, breaks and
  // lateness. `Number` drops the leading zero of the day, so `05` is shown as 5.
  const heads = [
    html`<th scope="col">${t('reports.col.employee')}</th>`,
    days.map(
      (day) =>
        html`<th scope="col" class="${classes('day', day === today && 'is-today')}">${weekday(day)} <span>${Number(day.slice(8))}</span></th>`,
    ),
    html`<th class="amount days">${t('timeclock.days')}</th>`,
    html`<th class="amount worked">${t('timeclock.worked')}</th>`,
    html`<th class="amount rests">${t('timeclock.breaks')}</th>`,
    html`<th class="lates">${t('timeclock.late')}</th>`,
  ]
  const rows = sheet.rows.map((row) => memberRow(view, row, days))
  return html`<div class="table-wrap week-table"><table><caption class="visually-hidden">${t('timeclock.summary')}</caption><thead><tr>${heads}</tr></thead><tbody>${rows}</tbody></table></div>`
}

// ---------- the list of entries ----------

function clockOutCell(entry: SheetEntry, now: number): Content {
  const { clockOut, day } = entry
  // An entry without a clock-out has no time to show, so the tag for an open entry fills the cell.
  if (!clockOut) return openEntryTag(isClockOutForgotten(entry, now))
  // A shift can end on a later day than the one it is booked on. Then the date goes before the
  // time, since the row's own date would mislead.
  const [clockOutDay, time] = [witaDay(clockOut), timeText(clockOut)]
  return clockOutDay === day ? time : `${formatDate(noon(clockOutDay), DAY_MONTH)} ${time}`
}

/**
 * Hovering over the corrected tag shows the reasons of the corrections, joined by a bar.
 */
const correctionTags = ({ source, corrected, corrections }: TimeEntry): Content[] => [
  source === 'manual' && html`${tag(t('timeclock.manual'))} `,
  corrected &&
    html`<span title="${corrections.map(({ reason }) => reason).join(' | ')}">${tag(t('timeclock.corrected'))}</span>`,
]

/**
 * For managers the member's name is the title of the row and the date is a detail. For others the
 * date is the title, as the name cell is marked `self`. Voided entries stay visible, but show a
 * word instead of the worked time and have no correct button.
 */
function entryRow({ state, now, isManager, canCorrect, photoSrc }: WeekView, entry: SheetEntry): Markup {
  const { id, voided, lateMinutes: minutes, breakMinutes, photos } = entry
  const classNames = classes(isClockOutForgotten(entry, now) && 'is-forgotten', voided && 'is-cancelled')
  // Only the first photo is shown; an entry without photos gets no image.
  const [photo] = photos
  const face =
    photo && html`<img class="entry-face" src="${photoSrc(photo)}" alt="${t('timeclock.selfieAlt')}" loading="lazy">`
  return html`<tr class="${classNames}"><td data-cell="${isManager ? 'meta' : 'title'}">${dayWithWeekday(noon(entry.day))}</td><td data-cell="${isManager ? 'title' : 'self'}">${face}${nameOfStaff(state, entry.staffId, entry.staffName)}</td>
    <td data-cell="meta" data-label="${t('timeclock.in')}">${timeText(entry.clockIn)}${minutes > 0 && html` ${tag(t('timeclock.lateBy', { minutes }), 'orange')}`}</td>
    <td data-cell="meta" data-label="${t('timeclock.out')}">${clockOutCell(entry, now)}</td>
    <td class="amount" data-cell="meta" data-label="${t('timeclock.breaks')}" data-optional>${breakMinutes > 0 && formatDuration(breakMinutes)}</td>
    <td class="amount" data-cell="amount">${voided ? t('timeclock.voided') : formatDuration(entry.workedMinutes)}</td><td data-cell="meta">${correctionTags(entry)}</td>
    ${canCorrect && html`<td data-cell="action">${!voided && html`<button type="button" class="text-button small" ${clockAction('correct', { 'data-id': id })}>${t('timeclock.correct')}</button>`}</td>`}</tr>`
}

/**
 * Seven headings in the order of the cells in `entryRow`. The empty key stands for the column of
 * correction tags, whose heading is hidden text. The action column is added separately when
 * corrections are allowed.
 */
const HEADER_KEYS: ReadonlyArray<TextKey | ''> = [
  ...(['common.date', 'reports.col.employee', 'timeclock.in', 'timeclock.out'] as const),
  ...(['timeclock.breaks', 'timeclock.worked', ''] as const),
]

/** Newest entries first. */
export function entryList(view: WeekView): Markup | '' {
  const { sheet, canCorrect } = view
  if (!sheet.entries.length) return ''
  const heads = HEADER_KEYS.map(
    (key) =>
      html`<th class="${(key === 'timeclock.breaks' || key === 'timeclock.worked') && 'amount'}" ${key === 'timeclock.breaks' && html`data-optional`}>${key ? t(key) : html`<span class="visually-hidden">${t('common.status')}</span>`}</th>`,
  )
  // `toReversed` returns a copy. Reversing in place would upset the order that `dayCell` relies
  // on.
  const rows = sheet.entries.toReversed().map((entry) => entryRow(view, entry))
  return html`<section class="entries"><h2>${t('timeclock.entries')}</h2><div class="table-wrap as-cards dense"><table><thead><tr>${heads}${canCorrect && actionsHeader()}</tr></thead><tbody>${rows}</tbody></table></div></section>`
}
