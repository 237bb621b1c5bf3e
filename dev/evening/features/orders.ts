import { sum } from '../../../shared/core/money.ts'
import { findById } from '../../../shared/core/validate.ts'
import { isKeptDeposit } from '../../../shared/orders/kept-deposit.ts'
import type { Engagement } from '../../../shared/orders/rows.ts'
import { DEFAULT_POLICY } from '../../../shared/orders/settings.ts'
import type { Dice } from '../../../shared/testing/random-day.ts'
import type { Deposit } from '../../../shared/value/rows.ts'
import type { Fault } from '../books.ts'
import type { Feature, Person } from '../feature.ts'
import { atMarket } from '../market.ts'
import { moves } from '../money-sheet.ts'

/** Guests whom the shop knows order for tomorrow and pay some of it ahead. They come for it, or change their minds. */

/** An order for tomorrow is late to be cancelled: half of its deposit stays with the shop. */
const STRICT = {
  ...DEFAULT_POLICY,
  id: 'strict',
  name: 'Strict',
  deposit: { type: 'percent' as const, value: 30, min: 10_000 },
  refundWindowHours: 48,
  afterWindow: { outcome: 'keep' as const, percent: 50 },
}

/** Some of what the order costs, or all of it, in whole thousands. */
async function paysAhead(person: Person, party: string, field: string, most: number, draw: Dice): Promise<boolean> {
  const { tap, type } = person.cashier
  const way = draw.pick(['cash', 'card', 'qris'])
  await tap(`#modal-form [name="methodId"][value="${way}"]`)
  await type(`#modal-form [name="${field}"]`, Math.ceil((most * draw.pick([0.2, 0.5, 0.8, 1])) / 1_000) * 1_000)
  return moves(person, party, way, 1)
}

async function takes(person: Person, draw: Dice): Promise<void> {
  const { house, cashier } = person
  const { clear, basket, fill, tap, type, serves } = cashier
  const { id, name } = draw.pick(house.shop.state.customers)
  await clear()
  if (basket().length || !(await serves(id))) return
  house.tables.set(id, name)
  await fill(name, draw)
  await tap('[data-action="order-create"]')
  await tap('#modal-form label:nth-child(2) [name="dueDay"]')
  await type('#modal-form [name="dueTime"]', '17:00')
  const [total, lines] = [cashier.amount('#modal-form [data-order-total]'), [...basket()]]
  if (!(await paysAhead(person, name, 'depositAmount', total, draw))) return
  // They have it once they come for it.
  house.guests.orders(name, lines, -1)
  house.met.add('ordered ahead')
}

/** Does something with one of the orders that are open, as far as this till has heard. */
const withOrder =
  (action: string, work: (person: Person, order: Engagement, draw: Dice) => Promise<void>) =>
  async (person: Person, draw: Dice): Promise<void> => {
    const { house, cashier } = person
    const { clear, basket, page, goTo, tap } = cashier
    const order = draw.pick([...(page().client.state.engagements ?? [])])
    if (!order) return takes(person, draw)
    // On calm evenings a colleague who hands it over is left alone.
    const isAtHand = () =>
      house.shop.isCalm &&
      house.tills.some((till) => till() !== page() && JSON.stringify(till().client.page.basket).includes(order.id))
    house.tables.set(order.id, order.customerName)
    await clear()
    if (basket().length || isAtHand()) return undefined
    await goTo('orders')
    await tap('[data-action="order-filter"][data-id="all"]')
    await tap(`[data-action="order-open"][data-id="${order.id}"]`)
    if (!(await tap(`[data-action="${action}"]`))) return cashier.leave()
    // Both may reach for it at once.
    if (isAtHand()) return void (await clear())
    await work(person, order, draw)
    return cashier.leave()
  }

export const orders: Feature = {
  odds: 60,
  opens({ state }, draw) {
    const defaultPolicyId = draw.pick([DEFAULT_POLICY.id, STRICT.id])
    state.settings.orders = { enabled: true, policies: [STRICT], defaultPolicyId }
  },
  deeds: [
    { weight: 20, run: takes },
    { weight: 8, run: (person, draw) => atMarket(person, draw, takes) },
    {
      weight: 40,
      /** Whoever comes for it may have a drink as well. */
      run: withOrder('order-pickup', async ({ house, cashier, paying }, { id: orderId, customerName: party }, draw) => {
        for (const id of [orderId, ...cashier.basket().map((line) => line.id)]) house.tables.set(String(id), party)
        cashier.writesDown(party, cashier.basket(), 1)
        if (draw.chance(0.5)) await cashier.fill(party, draw)
        await paying.settles(party, draw, false)
        if (cashier.page().client.state.sales.some((row) => 'engagementId' in row && row.engagementId === orderId))
          house.met.add('picked up')
      }),
    },
    {
      weight: 4,
      run: withOrder('order-deposit', async (person, { customerName }, draw) => {
        const left = person.cashier.amount('#modal-form .owed .amount')
        if (await paysAhead(person, customerName, 'amount', left, draw)) person.house.met.add('paid more ahead')
      }),
    },
    {
      weight: 5,
      run: withOrder('order-cancel', async (person, { customerName }, draw) => {
        const { house, cashier } = person
        const outcome = draw.pick(['refund', 'credit'])
        await cashier.tap(`#modal-form [name="outcome"][value="${outcome}"]`)
        await cashier.type('#modal-form [name="reason"]', 'Ill')
        const way = cashier.see('#modal-form [name="methodId"]') ? 'cash' : ''
        house.guests.mayGetBack(customerName)
        if (await moves(person, customerName, way, -1)) house.met.add(`deposit back ${way || 'as credit'}`)
      }),
    },
  ],
  /** What was paid ahead for an order pays it first, whoever shares the rest. */
  *reads({ state, shop, guests, tills }): Generator<Fault> {
    const { sales, valueReceipts = [], shifts } = state()
    for (const { code, command } of tills.flatMap((till) => till().client.envelope?.rejected ?? [])) {
      const { closedAt } = findById(shifts, (command.data.deposit as Partial<Deposit> | undefined)?.shiftId) ?? {}
      // What was taken before the count may be missing there: people decide about that.
      if (command.type === 'engagement.save' && closedAt && closedAt < command.at)
        yield { kind: 'an order got lost', detail: code }
    }
    for (const sale of sales) {
      if (sale.type !== 'SALE' || !sale.lines.some(isKeptDeposit)) continue
      const isIts = (row: object) => 'engagementId' in row && row.engagementId === sale.engagementId
      const held = sum(valueReceipts.filter(isIts), (row) => (row.type === 'DEPOSIT' ? row.amount : 0))
      if (Math.abs(sale.total - (held * STRICT.afterWindow.percent) / 100) > 1)
        yield { kind: 'kept too much or too little', detail: `${sale.total} of ${held}` }
    }
    for (const { id, name } of shop.isCalm ? shop.state.customers : []) {
      const sale = sales.find((row) => row.type === 'SALE' && row.engagementId && row.customerId === id)
      // Who sends back what their friends have paid for leaves some of it for another day.
      if (sale?.type !== 'SALE' || guests.hasChanged(name)) continue
      const ahead = valueReceipts.filter((row) => row.type === 'DEPOSIT' && row.engagementId === sale.engagementId)
      const paid = sum(ahead, ({ amount }) => amount)
      const used = sum(sale.payments, ({ type, amount }) => (type === 'deposit' ? amount : 0))
      if (used < Math.min(paid, sale.total))
        yield { kind: 'paid ahead for nothing', detail: `${name}: ${used} of ${paid}` }
    }
  },
}
