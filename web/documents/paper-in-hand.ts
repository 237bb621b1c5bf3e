import { findById } from '../../shared/core/validate.ts'
import { billHeld, latestBill } from '../../shared/tickets/bills.ts'
import { whenOrdered } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { OpenSheet, PayExtra } from '../checkout/pay-session.ts'
import { isAsOpened, pickedUp } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type TextKey, t } from '../i18n.ts'
import type { Basket } from '../till/basket.ts'
import { html } from '../ui/html.ts'
import { statusLine, textButton } from '../ui/kit.ts'
import type { Bills } from './bills.ts'

/** Guests who read another sum on their paper hear of it before they are asked for money. */

interface PaperDeps extends Pick<Bills, 'printBill'>, Pick<Basket, 'safeSale'> {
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

  /** What the bill of a table says, or the order of a customer. Of others, what the same came to if it was less when they ordered. */
  function said(asked: number): { amount: number; key: TextKey } {
    const { state } = client
    const [order, ticket] = [findEngagement(state, pickedUp(page)), findById(state.tickets, page.currentTicket)]
    const bill = ticket && billHeld(state, ticket.id) && latestBill(state, ticket.id)
    if (bill) return { amount: bill.total, key: 'documents.billSays' }
    const before = ticket && whenOrdered(state, ticket, (pricedAt) => deps.safeSale(page.basket, { pricedAt }).total)
    return { amount: order?.total ?? Math.min(asked, before || asked), key: 'documents.earlierPrices' }
  }

  const print = (id: string) => deps.printBill(id).catch(client.showError)

  /** A bill is of the order that everybody sees: what was only changed at this till is saved first. */
  async function printAnew(): Promise<void> {
    const ticket = findById(client.state.tickets, page.currentTicket)
    const asked = deps.sheet.session()?.priced.sale.total
    if (ticket && isAsOpened(page) && deps.ticketTotal(ticket) === asked) {
      await print(ticket.id)
      deps.sheet.redraw()
      return
    }
    deps.saveTicket((id) => {
      deps.loadTicket(id)
      return print(id)
    })
  }

  return {
    name: 'paper',
    headline({ priced }) {
      const { total } = priced.sale
      const { amount, key } = said(total)
      if (amount === total) return false
      const anew = key === 'documents.billSays' && textButton(t('documents.billAnew'), 'bill-anew')
      return html`<p class="pay-said">${statusLine(t(key, { amount: client.money(amount) }), 'warn')}${anew}</p>`
    },
    actions: { 'bill-anew': printAnew },
  }
}
