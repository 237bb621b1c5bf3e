import type { Engagement } from '../../shared/orders/rows.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { formatDate, t } from '../i18n.ts'
import { field, radioChip } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { dayAhead } from './order-words.ts'

/** When an order is due, who comes for it, and what whoever makes it must know. */

/** Most cakes are ordered for one of these days; the date field takes any other. */
const DAYS_IN_SIGHT = 4
const ZONE = '+08:00'
const ZONE_MS = 8 * 3_600_000

/** The hour of the shop, whatever clock the device has. */
const timeOf = (instant: string): string => new Date(Date.parse(instant) + ZONE_MS).toISOString().slice(11, 16)

export function whenFields(
  client: Pick<Client, 'now'>,
  { dueAt, pickupBy, note }: Partial<Pick<Engagement, 'dueAt' | 'pickupBy' | 'note'>>,
): Markup {
  const now = client.now()
  const due = dueAt ? dayOf(dueAt) : ''
  const days = Array.from({ length: DAYS_IN_SIGHT }, (_, at) => {
    const day = dayAhead(now, at)
    const name = formatDate(day, { weekday: 'short', day: 'numeric' })
    const known = [t('orders.filter.today'), t('orders.filter.tomorrow')]
    return radioChip('dueDay', day, known[at] ?? name, day === due)
  })
  const text = { autocomplete: 'off', attrs: { maxlength: 120 } }
  return html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.dueDate')}">${days}</div>
    <div class="form-grid">${field('dueDate', t('orders.dueDate'), due, 'date')}${field('dueTime', t('orders.dueTime'), dueAt ? timeOf(dueAt) : '', 'time')}${field('pickupName', t('orders.pickupName'), pickupBy?.name, 'text', text)}${field('pickupPhone', t('orders.pickupPhone'), pickupBy?.phone, 'tel', { attrs: { maxlength: 40 } })}</div>
    ${field('note', t('common.note'), note, 'textarea', { full: true, attrs: { maxlength: 1000 } })}`
}

/** What a form says of an order that was due then; who leaves the minute as it is doesn't move it. */
export function readWhen(form: HTMLFormElement, due?: string) {
  const [day, time] = [formText(form, 'dueDate'), formText(form, 'dueTime')]
  const isDue = due && day === dayOf(due) && time === timeOf(due)
  const [name = '', phone = '', note = ''] = ['pickupName', 'pickupPhone', 'note'].map((at) => formText(form, at))
  return {
    ...(day && time && { dueAt: isDue ? due : new Date(`${day}T${time}${ZONE}`).toISOString() }),
    ...((name || phone) && { pickupBy: { name, phone } }),
    note,
  }
}

/** A tap on a day writes it into its field, and a typed day presses its chip. */
export const whenChanges: readonly SheetListener[] = [
  {
    on: '[name="dueDay"]',
    run({ value, form }) {
      const day = form?.querySelector<HTMLInputElement>('[name="dueDate"]')
      if (day) day.value = value
    },
  },
  {
    on: '[name="dueDate"]',
    run({ value, form }) {
      for (const day of form?.querySelectorAll<HTMLInputElement>('[name="dueDay"]') ?? [])
        day.checked = day.value === value
    },
  },
]
