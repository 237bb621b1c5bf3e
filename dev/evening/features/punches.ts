/*
 * Sells regulars a card that holds ten coffees, lets them pay with it, and checks how many the
 * till says are left. `opens` puts the card on the menu as the item `ten`, `sellsCard` sells it,
 * and `usesCard` orders coffee for somebody whose card this till knows, or sells one where it
 * knows none. `reads` then works out each customer's remaining coffees from the booked sales and
 * refunds, and compares them with the customer's page.
 */
import { sum } from '../../../shared/core/money.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import { item } from '../../../shared/testing/shop.ts'
import type { Fault } from '../books.ts'
import type { Feature, Person } from '../feature.ts'
import { amountIn } from '../hand.ts'

/** Regulars pay for ten coffees at once, and take one each time. */

const USES = 10
const PRICE = 200_000

async function sellsCard({ house, cashier, paying }: Person, draw: Dice): Promise<void> {
  const { clear, basket, serves, tap } = cashier
  const { id } = draw.pick(house.shop.state.customers)
  await clear()
  if (basket().length || !(await serves(id))) return
  const party = house.nextTable()
  await tap('[data-action="add-item"][data-id="ten"]')
  await tap('#modal-form button[type=submit]')
  for (const { id = '' } of basket()) house.tables.set(id, party)
  await paying.settles(party, draw, false)
  house.met.add('punch card sold')
}

/** They come for some of them, and may have something else as well. */
async function usesCard(person: Person, draw: Dice): Promise<void> {
  const { house, cashier, paying } = person
  const { clear, basket, fill, serves, tap, read, says } = cashier
  // Of a card that was sold a moment ago, this till may not know yet.
  const { valueReceipts: known } = cashier.page().client.state
  // One entry for each card sold, so a customer with two cards is drawn twice as often. Cards that
  // are used up stay in the list.
  const cards = known?.flatMap((row) => (row.type === 'VALUE_SALE' && row.units ? row : []))
  const { customerId = '' } = draw.pick(cards ?? []) ?? {}
  if (!customerId) return sellsCard(person, draw)
  await clear()
  if (basket().length) return undefined
  const party = house.nextTable()
  // The card is good for the item `coffee` alone, so the order starts with one before anything
  // else may join it.
  await fill(
    party,
    draw,
    house.shop.menu.filter((dish) => dish.id === 'coffee'),
  )
  if (draw.chance(0.5)) await fill(party, draw)
  await serves(customerId)
  await tap('[data-action="punch-use"]')
  says(`uses the card of ${customerId}: ${read('.line-pill')}`)
  return paying.settles(party, draw, false)
}

export const punches: Feature = {
  odds: 30,
  opens({ state }, draw) {
    const targets = { itemIds: ['coffee'], categoryIds: [], tags: [] }
    const value = { type: 'units' as const, amountMode: 'fixed' as const, units: USES, targets }
    state.items.push(item('ten', PRICE, { kind: 'value', value }))
    // Drawn by chance, so that evenings run both with and without automatic redeeming.
    state.settings.prepaid = { ...state.settings.prepaid, enabled: true, autoRedeem: draw.chance(0.5) }
  },
  deeds: [
    { weight: 6, run: sellsCard },
    { weight: 16, run: usesCard },
  ],
  /** Each card has as many coffees left as its owner paid for, less those that they had. */
  async *reads({ shop, state, met }, { leave, goTo, tap, read }): AsyncGenerator<Fault> {
    const { sales } = state()
    for (const { id } of shop.isCalm ? shop.state.customers : []) {
      const own = sales.filter(({ customerId }) => customerId === id)
      // Sales add the units bought and take off the lines redeemed; refunds do the reverse. Ten
      // bought, three drunk and one of those returned leaves 10 - 3 + 1 = 8.
      const left = sum(own, (row) => {
        const value: ReadonlyArray<{ units?: number }> = row.valueLines ?? []
        const bought = sum(value, ({ units = 0 }) => units)
        if (row.type === 'SALE') return bought - sum(row.lines, (line) => (line.redeem ? line.quantity : 0))
        const sale = own.find((one) => one.id === row.originalSaleId)
        // A refund line names its sale line only by id, so whether a card paid for it has to be
        // looked up in the original sale.
        const isOnCard = (lineId: number) =>
          sale?.type === 'SALE' && sale.lines.some((line) => line.id === lineId && line.redeem)
        return sum(row.lines, (line) => (isOnCard(line.lineId) ? line.quantity : 0)) - bought
      })
      // Customers without a sale or refund of units have no card to compare.
      if (!own.some((row) => row.valueLines?.some(({ units }) => units))) continue
      await leave()
      await goTo('customers')
      await tap(`[data-action="customer-detail"][data-id="${id}"]`)
      const page = read('[data-value-section]')
      const counted = (text: RegExp) => sum([...page.matchAll(text)], ([, count = '']) => amountIn(count))
      // A card may be given back while its owner drinks elsewhere: they owe those coffees, beside what a balance lacked.
      const owed = counted(/Due [^R]+Rp ([\d.]+)/g) / (PRICE / USES)
      // A card refunded after three coffees gives `left` = 10 - 3 - 10 = -3. The page then shows a
      // debt, and 60,000 / 20,000 = 3 makes `said` -3 too. The minimum keeps any other debt out of
      // the count.
      const said = counted(/Punch card · (\d+) left/g) - Math.min(owed, Math.max(0, -left))
      if (own.some((row) => row.type === 'SALE' && row.lines.some((line) => line.redeem))) met.add('punch card used')
      if (said !== left) yield { kind: 'a punch card is off', detail: `${id}: ${said} left, and not ${left}` }
    }
  },
}
