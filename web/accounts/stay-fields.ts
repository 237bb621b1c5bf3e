import { addDays } from '../../shared/core/time.ts'
import { searchCustomers } from '../../shared/customers/search.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import type { Client, SheetListeners } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { field, radioChip } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { searchBox } from '../ui/states.ts'

/** Whose account it is, and when they leave: asked in a sheet, when it is opened and whenever it turns out otherwise. */

const NIGHTS = [1, 2, 3, 4]
const MAX_HOLDERS = 5

/** The day as a date field holds it. */
function dayOf(instant: string): string {
  const date = new Date(instant)
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-')
}

/** Guests leave around noon. */
export const noonOf = (day: string): string => new Date(`${day}T12:00`).toISOString()

export function createStayFields(client: Pick<Client, 'state' | 'now'>, document: Document) {
  /** Found as at the till, among all customers. */
  function holders(query: string, chosen: string): Markup {
    const { rows } = searchCustomers(client.state.customers, query, { limit: MAX_HOLDERS })
    const kept = client.state.customers.filter(({ id }) => id === chosen && !rows.some((row) => row.id === id))
    const none = radioChip('customerId', '', t('folios.noHolder'), !chosen)
    const found = query.trim() || chosen ? [...kept, ...rows] : []
    const isTwin = (name: string) => found.filter((row) => row.name === name).length > 1
    const labelOf = ({ name, phone }: Customer) => (phone && isTwin(name) ? `${name} · ${phone}` : name)
    return html`${none}${found.map((row) => radioChip('customerId', row.id, labelOf(row), row.id === chosen))}`
  }

  const checked = (name: string) =>
    document.querySelector<HTMLInputElement>(`#modal-form [name="${name}"]:checked`)?.value ?? ''

  const holderField = (customerId: string): Markup =>
    html`${searchBox('', t('folios.holder'), 'holder-search')}
      <div class="chips tick-chips" role="radiogroup" aria-label="${t('folios.holder')}" data-holders>${holders('', customerId)}</div>`

  function stayFields({ customerId = '', to = '' }: { customerId?: string; to?: string } = {}): Markup {
    const leaves = to && dayOf(to)
    const nights = NIGHTS.map((night) => {
      const day = addDays(client.now(), night)
      return radioChip(
        'toDay',
        dayOf(day),
        formatDate(day, { weekday: 'short', day: 'numeric' }),
        dayOf(day) === leaves,
      )
    })
    return html`${holderField(customerId)}
      <div class="chips tick-chips" role="radiogroup" aria-label="${t('folios.departure')}">${nights}</div>
      ${field('to', t('folios.departure'), leaves, 'date')}`
  }

  const listeners = {
    input: [
      {
        on: '#holder-search',
        run({ value }) {
          const place = document.querySelector('#modal-form [data-holders]')
          if (place) fill(place, holders(value, checked('customerId')))
        },
      },
    ],
    change: [
      {
        on: '[name="toDay"]',
        run({ value }) {
          const day = document.querySelector<HTMLInputElement>('#modal-form [name="to"]')
          if (day) day.value = value
        },
      },
      {
        on: '[name="to"]',
        run({ value }) {
          for (const chip of document.querySelectorAll<HTMLInputElement>('#modal-form [name="toDay"]')) {
            chip.checked = chip.value === value
          }
        },
      },
    ],
  } satisfies SheetListeners

  return { holderField, stayFields, listeners }
}
