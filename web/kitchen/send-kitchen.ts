import { stateForPastOrder } from '../../shared/catalogue/as-ordered.ts'
import { findById } from '../../shared/core/validate.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { ticketStore } from '../../shared/state/shops.ts'
import type { KitchenOrder } from '../../shared/tickets/rows.ts'
import { freezeTicketLines, slipDelta } from '../../shared/tickets/slips.ts'
import { stationDishes } from '../../shared/tickets/station-picture.ts'
import { slipsOf } from '../../shared/tickets/ticket-slips.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import type { PrintJob } from '../documents/dispatch.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { ranOutAtSending } from './ran-out.ts'
import { sentByOthers } from './sent-by-others.ts'
import { slipToPrint } from './slip-card.ts'
import { kitchenPrintDocument } from './slip-print.ts'
import { stationLabel, ticketTitle } from './slip-words.ts'

/** Tells a station what to prepare, and prints what it was told. */

export type KitchenClient = SyncingClient & Pick<Client, 'state' | 'command' | 'now' | OpensSheets>

export interface KitchenDeps {
  dispatch(job: PrintJob): Promise<unknown>
  /** Routes every dish to its station, where the shop set its stations up. */
  productionSheet(ticketId: string): unknown
  /** Takes its mark away where a till couldn't print it. */
  handPrinted(slip: KitchenOrder): unknown
}

const ID_TAIL = 6

export function createKitchenSend(client: KitchenClient, deps: KitchenDeps) {
  function sendKitchen(ticketId: string): unknown {
    const ticket = findById(client.state.tickets, ticketId)
    if (!ticket) throw new Error(t('kitchenSend.notFound'))
    if (pluginActive(client.state, 'production', ticketStore(ticket))) {
      return deps.productionSheet(ticketId)
    }
    // Guests who sit and have ordered nothing are no work for a cook.
    if (!ticket.lines.length && !slipsOf(client.state, ticketId).length) throw new Error(t('ticket.empty'))

    let station = 'kitchen'
    const ranOut = ranOutAtSending(client, ticketStore(ticket), (shop) => {
      const { lines = [] } = findById(shop.tickets, ticketId) ?? {}
      const ordered = freezeTicketLines(stateForPastOrder(shop), lines, { min: 0 })
      return slipDelta(stationDishes(shop, ticketId, station).lines, ordered)
    })

    async function send(form: HTMLFormElement): Promise<void> {
      station = String(formValues(form).stationId)
      await ranOut.hear()
      await client.command('kitchen.send', { ticketId, stationId: station })
      finishSheet(client, t('kitchenSend.done'))
    }
    const stations = field('stationId', t('kitchenSend.station'), station, 'select', {
      options: [
        { id: 'kitchen', name: t('common.kitchen') },
        { id: 'bar', name: t('common.bar') },
      ],
      full: true,
    })
    const lines = t('common.lines', { count: ticket.lines.length })
    const body = html`<p><b>${ticketTitle(ticket.name)}</b> · ${lines}</p>${sentByOthers(client, ticket)}${ranOut.said}${stations}${notice(t('kitchenSend.notice'))}`
    const options = { kind: 'sheet', cta: true, submit: t('kitchenSend.submit'), name: 'kitchen-send' } as const
    return client.showModal(t('kitchenSend.title'), body, send, options)
  }

  async function printKitchen(orderId: string): Promise<void> {
    const slip = findById(client.state.kitchenOrders, orderId)
    if (!slip) throw new Error(t('kitchenSend.orderNotFound'))
    const order = slipToPrint(client.state, slip)
    const name = order.ticketName || order.id.slice(-ID_TAIL)
    await deps.dispatch({
      kind: 'kitchen',
      id: order.id,
      label: t('hw.label.kitchen', { station: stationLabel(order), name }),
      destination: order.stationId || 'kitchen',
      payload: kitchenPrintDocument(order, { businessName: client.state.settings.businessName }),
      words: { sent: 'kitchenSend.printed', failed: 'kitchenSend.printFailed' },
    })
    void deps.handPrinted(slip)
  }

  /** The last that any station was told of a ticket. */
  function printTicketSlip(ticketId: string): Promise<void> {
    const order = client.state.kitchenOrders.findLast((row) => row.ticketId === ticketId)
    if (!order) throw new Error(t('action.kitchenSendFirst'))
    return printKitchen(order.id)
  }

  return { sendKitchen, printKitchen, printTicketSlip }
}
