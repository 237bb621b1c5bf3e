import type { Dice } from '../../shared/testing/random-day.ts'
import { isSettled } from '../../web/device/envelope.ts'
import { type AtTill, SUBMIT } from './at-till.ts'
import { amountIn, words } from './hand.ts'
import type { House } from './house.ts'
import type { Paying } from './paying.ts'
import { WAYS } from './shop.ts'
import type { Tables } from './tables.ts'

/** Money goes back: for what guests return, and where the tills' own lists say so. People do what stands there, and ask nobody else. */

export function createGivingBack(house: House, cashier: AtTill & Tables & Paying) {
  const { guests } = house
  const { page, tap, type, read, see, says, clear, goTo, leave, books, paysOut, getsBack } = cashier

  /** Guests come back with a receipt, and what they had goes back, or some of it. */
  async function refund(draw: Dice): Promise<void> {
    if (!(await clear())) return
    await goTo('sales')
    const sale = draw.pick(page().client.state.sales.filter(({ type }) => type === 'SALE'))
    if (!sale || !(await tap(`[data-action="receipt"][data-id="${sale.id}"]`))) return
    // Some of them were rung up wrongly, and undone as if nobody had sold anything.
    const isUndone = draw.chance(0.3) && (await tap('[data-action="void-sale"]'))
    if (isUndone || (await tap('[data-action="refund-sale"]'))) {
      if (!isUndone && draw.chance(0.5)) await tap('[data-action="refund-all"]')
      else if (!isUndone) await type('#modal-form [name="refund-0"]', 1)
      const ways = read('[data-refund-back]')
      says(`refunds ${sale.id}: ${ways}`)
      if (await books()) {
        getsBack(house.tables.get(sale.id) ?? '?', ways, sale.customerId)
        house.met.add(isUndone ? 'undone' : 'refunded')
      }
    }
    await leave()
  }

  /** What a till offers for a change that the shop refused. What was refused again is kept. */
  async function settleRefusals(isAgain: boolean): Promise<void> {
    const open = () => page().client.envelope?.rejected?.filter((row) => !isSettled(row)) ?? []
    for (const { id, command, part } of open()) {
      await leave()
      await tap('[data-action="sync-status"]')
      says(`reads of refusals: ${read('#modal-root .modal')}`)
      const button = (name: string) => `[data-action="sync-${name}"][data-id="${id}"]`
      const box = words(see(button('money-resolve'))?.closest('.money-box') ?? null)
      const [taken, given] = ['taken', 'given back'].map((how) =>
        amountIn(new RegExp(`Money ${how}: (Rp [\\d.]+)`).exec(box)?.[1] ?? ''),
      ) as [number, number]
      const { ticketId, saleId, customerId, id: own } = command.data
      const named = [own, saleId, ticketId, part?.ticketId, customerId].find((one) => house.tables.has(String(one)))
      const table = house.tables.get(String(named)) ?? guests.whoHad(taken || given)
      if (see(button('money-cash'))) await paysOut(table, button('money-cash'))
      else if (await tap(`${button('money-resolve')}[data-how="returned"]`)) {
        // It lies in the drawer of whoever took it, whom the list names. What a refused refund gave out, its guest hands over again.
        guests.pay(table, 'cash', given - taken, String(command.data.shiftId))
      } else {
        const ways = isAgain ? ['keep'] : ['retry', 'approve', 'resign', 'keep']
        await tap(button(ways.find((name) => see(button(name))) ?? ''))
        await tap(SUBMIT)
      }
    }
    await leave()
  }

  /** Money without a receipt goes back to whose it is, at any till. */
  async function settleList(): Promise<void> {
    for (let turn = 0; turn < 12; turn++) {
      await leave()
      if (!(await tap('[data-action="pay-exceptions"]'))) return
      await house.clock.pause(500)
      says(`reads the list: ${read('#pay-exceptions-sheet')}`)
      const button = see('[data-pay-list="send-back"], [data-pay-list="pay-out"]')
      const row = words(button?.closest('.left-ways')?.previousElementSibling ?? null)
      const back = amountIn(words(button ?? null))
      const [, table = '?'] = new RegExp(`^(?:${Object.keys(WAYS).join('|')})([A-Z]\\w*) · `).exec(row) ?? []
      const { payList, id } = button?.dataset ?? {}
      const way = `[data-pay-list="${payList}"][data-id="${id}"]`
      if (payList === 'pay-out') await paysOut(table, way)
      else if (await tap(way)) guests.pay(table, 'terminal', -back)
      else if (!(await tap('[data-pay-list="consult"]'))) return
    }
  }
  return { refund, settleRefusals, settleList }
}
