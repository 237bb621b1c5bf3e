import { PIN } from '../../server/testing.ts'
import { pages } from './clock.ts'
import { amountIn, createHand, words } from './hand.ts'
import type { House } from './house.ts'
import { MANAGER, PEOPLE } from './shop.ts'
import { createTill, type TillPage } from './till.ts'

/** Somebody with a till of their own. They tap what stands on it, and leave whatever is open as its own buttons offer. */

const SECOND = 1_000
const BLINK_MS = 100
/** In each drawer, before anybody pays. */
export const FLOAT = 1_000_000
export const SUBMIT = '#modal-form button[type=submit]'

/** Out of a sheet, by the first of them that is there. */
const WAYS_OUT = [
  '[data-approval-close], [data-pay-list="close"]',
  '#modal-root [data-action="new-sale"]',
  '#modal-root [data-action="leave-modal"], #modal-root [data-leave]',
  '.pay-screen [data-pay-attempt="cancel"]',
  '#modal-root [data-back], #modal-root [data-action="close-shift-edit"]',
  '#modal-root [data-action="close-modal"]',
]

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
  const says = (text: string) => note(`${name} ${text}`)
  const basket = () => page.client.page.basket

  /** Into the drawer that the till names, or else the one at hand; or out of it. */
  function takesCash(table: string, amount: number, told = ''): void {
    const [, keeper] = /drawer of (\w+)/.exec(told) ?? []
    const named = page.client.state.shifts.findLast(({ staffId }) => staffId === keeper)
    house.guests.pay(table, 'cash', amount, (named ?? page.client.currentShift())?.id)
  }

  /** Whatever this till has booked about money, by its ids. What the shop refuses at once had moved all the same. */
  function bookings(): unknown[] {
    const { state, envelope } = page.client
    const { sales, cashMovements, ticketPayments = [], valueReceipts = [], accountPayments = [] } = state
    const rows: ReadonlyArray<{ id?: string; deviceId?: string }> = [
      ...sales,
      ...cashMovements,
      ...ticketPayments,
      ...(valueReceipts as readonly object[]),
      ...accountPayments,
    ]
    const refused = envelope?.rejected?.filter(({ sale, part }) => sale ?? part) ?? []
    const own = rows.filter(({ deviceId }) => deviceId === envelope?.deviceId)
    return [...own.map(({ id }) => id), ...refused.map(({ command }) => command.data.id)]
  }

  async function signsIn(): Promise<void> {
    await tap(`[data-pin-person="${who}"]`)
    await type('[data-pin-input]', PIN)
    await tap('[data-pin-confirm]')
  }
  async function unlock(): Promise<void> {
    while (!see('button')) await clock.pause(BLINK_MS)
    for (let turn = 0; turn < 3 && see('[data-pin-confirm]') && !see('#modal-root .modal'); turn++) await signsIn()
  }
  async function changesTo(person: string): Promise<void> {
    await tap('[data-action="lock-device"]')
    // While a payment waits for its answer, nobody else gets there.
    if (!see('[data-pin-confirm]')) return
    says(`makes room for ${person}`)
    who = person
    await unlock()
  }
  /** Whoever has a till comes back to it, whoever stood in. */
  async function comesBack(): Promise<void> {
    await leave()
    if (who !== name) await changesTo(name)
    await unlock()
  }
  /** With a code from the office. */
  async function enrolls(): Promise<void> {
    await tap('[data-action="enroll-code-entry"]')
    const profile = shop.devices.get(name)
    const { code } = await house.ask('POST /api/devices/enroll-code', { storeId: 'main', ...(profile && { profile }) })
    await type('#modal-root input', String(code))
    await tap(SUBMIT)
    while (!see('[data-pin-confirm]') || see('#modal-root .modal')) await clock.pause(BLINK_MS)
  }
  /** With the key that the server printed. Whoever works there takes over from the owner. */
  async function connects(): Promise<void> {
    await type('#login-form [name="token"]', house.ownerKey)
    await tap('#login-form [type=submit]')
    while (!see('[data-action="switch-staff"]')) await clock.pause(BLINK_MS)
    await tap('[data-action="switch-staff"]')
    await signsIn()
  }
  async function begin(): Promise<void> {
    await unlock()
    const isFirstTill = name === PEOPLE.find((person) => !shop.devices.has(person))
    await (isFirstTill && !shop.isPlain ? connects() : enrolls())
    await unlock()
    if (!isWaiter) await opensShift()
    void listen()
  }
  async function opensShift(): Promise<void> {
    await leave()
    await goTo('shifts')
    await tap('[data-action="open-shift"]')
    await type('#modal-form [name="startingCash"]', FLOAT)
    await tap(SUBMIT)
    await leave()
    await goTo('pos')
  }
  /** Between two guests: what its page remembered is gone, and its disk is as it was. */
  async function dies(ms: number): Promise<void> {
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
  /** What the till says in passing, or on the receipt at hand, is heard, and cash that it tells to give back is given back. */
  function hear(): void {
    const said = page.isAlive ? [...page.document.querySelectorAll('.toast-text, [data-receipt-news]')] : []
    const texts = [...new Set(said.map(words))].filter(Boolean)
    for (const text of texts.filter((one) => !told.includes(one))) {
      says(`hears: ${text}`)
      const [, table, amount = ''] = /^(\S+): its guests .*Give (Rp [\d.]+) back in cash/.exec(text) ?? []
      const sale = house.state().sales.find((row) => row.type === 'SALE' && `#${row.number}` === table)
      if (table) takesCash(house.tables.get(sale?.id ?? '') ?? table, -amountIn(amount), text)
    }
    told = texts
  }
  async function listen(): Promise<void> {
    for (; ; await clock.pause(2 * SECOND)) hear()
  }

  /** Confirms a sheet. Why it is done, and who agrees, is asked on the way. */
  async function confirm(button = SUBMIT): Promise<void> {
    house.doings.push({ deviceId: page.client.envelope?.deviceId ?? '', from: clock.now(), by: who })
    await tap(button)
    if (await tap('[name="reasonId"]')) await tap(SUBMIT)
    for (const person of [MANAGER, 'owner']) {
      if (!(await tap(`#approval-root [data-pin-person="${person}"]`))) continue
      await type('[data-pin-input]', PIN)
      says(`has ${person} agree to: ${read('#approval-root .modal-body').slice(0, 60)}`)
      await tap('[data-pin-confirm]')
    }
    hear()
  }
  /** Does something about money, and tells whether the till has booked it. */
  async function books(work: () => Promise<unknown> = confirm): Promise<boolean> {
    const before = bookings()
    await work()
    return bookings().some((id) => !before.includes(id))
  }

  async function leave(): Promise<void> {
    const isOpen = () => see('#modal-root *, #approval-root, #pay-exceptions-sheet')
    for (let turn = 0; turn < 8 && isOpen(); turn++) {
      if (/(Leave payment|Discard)$/.test(read(SUBMIT)) && (await tap(SUBMIT))) continue
      const way = WAYS_OUT.find((one) => see(one))
      if (!way || !(await tap(way))) break
    }
    // A terminal's answer may take longer than anybody's patience.
    if (isOpen() && !see('.pay-screen')) house.fault('no way on', read('body').slice(-600))
  }
  const goTo = (key: string) => tap(`[data-action="navigate"][data-id="${key}"]`)

  await begin()
  return {
    name,
    isWaiter,
    ...hand,
    basket,
    page: () => page,
    says,
    takesCash,
    confirm,
    books,
    comesBack,
    opensShift,
    changesTo,
    dies,
    losesNetwork,
    leave,
    goTo,
  }
}
export type AtTill = Awaited<ReturnType<typeof createAtTill>>
