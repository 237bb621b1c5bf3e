import { resolveObjectURL } from 'node:buffer'
import { PIN } from '../../server/testing.ts'
import { parseCSV } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import type { BasketLine, SaleLine } from '../../shared/sale/rows.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { pages } from './clock.ts'
import type { Doing, Lost } from './doings.ts'
import { amountIn, createHand, words } from './hand.ts'
import type { House } from './house.ts'
import { MANAGER } from './shop.ts'
import { createTill, type TillPage } from './till.ts'

/** Somebody with a till of their own. They tap what stands on it, and leave whatever is open as its own buttons offer. */

const SECOND = 1_000
const BLINK_MS = 100
const SUBMIT = '#modal-form button[type=submit]'
/** Where stations cook, an order is saved and sent at once. */
const SEND = '[data-action="production-save-send"]'

export async function createCashier(house: House, name: string) {
  const { clock, note, shop } = house
  const till = createTill(clock, house.newLine())
  let page: TillPage = till.open()
  house.tills.push(() => page)
  const hand = createHand(clock, () => page)
  const { see, tap, type, read } = hand
  const isWaiter = shop.devices.get(name) === 'waiter'
  /** Who works here now: a colleague may stand in for a moment. */
  let who = name
  const says = (text: string) => note(`${name} ${text}`)

  /** Into the drawer that this till counts on, or out of it. */
  const takesCash = (table: string, amount: number, shift = page.client.currentShift()) =>
    house.guests.pay(table, 'cash', amount, shift?.id)

  /** What this till put into its drawer or took out of it, beside sales. */
  const movements = (): number => {
    const { state, envelope } = page.client
    return state.cashMovements.filter(({ deviceId }) => deviceId === envelope?.deviceId).length
  }

  /** That which a text names, or the one at hand. */
  function drawerIn(text: string) {
    const [, of] = /drawer of (\w+)/.exec(text) ?? []
    return page.client.state.shifts.findLast(({ staffId }) => staffId === of) ?? page.client.currentShift()
  }

  /** As a sheet says that it goes back, way by way: to a card, a balance or an account too. */
  function getsBack(table: string, ways: string, customerId?: string | null): void {
    const drawer = drawerIn(ways)
    for (const [, name = '', back = ''] of ways.matchAll(/(Cash|QRIS|EDC|Terminal) ?(Rp [\d.]+)/g)) {
      const way = name === 'EDC' ? 'card' : name.toLowerCase()
      house.guests.pay(table, way, -amountIn(back), (way === 'cash' ? drawer : page.client.currentShift())?.id)
    }
    for (const [, name = '', back = ''] of ways.matchAll(
      /(\*{4}\w+|Prepaid balance|Deposit|Tab) ?(?:\(.*?\))? ?(Rp [\d.]+)/g,
    )) {
      const way = { 'Prepaid balance': 'value:prepaid', Deposit: 'value:deposit', Tab: 'tab' }[name]
      house.guests.keeps(way ? `${way} ${customerId}` : name, amountIn(back))
    }
  }

  // ---------- the till itself ----------

  /** A till that has died stands there again some time. */
  async function awake(): Promise<void> {
    while (!see('button')) await clock.pause(BLINK_MS)
  }
  async function unlock(): Promise<void> {
    await awake()
    for (let turn = 0; turn < 3 && see('[data-pin-confirm]') && !see('#modal-root .modal'); turn++) {
      await tap(`[data-pin-person="${who}"]`)
      await type('[data-pin-input]', PIN)
      await tap('[data-pin-confirm]')
    }
  }
  /** Whoever was here before has left the page as they found it. */
  async function changesTo(person: string): Promise<void> {
    await tap('[data-action="lock-device"]')
    // While a payment waits for its answer, nobody else gets there.
    if (!see('[data-pin-confirm]')) return
    says(`makes room for ${person}`)
    who = person
    await unlock()
  }
  async function begin(): Promise<void> {
    await unlock()
    await tap('[data-action="enroll-code-entry"]')
    await type('#modal-root input', await house.setupCode(name))
    await tap(SUBMIT)
    while (!see('[data-pin-confirm]') || see('#modal-root .modal')) await clock.pause(BLINK_MS)
    await unlock()
    await opensShift()
    const { requireShift } = page.client.state.settings
    if (requireShift && !isWaiter && !page.client.currentShift())
      throw new Error(`${name} has no shift: ${read('body')}`)
    void listen()
  }
  /** In place of the goods, where nobody sells without one. */
  async function opensShift(): Promise<void> {
    await goTo('shifts')
    await tap('[data-action="open-shift"]')
    await type('#modal-form [name="startingCash"]', house.float)
    await tap(SUBMIT)
    // Slips that lie on a payment page have yet to pay their table: they do so in this shift.
    const open = page.kept()
    const isThere = (id: string) => page.payments.has(id) && open.includes(id)
    const waiting = house.guests.slips.filter((slip) => !house.bookedAs(slip, page.client.state))
    const slips = waiting.flatMap(({ known }) => known.filter(isThere))
    house.guests.finishes(slips, page.client.currentShift()?.id)
    await leave()
    await goTo('pos')
  }
  /** The pages for those who run the shop. Whoever goes there leaves the till. */
  async function opensOffice(): Promise<void> {
    page.isAlive = false
    who = name
    page = till.open('console')
    await unlock()
  }
  /** The file that a button saves: each row by the names of its columns. */
  async function saves(button: string): Promise<Array<Record<string, string>>> {
    const { length } = page.files
    const isSaved = await hand.opens(button, () => page.files.length > length)
    const file = isSaved && resolveObjectURL(page.files.at(-1) ?? '')
    const [names = [], ...rows] = file ? parseCSV(await clock.during(file.text())) : []
    return rows.map((row) => Object.fromEntries(names.map((name, at) => [name, row[at] ?? ''])))
  }
  async function dies(ms: number): Promise<void> {
    if (!page.isAlive) return
    hear()
    says('has no battery left')
    page.isAlive = false
    await clock.pause(ms)
    page = till.open()
    await unlock()
  }
  /** The page hears of its network as a browser tells it. */
  async function losesNetwork(ms: number): Promise<void> {
    for (const on of [false, true]) {
      till.line.turn(on)
      says(on ? 'is on the network again' : 'loses the network')
      pages.run(page, () => page.window.dispatchEvent(new page.window.Event(on ? 'online' : 'offline')))
      await clock.pause(ms)
    }
  }
  let told: string[] = []
  /** What it says in passing is heard, and cash that it tells to give back is given back. */
  function hear(): void {
    const toasts = page.isAlive && page.document.getElementById('toasts')
    const texts = toasts ? [...toasts.querySelectorAll('.toast-text')].map(words) : []
    for (const text of texts.filter((one) => !told.includes(one))) {
      says(`hears: ${text}`)
      const [, table, amount = ''] = /^(\S+): its guests .*Give (Rp [\d.]+) back in cash/.exec(text) ?? []
      // A till that had died knows the receipt alone.
      const sale = house.state().sales.find((row) => row.type === 'SALE' && `#${row.number}` === table)
      if (table) takesCash(sale ? house.partyOf(sale.id) : table, -amountIn(amount), drawerIn(text))
    }
    told = texts
  }
  async function listen(): Promise<void> {
    for (; ; await clock.pause(SECOND / 2)) hear()
  }

  /** Confirms a sheet. Why it is done, and who agrees, is asked on the way. */
  async function confirm(button = SUBMIT): Promise<void> {
    const deviceId = page.client.envelope?.deviceId ?? ''
    // A manager who is asked to agree may cover it already.
    const { currentTicket, ticketVersion, saleId } = page.client.page
    const isPaying = page.document.querySelector('#payment-rows') !== null
    const bill = isPaying ? JSON.stringify([currentTicket ?? saleId, ticketVersion, basket()]) : undefined
    const before = house.doings.findLast((one) => one.deviceId === deviceId && one.bill === bill && one.by === who)
    // What somebody agreed to holds for the bill that they saw, and for whoever asked them.
    const agreed = bill ? before?.agreed : undefined
    const done: Doing = { deviceId, from: clock.now(), by: who, bill, agreed }
    house.doings.push(done)
    await tap(button)
    if (await tap('[name="reasonId"]')) await tap(SUBMIT)
    // Whoever is nearer.
    const near = [MANAGER, 'owner']
    for (const person of clock.now() % 2 ? near : near.reverse()) {
      if (!(await tap(`#approval-root [data-pin-person="${person}"]`))) continue
      await type('[data-pin-input]', PIN)
      done.agreed = person
      says(`has ${person} agree to: ${read('#approval-root .modal-body').slice(0, 60)}`)
      await tap('[data-pin-confirm]')
    }
  }

  // ---------- tables ----------

  async function leave(): Promise<void> {
    const ways = [
      '[data-approval-close], [data-pay-list="close"]',
      '#modal-root [data-action="new-sale"]',
      '#modal-root [data-action="leave-modal"], #modal-root [data-leave]',
      '.pay-screen [data-pay-attempt="cancel"]',
      '#modal-root [data-back], #modal-root [data-action="close-shift-edit"]',
      '#modal-root [data-action="close-modal"]',
    ]
    for (let turn = 0; turn < 8 && see('#modal-root *, #approval-root, #pay-exceptions-sheet'); turn++) {
      if (/(Leave payment|Discard)$/.test(read(SUBMIT)) && (await tap(SUBMIT))) continue
      const way = ways.find((one) => see(one))
      if (!way || !(await tap(way))) break
    }
    // A terminal's answer may take longer than anybody's patience.
    const isStuck = page.isAlive && !see('.pay-screen') && see('#modal-root *, #approval-root')
    if (isStuck) house.fault('no way on', read('body').slice(-600))
  }
  /** Cash for a guest whose slip no till knows. */
  async function pettyCash(table: string, amount: number): Promise<void> {
    await leave()
    // It leaves the drawer of a shift.
    if (!page.client.currentShift()) await opensShift()
    await goTo('shifts')
    await tap('[data-action="cash-move"]')
    await type('#modal-form [name="amount"]', amount)
    await type('#modal-form [name="note"]', table)
    const before = movements()
    await confirm()
    if (movements() > before) takesCash(table, -amount)
    else says(`could not hand out ${amount} of ${table}: ${read('#modal-root .modal')} ${read('#toasts')}`)
    await leave()
  }
  const goTo = (key: string) => tap(`[data-action="navigate"][data-id="${key}"]`)

  /** Off the table at hand, which isn't saved yet. */
  let struck: Lost[] = []
  /** What guests have told this till of the table at hand. */
  let said: ReturnType<typeof house.guests.orders> = []
  const basket = () => page.client.page.basket
  const writesDown = (table: string, lines: readonly BasketLine[], sign: 1 | -1) =>
    void said.push(...house.guests.orders(table, lines, sign))
  /** On calm evenings people leave a table to the colleague who is at it, and guests who have just paid or moved say so. */
  function isTaken(id: string): boolean {
    const dishes = ({ tickets }: Pick<typeof page.client.state, 'tickets'>) => findById(tickets, id)?.lines.length
    const isOld = dishes(house.state()) !== dishes(page.client.state)
    return (
      shop.isCalm && (isOld || house.tills.some((till) => till() !== page && till().client.page.currentTicket === id))
    )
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
    return !isTaken(id) && tap(`[data-action="load-ticket"][data-id="${id}"]`)
  }
  /** Two parties sit together from now on. */
  async function joins(draw: Dice): Promise<void> {
    await clear()
    await goTo('tickets')
    const tables = [...page.client.state.tickets]
    const two = [draw.pick(tables), draw.pick(tables)]
    if (two.some(({ id }) => isTaken(id)) || two[0] === two[1] || !(await tap('[data-action="merge-tickets"]'))) return
    for (const { id } of two) await tap(`#modal-form [name="ticket"][value="${id}"]`)
    says(`joins ${two.map(({ name }) => name)}: ${read('.merge-outcome')}`)
    // A colleague may have sat down to one of them meanwhile.
    if (two.some(({ id }) => isTaken(id))) return leave()
    await tap(SUBMIT)
    const [one = '', other = ''] = two.map(({ name }) => name)
    if (!see(SUBMIT)) {
      house.guests.join(one, other)
      for (const { id, name = '' } of two) house.tables.set(id, name)
      house.met.add('joined')
    }
    await leave()
  }
  /** Some of a party get a bill of their own. */
  async function parts(draw: Dice): Promise<void> {
    await clear()
    await goTo('tickets')
    const ticket = draw.pick(page.client.state.tickets.filter(({ lines }) => lines.length > 1))
    // A server that somebody else wrote asks both bills for the fee of one order.
    if (house.isPlain && findById(shop.state.orderTypes, ticket?.orderTypeId)?.fee) return
    if (!ticket || isTaken(ticket.id) || !(await tap(`[data-action="split-ticket"][data-id="${ticket.id}"]`))) return
    const [table, other] = [ticket.name ?? '', house.nextTable()]
    await tap('[data-action="ticket-split-step"][data-step="1"]')
    await type('#modal-form [name="name"]', other)
    says(`parts ${other} from ${table}`)
    house.guests.join(other, table)
    await tap(SUBMIT)
    if (!see(SUBMIT)) house.met.add('parted')
    await leave()
  }
  /** One dish less, perhaps after it was paid. */
  async function strikeLine(draw: Dice): Promise<void> {
    if (basket().length < 2) return
    const line = draw.below(basket().length)
    const [table, before] = [house.tableOf({ lines: basket() }), [...basket()]]
    const { id = '', itemId = '' } = before[line] ?? {}
    house.guests.mayGetBack(table)
    says(`strikes ${itemId} off ${table}`)
    if (!(await tap(`[data-action="decrease"][data-id="${line}"]`))) return
    writesDown(table, before, -1)
    writesDown(table, basket(), 1)
    house.met.add('struck off')
    const deviceId = page.client.envelope?.deviceId ?? ''
    const dish = shop.menu.find((one) => one.id === itemId)
    const costs = dish?.choose ? undefined : dish?.costs({ quantity: 1 } as SaleLine)
    if (house.sent.has(id)) struck.push({ itemId, costs, deviceId, from: clock.now(), by: who })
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
    return page.client.page.customerId === customerId
  }
  /** Guests say what they want. */
  async function fill(table: string, draw: Dice, menu = shop.menu): Promise<void> {
    writesDown(table, basket(), -1)
    const ordered = Array.from({ length: 1 + draw.below(3) }, () => draw.pick(menu))
    for (const { id, choose } of ordered)
      if (await tap(`[data-action="add-item"][data-id="${id}"]`)) await choose?.(cashier, draw)
    writesDown(table, basket(), 1)
    for (const { id = '' } of basket()) house.tables.set(id, table)
    says(`orders ${ordered.map(({ id }) => id)} for ${table}`)
  }
  async function order(draw: Dice): Promise<void> {
    const { tickets } = page.client.state
    const known = tickets.length > 1 && draw.chance(0.3) ? draw.pick(tickets) : null
    if (known && !(await take(known.id))) return
    if (!known) await clear()
    // What can't be put aside yet is no order of the next guests.
    if (!known && basket().length) return
    const table = known?.name ?? house.nextTable()
    await fill(table, draw)
    await save(table)
  }

  const cashier = {
    name,
    ...hand,
    basket,
    page: () => page,
    says,
    takesCash,
    movements,
    getsBack,
    confirm,
    awake,
    unlock,
    opensShift,
    writesDown,
    opensOffice,
    saves,
    changesTo,
    who: () => who,
    dies,
    losesNetwork,
    leave,
    goTo,
    clear,
    take,
    isTaken,
    joins,
    parts,
    strikeLine,
    strikes,
    pettyCash,
    serves,
    fill,
    order,
  }
  await begin()
  return cashier
}
export type Cashier = Awaited<ReturnType<typeof createCashier>>
