/*
 * Sends a ticket's dishes to the kitchen or the bar through a sheet, and turns slips into print
 * jobs. The ticket's dishes are checked for having run out when the sheet opens and again on
 * submit, just before the `kitchen.send` command. Both checks read the station from one variable,
 * which the submit handler updates. Printing reads the stored slip, reduces it to its current
 * state and hands it to `dispatch`.
 */
import { stateForPastOrder } from '../../shared/catalogue/past-orders.ts'
import { findById } from '../../shared/core/validate.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import type { KitchenOrder } from '../../shared/tickets/rows.ts'
import { freezeTicketLines, slipDelta } from '../../shared/tickets/slips.ts'
import { stationDishes } from '../../shared/tickets/station-picture.ts'
import { slipsOf } from '../../shared/tickets/ticket-slips.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import type { PrintJob } from '../documents/printing.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { checkRanOut } from './ran-out.ts'
import { sentByOthersNotice } from './sent-by-others.ts'
import { slipToPrint } from './slip-card.ts'
import { kitchenPrintDocument } from './slip-print.ts'
import { stationLabel, stationName, ticketTitle } from './slip-words.ts'

/** Sends dishes to a station, and prints slips. */

export type KitchenClient = SyncingClient & Pick<Client, 'state' | 'command' | 'now' | OpensSheets>

export interface KitchenDeps {
  dispatch(job: PrintJob): Promise<unknown>
  /** Opens the sheet that sends each dish to its own station, for shops that have set up stations. */
  productionSheet(ticketId: string): unknown
  /** Clears the mark of a slip that a till couldn't print. */
  clearPrintFailure(slip: KitchenOrder): unknown
}

const SHORT_ID_LENGTH = 6

export function createKitchenSend(client: KitchenClient, deps: KitchenDeps) {
  /** Opens the sheet that sends a ticket's dishes to a station. */
  function sendKitchen(ticketId: string): unknown {
    const ticket = findById(client.state.tickets, ticketId)
    if (!ticket) throw new Error(t('kitchenSend.notFound'))
    if (pluginActive(client.state, 'production', storeIdOf(ticket))) {
      return deps.productionSheet(ticketId)
    }
    // Guests who haven't ordered yet are no work for the kitchen.
    if (!ticket.lines.length && !slipsOf(client.state, ticketId).length) throw new Error(t('ticket.empty'))

    // Must be set before `checkRanOut`, which runs the callback at once. That first check is for
    // the kitchen, the option selected at the start; the check on submit is for the station chosen
    // in the form.
    let station = 'kitchen'
    const ranOut = checkRanOut(client, storeIdOf(ticket), (shop) => {
      // Looks the ticket up again in the state it is given, since the sync before the second check
      // may have changed it. A ticket that is gone by then counts as having no lines.
      const { lines = [] } = findById(shop.tickets, ticketId) ?? {}
      const ordered = freezeTicketLines(stateForPastOrder(shop), lines, { min: 0 })
      return slipDelta(stationDishes(shop, ticketId, station).lines, ordered)
    })

    async function send(form: HTMLFormElement): Promise<void> {
      // Has to come before `checkAgain`, whose callback reads `station`; otherwise a choice of the
      // bar would be checked against the kitchen's dishes.
      station = String(formValues(form).stationId)
      // Throws if more dishes ran out, so the command below isn't run. Dishes named once are
      // remembered: if Satay stops the first submit, a second one goes through unless yet another
      // dish is missing.
      await ranOut.checkAgain()
      const { unheard } = await client.command('kitchen.send', { ticketId, stationId: station })
      finishSheet(client, t('kitchenSend.done'))
      const stations = stationName(client.state, station)
      // The command has already gone through here, so this is a toast and not an error that would
      // invite sending again.
      if (unheard) client.toast(t('plugin.production.send.unheard', { stations }), { error: true })
    }
    const stations = field('stationId', t('kitchenSend.station'), station, 'select', {
      options: [
        { id: 'kitchen', name: t('common.kitchen') },
        { id: 'bar', name: t('common.bar') },
      ],
      full: true,
    })
    // Counts lines, not portions: one line of three Satay counts as 1.
    const lines = t('common.lines', { count: ticket.lines.length })
    const body = html`<p><b>${ticketTitle(ticket.name)}</b> · ${lines}</p>${sentByOthersNotice(client, ticket)}${ranOut.warning}${stations}${notice(t('kitchenSend.notice'))}`
    const options = { kind: 'sheet', cta: true, submit: t('kitchenSend.submit'), name: 'kitchen-send' } as const
    return client.showModal(t('kitchenSend.title'), body, send, options)
  }

  /** Prints a slip with the dishes that are still to be made. */
  async function printKitchen(slipId: string): Promise<void> {
    const slip = findById(client.state.kitchenOrders, slipId)
    if (!slip) throw new Error(t('kitchenSend.orderNotFound'))
    const currentSlip = slipToPrint(client.state, slip)
    // Without a ticket name, the label shows the last six characters of the slip's id:
    // `slip-12345678` becomes `345678`.
    const name = currentSlip.ticketName || currentSlip.id.slice(-SHORT_ID_LENGTH)
    await deps.dispatch({
      kind: 'kitchen',
      id: currentSlip.id,
      label: t('hw.label.kitchen', { station: stationLabel(currentSlip), name }),
      destination: currentSlip.stationId || 'kitchen',
      payload: kitchenPrintDocument(client.state, currentSlip),
      words: { sent: 'kitchenSend.printed', failed: 'kitchenSend.printFailed' },
    })
    // Reached only once `dispatch` has resolved, so a print that rejects keeps its mark. Nothing
    // waits for the clearing itself.
    void deps.clearPrintFailure(slip)
  }

  /** Prints the latest slip of a ticket. */
  function printTicketSlip(ticketId: string): Promise<void> {
    // Takes the last matching row, so "latest" rests on newer slips being stored after older ones.
    const slip = client.state.kitchenOrders.findLast((row) => row.ticketId === ticketId)
    if (!slip) throw new Error(t('action.kitchenSendFirst'))
    return printKitchen(slip.id)
  }

  return { sendKitchen, printKitchen, printTicketSlip }
}
