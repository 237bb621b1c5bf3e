import { resolveObjectURL } from 'node:buffer'
import { PIN } from '../../server/testing.ts'
import { parseCSV } from '../../shared/core/csv.ts'
import { sum } from '../../shared/core/money.ts'
import { pages } from './clock.ts'
import type { Doing } from './doings.ts'
import { amountIn, createHand, words } from './hand.ts'
import type { House } from './house.ts'
import { MANAGER, roomIn } from './shop.ts'
import { createTill, type TillPage } from './till.ts'

/** Somebody with a till of their own. They tap what stands on it, and leave whatever is open as its own buttons offer. */

const SECOND = 1_000
const BLINK_MS = 100
/** Asks a terminal for no more. */
const STOPS = '.pay-screen [data-pay-attempt="cancel"]'
const SUBMIT = '#modal-form button[type=submit]'

export async function createAtTill(house: House, name: string) {
  const { clock, note, shop } = house
  const till = createTill(clock, house.newLine())
  let page: TillPage = till.open()
  house.tills.push(() => page)
  const hand = createHand(clock, () => page)
  const { see, tap, type, read } = hand
  const isWaiter = shop.devices.get(name) === 'waiter'
  /** Who works here now: a colleague may stand in for a moment. */
  let who = name
  /** What they look at before they make room for somebody: what came until then is theirs. */
  const lastLooks: Array<() => void> = []
  const says = (text: string) => note(`${name} ${text}`)
  const basket = () => page.client.page.basket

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
    const of = /drawer of (\w+)|from (\w+)’s drawer/.exec(text)?.slice(1).find(Boolean)
    return page.client.state.shifts.findLast(({ staffId }) => staffId === of) ?? page.client.currentShift()
  }

  /** As a sheet says that it goes back, way by way: to a card, a balance or an account too. Slips may be those of another shift. */
  function getsBack(table: string, ways: string, customerId?: string | null, ofSlips?: string | null): void {
    const drawer = drawerIn(ways)
    for (const [, name = '', back = ''] of ways.matchAll(/(Cash|QRIS|EDC|Terminal) ?(Rp [\d.]+)/g)) {
      const way = name === 'EDC' ? 'card' : name.toLowerCase()
      house.guests.pay(
        table,
        way,
        -amountIn(back),
        way === 'cash' ? drawer?.id : (ofSlips ?? page.client.currentShift()?.id),
      )
    }
    // Whoever has taken over what stood on a room owes less, and not that room.
    const taken = [...ways.matchAll(/off the bill of (.+?): (Rp [\d.]+)/g)]
    for (const [, payer = '', back = ''] of taken) house.guests.keeps(roomIn(payer) ?? payer, amountIn(back))
    let offOthers = sum(taken, ([, , back = '']) => amountIn(back))
    for (const [text, name = '', back = ''] of ways.matchAll(
      /(\*{4}\w+|Prepaid balance|Deposit|Tab|Room) ?(?:\(.*?\))? ?(Rp [\d.]+)/g,
    )) {
      const way = { 'Prepaid balance': 'value:prepaid', Deposit: 'value:deposit', Tab: 'tab', Room: 'tab' }[name]
      const theirs = roomIn(text) ? Math.min(offOthers, amountIn(back)) : 0
      offOthers -= theirs
      house.guests.keeps(roomIn(text) ?? (way ? `${way} ${customerId}` : name), amountIn(back) - theirs)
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
    for (const look of lastLooks) look()
    await tap('[data-action="lock-device"]')
    // While a payment waits for its answer, nobody else gets there.
    if (!see('[data-pin-confirm]')) return
    says(`makes room for ${person}`)
    who = person
    await takesOver(unlock)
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
  /** Money that lies on a payment page has yet to pay its table: it does so in the shift of whoever is here then. */
  async function takesOver(begins: () => Promise<unknown>): Promise<void> {
    const { payments, client, kept } = page
    const [open, refused] = [kept(), JSON.stringify(client.envelope?.rejected ?? [])]
    const waiting = [...payments].flatMap(([id, sale]) => {
      const isDone = house.bookedAs({ known: [id, sale] }, client.state) || refused.includes(id)
      return open.includes(id) && !isDone ? id : []
    })
    await begins()
    house.guests.finishes(waiting, client.currentShift()?.id)
  }
  /** In place of the goods, where nobody sells without one. */
  /** The sheet that asks for it is open. */
  async function beginsShift(): Promise<void> {
    await type('#modal-form [name="startingCash"]', house.float)
    await takesOver(() => tap(SUBMIT))
  }
  async function opensShift(): Promise<void> {
    await leave()
    await goTo('shifts')
    await tap('[data-action="open-shift"]')
    await beginsShift()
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
  /** What it says in passing, or on the receipt at hand, is heard, and cash that it tells to give back is given back. */
  function hear(): void {
    const said = page.isAlive ? [...page.document.querySelectorAll('.toast-text, [data-receipt-news]')] : []
    const texts = [...new Set(said.map(words))].filter(Boolean)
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

  /** Confirms a sheet. Why it is done, and who agrees, is asked on the way: for cash that goes out beside a bill, on its own. */
  async function confirm(button = SUBMIT, isForBill = true): Promise<Doing> {
    const deviceId = page.client.envelope?.deviceId ?? ''
    /** A manager who is asked to agree may cover it already: that holds for the bill that they saw, and for whoever asked them. */
    function billAtHand(): Pick<Doing, 'bill' | 'agreed'> {
      if (!isForBill || !page.document.querySelector('#payment-rows')) return {}
      const { currentTicket, ticketRevision, ticketVersion, saleId } = page.client.page
      const bill = JSON.stringify([currentTicket ?? saleId, ticketVersion ?? ticketRevision, basket()])
      const before = house.doings.findLast((one) => one.deviceId === deviceId && one.bill === bill && one.by === who)
      return { bill, agreed: before?.agreed }
    }
    const done: Doing = { deviceId, from: clock.now(), by: who, ...billAtHand() }
    house.doings.push(done)
    await tap(button)
    if (await tap('[name="reasonId"]')) await tap(SUBMIT)
    // Whoever is nearer.
    const near = [MANAGER, 'owner']
    for (const person of clock.now() % 2 ? near : near.reverse()) {
      if (!(await tap(`#approval-root [data-pin-person="${person}"]`))) continue
      await type('[data-pin-input]', PIN)
      done.agreed = person
      const asked = read('#approval-root .modal-body')
      done.back = amountIn(/^Refund · (Rp [\d.]+)/.exec(asked)?.[1] ?? '')
      says(`has ${person} agree to: ${asked.slice(0, 60)}`)
      await tap('[data-pin-confirm]')
    }
    // A payment asks for their word as it opens.
    if (!done.bill) Object.assign(done, { ...billAtHand(), ...(done.agreed && { agreed: done.agreed }) })
    hear()
    return done
  }

  // ---------- sheets ----------

  async function leave(): Promise<void> {
    const ways = [
      '[data-approval-close], [data-pay-list="close"]',
      '#modal-root [data-action="new-sale"]',
      '#modal-root [data-action="leave-modal"], #modal-root [data-leave]',
      STOPS,
      '#modal-root [data-back], #modal-root [data-action="close-shift-edit"]',
      '#modal-root [data-action="close-modal"]',
    ]
    let last: string | undefined
    for (let turn = 0; turn < 8 && see('#modal-root *, #approval-root, #pay-exceptions-sheet'); turn++) {
      if (/(Leave payment|Discard)$/.test(read(SUBMIT)) && (await tap(SUBMIT))) continue
      last = ways.find((one) => see(one))
      if (!last || !(await tap(last))) break
    }
    // A terminal's answer may take longer than anybody's patience, or come at last.
    const isStuck = page.isAlive && last !== STOPS && !see('.pay-screen') && see('#modal-root *, #approval-root')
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

  await begin()
  return {
    name,
    ...hand,
    basket,
    page: () => page,
    who: () => who,
    says,
    takesCash,
    movements,
    getsBack,
    confirm,
    awake,
    unlock,
    beginsShift,
    opensShift,
    opensOffice,
    saves,
    changesTo,
    lastLooks,
    dies,
    losesNetwork,
    leave,
    goTo,
    pettyCash,
  }
}
export type AtTill = Awaited<ReturnType<typeof createAtTill>>
