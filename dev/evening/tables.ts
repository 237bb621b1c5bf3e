import { findById } from '../../shared/core/validate.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { type AtTill, SUBMIT } from './at-till.ts'
import type { House } from './house.ts'
import { MANAGER } from './shop.ts'

/** What guests order at a till, table by table, until they pay. */

/** Where stations cook, an order is saved and sent at once. */
const SEND = '[data-action="production-save-send"]'

export function createTables(house: House, person: AtTill) {
  const { shop, places } = house
  const { name, page, basket, see, tap, type, read, says, confirm, leave, goTo } = person

  /** Whose guests sit here. */
  const own = () => page().client.state.tickets.filter((ticket) => places.get(ticket.name ?? '') === name)
  /**
   * The tables that somebody may touch here. Two people may be at one table while their tills haven't heard of each other: on calm
   * evenings, and at a server that somebody else wrote, each keeps to their own guests.
   */
  const tables = () => (shop.isCalm || shop.isPlain ? own() : [...page().client.state.tickets])
  /** Whose order this till has before it. */
  let atHand = '?'
  /** New guests. Whoever can't take money leaves them to the manager then. */
  function seats(table = house.nextTable()): string {
    places.set(table, person.isWaiter ? MANAGER : name)
    return table
  }

  async function save(table: string): Promise<void> {
    await confirm('[data-action="save-ticket"]')
    // Where what its guests have paid can't wait, the till opens their payment instead.
    if (see('#payment-rows')) return leave()
    await type('#modal-root [name="name"]', table)
    await confirm(see(SEND) ? SEND : SUBMIT)
    if (see(SUBMIT)) {
      says(`could not save ${table}: ${read('#modal-root .modal')} ${read('#approval-root')}`)
      // Where somebody else has changed the table, that is how to go on with theirs.
      await tap(SUBMIT)
    }
    await leave()
  }
  /** Puts aside what is at hand. Where that can't be done, nobody goes on to the next guests. */
  async function clear(): Promise<boolean> {
    await leave()
    await goTo('pos')
    if (!basket().length) return true
    // Somebody else handed the order over.
    if (read('#app').includes('already picked up or cancelled') && (await tap('[data-action="clear-basket"]'))) {
      await tap(SUBMIT)
      return !basket().length
    }
    const { currentTicket } = page().client.page
    await save(findById(page().client.state.tickets, currentTicket)?.name ?? seats(atHand))
    return !basket().length
  }
  async function take(id: string): Promise<boolean> {
    if (!(await clear())) return false
    await goTo('tickets')
    atHand = findById(page().client.state.tickets, id)?.name ?? house.tables.get(id) ?? '?'
    house.tables.set(id, atHand)
    await tap(`[data-action="load-ticket"][data-id="${id}"]`)
    return page().client.page.currentTicket === id
  }
  /** The basket is for somebody whom the shop knows. */
  async function serves(customerId: string): Promise<boolean> {
    await tap('[data-action="choose-customer"]')
    await tap(`#modal-root [name="customerId"][value="${customerId}"]`)
    await tap(SUBMIT)
    await leave()
    return page().client.page.customerId === customerId
  }
  /** Guests say what they want. */
  async function fill(table: string, draw: Dice): Promise<void> {
    const ordered = Array.from({ length: 1 + draw.below(3) }, () => draw.pick(shop.menu))
    for (const { id, choose } of ordered)
      if (await tap(`[data-action="add-item"][data-id="${id}"]`)) await choose?.(person, draw)
    atHand = table
    says(`orders ${ordered.map(({ id }) => id)} for ${table}`)
  }
  async function order(draw: Dice): Promise<void> {
    const open = tables()
    const known = open.length > 1 && draw.chance(0.3) ? draw.pick(open) : null
    if (!(await (known ? take(known.id) : clear()))) return
    const table = known?.name ?? seats()
    await fill(table, draw)
    await save(table)
  }
  /** One dish less. */
  async function strikeLine(draw: Dice): Promise<void> {
    if (basket().length < 2) return
    const line = draw.below(basket().length)
    says(`strikes ${basket()[line]?.itemId}`)
    await tap(`[data-action="decrease"][data-id="${line}"]`)
    house.met.add('struck off')
  }
  async function strikes({ id, name: table = '' }: Ticket, draw: Dice): Promise<void> {
    if (!(await take(id))) return
    await strikeLine(draw)
    await save(table)
  }
  /** Two parties sit together from now on. */
  async function joins(draw: Dice): Promise<void> {
    await clear()
    await goTo('tickets')
    const [one, ...others] = tables()
    const other = draw.pick(others)
    if (!one || !other || !(await tap('[data-action="merge-tickets"]'))) return
    for (const { id } of [one, other]) await tap(`#modal-form [name="ticket"][value="${id}"]`)
    says(`joins ${one.name} and ${other.name}`)
    await tap(SUBMIT)
    if (!see(SUBMIT)) {
      house.guests.join(one.name ?? '', other.name ?? '')
      house.met.add('joined')
    }
    await leave()
  }
  /** Some of a party get a bill of their own. */
  async function parts(draw: Dice): Promise<void> {
    await clear()
    await goTo('tickets')
    const ticket = draw.pick(tables().filter(({ lines }) => lines.length > 1))
    if (!ticket || !(await tap(`[data-action="split-ticket"][data-id="${ticket.id}"]`))) return
    const table = seats()
    await tap('[data-action="ticket-split-step"][data-step="1"]')
    await type('#modal-form [name="name"]', table)
    says(`parts ${table} from ${ticket.name}`)
    house.guests.join(table, ticket.name ?? '')
    await tap(SUBMIT)
    if (!see(SUBMIT)) house.met.add('parted')
    await leave()
  }
  return {
    atHand: () => atHand,
    own,
    tables,
    clear,
    take,
    serves,
    fill,
    order,
    strikeLine,
    strikes,
    joins,
    parts,
  }
}
export type Tables = ReturnType<typeof createTables>
