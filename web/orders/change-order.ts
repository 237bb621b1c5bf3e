/*
 * Opens a sheet for an existing order and saves it back under the same id. `changeOrder` comes
 * with the order's own lines and a copy made at that moment, while `openChangeFromBasket` comes
 * with the basket's lines and the copy kept in `page.ordering`. Both end in `openChangeSheet`,
 * whose save step sends the order, revives a no-show, runs the caller's `onSaved` and then opens
 * the order again.
 */
import { type OrderCopy, type OrderLineInput, orderCopy, unchangedLine } from '../../shared/orders/changes-since.ts'
import { orderTotal } from '../../shared/orders/order-lines.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { engagementHeld, findEngagement, requireOpenEngagement } from '../../shared/value/orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { displayNumber } from './order-words.ts'
import { dayListeners, pickupFields, readPickupFields } from './pickup-fields.ts'
import { readSpecialOrderFields, specialOrderFields } from './special-order-fields.ts'
import { basketLines } from './take-order.ts'

/** Changes an existing order: its day and its note, or its goods by means of the basket. */

type ChangeClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | OpensSheets>

interface ChangeOrderDeps {
  resetBasket(): void
  catalog(): State
  openSheet(id: string): unknown
}

export function createChangeOrder(client: ChangeClient, deps: ChangeOrderDeps) {
  const { money } = client

  function openChangeSheet(id: string, changedFrom: OrderCopy, lines: OrderLineInput[], onSaved: () => unknown): void {
    // Looks the order up by id in the current state, so its kind, customer and mode come from
    // there. Only `lines` and `changedFrom` are taken from the caller.
    const order = requireOpenEngagement(client.state, id, 'order')
    const { kind, storeId, customerId, customerName, mode } = order
    const isSpecial = kind === 'special_order'
    // Prices the lines as they are now. If `orderTotal` gives no figure, the sheet shows the total
    // stored with the order.
    const total = orderTotal(deps.catalog(), order, lines, client.now()) ?? order.total

    async function save(form: HTMLFormElement): Promise<void> {
      const pickupData = readPickupFields(form, order.dueAt)
      // A layaway may be saved without a pickup day; other kinds stop here, before any command is
      // sent.
      if (!pickupData.dueAt && kind !== 'layaway') throw new Error(t('orders.dueRequired'))
      await client.command('engagement.save', {
        id,
        kind,
        storeId,
        customerId,
        mode,
        changedFrom,
        ...pickupData,
        lines: isSpecial ? readSpecialOrderFields(form, lines) : lines,
      })
      // Customers who didn't come are expected again, at the new time.
      if (findEngagement(client.state, id)?.status === 'no_show') {
        // Must follow the save: the status is read from the state which that command has updated.
        // An order with another status keeps it.
        await client.command('engagement.status', { id, status: 'to_make' })
      }
      // Reached only when the commands above have succeeded. For a change from the basket this is
      // `resetBasket`, so a failed save leaves the basket as it was.
      onSaved()
      finishSheet(client, t('orders.created', { number: displayNumber(order).slice(1) }))
      deps.openSheet(id)
    }

    const paid = t('orders.sheetHeld', { paid: money(engagementHeld(client.state, id)), total: money(total) })
    const body = html`<div class="order-change stack loose"><div><small>${customerName}</small><div class="checkout-total amount" data-order-total>${money(total)}</div><p class="muted">${paid}</p></div>
      ${pickupFields(client, order)}${isSpecial && specialOrderFields(client.state, order, lines)}</div>`
    client.showModal(t('orders.change'), body, save, {
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-change',
      change: dayListeners,
    })
  }

  return {
    changeOrder: (order: Engagement) =>
      openChangeSheet(order.id, orderCopy(order), order.lines.map(unchangedLine), () => undefined),
    /** Opens the sheet that saves the basket to the order that it belongs to. Returns false if it belongs to none. */
    openChangeFromBasket(): boolean {
      const { id, changedFrom } = client.page.ordering ?? {}
      if (id && changedFrom) openChangeSheet(id, changedFrom, basketLines(client, deps.catalog()), deps.resetBasket)
      return id !== undefined
    },
  }
}
