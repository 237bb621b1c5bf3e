import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import {
  type ClockState,
  clockStatus,
  isForgotten,
  openBreakOf,
  openEntryOf,
} from '../../../shared/plugins/team/time-entries.ts'
import { witaDay } from '../../../shared/plugins/team/wita.ts'
import { type Envelope, isOwnServer } from '../../device/envelope.ts'
import { formatDate, t } from '../../i18n.ts'
import { attributes, type Markup } from '../../ui/html.ts'
import type { IconName } from '../../ui/icons.ts'
import type { Tone } from '../../ui/kit.ts'

/** What somebody can punch now, and the time clock's words for it. */

const PUNCHES = ['in', 'breakStart', 'breakEnd', 'out'] as const
export type Punch = (typeof PUNCHES)[number]

export const PUNCH_ICONS: Record<Punch, IconName> = {
  in: 'clock-in',
  breakStart: 'pause',
  breakEnd: 'resume',
  out: 'clock-out',
}

const OFFERS = { out: ['in'], in: ['breakStart', 'out'], break: ['breakEnd', 'out'] } as const

export interface Standing {
  text: string
  tone: Tone
  offers: readonly Punch[]
  /** What they are still clocked in by. */
  open: TimeEntry | null
  /** They went home without a word, that is certain. */
  forgotten: boolean
}

/** The time as people read it; a day is named where it is another one. */
export const timeText = (instant: string | number): string =>
  formatDate(instant, { hour: '2-digit', minute: '2-digit' })
export const dayWithWeekday = (instant: string | number): string =>
  formatDate(instant, { weekday: 'short', day: '2-digit', month: 'short' })
/** A day without a time: noon, where the business is. */
export const noon = (day: string): string => `${day}T12:00:00+08:00`

/** A server that somebody else wrote takes no time but that of the punch: there a manager ends a forgotten day. */
export function standingOf(state: ClockState, staffId: string, now: number, envelope: Envelope | null): Standing {
  const status = clockStatus(state, staffId)
  const entry = openEntryOf(state, staffId)
  if (!entry) return { text: t('timeclock.status.out'), tone: 'off', offers: OFFERS.out, open: null, forgotten: false }
  const isLong = isForgotten(entry, now)
  const takesTime = isOwnServer(envelope)
  const forgotten = isLong && takesTime
  const isNextDay = takesTime && witaDay(entry.clockIn) !== witaDay(now)
  const since = openBreakOf(entry)?.start ?? entry.clockIn
  const time = isLong ? `${dayWithWeekday(since)}, ${timeText(since)}` : timeText(since)
  return {
    text: t(`timeclock.status.${status}`, { time }),
    tone: isLong || status === 'break' ? 'warn' : 'ok',
    // Whoever comes back after a night at home starts a new day; a night's work may also just go on.
    offers: forgotten ? ['in', 'out'] : [...OFFERS[status], ...(isNextDay ? ['in' as const] : [])],
    open: entry,
    forgotten,
  }
}

/** The entry whose end they have to tell with this punch. */
export const unended = ({ open, forgotten }: Standing, punch: Punch | undefined): TimeEntry | null =>
  forgotten || punch === 'in' ? open : null

/** 125 minutes read 2h05. */
export const duration = (minutes: number): string =>
  `${Math.floor(minutes / 60)}h${String(Math.round(minutes % 60)).padStart(2, '0')}`

/** One button of the time clock, wherever it stands. */
export const clockAction = (name: string, own: Readonly<Record<string, string | number | undefined>> = {}): Markup =>
  attributes({ 'data-action': 'timeclock', 'data-tc-action': name, ...own })
