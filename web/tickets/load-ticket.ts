import { clone } from '../../shared/core/json.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { ActionTable, Client, PageMemory } from '../client/client.ts'
import { t } from '../i18n.ts'
import { ticketById } from './ticket-words.ts'

/** Takes an open ticket, or a free table, to the till; and lets go of it: what is rung up next is somebody else's. */

export interface LoadDeps {
  freezeCatalog(): void
  resetBasket(): void
}

/** The lines of a ticket in the basket, and what a save of them was built on. */
const linesOf = (ticket: Ticket) => ({
  basket: clone(ticket.lines),
  ticketLines: clone(ticket.lines),
  ticketRevision: ticket.revision ?? 0,
  ticketVersion: ticket.version ?? null,
  basketCatalog: null,
})

/** Whether nobody has changed the order at the till since it was opened there. */
export const isAsOpened = ({ basket, ticketLines }: Pick<PageMemory, 'basket' | 'ticketLines'>): boolean =>
  JSON.stringify(basket) === JSON.stringify(ticketLines)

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

export function createLoadTicket(
  client: Pick<Client, 'state' | 'page' | 'uid' | 'render' | 'navigate' | 'toast'>,
  deps: LoadDeps,
) {
  const { page } = client

  function assertFree(): void {
    if (page.basket.length || page.currentTicket) throw new Error(t('ticket.busy'))
  }

  function loadTicket(id: string): void {
    // It is open at the till already, perhaps with dishes that nobody saved yet.
    if (page.basket.length && page.currentTicket === id) {
      client.navigate('pos')
      return
    }
    if (page.basket.length) throw new Error(t('ticket.busy'))
    const ticket = ticketById(client.state, id)
    Object.assign(page, {
      ...linesOf(ticket),
      customerId: ticket.customerId ?? '',
      basketDiscount: clone(ticket.discount ?? 0),
      redeemedPoints: ticket.redeemedPoints ?? 0,
      basketNote: ticket.note ?? '',
      diningOption: ticket.diningOption ?? '',
      orderTypePick: '',
      basketExt: clone(ticket.ext ?? null),
      basketVoidReason: null,
      ordering: null,
      currentTicket: id,
      // Known also once another till has closed it.
      pendingTicketName: ticket.name ?? '',
      view: 'pos',
    })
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
    Object.assign(page, { ...linesOf(ticket), touchedLine: null })
    deps.freezeCatalog()
  }

  /** A free place by its name: the order is its own once it is saved. */
  function startPlace(name: string, seated: Partial<PageMemory> = {}): void {
    assertFree()
    const order = { pendingTicketName: name, diningOption: '', orderTypePick: '', ordering: null, view: 'pos' }
    Object.assign(page, { ...order, ...seated })
    client.render()
    client.toast(t('tickets.placeStarted', { name }))
  }

  /** The same at a table of the floor. */
  function startTable({ id, name }: { id: string; name: string }, covers = 0): void {
    const basketExt = { restaurant: { tableId: id, covers } } as unknown as Ext
    startPlace(name, { basketExt, diningOption: 'dine_in' })
  }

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
