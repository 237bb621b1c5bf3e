import { PIN } from '../../server/testing.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import { pages } from './clock.ts'
import { amountIn, createHand, words } from './hand.ts'
import type { House } from './house.ts'
import { createTill, type TillPage } from './till.ts'

/** Somebody with a till of their own. They tap what stands on it, and leave whatever is open as its own buttons offer. */

const SECOND = 1_000
const SUBMIT = '#modal-form button[type=submit]'

export async function createCashier(house: House, name: string) {
  const { clock, note, dishes } = house
  const till = createTill(clock, house.newLine())
  let page: TillPage = till.open()
  const hand = createHand(clock, () => page)
  const { see, tap, type, read } = hand
  const says = (text: string) => note(`${name} ${text}`)

  // ---------- the till itself ----------

  async function unlock(): Promise<void> {
    for (let turn = 0; turn < 50 && !see('button'); turn++) await clock.pause(100)
    for (let turn = 0; turn < 3 && see('[data-pin-confirm]') && !see('#modal-root .modal'); turn++) {
      await tap(`[data-pin-person="${name}"]`)
      await type('[data-pin-input]', PIN)
      await tap('[data-pin-confirm]')
    }
  }
  async function begin(): Promise<void> {
    await unlock()
    await tap('[data-action="enroll-code-entry"]')
    await type('#modal-root input', await house.setupCode())
    await tap(SUBMIT)
    await clock.pause(SECOND)
    await unlock()
    await type('main input', house.float)
    await tap('main form button[type=submit]')
    if (!page.client.currentShift()) throw new Error(`${name} has no shift: ${read('body')}`)
    void listen()
  }
  async function dies(): Promise<void> {
    if (!page.isAlive) return
    says('has no battery left')
    page.isAlive = false
    await clock.pause(5 * SECOND)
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
  /** What it says in passing is heard, and cash that it tells to give back is given back. */
  async function listen(): Promise<void> {
    for (let told: string[] = []; ; await clock.pause(SECOND / 2)) {
      const texts = page.isAlive ? [...page.document.querySelectorAll('#toasts .toast-text')].map(words) : []
      for (const text of texts.filter((one) => !told.includes(one))) {
        says(`hears: ${text}`)
        const [, table, amount = ''] = /^(\S+): its guests .*Give (Rp [\d.]+) back in cash/.exec(text) ?? []
        if (table) house.guests.pay(table, 'cash', -amountIn(amount))
      }
      told = texts
    }
  }

  // ---------- tables ----------

  async function leave(): Promise<void> {
    const ways = [
      '#modal-root [data-action="new-sale"]',
      '#modal-root [data-action="leave-modal"], #modal-root [data-leave]',
      '.pay-screen [data-pay-attempt="cancel"]',
      '#modal-root [data-back]',
      '#modal-root [data-action="close-modal"]',
    ]
    for (let turn = 0; turn < 8 && see('#modal-root *'); turn++) {
      if (/Leave payment$/.test(read(SUBMIT)) && (await tap(SUBMIT))) continue
      const way = ways.find((one) => see(one))
      if (!way || !(await tap(way))) return
    }
  }
  const goTo = (key: string) => tap(`[data-action="navigate"][data-id="${key}"]`)

  /** Puts aside what is at hand. */
  async function clear(): Promise<void> {
    await leave()
    await goTo('pos')
    for (const way of ['save-ticket', 'clear-basket']) {
      if (!page.client.page.basket.length) return
      await tap(`[data-action="${way}"]`)
      await tap(SUBMIT)
      await leave()
    }
  }
  async function take(id: string): Promise<boolean> {
    await clear()
    await goTo('tickets')
    return tap(`[data-action="load-ticket"][data-id="${id}"]`)
  }
  async function order(draw: Dice): Promise<void> {
    const { tickets } = page.client.state
    const known = tickets.length > 1 && draw.chance(0.3) ? draw.pick(tickets) : null
    if (known && !(await take(known.id))) return
    if (!known) await clear()
    const ordered = Array.from({ length: 1 + draw.below(3) }, () => draw.pick(dishes))
    for (const id of ordered) await tap(`[data-action="add-item"][data-id="${id}"]`)
    await tap('[data-action="save-ticket"]')
    const table = known?.name ?? house.nextTable()
    if (!known) await type('#modal-root [name="name"]', table)
    says(`orders ${ordered} for ${table}`)
    await tap(SUBMIT)
    await leave()
  }

  await begin()
  return { name, ...hand, page: () => page, says, unlock, dies, losesNetwork, leave, goTo, clear, take, order }
}
export type Cashier = Awaited<ReturnType<typeof createCashier>>
