import { findById } from '../../shared/core/validate.ts'
import type { BillRow } from '../../shared/documents/rows.ts'
import { billHeld, latestBill } from '../../shared/tickets/bills.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { OpenSheet, PayExtra } from '../checkout/pay-session.ts'
import { isAsOpened, pickedUp } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { Basket } from '../till/basket.ts'
import { type Content, html } from '../ui/html.ts'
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

  /** What the guests read on their bill, where they are asked for another sum. */
  function onBill({ total }: BillRow, asked: number): Content {
    if (total === asked) return false
    const says = statusLine(t('documents.billSays', { amount: client.money(total) }), 'warn')
    return [says, textButton(t('documents.billAnew'), 'bill-anew')]
  }

  /** That the order was cheaper before, and by how much: of dishes that came since, nobody was ever told a lower price. */
  function wasCheaper(ticket: Ticket | undefined, asked: number): Content {
    const totalAt = (pricedAt = '') => (pricedAt ? deps.safeSale(page.basket, { pricedAt }).total : 0)
    const isLower = (total: number) => total > 0 && total < asked
    const order = findEngagement(client.state, pickedUp(page))
    const before = order?.total ?? (isAsOpened(page) ? totalAt(ticket?.updatedAt) : 0)
    if (isLower(before)) return statusLine(t('documents.earlierPrices', { amount: client.money(before) }), 'warn')
    return isLower(totalAt(ticket?.createdAt)) && statusLine(t('documents.beganCheaper'), 'warn')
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
      const asked = priced.sale.total
      const ticket = findById(client.state.tickets, page.currentTicket)
      const bill = ticket && billHeld(client.state, ticket.id) && latestBill(client.state, ticket.id)
      const line = bill ? onBill(bill, asked) : wasCheaper(ticket, asked)
      return !!line && html`<p class="pay-said">${line}</p>`
    },
    actions: { 'bill-anew': printAnew },
  }
}
