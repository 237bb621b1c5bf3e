import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { BasketLine, SaleLine } from '../../shared/sale/rows.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { AtTill } from './at-till.ts'
import type { Lost } from './doings.ts'
import { amountIn, words } from './hand.ts'
import type { House } from './house.ts'

/** What guests order at a till, table by table, until they pay. */

/** Each bill rounds its own taxes. */
const COINS = 5
const SUBMIT = '#modal-form button[type=submit]'
/** Where stations cook, an order is saved and sent at once. */
const SEND = '[data-action="production-save-send"]'

export function createTables(house: House, person: AtTill) {
  const { clock, shop } = house
  const { page, who, basket, see, tap, type, read, says, confirm, leave, goTo } = person

  /** Off the table at hand, which isn't saved yet. */
  let struck: Lost[] = []
  /** What guests have told this till of the table at hand. */
  let said: ReturnType<typeof house.guests.orders> = []
  const writesDown = (table: string, lines: readonly BasketLine[], sign: 1 | -1) =>
    void said.push(...house.guests.orders(table, lines, sign))
  /**
   * On calm evenings people leave a table to the colleague who is at it, or was a moment ago: not all tills have heard of that. Guests
   * who have just paid or moved say so.
   */
  function isTaken(id: string): boolean {
    if (!shop.isCalm) return false
    const tills = house.tills.map((till) => till().client)
    const told = [house.state(), ...tills.map(({ state }) => state)].map(({ tickets }) => {
      const { revision, lines } = findById(tickets, id) ?? {}
      return `${revision} ${lines?.length}`
    })
    const isAtHand = tills.some((client) => client !== page().client && client.page.currentTicket === id)
    return isAtHand || house.atCounter.has(id) || new Set(told).size > 1
  }
  async function save(table: string): Promise<void> {
    await confirm('[data-action="save-ticket"]')
    // Where what its guests have paid can't wait, the till opens their payment instead.
    if (see('#payment-rows')) return leave()
    // A guest whom the shop knows would give it theirs.
    await type('#modal-root [name="name"]', table)
    if (see(SEND)) for (const { id = '' } of basket()) house.sent.add(id)
    await confirm(see(SEND) ? SEND : SUBMIT)
    if (see(SUBMIT)) says(`could not save ${table}: ${read('#modal-root .modal')} ${read('#approval-root')}`)
    await leave()
  }
  /** Puts aside what is at hand, where it can be; what a colleague has by now, nobody needs here. */
  async function clear(): Promise<boolean> {
    await leave()
    await goTo('pos')
    if (basket().length) await save(house.tableOf({ lines: basket() }))
    const isDone = !basket().length
    // What can't be put aside was given up.
    if (isDone) house.lost.push(...struck)
    struck = []
    if (isDone) said = []
    if (isDone) return true
    await tap('[data-action="clear-basket"]')
    await tap(SUBMIT)
    await leave()
    if (!basket().length) for (const row of said.splice(0)) house.guests.orders(row.table, [row], -1)
    return false
  }
  async function take(id: string): Promise<boolean> {
    await clear()
    await goTo('tickets')
    if (isTaken(id) || !(await tap(`[data-action="load-ticket"][data-id="${id}"]`))) return false
    // What is at hand may have to be paid first.
    if (page().client.page.currentTicket !== id) return false
    // Of what was divided off, one tea of two has a name of its own.
    const { name = '' } = findById(page().client.state.tickets, id) ?? {}
    for (const line of basket()) if (line.id && !house.tables.has(line.id)) house.tables.set(line.id, name)
    return true
  }
  /** What the page of the tables says that these cost. */
  const costs = (...names: readonly string[]) =>
    sum([...page().document.querySelectorAll('.ticket-card')], (card) =>
      names.includes(words(card.querySelector('h3')))
        ? amountIn(words(card.querySelector('.ticket-total .amount')))
        : 0,
    )
  /** The same, where the page has all of them: some see their own tables alone. */
  const allCost = (...names: readonly string[]) => (names.every((name) => costs(name)) ? costs(...names) : Number.NaN)
  /** Small coins may differ, and one order asks its fee once. */
  function costSame(before: number, names: readonly string[], { orderTypeId }: Ticket): void {
    const now = costs(...names)
    if (shop.isCalm && !findById(shop.state.orderTypes, orderTypeId)?.fee && Math.abs(now - before) > COINS)
      house.fault('bills cost something else', `${names}: ${now}, and not ${before}`)
  }
  /** Two parties sit together from now on. */
  async function joins(draw: Dice): Promise<void> {
    await clear()
    await goTo('tickets')
    const tables = [...page().client.state.tickets]
    const two = [draw.pick(tables), draw.pick(tables)]
    if (two.some(({ id }) => isTaken(id)) || two[0] === two[1] || !(await tap('[data-action="merge-tickets"]'))) return
    for (const { id } of two) await tap(`#modal-form [name="ticket"][value="${id}"]`)
    says(`joins ${two.map(({ name }) => name)}: ${read('.merge-outcome')}`)
    // A colleague may have sat down to one of them meanwhile.
    if (two.some(({ id }) => isTaken(id))) return leave()
    const [one = '', other = ''] = two.map(({ name }) => name)
    const before = allCost(one, other)
    await tap(SUBMIT)
    if (!see(SUBMIT)) {
      costSame(before, [one, other], two[0]!)
      house.guests.join(one, other)
      for (const { id, name = '' } of two) house.tables.set(id, name)
      house.met.add('joined')
    }
    await leave()
  }
  /** Some of a party get a bill of their own. */
  async function parts(draw: Dice, ofTable?: string): Promise<void> {
    await clear()
    await goTo('tickets')
    const ticket = draw.pick(
      page().client.state.tickets.filter(({ id, lines }) => lines.length > 1 && (!ofTable || id === ofTable)),
    )
    // A server that somebody else wrote asks both bills for the fee of one order.
    if (house.isPlain && findById(shop.state.orderTypes, ticket?.orderTypeId)?.fee) return
    if (ticket && !isTaken(ticket.id)) await house.alone(ticket.id, () => partsOff(ticket))
  }
  async function partsOff(ticket: Ticket): Promise<void> {
    if (!(await tap(`[data-action="split-ticket"][data-id="${ticket.id}"]`))) return
    const [table, other] = [ticket.name ?? '', house.nextTable()]
    await tap('[data-action="ticket-split-step"][data-step="1"]')
    await type('#modal-form [name="name"]', other)
    says(`parts ${other} from ${table}`)
    house.guests.join(other, table)
    const before = allCost(table)
    await tap(SUBMIT)
    if (!see(SUBMIT)) {
      costSame(before, [table, other], ticket)
      house.met.add('parted')
    }
    await leave()
  }
  /** One dish less, perhaps after it was paid. */
  async function strikeLine(draw: Dice, isIt = (_: BasketLine) => true): Promise<void> {
    if (basket().length < 2) return
    const line = draw.pick(basket().flatMap((one, at) => (isIt(one) ? at : []))) ?? -1
    const [table, before] = [house.tableOf({ lines: basket() }), [...basket()]]
    const { id = '', itemId = '' } = before[line] ?? {}
    house.guests.mayGetBack(table)
    says(`strikes ${itemId} off ${table}`)
    if (!(await tap(`[data-action="decrease"][data-id="${line}"]`))) return
    writesDown(table, before, -1)
    writesDown(table, basket(), 1)
    house.met.add('struck off')
    const deviceId = page().client.envelope?.deviceId ?? ''
    const dish = shop.menu.find((one) => one.id === itemId)
    const costs = dish?.choose ? undefined : dish?.costs({ quantity: 1 } as SaleLine)
    if (house.sent.has(id)) struck.push({ itemId, costs, deviceId, from: clock.now(), by: who() })
  }
  async function strikes({ id, name = '' }: Ticket, draw: Dice): Promise<void> {
    if (!(await take(id))) return
    await strikeLine(draw)
    await save(name)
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
  async function fill(table: string, draw: Dice, menu = shop.menu): Promise<void> {
    writesDown(table, basket(), -1)
    const ordered = Array.from({ length: 1 + draw.below(3) }, () => draw.pick(menu))
    for (const { id, choose } of ordered)
      if (await tap(`[data-action="add-item"][data-id="${id}"]`)) await choose?.(person, draw)
    writesDown(table, basket(), 1)
    for (const { id = '' } of basket()) house.tables.set(id, table)
    says(`orders ${ordered.map(({ id }) => id)} for ${table}`)
  }
  async function order(draw: Dice): Promise<void> {
    const { tickets } = page().client.state
    const known = tickets.length > 1 && draw.chance(0.3) ? draw.pick(tickets) : null
    if (known && !(await take(known.id))) return
    if (!known) await clear()
    // What can't be put aside yet is no order of the next guests.
    if (!known && basket().length) return
    const table = known?.name ?? house.nextTable()
    await fill(table, draw)
    await save(table)
  }
  return { writesDown, clear, take, isTaken, joins, parts, strikeLine, strikes, serves, fill, order }
}
