import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import {
  isAsOpened,
  leavePlace,
  openTicket,
  reloadLines,
  ringUpInstead,
  type SeatAt,
  startOrderAt,
} from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { goToTill } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { ticketById } from './ticket-words.ts'

/** Takes an open ticket, or a free table, to the till; and lets go of it: what is rung up next is somebody else's. */

export interface LoadDeps {
  freezeCatalog(): void
  resetBasket(): void
}

/** What was rung up since the ticket was opened here, as an order of its own. */
export function rungUpSince({ basket, ticketLines }: PageMemory, uid: () => string): BasketLine[] {
  return basket.flatMap((line) => {
    const known = ticketLines?.find(({ id }) => id === line.id)
    if (!known) return line
    const quantity = roundQuantity(line.quantity - known.quantity)
    // What the kitchen knows of the line, and its discount, are the ticket's.
    const { ext: _sent, discount: _given, ...dish } = line
    return quantity > 0 ? { ...dish, id: uid(), quantity } : []
  })
}

export function createLoadTicket(
  client: Pick<Client, 'state' | 'page' | 'uid' | 'render' | 'navigate' | 'toast'>,
  deps: LoadDeps,
) {
  const { page } = client

  function assertFree(): void {
    if (page.basket.length || page.currentTicket) throw new Error(t('ticket.busy'))
  }

  function loadTicket(id: string): void {
    // The ticket is open at the till already, perhaps with dishes that nobody saved yet.
    if (page.basket.length && page.currentTicket === id) {
      client.navigate('pos')
      return
    }
    if (page.basket.length) throw new Error(t('ticket.busy'))
    const ticket = ticketById(client.state, id)
    openTicket(page, ticket)
    goToTill(page)
    deps.freezeCatalog()
    client.render()
  }

  /**
   * The order at the till was divided, joined or deleted from the list of tickets: the till goes on with what is left of
   * it. Lines changed here and not saved stay; saving them tells of the conflict.
   */
  function followTicket(): void {
    const { currentTicket } = page
    if (!currentTicket || !isAsOpened(page)) return
    const ticket = findById(client.state.tickets, currentTicket)
    if (!ticket) {
      deps.resetBasket()
      return
    }
    reloadLines(page, ticket)
    deps.freezeCatalog()
  }

  function startPlace(name: string, table?: SeatAt): void {
    assertFree()
    startOrderAt(page, name, table)
    goToTill(page)
    client.render()
    client.toast(t('tickets.placeStarted', { name }))
  }

  const startTable = ({ id, name }: { id: string; name: string }, covers = 0): void =>
    startPlace(name, { tableId: id, covers })

  function leaveTicket(): void {
    const { currentTicket, pendingTicketName } = page
    if (!currentTicket) {
      leavePlace(page)
      client.render()
      return
    }
    const { name = pendingTicketName } = findById(client.state.tickets, currentTicket) ?? {}
    const since = rungUpSince(page, client.uid)
    deps.resetBasket()
    ringUpInstead(page, since)
    if (since.length) deps.freezeCatalog()
    client.render()
    client.toast(t('ticket.left', { name: name || t('common.openTicket') }))
  }

  /** What the next guests order lands on nobody else's bill: what isn't saved yet stays in sight, and is said. */
  function nextSale(): void {
    client.navigate('pos')
    if (page.basket.length && !isAsOpened(page)) client.toast(t('ticket.busy'))
    else leaveTicket()
  }

  const actions: ActionTable = {
    'leave-ticket': leaveTicket,
    'next-sale': nextSale,
    'load-ticket': ({ dataset }) => loadTicket(dataset.id ?? ''),
    'start-place': ({ dataset }) => startPlace(dataset.id ?? ''),
  }
  return { assertFree, loadTicket, followTicket, startTable, actions }
}
