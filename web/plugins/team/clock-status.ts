import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import {
  type ClockState,
  clockStatus,
  isClockOutForgotten,
  openBreakOf,
  openEntryOf,
} from '../../../shared/plugins/team/time-entries.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import type { State } from '../../../shared/state/model.ts'
import { DAY_MONTH, formatDate, t } from '../../i18n.ts'
import { attributes, type Markup } from '../../ui/html.ts'
import type { IconName } from '../../ui/icons.ts'
import type { Tone } from '../../ui/kit.ts'

/** The punches that a member can make now, and texts of the time clock. */

const PUNCHES = ['in', 'breakStart', 'breakEnd', 'out'] as const
export type Punch = (typeof PUNCHES)[number]

export const PUNCH_ICONS: Record<Punch, IconName> = {
  in: 'clock-in',
  breakStart: 'pause',
  breakEnd: 'resume',
  out: 'clock-out',
}

const PUNCHES_BY_STATUS = { out: ['in'], in: ['breakStart', 'out'], break: ['breakEnd', 'out'] } as const

export interface MemberStatus {
  text: string
  tone: Tone
  offers: readonly Punch[]
  openEntry: TimeEntry | null
  /** The member went home without clocking out, and can type the time now. */
  isForgotten: boolean
}

export const timeText = (instant: string | number): string =>
  formatDate(instant, { hour: '2-digit', minute: '2-digit' })
export const dayWithWeekday = (instant: string | number): string =>
  formatDate(instant, { weekday: 'short', ...DAY_MONTH })
/** An instant by which to format a day: noon in Bali. */
export const noon = (day: string): string => `${day}T12:00:00+08:00`

/**
 * The state of a member, and the punches that they can make now. Other servers accept only the time of the punch
 * itself: there, a manager has to end a forgotten day.
 */
export function memberStatus(
  state: ClockState & Pick<State, 'thirdParty'>,
  staffId: string,
  now: number,
): MemberStatus {
  const status = clockStatus(state, staffId)
  const entry = openEntryOf(state, staffId)
  if (!entry)
    return {
      text: t('timeclock.status.out'),
      tone: 'off',
      offers: PUNCHES_BY_STATUS.out,
      openEntry: null,
      isForgotten: false,
    }
  const isOverdue = isClockOutForgotten(entry, now)
  const acceptsTypedTime = !state.thirdParty
  const isForgotten = isOverdue && acceptsTypedTime
  const isNextDay = acceptsTypedTime && witaDay(entry.clockIn) !== witaDay(now)
  const startedAt = openBreakOf(entry)?.start ?? entry.clockIn
  const time = isOverdue ? `${dayWithWeekday(startedAt)}, ${timeText(startedAt)}` : timeText(startedAt)
  return {
    text: t(`timeclock.status.${status}`, { time }),
    tone: isOverdue || status === 'break' ? 'warn' : 'ok',
    // Members who come back after a night at home start a new day, while night work may also go on.
    offers: isForgotten ? ['in', 'out'] : [...PUNCHES_BY_STATUS[status], ...(isNextDay ? ['in' as const] : [])],
    openEntry: entry,
    isForgotten,
  }
}

/** The open entry that has to get a typed clock-out time with this punch. */
export const entryToEnd = ({ openEntry, isForgotten }: MemberStatus, punch: Punch | undefined): TimeEntry | null =>
  isForgotten || punch === 'in' ? openEntry : null

/** Formats 125 minutes as 2h05. */
export const formatDuration = (minutes: number): string =>
  `${Math.floor(minutes / 60)}h${String(Math.round(minutes % 60)).padStart(2, '0')}`

/** Attributes of a button that runs an action of the time clock. */
export const clockAction = (name: string, attrs: Readonly<Record<string, string | number | undefined>> = {}): Markup =>
  attributes({ 'data-action': 'timeclock', 'data-tc-action': name, ...attrs })
