/*
 * Compares the guests' latest bill with the amount now due, and offers a new bill if they differ.
 * The headline shows the warning with a button, whose action `bill-anew` prints directly or saves
 * the ticket first. State is read from the client at each call, while the page object is kept from
 * the start.
 */
import { findById } from '../../shared/core/validate.ts'
import { billHeld, latestBill } from '../../shared/tickets/bills.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { OpenSheet, PayExtra } from '../checkout/pay-session.ts'
import { isBasketUnchanged } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { statusLine, textButton } from '../ui/kit.ts'
import type { Bills } from './bills.ts'

/** Warns on the payment page if the guests' printed bill has another total. */

interface BillMismatchDeps extends Pick<Bills, 'printBill'> {
  sheet: Pick<OpenSheet, 'session' | 'redraw'>
  ticketTotal(ticket: Ticket): number
  saveTicket(onSaved: (ticketId: string) => unknown): void
  loadTicket(id: string): void
}

export function createBillMismatch(
  client: Pick<Client, 'state' | 'page' | 'money' | 'showError'>,
  deps: BillMismatchDeps,
): PayExtra & Screen {
  const { page } = client

  // Shows a failure instead of passing it on, so the redraw below runs even if printing failed.
  const printBill = (id: string) => deps.printBill(id).catch(client.showError)

  /** Saves unsaved changes of this till first, since a bill is printed from the saved ticket. */
  async function reprintBill(): Promise<void> {
    const ticket = findById(client.state.tickets, page.currentTicket)
    const requestedTotal = deps.sheet.session()?.priced.sale.total
    // Both checks must hold: the basket has no changes, and the saved ticket costs what the page
    // asks. Without an open session the total is undefined, never equals a price, and leads to
    // saving.
    if (ticket && isBasketUnchanged(page) && deps.ticketTotal(ticket) === requestedTotal) {
      await printBill(ticket.id)
      deps.sheet.redraw()
      return
    }
    // The id comes from the save, as there may have been no current ticket before. Loading comes
    // before printing.
    deps.saveTicket((id) => {
      deps.loadTicket(id)
      return printBill(id)
    })
  }

  return {
    name: 'paper',
    headline({ priced }) {
      const { state, money } = client
      const ticket = findById(state.tickets, page.currentTicket)
      const bill = ticket && billHeld(state, ticket.id) && latestBill(state, ticket.id)
      // A bill of 50,000 against 60,000 due gives the warning; equal totals, or no bill held, give
      // none.
      if (!bill || bill.total === priced.sale.total) return false
      const warning = statusLine(t('documents.billSays', { amount: money(bill.total) }), 'warn')
      return html`<p class="pay-said">${warning}${textButton(t('documents.billAnew'), 'bill-anew')}</p>`
    },
    actions: { 'bill-anew': reprintBill },
  }
}
