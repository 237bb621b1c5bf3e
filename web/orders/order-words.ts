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

/** How the screens speak of an order. Its day is that of the shop, whatever clock the device has. */

export const DUE_BUCKETS = ['overdue', 'today', 'tomorrow', 'later'] as const
export type Bucket = (typeof DUE_BUCKETS)[number]

/** A day of the shop, so many days from now: counted from noon. */
export const dayAhead = (now: string, days: number): string => dayOf(addDays(`${dayOf(now)}T12:00:00+08:00`, days))

/** Sorts orders by their day; the days of now are looked up once for all of them. */
export function bucketsAt(now: string): (day: string) => Bucket {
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

/** A part of a sheet that only one of its choices asks for. */
export const shownWith = (name: string, chosen: string, part: string): SheetListener => ({
  on: `[name="${name}"]`,
  run: ({ value, form }) => form?.querySelector(part)?.toggleAttribute('hidden', value !== chosen),
})

/** As people call it across the counter. */
export const numbered = ({ id }: Pick<Engagement, 'id'>): string => `#${orderNumber(id)}`
