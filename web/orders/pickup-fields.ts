import type { Engagement } from '../../shared/orders/rows.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { formatDate, t } from '../i18n.ts'
import { field, radioChip } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { dayAhead } from './order-words.ts'

/** Fields for an order's day and time, the person who picks it up, and a note. */

/** Days with a button, since most cakes are ordered for one of them. The date field takes any other. */
const QUICK_DAYS = 4
const SHOP_OFFSET = '+08:00'
const SHOP_OFFSET_MS = 8 * 3_600_000

/** Hour and minute in the shop's time zone, whatever the device's is. */
const shopTime = (instant: string): string => new Date(Date.parse(instant) + SHOP_OFFSET_MS).toISOString().slice(11, 16)

export function pickupFields(
  client: Pick<Client, 'now'>,
  { dueAt, pickupBy, note }: Partial<Pick<Engagement, 'dueAt' | 'pickupBy' | 'note'>>,
): Markup {
  const now = client.now()
  const dueDay = dueAt ? dayOf(dueAt) : ''
  const days = Array.from({ length: QUICK_DAYS }, (_, index) => {
    const day = dayAhead(now, index)
    const name = formatDate(day, { weekday: 'short', day: 'numeric' })
    const relativeNames = [t('orders.filter.today'), t('orders.filter.tomorrow')]
    return radioChip('dueDay', day, relativeNames[index] ?? name, day === dueDay)
  })
  const textOptions = { autocomplete: 'off', attrs: { maxlength: 120 } }
  return html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.dueDate')}">${days}</div>
    <div class="form-grid">${field('dueDate', t('orders.dueDate'), dueDay, 'date')}${field('dueTime', t('orders.dueTime'), dueAt ? shopTime(dueAt) : '', 'time')}${field('pickupName', t('orders.pickupName'), pickupBy?.name, 'text', textOptions)}${field('pickupPhone', t('orders.pickupPhone'), pickupBy?.phone, 'tel', { attrs: { maxlength: 40 } })}</div>
    ${field('note', t('common.note'), note, 'textarea', { full: true, attrs: { maxlength: 1000 } })}`
}

/** `currentDueAt` is kept to the millisecond if day and minute are unchanged. */
export function readPickupFields(form: HTMLFormElement, currentDueAt?: string) {
  const [day, time] = [formText(form, 'dueDate'), formText(form, 'dueTime')]
  const isUnchanged = currentDueAt && day === dayOf(currentDueAt) && time === shopTime(currentDueAt)
  const [name = '', phone = '', note = ''] = ['pickupName', 'pickupPhone', 'note'].map((fieldName) =>
    formText(form, fieldName),
  )
  return {
    ...(day && time && { dueAt: isUnchanged ? currentDueAt : new Date(`${day}T${time}${SHOP_OFFSET}`).toISOString() }),
    ...((name || phone) && { pickupBy: { name, phone } }),
    note,
  }
}

/** Keeps the day buttons and the date field in step. */
export const dayListeners: readonly SheetListener[] = [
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
