import { runsShop } from '../../../shared/schemas/role-rights.ts'
import '../../ui/styles/clock.css'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { findById } from '../../../shared/core/validate.ts'
import { isLive } from '../../../shared/plugins/team/time-entries.ts'
import { type Timesheet, timesheet, timesheetCsv } from '../../../shared/plugins/team/timesheet.ts'
import { weekStartOf, witaDay } from '../../../shared/plugins/team/wita.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { State } from '../../../shared/state/model.ts'
import type { Client } from '../../client/client.ts'
import type { Screen } from '../../client/screen.ts'
import { formatDate, type TextKey, t } from '../../i18n.ts'
import { download } from '../../shell/files.ts'
import { field } from '../../ui/fields.ts'
import { classes, html, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { avatar, Button, type Buttons, statusLine } from '../../ui/kit.ts'
import { notice, skeleton } from '../../ui/states.ts'
import { pageHeading } from '../../ui/tables.ts'
import { openClockSettings } from './clock-settings.ts'
import { clockAction, noon, PUNCH_ICONS, type Punch, standingOf, timeText } from './clock-words.ts'
import { createCorrectionSheet } from './correction-sheet.ts'
import { createOlderWeeks } from './older-weeks.ts'
import { createPunchSheet, type PunchDeps } from './punch-sheet.ts'
import { entryList, type WeekView, weekTotals } from './week-table.ts'

/** Everybody's own day, and the week of the team. */

const TICK_MS = 10_000

export const teamOn = (state: State, storeId: string): boolean => pluginActive(state, 'team', storeId)

export function createTimeclockUI(client: Client, deps: PunchDeps) {
  const { document } = deps
  const punches = createPunchSheet(client, deps)
  const older = createOlderWeeks(client)
  /** The Monday on show; without one it is this week. */
  let week = ''
  let staffFilter = ''

  const now = () => Date.parse(client.now())
  const storeId = () => client.page.activeStore
  const isOn = () => teamOn(client.state, storeId())
  const self = () => {
    const member = findById(client.state.staff, client.actor())
    return member && member.active !== false ? member : null
  }
  const monday = () => week || weekStartOf(witaDay(now()))
  const corrections = createCorrectionSheet(client, {
    document,
    entryOf: (id) => findById([...older(monday()).entries], id),
  })
  const filter = () => (runsShop(client.role()) ? staffFilter : (self()?.id ?? client.actor()))

  const sheetOf = (entries: State['timeEntries']): Timesheet =>
    timesheet(
      { ...client.state, timeEntries: entries ?? [] },
      { week: monday(), storeId: storeId(), staffId: filter(), now: now() },
    )

  // ---------- one's own day ----------

  function clockCard(): Markup | false {
    const member = self()
    if (!member) return false
    const { text, tone, offers } = standingOf(client.state, member.id, now(), client.envelope)
    const day = formatDate(now(), { weekday: 'long', day: 'numeric', month: 'long' })
    const punch = (kind: Punch) =>
      html`<button type="button" class="${kind === 'breakStart' ? 'ghost' : 'primary'}" ${clockAction('punch', { 'data-staff': member.id, 'data-punch': kind })}>${uiIcon(PUNCH_ICONS[kind])}${t(`timeclock.punch.${kind}`)}</button>`
    return html`<div class="clock-now"><section class="panel clock-card">
      <p class="clock-time"><b class="amount" data-clock-now>${timeText(now())}</b><span>${day} · WITA</span></p>
      <p class="clock-who">${avatar(member.name)}<span><b>${member.name}</b>${statusLine(text, tone)}</span></p>
      <div class="clock-punches">${offers.map(punch)}</div></section>${today(member.id)}</div>`
  }

  function today(staffId: string): Markup {
    const day = witaDay(now())
    const own = (client.state.timeEntries ?? []).filter(
      (entry) => entry.staffId === staffId && isLive(entry) && (!entry.clockOut || witaDay(entry.clockIn) === day),
    )
    const done = own.flatMap(
      ({ clockIn, clockOut, breaks }): Array<readonly [Punch, string | null]> => [
        ['in', clockIn],
        ...breaks.flatMap(({ start, end }) => [['breakStart', start] as const, ['breakEnd', end] as const]),
        ['out', clockOut],
      ],
    )
    const rows = done
      .filter((row): row is readonly [Punch, string] => Boolean(row[1]))
      .sort(([, one], [, other]) => Date.parse(one) - Date.parse(other))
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
    const step = (by: number, icon: IconName, label: TextKey) =>
      html`<button type="button" class="icon-button" ${clockAction('week', { 'data-shift': by })} aria-label="${t(label)}">${uiIcon(icon)}</button>`
    const short = { day: '2-digit', month: 'short' } as const
    const [start, end] = [noon(monday()), noon(shiftDay(monday(), 6))]
    const range = `${formatDate(start, short)} – ${formatDate(end, { ...short, year: 'numeric' })}`
    const people = client.state.staff.toSorted((a, b) => a.name.localeCompare(b.name))
    const options = [{ id: '', name: t('timeclock.allStaff') }, ...people]
    return html`<div class="week-bar">${step(-7, 'chevron-back', 'timeclock.prevWeek')}<b class="amount">${range}</b>${step(7, 'chevron', 'timeclock.nextWeek')}<button type="button" class="text-button small" ${clockAction('week', { 'data-shift': 0 })}>${t('timeclock.thisWeek')}</button>${
      runsShop(client.role()) && field('tc-staff', t('reports.col.employee'), staffFilter, 'select', { options })
    }</div>`
  }

  function tools(): Buttons {
    const button = (name: string, icon: IconName, label: TextKey, look = 'ghost') =>
      new Button(
        html`<button type="button" class="${look}" ${clockAction(name)}>${uiIcon(icon)}${t(label)}</button>`,
        look,
      )
    return [
      isOn() && button('punch', 'timeclock', 'timeclock.punchOther', self() ? 'ghost' : 'primary'),
      isOn() &&
        runsShop(client.role()) && [
          button('manual', 'plus', 'timeclock.addEntry'),
          button('config', 'settings', 'timeclock.settings'),
        ],
      button('export', 'download', 'dashboard.export'),
    ]
  }

  function renderPage(): Markup {
    const { entries, error, loading } = older(monday())
    const view: WeekView = {
      state: client.state,
      sheet: sheetOf([...entries]),
      now: now(),
      manages: runsShop(client.role()),
      corrects: runsShop(client.role()) && isOn(),
      photoSrc: client.mediaSrc,
    }
    const waits = loading && !entries.length
    return html`<main class="${classes('main timesheet', runsShop(client.role()) && 'is-manager')}">${pageHeading('', '', tools())}
      ${isOn() ? clockCard() : notice(t('plugin.team.off'), 'off')}
      ${weekBar()}${error && notice(error, 'off')}${waits ? skeleton('rows') : html`${weekTotals(view)}${entryList(view)}`}</main>`
  }

  // ---------- what can be done ----------

  function exportWeek(): void {
    const sheet = sheetOf([...older(monday()).entries])
    const columns = ['type', 'week', 'employee', 'date', 'store', 'clockIn', 'clockOut', 'breakMinutes'] as const
    const more = ['workedHours', 'lateMinutes', 'status', 'corrections'] as const
    const head = [...columns, ...more].map((name) => t(`timeclock.csv.${name}`))
    const labels = { head, entry: t('timeclock.csv.entry'), total: t('timeclock.csv.total') }
    const name = `tobrena-timesheet-${sheet.week.start}.csv`
    download(document, name, timesheetCsv(client.state, sheet, { labels }))
  }

  function moveWeek(shift: number): void {
    week = shift ? shiftDay(monday(), shift) : ''
    client.render()
  }

  const changes: Readonly<Record<string, (data: DOMStringMap) => unknown>> = {
    punch: ({ staff, punch }) => punches.openPunch(staff, punch),
    manual: () => corrections.openCorrection(),
    correct: ({ id }) => corrections.openCorrection(id),
    config: () => openClockSettings(client),
  }
  const always: Readonly<Record<string, (data: DOMStringMap) => unknown>> = {
    export: exportWeek,
    selfie: punches.takeSelfie,
    'add-break': corrections.addBreak,
    week: ({ shift }) => moveWeek(Number(shift)),
  }

  function act({ dataset }: HTMLElement): unknown {
    const name = dataset.tcAction ?? ''
    const change = changes[name]
    if (!change) return always[name]?.(dataset)
    if (!isOn()) throw new Error(t('plugin.team.off'))
    return change(dataset)
  }

  /** The clock goes on while somebody reads the page, or types their PIN. */
  document.defaultView?.setInterval(() => {
    const time = timeText(now())
    for (const shown of document.querySelectorAll('[data-clock-now]')) {
      if (shown.textContent !== time) shown.textContent = time
    }
  }, TICK_MS)

  return {
    pages: { timeclock: renderPage },
    actions: { timeclock: act },
    change: [
      {
        in: 'page:timeclock',
        on: '#field-tc-staff',
        run({ value }) {
          staffFilter = value
          client.render()
        },
      },
    ],
  } satisfies Screen
}
