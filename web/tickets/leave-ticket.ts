import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { Client, PageMemory } from '../app/client.ts'
import { t } from '../i18n.ts'
import type { LoadDeps } from './load-ticket.ts'

/** The basket lets go of its table or its ticket: what is rung up next is somebody else's. */

/** What was rung up since the ticket was opened here, as an order of its own. */
export function linesSince({ basket, ticketLines }: PageMemory, uid: () => string): BasketLine[] {
  return basket.flatMap((line) => {
    const known = ticketLines?.find(({ id }) => id === line.id)
    if (!known) return line
    const quantity = roundQuantity(line.quantity - known.quantity)
    // What the kitchen knows of the line, and its discount, are the ticket's.
    const { ext: _sent, discount: _given, ...dish } = line
    return quantity > 0 ? { ...dish, id: uid(), quantity } : []
  })
}

export function createLeaveTicket(
  client: Pick<Client, 'state' | 'page' | 'uid' | 'render' | 'toast'>,
  deps: Pick<LoadDeps, 'freezeCatalog' | 'resetBasket'>,
) {
  const { page } = client

  /** The table was only started: nobody else knows of it yet. */
  function leavePlace(): void {
    const { restaurant: _seat, ...ext } = page.basketExt ?? {}
    Object.assign(page, {
      pendingTicketName: '',
      basketExt: Object.keys(ext).length ? (ext as Ext) : null,
      ...(!page.orderTypePick && { diningOption: '' }),
    })
  }

  function leaveTicket(): void {
    const { currentTicket, pendingTicketName } = page
    if (!currentTicket) {
      leavePlace()
      client.render()
      return
    }
    const { name = pendingTicketName } = findById(client.state.tickets, currentTicket) ?? {}
    const since = linesSince(page, client.uid)
    deps.resetBasket()
    page.basket = since
    if (since.length) deps.freezeCatalog()
    client.render()
    client.toast(t('ticket.left', { name: name || t('common.openTicket') }))
  }

  return { actions: { 'leave-ticket': leaveTicket } }
}
