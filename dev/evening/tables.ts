import { findById } from '../../shared/core/validate.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { House } from './house.ts'
import { MANAGER } from './shop.ts'
import { SUBMIT, type TillUser } from './till-user.ts'

/** Orders at a till, table by table, until the payment. */

/** Shops with stations save and send an order at once. */
const SEND_BUTTON = '[data-action="production-save-send"]'

export function createTableService(house: House, person: TillUser) {
  const { shop, servedBy } = house
  const { name, page, basket, find, tap, type, readText, log, confirm, closeSheets, goTo } = person

  /** Tickets of the tables that this person serves. */
  const assignedTickets = () => page().client.state.tickets.filter((ticket) => servedBy.get(ticket.name ?? '') === name)
  /**
   * Tickets that this person may change. Two people may change one table before their tills have heard of each other,
   * except on calm evenings and at third-party servers: there, each keeps to their own guests.
   */
  const availableTickets = () => (shop.isCalm || shop.isPlain ? assignedTickets() : [...page().client.state.tickets])
  /** The table whose order is in the basket. */
  let currentTable = '?'
  /** Assigns new guests to this person, or to the manager if this person can't take payments. */
  function assignTable(table = house.nextTable()): string {
    servedBy.set(table, person.isWaiter ? MANAGER : name)
    return table
  }

  async function saveTicket(table: string): Promise<void> {
    await confirm('[data-action="save-ticket"]')
    // The till opens the payment instead if the basket holds money.
    if (find('#payment-rows')) return closeSheets()
    await type('#modal-root [name="name"]', table)
    await confirm(find(SEND_BUTTON) ? SEND_BUTTON : SUBMIT)
    if (find(SUBMIT)) {
      log(`could not save ${table}: ${readText('#modal-root .modal')} ${readText('#approval-root')}`)
      // If somebody else has changed the table, this accepts their version.
      await tap(SUBMIT)
    }
    await closeSheets()
  }
  /** Saves the open basket as a ticket. Returns false if that isn't possible. */
  async function clearBasket(): Promise<boolean> {
    await closeSheets()
    await goTo('pos')
    if (!basket().length) return true
    // Somebody else handed the order over.
    if (readText('#app').includes('already picked up or cancelled') && (await tap('[data-action="clear-basket"]'))) {
      await tap(SUBMIT)
      return !basket().length
    }
    const { currentTicket } = page().client.page
    await saveTicket(findById(page().client.state.tickets, currentTicket)?.name ?? assignTable(currentTable))
    return !basket().length
  }
  async function openTicket(id: string): Promise<boolean> {
    if (!(await clearBasket())) return false
    await goTo('tickets')
    currentTable = findById(page().client.state.tickets, id)?.name ?? house.tables.get(id) ?? '?'
    house.tables.set(id, currentTable)
    await tap(`[data-action="load-ticket"][data-id="${id}"]`)
    return page().client.page.currentTicket === id
  }
  async function chooseCustomer(customerId: string): Promise<boolean> {
    await tap('[data-action="choose-customer"]')
    await tap(`#modal-root [name="customerId"][value="${customerId}"]`)
    await tap(SUBMIT)
    await closeSheets()
    return page().client.page.customerId === customerId
  }
  /** Adds up to three random dishes to the basket. */
  async function addDishes(table: string, draw: Dice): Promise<void> {
    const dishes = Array.from({ length: 1 + draw.below(3) }, () => draw.pick(shop.menu))
    for (const { id, choose } of dishes)
      if (await tap(`[data-action="add-item"][data-id="${id}"]`)) await choose?.(person, draw)
    currentTable = table
    log(`orders ${dishes.map(({ id }) => id)} for ${table}`)
  }
  async function takeOrder(draw: Dice): Promise<void> {
    const tickets = availableTickets()
    const existing = tickets.length > 1 && draw.chance(0.3) ? draw.pick(tickets) : null
    if (!(await (existing ? openTicket(existing.id) : clearBasket()))) return
    const table = existing?.name ?? assignTable()
    await addDishes(table, draw)
    await saveTicket(table)
  }
  /** Removes one of a random line, unless it is the only line. */
  async function removeDish(draw: Dice): Promise<void> {
    if (basket().length < 2) return
    const line = draw.below(basket().length)
    log(`strikes ${basket()[line]?.itemId}`)
    await tap(`[data-action="decrease"][data-id="${line}"]`)
    house.coverage.add('struck off')
  }
  async function removeFromTicket({ id, name: table = '' }: Ticket, draw: Dice): Promise<void> {
    if (!(await openTicket(id))) return
    await removeDish(draw)
    await saveTicket(table)
  }
  async function mergeTickets(draw: Dice): Promise<void> {
    await clearBasket()
    await goTo('tickets')
    const [a, ...candidates] = availableTickets()
    const b = draw.pick(candidates)
    if (!a || !b || !(await tap('[data-action="merge-tickets"]'))) return
    for (const { id } of [a, b]) await tap(`#modal-form [name="ticket"][value="${id}"]`)
    log(`joins ${a.name} and ${b.name}`)
    await tap(SUBMIT)
    if (!find(SUBMIT)) {
      house.guests.joinTables(a.name ?? '', b.name ?? '')
      house.coverage.add('joined')
    }
    await closeSheets()
  }
  /** Moves a dish to a new ticket. */
  async function splitTicket(draw: Dice): Promise<void> {
    await clearBasket()
    await goTo('tickets')
    const ticket = draw.pick(availableTickets().filter(({ lines }) => lines.length > 1))
    if (!ticket || !(await tap(`[data-action="split-ticket"][data-id="${ticket.id}"]`))) return
    const table = assignTable()
    await tap('[data-action="ticket-split-step"][data-step="1"]')
    await type('#modal-form [name="name"]', table)
    log(`parts ${table} from ${ticket.name}`)
    house.guests.joinTables(table, ticket.name ?? '')
    await tap(SUBMIT)
    if (!find(SUBMIT)) house.coverage.add('parted')
    await closeSheets()
  }
  return {
    getCurrentTable: () => currentTable,
    assignedTickets,
    availableTickets,
    clearBasket,
    openTicket,
    chooseCustomer,
    addDishes,
    takeOrder,
    removeDish,
    removeFromTicket,
    mergeTickets,
    splitTicket,
  }
}
export type TableService = ReturnType<typeof createTableService>
