import type { Shift } from '../../../shared/cash/rows.ts'
import { pluginConfig } from '../../../shared/plugins/switches.ts'
import { manifest } from '../../../shared/plugins/team/manifest.ts'
import { clockedDuringShift } from '../../../shared/plugins/team/timesheet.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { State } from '../../../shared/state/model.ts'
import { storeIdOf } from '../../../shared/state/shops.ts'
import { t } from '../../i18n.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { clockAction, dayWithWeekday, timeText } from './clock-status.ts'

/** Parts of the time clock on the lock screen, at the till and on a shift's paper. */

export const punchButton = (): Markup =>
  html`<button type="button" class="ghost" ${clockAction('punch')}>${t('timeclock.lockButton')}</button>`

/** Always one tap away, since members come and go while somebody sells. */
export const punchIcon = (): Markup =>
  html`<button type="button" class="icon-button punch-icon" aria-label="${t('timeclock.lockButton')}" title="${t('timeclock.lockButton')}" ${clockAction('punch')}>${uiIcon('timeclock')}</button>`

export function shiftAttendanceHtml(state: State, shift: Shift, now: number): Markup | '' {
  const storeId = storeIdOf(shift)
  if (!pluginActive(state, manifest.id, storeId) || !pluginConfig(state, manifest, storeId).shiftAttendance) return ''
  // Names the day if it isn't that of the shift: the member may have forgotten to clock out.
  const openedDay = witaDay(shift.openedAt)
  const formatPunch = (at: string) =>
    witaDay(at) === openedDay ? timeText(at) : `${dayWithWeekday(at)}, ${timeText(at)}`
  const rows = clockedDuringShift(state, shift, now).map(({ name, clockIn, clockOut }) =>
    listRow({
      title: html`<b>${name}</b>`,
      subtitle: `${formatPunch(clockIn)} → ${clockOut ? timeText(clockOut) : t('timeclock.stillIn')}`,
    }),
  )
  return html`<section><h3>${t('timeclock.shiftStaff')}</h3>${
    rows.length ? listGroup(rows) : html`<p class="muted">${t('timeclock.shiftNobody')}</p>`
  }</section>`
}
