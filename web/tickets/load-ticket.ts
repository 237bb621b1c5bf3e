import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import {
  isBasketUnchanged,
  leavePlace,
  openTicket,
  reloadLines,
  replaceBasket,
  startOrderAt,
  type TableSeating,
} from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { goToTill } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { requireOpenTicket } from './ticket-words.ts'

/** Opens a ticket or a free table at the till, and leaves it before the next guests order. */

export interface LoadDeps {
  freezeCatalog(): void
  resetBasket(): void
}

/** Lines and quantities that were added since the ticket was opened, as lines of a new order. */
export function linesSinceOpened({ basket, ticketLines }: PageMemory, uid: () => string): BasketLine[] {
  return basket.flatMap((line) => {
    const loaded = ticketLines?.find(({ id }) => id === line.id)
    if (!loaded) return line
    const quantity = roundQuantity(line.quantity - loaded.quantity)
    // The kitchen's data and the discount stay with the ticket.
    const { ext: _sent, discount: _given, ...dish } = line
    return quantity > 0 ? { ...dish, id: uid(), quantity } : []
  })
}

export function createLoadTicket(
  client: Pick<Client, 'state' | 'page' | 'uid' | 'render' | 'navigate' | 'toast'>,
  deps: LoadDeps,
) {
  const { page } = client

  /** Throws if the till has lines. A ticket whose lines were all removed can't be saved, so nothing is lost. */
  function assertFree(): void {
    if (page.basket.length) throw new Error(t('ticket.busy'))
  }

  function loadTicket(id: string): void {
    // The ticket is already in the basket, perhaps with unsaved lines.
    if (page.basket.length && page.currentTicket === id) {
      client.navigate('pos')
      return
    }
    if (page.basket.length) throw new Error(t('ticket.busy'))
    const ticket = requireOpenTicket(client.state, id)
    openTicket(page, ticket)
    deps.freezeCatalog()
    client.navigate('pos')
  }

  /**
   * Updates the basket after its ticket was split, merged or deleted in the ticket list. Unsaved changes stay, and
   * saving them reports the conflict.
   */
  function followTicket(): void {
    const { currentTicket } = page
    if (!currentTicket || !isBasketUnchanged(page)) return
    const ticket = findById(client.state.tickets, currentTicket)
    if (!ticket) {
      deps.resetBasket()
      return
    }
    reloadLines(page, ticket)
    deps.freezeCatalog()
  }

  function startPlace(name: string, table?: TableSeating): void {
    assertFree()
    if (page.currentTicket) deps.resetBasket()
    startOrderAt(page, name, table)
    goToTill(page)
    client.render()
    client.toast(t('tickets.placeStarted', { name }))
  }

  const startTable = ({ id, name }: { id: string; name: string }, covers = 0): void =>
    startPlace(name, { tableId: id, covers })

  /**
   * Leaves the ticket, or a place without one. Lines that were added since the ticket was opened stay in the basket, as
   * a new order.
   */
  function leaveTicket(): void {
    const { currentTicket } = page
    if (!currentTicket) {
      leavePlace(page)
      client.render()
      return
    }
    const ticket = findById(client.state.tickets, currentTicket)
    const newLines = linesSinceOpened(page, client.uid)
    deps.resetBasket()
    replaceBasket(page, newLines)
    if (newLines.length) deps.freezeCatalog()
    client.render()
    // Another till may have deleted it, or taken its payment.
    if (ticket) client.toast(t('ticket.left', { name: ticket.name || t('common.openTicket') }))
  }

  /**
   * Opens the till for the next order, and leaves the ticket, so that nothing is added to it. With unsaved changes,
   * shows a message instead.
   */
  function nextSale(): void {
    client.navigate('pos')
    if (page.basket.length && !isBasketUnchanged(page)) client.toast(t('ticket.busy'))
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
