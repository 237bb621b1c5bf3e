/*
 * Opens a modal form for one time entry, filled from a stored entry or blank for a new one, and
 * sends the result as `staff.clock.correct`. The entry found on opening stays in the closure of
 * the save handler, which compares each field with it and sends just the differences along with
 * the reason. Break rows have no id: their position ties a row to its field names and to the
 * stored break, so drawing, adding and reading rows must number them alike.
 */
import { findById } from '../../../shared/core/validate.ts'
import type { Break, TimeCorrection, TimeEntry } from '../../../shared/plugins/team/rows.ts'
import { nameOfStaff } from '../../../shared/plugins/team/timesheet.ts'
import { fromWitaInput, witaInput } from '../../../shared/plugins/team/wita.ts'
import type { Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { managedStores } from '../../client/managed-stores.ts'
import { sendToServer } from '../../client/send-to-server.ts'
import { failure } from '../../device/failure.ts'
import { formatDate, t } from '../../i18n.ts'
import { activeStaff } from '../../ui/active-staff.ts'
import { dispatchChange } from '../../ui/dispatch-change.ts'
import { field, switchRow } from '../../ui/fields.ts'
import { formText, formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { notice } from '../../ui/states.ts'
import { clockAction, dayWithWeekday, timeText } from './clock-status.ts'

/**
 * The sheet in which managers correct recorded time. Values that they don't touch keep their seconds, and changes that
 * others make meanwhile.
 */

type CorrectionClient = Pick<
  Client,
  'state' | 'envelope' | 'actor' | 'page' | 'command' | 'sync' | 'persist' | 'uid' | OpensSheets
>

/** Fields have no seconds, so an untouched one returns the stored instant. */
function parseInstantField(typed: string, stored: string | null | undefined): string | null {
  // This comparison has to come before parsing. A stored 08:30:45 is shown as 08:30; parsed again
  // it would lose the 45 seconds, and `changedTimes` would take it for a correction.
  if (typed === witaInput(stored)) return stored ?? null
  if (!typed) return null
  // The first 16 characters are `YYYY-MM-DDTHH:mm`, so seconds that a browser adds to the value
  // are cut off. Text that can't be read as a time throws instead of passing for an empty field.
  return fromWitaInput(typed.slice(0, 16)) ?? failInvalidTime()
}

/**
 * The return type `never` lets this stand to the right of `??`, so the result there is a plain
 * string.
 */
function failInvalidTime(): never {
  throw failure('timeclock.invalidTime')
}

/**
 * The index becomes part of both field names. `readBreaks` asks for the same names by row
 * position, so the indexes must run from 0 without gaps.
 */
const breakRow = (index: number, pause?: Pick<Break, 'start' | 'end'>): Markup =>
  html`<div class="form-grid break-row">${field(`breakStart-${index}`, t('timeclock.breakStart'), witaInput(pause?.start), 'datetime-local')}${field(`breakEnd-${index}`, t('timeclock.breakEnd'), witaInput(pause?.end), 'datetime-local')}</div>`

const historyLine = ({ at, actorName, actor, reason, before }: TimeCorrection): Markup => {
  // Corrections without earlier times give a falsy value here, and the line then ends after the
  // reason. An earlier entry that was still running shows a dash as its end.
  const previousTimes =
    before &&
    t('timeclock.was', { in: timeText(before.clockIn), out: before.clockOut ? timeText(before.clockOut) : '—' })
  return html`<li>${formatDate(at)} · ${actorName || actor} · ${reason}${previousTimes && html` <small>(${previousTimes})</small>`}</li>`
}

interface CorrectionDeps {
  document: Document
  /** Searches the week on screen, which this device may no longer store. */
  findEntry(id: string): TimeEntry | undefined
}

export function createCorrectionSheet(client: CorrectionClient, { document, findEntry }: CorrectionDeps) {
  // A row whose start is empty is left out, whatever its end says; clearing the start is thus how
  // a break is removed. With two stored breaks and the first start cleared, the result holds the
  // second alone, and the differing length makes `changedTimes` send the list. A start without an
  // end is kept with `end: null`, as a break that is still open.
  function readBreaks(form: HTMLFormElement, stored: readonly Break[]): Array<Pick<Break, 'start' | 'end'>> {
    return [...form.querySelectorAll('.break-row')].flatMap((_row, index) => {
      const start = parseInstantField(formText(form, `breakStart-${index}`), stored[index]?.start)
      return start ? [{ start, end: parseInstantField(formText(form, `breakEnd-${index}`), stored[index]?.end) }] : []
    })
  }

  /** Omits unchanged values: somebody may have clocked out while the sheet was open. */
  function changedTimes(form: HTMLFormElement, entry: TimeEntry): object {
    // The clock-in can't be removed, so an empty field is an error. An emptied clock-out is valid
    // and yields null, which is sent as a change if a time was stored.
    const clockIn = parseInstantField(formText(form, 'clockIn'), entry.clockIn) ?? failInvalidTime()
    const clockOut = parseInstantField(formText(form, 'clockOut'), entry.clockOut)
    const breaks = readBreaks(form, entry.breaks)
    // An empty end field is read as null, so a stored break without an end is compared as null
    // too; otherwise an untouched open break would count as changed.
    const isSame = ({ start, end }: Pick<Break, 'start' | 'end'>, index: number) =>
      start === entry.breaks[index]?.start && end === (entry.breaks[index]?.end ?? null)
    // Spreading `false` adds nothing, so an unchanged value has no key at all. Breaks go as a
    // whole list as soon as one of them differs or their number does.
    return {
      ...(clockIn !== entry.clockIn && { clockIn }),
      ...(clockOut !== entry.clockOut && { clockOut }),
      ...((breaks.length !== entry.breaks.length || !breaks.every(isSame)) && { breaks }),
    }
  }

  // Nothing is stored yet, so null and an empty list are passed for comparison and each typed time
  // is parsed. The result has an `id` of its own, where a correction has an `entryId`.
  function readNewEntry(form: HTMLFormElement): object {
    return {
      id: client.uid(),
      staffId: formText(form, 'staffId'),
      storeId: formText(form, 'storeId'),
      clockIn: parseInstantField(formText(form, 'clockIn'), null) ?? failInvalidTime(),
      clockOut: parseInstantField(formText(form, 'clockOut'), null),
      breaks: readBreaks(form, []),
    }
  }

  function openCorrection(entryId = ''): void {
    const entry = findEntry(entryId)
    // An empty id asks for a new entry. An id that isn't found must not fall through to that case,
    // or a correction would turn into an additional entry.
    if (entryId && !entry) throw failure('error.UNKNOWN_TIME_ENTRY')
    const { breaks = [], corrections = [] } = entry ?? {}
    const intro = entry
      ? notice(
          t('timeclock.correctNotice', {
            name: nameOfStaff(client.state, entry.staffId, entry.staffName),
            day: dayWithWeekday(entry.clockIn),
          }),
        )
      : html`<div class="form-grid">${field('staffId', t('reports.col.employee'), '', 'select', { options: activeStaff(client) })}${field('storeId', t('common.store'), client.page.activeStore, 'select', { options: managedStores(client) })}</div>`
    // Without breaks one blank row is offered. If it stays blank, `readBreaks` drops it, so it
    // doesn't count as a change.
    const rows = breaks.length ? breaks.map((pause, index) => breakRow(index, pause)) : [breakRow(0)]
    const body = html`<div class="correction stack loose">${intro}
      <div class="form-grid">${field('clockIn', t('timeclock.in'), witaInput(entry?.clockIn), 'datetime-local', { required: true })}${field('clockOut', t('timeclock.out'), witaInput(entry?.clockOut), 'datetime-local')}</div>
      <div class="break-rows stack">${rows}</div>
      <button type="button" class="text-button" ${clockAction('add-break')}>${uiIcon('plus')}${t('timeclock.addBreak').replace(/^＋\s*/, '')}</button>
      ${field('reason', t('timeclock.reason'), '', 'text', { full: true, required: true, help: t('timeclock.reasonHelp') })}
      ${entry && switchRow({ label: t('timeclock.voidEntry'), name: 'void' })}
      ${corrections.length > 0 && html`<section class="correction-history stack"><h3>${t('timeclock.history')}</h3><ul>${corrections.map(historyLine)}</ul></section>`}
      <p class="muted">${t('timeclock.witaHint')}</p></div>`

    async function save(form: HTMLFormElement): Promise<void> {
      const reason = formText(form, 'reason')
      const isVoid = formValues(form).void === true
      // Voiding skips `changedTimes`, so the typed times are neither checked nor sent, and an
      // invalid one can't block it.
      const change = entry
        ? { entryId: entry.id, ...(isVoid ? { void: true } : changedTimes(form, entry)) }
        : readNewEntry(form)
      const data = { ...change, reason }
      // `findEntry` can return an entry of the displayed week that is not in `client.state`. Such
      // a correction is sent with `sendToServer`; new entries and those in the state go through
      // `client.command`.
      const isStoredHere = !entry || findById(client.state.timeEntries, entry.id) !== undefined
      await (isStoredHere
        ? client.command('staff.clock.correct', data)
        : sendToServer(client, 'staff.clock.correct', data))
      // Reached only after the command has succeeded; a rejection leaves `save` before this.
      finishSheet(client, t(entry ? 'timeclock.correctionSaved' : 'timeclock.entrySaved'))
    }
    const title = entry ? t('timeclock.correctTitle') : t('timeclock.addEntry')
    const submit = t(entry ? 'timeclock.saveCorrection' : 'timeclock.saveEntry')
    client.showModal(title, body, save, { submit, name: 'timeclock-correction' })
  }

  function addBreakRow(): void {
    const rows = document.querySelector<HTMLElement>('#modal-root .break-rows')
    if (!rows) return
    // The number of existing rows is the next free index: after rows 0 and 1 the new one gets 2.
    // This holds as long as rows are only appended and `.break-rows` contains nothing else.
    rows.insertAdjacentHTML('beforeend', breakRow(rows.childElementCount).text)
    dispatchChange(rows)
  }

  return { openCorrection, addBreakRow }
}
