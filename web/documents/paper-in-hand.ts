/*
 * Compares the total of the ticket's latest bill with the sum on the pay sheet. If they differ,
 * the sheet's headline names the old sum and offers a new bill. Nothing is remembered here: each
 * redraw compares again.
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

/** Guests who read another sum on their paper hear of it before they are asked for money. */

interface PaperDeps extends Pick<Bills, 'printBill'> {
  sheet: Pick<OpenSheet, 'session' | 'redraw'>
  ticketTotal(ticket: Ticket): number
  saveTicket(then: (ticketId: string) => unknown): void
  loadTicket(id: string): void
}

export function createPaperInHand(
  client: Pick<Client, 'state' | 'page' | 'money' | 'showError'>,
  deps: PaperDeps,
): PayExtra & Screen {
  const { page } = client

  // Errors are shown and go no further, so the sheet is redrawn even after a failed print.
  const print = (id: string) => deps.printBill(id).catch(client.showError)

  /** A bill is of the order that everybody sees: what was only changed at this till is saved first. */
  async function printAnew(): Promise<void> {
    const ticket = findById(client.state.tickets, page.currentTicket)
    const asked = deps.sheet.session()?.priced.sale.total
    // Without a session `asked` is undefined, which equals no total, so the ticket is saved first.
    if (ticket && isBasketUnchanged(page) && deps.ticketTotal(ticket) === asked) {
      await print(ticket.id)
      deps.sheet.redraw()
      return
    }
    // The id arrives by callback, and the ticket is loaded before its bill is printed. This
    // function doesn't wait for that.
    deps.saveTicket((id) => {
      deps.loadTicket(id)
      return print(id)
    })
  }

  return {
    name: 'paper',
    headline({ priced }) {
      const { state, money } = client
      const ticket = findById(state.tickets, page.currentTicket)
      const bill = ticket && billHeld(state, ticket.id) && latestBill(state, ticket.id)
      // A bill of 250,000 against a sale of 280,000 gives a warning that names 250,000.
      if (!bill || bill.total === priced.sale.total) return false
      const says = statusLine(t('documents.billSays', { amount: money(bill.total) }), 'warn')
      return html`<p class="pay-said">${says}${textButton(t('documents.billAnew'), 'bill-anew')}</p>`
    },
    actions: { 'bill-anew': printAnew },
  }
}
