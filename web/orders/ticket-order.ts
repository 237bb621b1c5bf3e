import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/sale/held-parts.ts'
import { heldDishes } from '../../shared/tickets/station-picture.ts'
import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'

/** A ticket that becomes an order is open no more: nobody pays it twice. What is paid or cooked already is no order. */
export function orderOfTicket({ state, page }: Pick<Client, 'state' | 'page'>) {
  const { currentTicket: id, ticketLines } = page
  if (!id) return {}
  const ticket = findById(state.tickets, id)
  if (!ticket) throw new Error(t('error.TICKET_CLOSED'))
  if (ticketPaid(state, id) > 0) throw new Error(t('error.TICKET_HAS_PAYMENTS'))
  if (heldDishes(state, id).length) throw new Error(t('orders.ticketSent'))
  const { lines, firstIds } = ticket
  return { ticketId: id, ticketCopy: { lines: ticketLines ?? lines, ...(firstIds && { firstIds }) } }
}
