/*
 * Lets customers order ahead, pick up and cancel, and checks that their deposits were used. Taking
 * an order fills an emptied basket, turns it into an order and pays the deposit through the money
 * sheet; the market feature uses the same steps. Pick-up and cancelling share withOrder, which
 * opens the order and taps the action before their own work begins. Receipts and sales are matched
 * by engagementId.
 */
import { sum } from '../../../shared/core/money.ts'
import type { Engagement } from '../../../shared/orders/rows.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature, Person } from '../feature.ts'

/** Customers order for tomorrow with a deposit. They pick the order up, or cancel it. */

export async function takePreorder({ house, cashier }: Person, draw: Dice): Promise<void> {
  const { clearBasket, addDishes, tap, type, chooseCustomer, readAmount, confirmMoneySheet } = cashier
  const { id, name } = draw.pick(house.shop.state.customers)
  // Dishes left in the basket would end up in the order, so nothing starts before it is empty and
  // the customer is chosen.
  if (!(await clearBasket()) || !(await chooseCustomer(id))) return
  await addDishes(name, draw)
  await tap('[data-action="order-create"]')
  await tap('#modal-form label:nth-child(2) [name="dueDay"]')
  await type('#modal-form [name="dueTime"]', '17:00')
  const way = draw.pick(['cash', 'card', 'qris'])
  await tap(`#modal-form [name="methodId"][value="${way}"]`)
  const ahead = readAmount('#modal-form [data-order-total]') * draw.pick([0.2, 0.5, 0.8, 1])
  // Rounds up to full thousands: half of 47,500 is 23,750, and becomes 24,000. Rounding up also
  // keeps a small share from turning into a deposit of zero.
  await type('#modal-form [name="depositAmount"]', Math.ceil(ahead / 1_000) * 1_000)
  if (await confirmMoneySheet(name, way)) house.coverage.add('ordered ahead')
}

/** Acts on an open order that this till knows. Takes one if there is none. */
const withOrder =
  (action: string, work: (cashier: Cashier, order: Engagement, draw: Dice) => Promise<unknown>) =>
  async (person: Person, draw: Dice): Promise<void> => {
    const { clearBasket, page, goTo, tap, closeSheets } = person.cashier
    const order = draw.pick([...(page().client.state.engagements ?? [])])
    if (!order) return takePreorder(person, draw)
    if (!(await clearBasket())) return
    person.house.tables.set(order.id, order.customerName)
    await goTo('orders')
    await tap('[data-action="order-filter"][data-id="all"]')
    await tap(`[data-action="order-open"][data-id="${order.id}"]`)
    // The till may not offer the action for this order. Then the work is skipped, and the sheets
    // are closed all the same.
    if (await tap(`[data-action="${action}"]`)) await work(person.cashier, order, draw)
    await closeSheets()
  }

export const orders: Feature = {
  odds: 60,
  setUp({ state }) {
    state.settings.orders = { enabled: true }
  },
  actions: [
    { weight: 20, run: takePreorder },
    {
      weight: 40,
      /** Customers may add a drink when they pick it up. */
      run: withOrder('order-pickup', async (cashier, { customerName }, draw) => {
        if (draw.chance(0.5)) await cashier.addDishes(customerName, draw)
        await cashier.settleBill(customerName, draw)
      }),
    },
    {
      weight: 5,
      run: withOrder('order-cancel', async ({ tap, type, confirmMoneySheet }, { customerName }) => {
        await tap('#modal-form [name="outcome"][value="refund"]')
        await type('#modal-form [name="reason"]', 'Ill')
        // The -1 marks money that goes back to the customer, here in cash, whichever way the
        // deposit was paid.
        await confirmMoneySheet(customerName, 'cash', -1)
      }),
    },
  ],
  /** A deposit must be used before any other payment of its order. */
  *findFaults({ state }) {
    const { sales, valueReceipts = [] } = state()
    for (const sale of sales) {
      if (sale.type !== 'SALE' || !sale.engagementId) continue
      const ahead = valueReceipts.filter((row) => row.type === 'DEPOSIT' && row.engagementId === sale.engagementId)
      const paid = sum(ahead, ({ amount }) => amount)
      const used = sum(sale.payments, ({ type, amount }) => (type === 'deposit' ? amount : 0))
      // A deposit can't be used beyond the total: of 50,000 paid ahead for a sale of 40,000, using
      // 40,000 is enough.
      if (used < Math.min(paid, sale.total))
        yield { kind: 'paid ahead for nothing', detail: `${sale.number}: ${used} of ${paid}` }
    }
  },
}
