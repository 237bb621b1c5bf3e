/*
 * Draws the time clock page, with the member's own punches above a week of time entries, and runs
 * its buttons. The chosen week and employee live in the closure of `createTimeclockUI`, so they
 * outlast a redraw. Drawing, export and corrections fetch entries through the same `loadWeek`, and
 * `weekSheet` turns them into the timesheet for whoever the user may see. Buttons name their
 * action in `data-tc-action`, which `runAction` looks up. With the plugin off, the week can still
 * be read and exported, but not changed.
 */
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import '../../ui/styles/clock.css'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { findById } from '../../../shared/core/validate.ts'
import { isNotVoided } from '../../../shared/plugins/team/time-entries.ts'
import { type Timesheet, timesheet, timesheetCsv } from '../../../shared/plugins/team/timesheet.ts'
import { weekStartOf, witaDay } from '../../../shared/plugins/team/wita.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { State } from '../../../shared/state/model.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { DAY_MONTH, DAY_MONTH_YEAR, formatDate, type TextKey, t } from '../../i18n.ts'
import { download } from '../../shell/files.ts'
import { field } from '../../ui/fields.ts'
import { classes, html, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { avatar, Button, type Buttons, statusLine } from '../../ui/kit.ts'
import { notice, skeleton } from '../../ui/states.ts'
import { pageHeading } from '../../ui/tables.ts'
import { openClockSettings } from './clock-settings.ts'
import { clockAction, memberStatus, noon, PUNCH_ICONS, type Punch, timeText } from './clock-status.ts'
import { createCorrectionSheet } from './correction-sheet.ts'
import { createPunchSheet, type PunchDeps } from './punch-sheet.ts'
import { createWeekLoader } from './week-loader.ts'
import { entryList, type WeekView, weekTotals } from './week-table.ts'

/** The page of the time clock: the member's own day, and the week of the team. */

const TICK_MS = 10_000

export const teamOn = (state: State, storeId: string): boolean => pluginActive(state, 'team', storeId)

export function createTimeclockUI(client: Client, deps: PunchDeps) {
  const { document } = deps
  const punchSheet = createPunchSheet(client, deps)
  const loadWeek = createWeekLoader(client)
  /** Monday of the week on screen; empty for the current week. */
  let chosenMonday = ''
  // The id as it was picked. Reads for the timesheet go through `filteredStaffId`, since the
  // employee may be deleted later.
  let staffFilter = ''

  const nowMs = () => Date.parse(client.now())
  // Looked up on each call, because the active store can change while this UI lives on.
  const storeId = () => client.page.activeStore
  const isOn = () => teamOn(client.state, storeId())
  const activeMember = () => {
    const member = findById(client.state.staff, client.actor())
    // Only an explicit `false` makes a member inactive; a missing field counts as active.
    return member && member.active !== false ? member : null
  }
  const currentMonday = () => weekStartOf(witaDay(nowMs()))
  // An empty choice is worked out anew each time, so a page left open passes to the new week on
  // Monday.
  const shownMonday = () => chosenMonday || currentMonday()
  const correctionSheet = createCorrectionSheet(client, {
    document,
    // Only the week on screen is searched, so an entry of another week isn't found.
    findEntry: (id) => findById([...loadWeek(shownMonday()).entries], id),
  })
  /** Empty for everybody, also once the chosen employee was deleted. */
  const filteredStaffId = () => findById(client.state.staff, staffFilter)?.id ?? ''
  // An empty id stands for everybody, so somebody who doesn't run the shop falls back to the
  // actor's own id and not to ''. Changing this would show them their colleagues' hours.
  const visibleStaffId = () => (runsShop(client.role()) ? filteredStaffId() : (activeMember()?.id ?? client.actor()))

  // Puts the loaded entries in place of those in the state, within a copy, so the client's own
  // state isn't touched.
  const weekSheet = (entries: State['timeEntries']): Timesheet =>
    timesheet(
      { ...client.state, timeEntries: entries ?? [] },
      { week: shownMonday(), storeId: storeId(), staffId: visibleStaffId(), now: nowMs() },
    )

  // ---------- the member's day ----------

  function clockCard(): Markup | false {
    const member = activeMember()
    if (!member) return false
    // The member's status decides which punches are offered, and each of them becomes a button.
    const { text, tone, offers } = memberStatus(client.state, member.id, nowMs())
    const day = formatDate(nowMs(), { weekday: 'long', day: 'numeric', month: 'long' })
    const punchButton = (kind: Punch) =>
      html`<button type="button" class="${kind === 'breakStart' ? 'ghost' : 'primary'}" ${clockAction('punch', { 'data-staff': member.id, 'data-punch': kind })}>${uiIcon(PUNCH_ICONS[kind])}${t(`timeclock.punch.${kind}`)}</button>`
    // `data-clock-now` marks the text that the timer below keeps up to date.
    return html`<div class="clock-now"><section class="panel clock-card">
      <p class="clock-time"><b class="amount" data-clock-now>${timeText(nowMs())}</b><span>${day} · WITA</span></p>
      <p class="clock-who">${avatar(member.name)}<span><b>${member.name}</b>${statusLine(text, tone)}</span></p>
      <div class="clock-punches">${offers.map(punchButton)}</div></section>${todayPanel(member.id)}</div>`
  }

  function todayPanel(staffId: string): Markup {
    const day = witaDay(nowMs())
    // An entry without a clock-out is listed whatever day it began, so a shift open since 22:00
    // yesterday still shows. A finished one counts on the day of its clock-in in WITA, even if it
    // ended after midnight.
    const entries = (client.state.timeEntries ?? []).filter(
      (entry) => entry.staffId === staffId && isNotVoided(entry) && (!entry.clockOut || witaDay(entry.clockIn) === day),
    )
    // Splits each entry into single punches. A shift or break still under way yields null for its
    // end, which the filter below removes.
    const punches = entries.flatMap(
      ({ clockIn, clockOut, breaks }): Array<readonly [Punch, string | null]> => [
        ['in', clockIn],
        ...breaks.flatMap(({ start, end }) => [['breakStart', start] as const, ['breakEnd', end] as const]),
        ['out', clockOut],
      ],
    )
    // Sorted by time across all entries. A shift from 08:00 to 12:00 and one open since 13:00
    // become in, out, in.
    const rows = punches
      .filter((row): row is readonly [Punch, string] => Boolean(row[1]))
      .sort(([, a], [, b]) => Date.parse(a) - Date.parse(b))
      .map(
        ([kind, at]) =>
          html`<li>${uiIcon(PUNCH_ICONS[kind])}<span>${t(`timeclock.punch.${kind}`)}</span><b class="amount">${timeText(at)}</b></li>`,
      )
    return html`<section class="panel clock-today"><h2>${t('timeclock.today')}</h2>${
      rows.length ? html`<ol>${rows}</ol>` : html`<p class="muted">${t('timeclock.noPunchToday')}</p>`
    }</section>`
  }

  // ---------- the week ----------

  function weekBar(): Markup {
    // The number of days travels as text in `data-shift`, and `moveWeek` gets it back as a number.
    const stepButton = (days: number, icon: IconName, label: TextKey) =>
      html`<button type="button" class="icon-button" ${clockAction('week', { 'data-shift': days })} aria-label="${t(label)}">${uiIcon(icon)}</button>`
    // Monday and the Sunday six days later: for 4 January 2027 this reads "04 Jan – 10 Jan 2027".
    const [start, end] = [noon(shownMonday()), noon(shiftDay(shownMonday(), 6))]
    const range = `${formatDate(start, DAY_MONTH)} – ${formatDate(end, DAY_MONTH_YEAR)}`
    // Sorts a copy, so the order of the staff in the state stays as it is.
    const people = client.state.staff.toSorted((a, b) => a.name.localeCompare(b.name))
    const options = [{ id: '', name: t('timeclock.allStaff') }, ...people]
    return html`<div class="week-bar">${stepButton(-7, 'chevron-back', 'timeclock.prevWeek')}<b class="amount">${range}</b>${stepButton(7, 'chevron', 'timeclock.nextWeek')}<button type="button" class="text-button small" ${clockAction('week', { 'data-shift': 0 })}>${t('timeclock.thisWeek')}</button>${
      runsShop(client.role()) && field('tc-staff', t('reports.col.employee'), staffFilter, 'select', { options })
    }</div>`
  }

  function toolButtons(): Buttons {
    const button = (name: string, icon: IconName, label: TextKey, className = 'ghost') =>
      new Button(
        html`<button type="button" class="${className}" ${clockAction(name)}>${uiIcon(icon)}${t(label)}</button>`,
        className,
      )
    // The export is offered with the plugin off as well. Punching for others is the main button if
    // the actor has no clock card of their own.
    return [
      isOn() && button('punch', 'timeclock', 'timeclock.punchOther', activeMember() ? 'ghost' : 'primary'),
      isOn() &&
        runsShop(client.role()) && [
          button('manual', 'plus', 'timeclock.addEntry'),
          button('config', 'settings', 'timeclock.settings'),
        ],
      button('export', 'download', 'dashboard.export'),
    ]
  }

  function renderPage(): Markup {
    // Drawing also asks for the week, so a step to another week needs no more than a redraw.
    const { entries, error, loading } = loadWeek(shownMonday())
    const view: WeekView = {
      state: client.state,
      sheet: weekSheet([...entries]),
      now: nowMs(),
      isManager: runsShop(client.role()),
      canCorrect: runsShop(client.role()) && isOn(),
      photoSrc: client.mediaSrc,
    }
    // Entries already there stay visible during loading; the skeleton is for a week with nothing
    // to show yet.
    const isLoading = loading && !entries.length
    return html`<main class="${classes('main timesheet', runsShop(client.role()) && 'is-manager')}">${pageHeading('', '', toolButtons())}
      ${isOn() ? clockCard() : notice(t('plugin.team.off'), 'off')}
      ${weekBar()}${error && notice(error, 'off')}${isLoading ? skeleton('rows') : html`${weekTotals(view)}${entryList(view)}`}</main>`
  }

  // ---------- actions ----------

  function exportWeek(): void {
    // Uses the same sheet as the page, so the file holds the chosen week and only the staff this
    // user may see.
    const sheet = weekSheet([...loadWeek(shownMonday()).entries])
    const columns = ['type', 'week', 'employee', 'date', 'store', 'clockIn', 'clockOut', 'breakMinutes'] as const
    const moreColumns = ['workedHours', 'lateMinutes', 'status', 'corrections'] as const
    const head = [...columns, ...moreColumns].map((name) => t(`timeclock.csv.${name}`))
    const labels = { head, entry: t('timeclock.csv.entry'), total: t('timeclock.csv.total') }
    const name = `tobrena-timesheet-${sheet.week.start}.csv`
    download(document, name, timesheetCsv(client.state, sheet, { labels }))
  }

  /** Shows another week; 0 leads back to the current one. */
  function moveWeek(days: number): void {
    // A shift of 0 gives '' at once. From the current week of 28 December, -7 stores the 21st, and
    // 7 leads back to the 28th, which is stored as '' again.
    const monday = days ? shiftDay(shownMonday(), days) : ''
    // The current week isn't stored, so that the next one follows on Monday.
    chosenMonday = monday === currentMonday() ? '' : monday
    client.render()
  }

  // These record or change something, so `runAction` lets them through only while the plugin is on
  // for the active store.
  const pluginActions: Readonly<Record<string, (data: DOMStringMap) => unknown>> = {
    punch: ({ staff, punch }) => punchSheet.openPunch(staff, punch),
    manual: () => correctionSheet.openCorrection(),
    correct: ({ id }) => correctionSheet.openCorrection(id),
    config: () => openClockSettings(client),
  }
  // These work without the plugin too. An action needs to be in just one of the two tables, and
  // the one above is looked up first.
  const generalActions: Readonly<Record<string, (data: DOMStringMap) => unknown>> = {
    export: exportWeek,
    selfie: punchSheet.takeSelfie,
    'add-break': correctionSheet.addBreakRow,
    week: ({ shift }) => moveWeek(Number(shift)),
  }

  function runAction({ dataset }: HTMLElement): unknown {
    const name = dataset.tcAction ?? ''
    const pluginAction = pluginActions[name]
    // A name that is in neither table does nothing.
    if (!pluginAction) return generalActions[name]?.(dataset)
    // Checked again on the click, because the plugin may have been turned off after the button was
    // drawn.
    if (!isOn()) throw new Error(t('plugin.team.off'))
    return pluginAction(dataset)
  }

  /** The clock goes on while somebody reads the page, or types their PIN. */
  document.defaultView?.setInterval(() => {
    // Changes just the text of the marked elements. Drawing the whole page here could disturb
    // somebody who is typing.
    const time = timeText(nowMs())
    for (const clock of document.querySelectorAll('[data-clock-now]')) {
      // The timer runs every ten seconds, and the page is written to only if the shown time has
      // changed.
      if (clock.textContent !== time) clock.textContent = time
    }
  }, TICK_MS)

  return {
    pages: { timeclock: renderPage },
    actions: { timeclock: runAction },
    change: [
      {
        in: 'page:timeclock',
        on: '#field-tc-staff',
        // The value is a member's id, or '' for everybody.
        run({ value }) {
          staffFilter = value
          client.render()
        },
      },
    ],
  } satisfies Screen
}
