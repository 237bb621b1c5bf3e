import { addDays } from '../../shared/core/time.ts'
import { orderNumber } from '../../shared/documents/order-block.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { engagementHeld } from '../../shared/value/orders.ts'
import type { SheetListener } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { statusLine, type Tone } from '../ui/kit.ts'

/** Texts for orders. Days are those of the shop's time zone, whatever the device's is. */

export const DUE_BUCKETS = ['overdue', 'today', 'tomorrow', 'later'] as const
export type Bucket = (typeof DUE_BUCKETS)[number]

/** The date some days from now, in the shop's time zone. */
export const dayAhead = (now: string, days: number): string => dayOf(addDays(`${dayOf(now)}T12:00:00+08:00`, days))

/** Returns a function that finds the bucket of a day. Today and tomorrow are computed once. */
export function createBucketLookup(now: string): (day: string) => Bucket {
  const [today, tomorrow] = [dayOf(now), dayAhead(now, 1)]
  return (day) => (day < today ? 'overdue' : day === today ? 'today' : day === tomorrow ? 'tomorrow' : 'later')
}

const TONES = { toMake: 'off', ready: 'ok', late: 'warn', noShow: 'error' } as const satisfies Record<string, Tone>

export function statusKey(order: Pick<Engagement, 'status' | 'dueAt'>, now: string): keyof typeof TONES {
  if (order.status === 'no_show') return 'noShow'
  if (order.status === 'ready') return 'ready'
  return dayOf(order.dueAt) < dayOf(now) ? 'late' : 'toMake'
}

export function orderStatusLine(order: Pick<Engagement, 'status' | 'dueAt'>, now: string): Markup {
  const key = statusKey(order, now)
  return statusLine(t(`orders.status.${key}`), TONES[key])
}

export const leftToPay = (state: State, { id, total }: Pick<Engagement, 'id' | 'total'>): number =>
  Math.max(0, total - engagementHeld(state, id))

/** Shows a part of a sheet only while one of its choices is selected. */
export const showIfChosen = (name: string, chosen: string, part: string): SheetListener => ({
  on: `[name="${name}"]`,
  run: ({ value, form }) => form?.querySelector(part)?.toggleAttribute('hidden', value !== chosen),
})

/** The short number that staff and customers use, with `#`. */
export const displayNumber = ({ id }: Pick<Engagement, 'id'>): string => `#${orderNumber(id)}`
