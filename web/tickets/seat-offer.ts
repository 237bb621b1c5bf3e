import { findById } from '../../shared/core/validate.ts'
import { freeTable } from '../../shared/plugins/restaurant/floor.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { Table } from '../../shared/schemas/floor.ts'
import { coversOf, seat, tableOf } from '../../shared/tickets/seats.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'

/** An order that bears the name of a free table is for the guests who sit there, unless somebody says otherwise. */

type Seated = Pick<SalePayload, 'ext'>

export function createSeatOffer(client: Pick<Client, 'state' | 'page'>, isDineIn: () => boolean) {
  /** Guests who have a table already change it on the floor. */
  function tableFor(name: string): Table | undefined {
    const { state, page } = client
    if (!isDineIn()) return undefined
    const { currentTicket, basketExt: ext } = page
    const isSeated = tableOf(findById(state.tickets, currentTicket) ?? {}) !== null
    const table = isSeated ? undefined : freeTable(state, page.activeStore, name)
    return table?.id === tableOf({ ext }) ? undefined : table
  }

  const draw = (name: string): Markup =>
    html`<div data-seat-offer ${!tableFor(name) && html`hidden`}>${switchRow({
      label: t('ticket.seat'),
      help: t('ticket.seatHelp'),
      name: 'seat',
      checked: true,
    })}</div>`

  function follow({ form, value }: HTMLInputElement): void {
    form?.querySelector('[data-seat-offer]')?.toggleAttribute('hidden', !tableFor(value))
  }

  /** Where the guests of a new name sit. */
  function seated<Data extends Seated>(data: Data, form: HTMLFormElement, name: string): Data {
    const table = formValues(form).seat ? tableFor(name) : undefined
    if (!table) return data
    const next = { ...data }
    seat(next, { tableId: table.id, covers: coversOf(next) })
    return next
  }

  return { draw, seated, input: { on: '[name="name"]', run: follow } }
}
