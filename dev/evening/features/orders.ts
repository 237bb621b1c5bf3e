import { sum } from '../../../shared/core/money.ts'
import type { Engagement } from '../../../shared/orders/rows.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature, Person } from '../feature.ts'

/** Guests whom the shop knows order for tomorrow and pay some of it ahead. They come for it, or change their minds. */

export async function takesOrder({ house, cashier }: Person, draw: Dice): Promise<void> {
  const { clear, fill, tap, type, serves, amount, paysBeside } = cashier
  const { id, name } = draw.pick(house.shop.state.customers)
  if (!(await clear()) || !(await serves(id))) return
  await fill(name, draw)
  await tap('[data-action="order-create"]')
  await tap('#modal-form label:nth-child(2) [name="dueDay"]')
  await type('#modal-form [name="dueTime"]', '17:00')
  const way = draw.pick(['cash', 'card', 'qris'])
  await tap(`#modal-form [name="methodId"][value="${way}"]`)
  const ahead = amount('#modal-form [data-order-total]') * draw.pick([0.2, 0.5, 0.8, 1])
  await type('#modal-form [name="depositAmount"]', Math.ceil(ahead / 1_000) * 1_000)
  if (await paysBeside(name, way)) house.met.add('ordered ahead')
}

/** Does something with one of the orders that are open, as far as this till has heard. */
const withOrder =
  (action: string, work: (cashier: Cashier, order: Engagement, draw: Dice) => Promise<unknown>) =>
  async (person: Person, draw: Dice): Promise<void> => {
    const { clear, page, goTo, tap, leave } = person.cashier
    const order = draw.pick([...(page().client.state.engagements ?? [])])
    if (!order) return takesOrder(person, draw)
    if (!(await clear())) return
    person.house.tables.set(order.id, order.customerName)
    await goTo('orders')
    await tap('[data-action="order-filter"][data-id="all"]')
    await tap(`[data-action="order-open"][data-id="${order.id}"]`)
    if (await tap(`[data-action="${action}"]`)) await work(person.cashier, order, draw)
    await leave()
  }

export const orders: Feature = {
  odds: 60,
  opens({ state }) {
    state.settings.orders = { enabled: true }
  },
  deeds: [
    { weight: 20, run: takesOrder },
    {
      weight: 40,
      /** Whoever comes for it may have a drink as well. */
      run: withOrder('order-pickup', async (cashier, { customerName }, draw) => {
        if (draw.chance(0.5)) await cashier.fill(customerName, draw)
        await cashier.settles(customerName, draw)
      }),
    },
    {
      weight: 5,
      run: withOrder('order-cancel', async ({ tap, type, paysBeside }, { customerName }) => {
        await tap('#modal-form [name="outcome"][value="refund"]')
        await type('#modal-form [name="reason"]', 'Ill')
        await paysBeside(customerName, 'cash', -1)
      }),
    },
  ],
  /** What was paid ahead for an order pays it first, whoever shares the rest. */
  *reads({ state }) {
    const { sales, valueReceipts = [] } = state()
    for (const sale of sales) {
      if (sale.type !== 'SALE' || !sale.engagementId) continue
      const ahead = valueReceipts.filter((row) => row.type === 'DEPOSIT' && row.engagementId === sale.engagementId)
      const paid = sum(ahead, ({ amount }) => amount)
      const used = sum(sale.payments, ({ type, amount }) => (type === 'deposit' ? amount : 0))
      if (used < Math.min(paid, sale.total))
        yield { kind: 'paid ahead for nothing', detail: `${sale.number}: ${used} of ${paid}` }
    }
  },
}
