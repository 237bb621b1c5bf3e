import { sum } from '../../shared/core/money.ts'
import type { Dice } from '../../shared/testing/random-day.ts'
import type { Cashier } from './cashier.ts'
import { amountIn } from './hand.ts'
import type { House } from './house.ts'
import { changeOfAll, isDue, rowsOf } from './payment-rows.ts'
import { aheadIn, coinOf } from './shop.ts'

/** Friends divide a bill, evenly or by what each of them had. */

const FRIENDS = 3

/** The guest at hand says how they pay. */
type PaysWith = (way: string, table: string, draw: Dice) => Promise<void>

export function createDividing(house: House, cashier: Cashier, paysWith: PaysWith) {
  const { tap, read, amount } = cashier
  const [coin, ahead] = [coinOf(house.shop), aheadIn(house.shop)]

  /** That of a friend who pays in cash is among their notes. */
  const tip = () => amountIn(/Tip ?(Rp [\d.]+)/.exec(read('#pay-summary'))?.[1] ?? '')

  /** Equal but for small coins. */
  const isEven = (shares: readonly number[]): boolean =>
    [shares, ...shares.map((share, at) => shares.with(at, share - tip()))].some(
      (some) => Math.max(...some) - Math.min(...some) < 2 * coin + FRIENDS,
    )

  /** Equal shares, or what one of them had. Those who have their card or cash at hand say so at once. */
  async function divides(table: string, by: 'equal' | 'items', draw: Dice): Promise<void> {
    const bill = read('.pay-headline')
    if (!(await tap('[data-action="split-open"]'))) return
    await tap(`#split-sheet [data-action="split-mode"][data-id="${by}"]`)
    if (by === 'items') await tap('#split-sheet [data-action="split-step"][data-step="1"]')
    // What three can't divide is the last one's.
    else await tap('#split-sheet [data-action="split-count"][data-step="1"]')
    // A till may die in their hands.
    if (!(await tap('[data-action="split-apply"]'))) return
    await tap('[data-action="split-back"]')
    house.met.add(`divided by ${by}`)
    const says = (id = '') => tap(`[data-action="pay-row"][data-id="${id}"]`)
    const guests = rowsOf(cashier).filter(isDue)
    for (const { id, way, isActive } of guests) {
      // Whoever pays by card as the one before has a slip of their own.
      if (isActive || (way !== 'card' && draw.chance(0.6))) continue
      await says(id)
      await paysWith(draw.pick(['cash', 'card', 'terminal']), table, draw)
      house.met.add('several ways')
    }
    await says(guests.find(({ isActive }) => isActive)?.id)
    addsUp(table)
    // Whoever pays for certain dishes had said so before, and may leave one payment more for the rest of them.
    const friends = guests.flatMap(({ id }) => (read(`[data-row="${id}"] .pay-part`) ? [] : id))
    const shares = rowsOf(cashier).flatMap(({ id, amount }) => (friends.includes(id) ? amount : []))
    // Others may have paid some of it meanwhile.
    const isSame = read('.pay-headline') === bill
    if (by === 'equal' && isSame && shares.length === FRIENDS && !isEven(shares))
      house.fault('equal shares differ', `${table}: ${shares}`)
  }

  /** What all of them are asked for is what the sheet says is left of their bill, but for small coins. */
  function addsUp(table: string): void {
    const left = /· Rp ([\d.]+) left/.exec(read('.pay-headline'))?.[1] ?? read('.checkout-total')
    const rows = rowsOf(cashier)
    // More of it may be there than it is by now.
    const there = sum(rows, (row) => (row.isThere ? row.amount : 0))
    const handed = sum(rows, (row) => (row.way === ahead ? 0 : row.amount))
    const together = handed - changeOfAll(cashier, rows) + amount('.pay-left')
    if (
      left &&
      [0, tip()].every((more) => Math.abs(together - more - Math.max(there, amountIn(left))) >= coin * rows.length)
    )
      house.fault('divided into something else', `${table}: ${left}, and not ${JSON.stringify(rows)}`)
  }
  return divides
}
