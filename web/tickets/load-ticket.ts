import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Ext } from '../../shared/schemas/ext.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { ActionTable, Client, PageMemory } from '../app/client.ts'
import { t } from '../i18n.ts'
import { ticketById } from './ticket-words.ts'

/** Takes an open ticket, or a free table, to the till. */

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

export function createLoadTicket(client: Pick<Client, 'state' | 'page' | 'render' | 'toast'>, deps: LoadDeps) {
  const { page } = client

  function assertFree(): void {
    if (page.basket.length || page.currentTicket) throw new Error(t('ticket.busy'))
  }

  function loadTicket(id: string): void {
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

  const actions: ActionTable = {
    'load-ticket': ({ dataset }) => loadTicket(dataset.id ?? ''),
    'start-place': ({ dataset }) => startPlace(dataset.id ?? ''),
  }
  return { assertFree, loadTicket, followTicket, startTable, actions }
}
