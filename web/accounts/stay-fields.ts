/*
 * Builds the form fields for an account's holder and departure, and the listeners that keep them
 * working together. Typing in the search box redraws the holder chips, while the chips for the
 * next nights and the date field copy their value to each other. The listeners find the fields
 * inside `#modal-form`, so they must be passed to the modal that shows the markup.
 */
import { addDays } from '../../shared/core/time.ts'
import { searchCustomers } from '../../shared/customers/search.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import type { Client, SheetListeners } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { field, radioChip } from '../ui/fields.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { searchBox } from '../ui/states.ts'

/** Fields for the holder of an account and their departure. */

const NIGHTS = [1, 2, 3, 4]
const MAX_HOLDERS = 5

/** The device's day, in the form of a date field. */
function localDay(instant: string): string {
  // Uses the local parts of the date, since the ISO text would give the UTC day, which can be the
  // day before or after. Months count from 0, hence the 1, and padding turns 2026-2-5 into
  // 2026-02-05.
  const date = new Date(instant)
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-')
}

/** Noon, when guests leave. */
export const noonOnDay = (day: string): string => new Date(`${day}T12:00`).toISOString()

export function createStayFields(client: Pick<Client, 'state' | 'now'>, document: Document) {
  /** Offers customers as the account's holder. Searches all of them, as at the till. */
  function holderChips(query: string, chosen: string): Markup {
    const { rows } = searchCustomers(client.state.customers, query, { limit: MAX_HOLDERS })
    // A chosen customer that the search doesn't return is put in front of the results, so that
    // typing another name doesn't drop the choice.
    const chosenCustomer = client.state.customers.filter(
      ({ id }) => id === chosen && !rows.some((row) => row.id === id),
    )
    const noHolder = radioChip('customerId', '', t('folios.noHolder'), !chosen)
    // With no query and no choice, only the chip for no holder is offered.
    const customers = query.trim() || chosen ? [...chosenCustomer, ...rows] : []
    // The customer is in the list too, so a namesake exists from a count of two.
    const hasNamesake = (name: string) => customers.filter((row) => row.name === name).length > 1
    const customerLabel = ({ name, phone }: Customer) => (phone && hasNamesake(name) ? `${name} · ${phone}` : name)
    return html`${noHolder}${customers.map((row) => radioChip('customerId', row.id, customerLabel(row), row.id === chosen))}`
  }

  const checkedValue = (name: string) =>
    document.querySelector<HTMLInputElement>(`#modal-form [name="${name}"]:checked`)?.value ?? ''

  const holderField = (customerId: string): Markup =>
    html`${searchBox('', t('folios.holder'), 'holder-search')}
      <div class="chips tick-chips" role="radiogroup" aria-label="${t('folios.holder')}" data-holders>${holderChips('', customerId)}</div>`

  function stayFields({ customerId = '', to = '' }: { customerId?: string; to?: string } = {}): Markup {
    const departureDay = to && localDay(to)
    const nights = NIGHTS.map((night) => {
      const day = addDays(client.now(), night)
      return radioChip(
        'toDay',
        localDay(day),
        formatDate(day, { weekday: 'short', day: 'numeric' }),
        localDay(day) === departureDay,
      )
    })
    return html`${holderField(customerId)}
      <div class="chips tick-chips" role="radiogroup" aria-label="${t('folios.departure')}">${nights}</div>
      ${field('to', t('folios.departure'), departureDay, 'date')}`
  }

  const listeners = {
    input: [
      {
        on: '#holder-search',
        // The checked chip is read before `fill` replaces the chips, so the choice survives the
        // redraw.
        run({ value }) {
          const container = document.querySelector('#modal-form [data-holders]')
          if (container) fill(container, holderChips(value, checkedValue('customerId')))
        },
      },
    ],
    change: [
      {
        on: '[name="toDay"]',
        // Setting a value from code fires no change event, so this and the listener below don't
        // call each other.
        run({ value }) {
          const day = document.querySelector<HTMLInputElement>('#modal-form [name="to"]')
          if (day) day.value = value
        },
      },
      {
        on: '[name="to"]',
        run({ value }) {
          for (const chip of document.querySelectorAll<HTMLInputElement>('#modal-form [name="toDay"]')) {
            // A date beyond the offered nights matches no chip, and so unchecks them all.
            chip.checked = chip.value === value
          }
        },
      },
    ],
  } satisfies SheetListeners

  return { holderField, stayFields, listeners }
}
