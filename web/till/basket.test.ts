import { expect, test } from 'vitest'
import { calculateSale } from '../../shared/sale/basket.ts'
import { command, item, run } from '../../shared/testing/shop.ts'
import { STUDIO } from '../../shared/testing/studio.ts'
import { openTicket } from '../client/basket.ts'
import { t } from '../i18n.ts'
import { fakeTill } from './fake-till.ts'

const quantities = ({ page }: ReturnType<typeof fakeTill>) => page.basket.map((line) => [line.itemId, line.quantity])

test('a tap adds to the plain line, and leaves lines with wishes of their own alone', () => {
  const till = fakeTill()
  till.tap('coffee', 'coffee', 'tea')
  Object.assign(till.page.basket[0] ?? {}, { note: 'no sugar' })
  till.tap('coffee', 'tea')
  // This line is held for the next course, unlike one that is added now.
  Object.assign(till.page.basket[1] ?? {}, { ext: { production: { held: true } } })
  till.tap('tea')
  expect(quantities(till)).toEqual([
    ['coffee', 2],
    ['tea', 2],
    ['coffee', 1],
    ['tea', 1],
  ])
})

test('at a table, what was sent stays and a new line is added beside it', () => {
  const till = fakeTill({ settings: { plugins: { restaurant: { enabled: true } } } as never })
  const sent = { id: 'sent', itemId: 'coffee', quantity: 1 }
  Object.assign(till.page, { basket: [{ ...sent }], ticketLines: [sent], currentTicket: 't1' })
  till.tap('coffee', 'coffee')
  expect(quantities(till)).toEqual([
    ['coffee', 1],
    ['coffee', 2],
  ])
})

test('nothing is sold beyond the stock, unless the shop allows it', () => {
  const items = [item('cake', 100, { trackStock: true, stockByStore: { main: 3 } })]
  const till = fakeTill({ items: [...items, item('pie', 100, { trackStock: true, stockByStore: { main: 0 } })] })
  till.tap('cake', 'cake', 'cake', 'cake', 'pie')
  till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  const full = 'Only 3 “cake” left in stock, already in the ticket.'
  expect(quantities(till)).toEqual([['cake', 3]])
  expect(till.notices).toEqual([
    full,
    '“pie” is out of stock: nothing was added. For a service, turn off “Track stock” on its form.',
    full,
  ])

  const lenient = fakeTill({ items, settings: { allowNegativeStock: true } as never })
  lenient.tap('cake', 'cake', 'cake', 'cake')
  expect(quantities(lenient)).toEqual([['cake', 4]])
  expect(lenient.basket.stockMinus(lenient.page.basket[0] as never)).toBe(true)
})

test('what is set aside for an order can be sold, and the line says so, except where that order is handed over', () => {
  const items = [item('cake', 100, { trackStock: true, stockByStore: { main: 5 } })]
  const reservations = [{ lineId: 1, itemId: 'cake', variantId: null, storeId: 'main', quantity: 1 }]
  const till = fakeTill({ items, engagements: [{ id: 'order-1', status: 'to_make', reservations }] as never })
  const aside = () => till.basket.reservedInLine(till.page.basket[0] as never)
  till.tap('cake', 'cake', 'cake', 'cake')
  expect(aside()).toBe(0)
  till.tap('cake')
  expect([quantities(till), aside()]).toEqual([[['cake', 5]], 1])
  const [order] = till.client.state.engagements ?? []
  const more = reservations.map((row) => ({ ...row, quantity: 9 }))
  till.client.state = { ...till.client.state, engagements: [{ ...order, reservations: more }] as never }
  expect(aside()).toBe(5)
  Object.assign(till.page.basket[0] as object, { pickupEngagementId: 'order-1' })
  expect(aside()).toBe(0)
})

test('"+" asks the manager that a tap asks, and who has agreed is not asked again for the same line', () => {
  const till = fakeTill({ items: [item('cake', 100, { variants: [{ id: 's', name: 'S', price: 1 }] })] })
  till.client.state = run(
    till.client.state,
    command('availability.portions', { storeId: 'main', itemId: 'cake', count: 1 }),
  )
  const more = () => till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  till.basket.addItem('cake', { variantId: 's' })
  more()
  expect([quantities(till), till.notices]).toEqual([[['cake', 1]], ['manager?']])
  till.approve()
  expect(quantities(till)).toEqual([['cake', 2]])
  till.tap('cake')
  till.approve()
  till.basket.addItem('cake', { variantId: 's' })
  expect([quantities(till), till.notices.length]).toEqual([[['cake', 3]], 2])
})

test('nobody is asked to approve what the stock refuses: the till names the goods that are short', () => {
  const milk = item('milk', 0, { trackStock: true, stockByStore: { main: 0.3 } })
  const flat = item('flat', 100, { components: [{ itemId: 'milk', quantity: 0.2 }] })
  const till = fakeTill({ items: [milk, flat], stores: [{ id: 'main', name: 'Main', ingredientOut: 'block' }] })
  till.tap('flat', 'flat')
  expect([quantities(till), till.notices]).toEqual([
    [['flat', 1]],
    ['Not enough “milk” for “flat”: 0,1 left. A manager can correct the stock.'],
  ])
})

test('what the shop lacks today is ordered for another day, and sold now only as far as it goes', () => {
  const items = [item('pie', 100, { trackStock: true, stockByStore: { main: 1 } })]
  const till = fakeTill({ items, settings: { orders: { enabled: true } } as never })
  till.tap('pie', 'pie')
  till.undo()
  till.tap('pie')
  expect([quantities(till), till.page.ordering]).toEqual([[['pie', 3]], {}])
})

test('an order that is changed keeps its price: more of it costs what it costs now, and what is paid for stays', () => {
  const promised = { id: 1, itemId: 'tea', quantity: 2, basePrice: 10_000, unitPrice: 10_000, total: 20_000 }
  const order = { id: 'o1', storeId: 'main', customerId: 'rina', lines: [promised] }
  const basket = [{ id: 'a', itemId: 'tea', quantity: 2, modifierIds: [], engagementLineId: 1 }]
  const changing = (valueReceipts: object[] = []) => {
    const till = fakeTill({ engagements: [order], valueReceipts } as never)
    Object.assign(till.page, {
      basket: structuredClone(basket),
      ordering: { id: 'o1', changedFrom: { lines: [promised] } },
    })
    return { ...till, press: (action: string) => till.basket.actions[action]?.({ dataset: { id: '0' } } as never) }
  }
  const till = changing()
  till.press('increase')
  till.press('increase')
  expect(quantities(till)).toEqual([
    ['tea', 2],
    ['tea', 2],
  ])
  expect(till.basket.safeSale().total).toBe(50_000)
  till.press('decrease')
  expect([quantities(till)[0], till.basket.safeSale().total]).toEqual([['tea', 1], 40_000])

  const deposit = { id: 'd1', type: 'DEPOSIT', engagementId: 'o1', customerId: 'rina', amount: 5_000, payments: [] }
  const paid = changing([deposit])
  for (const action of ['decrease', 'remove-line']) expect(() => paid.press(action)).toThrow('only add')
  paid.press('increase')
  expect(quantities(paid)).toEqual([
    ['tea', 2],
    ['tea', 1],
  ])
})

test('an order that is picked up says that its lines are locked, also where only one piece stands on them', () => {
  const till = fakeTill()
  const basket = [{ id: 'a', itemId: 'tea', quantity: 1, modifierIds: [], engagementLineId: 1 }]
  Object.assign(till.page, { basket })
  for (const action of ['decrease', 'remove-line']) {
    expect(() => till.basket.actions[action]?.({ dataset: { id: '0' } } as never)).toThrow(
      t('error.ENGAGEMENT_LINES_LOCKED'),
    )
  }
})

test('a table that is asked for more of what is no longer given keeps its price', () => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1, discount: { id: 'friend' } }]
  const discounts = [{ id: 'friend', name: 'Friend', type: 'percent' as const, value: 10, active: false }]
  const till = fakeTill({ discounts, tickets: [{ id: 't1', lines }] as never })
  Object.assign(till.page, { basket: structuredClone(lines), currentTicket: 't1' })
  const more = () => till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  expect(more).toThrow('UNKNOWN_DISCOUNT')
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['coffee', 1]], 22_500])
})

test('an item whose ingredient was switched off is not rung up, and the rest keeps its price', () => {
  const odd = item('odd', 20_000, { components: [{ itemId: 'beans', quantity: 1 }] } as never)
  const till = fakeTill({ items: [item('tea', 15_000), item('beans', 1, { active: false }), odd] })
  till.tap('tea')
  expect(() => till.tap('odd')).toThrow('COMPONENT_UNAVAILABLE')
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['tea', 1]], 15_000])
})

test('value that is sold stays below the goods', () => {
  const till = fakeTill(STUDIO)
  Object.assign(till.page, { customerId: 'sari' })
  till.tap('pass')
  till.basket.putLine({ id: 'v', itemId: 'pass', quantity: 1 }, null)
  till.tap('tea', 'class')
  expect(till.opened).toEqual(['pass'])
  expect(till.page.basket.map(({ itemId }) => itemId)).toEqual(['tea', 'class', 'pass'])
  expect(till.basket.safeSale()).toMatchObject({ total: 65_000, valueTotal: 95_000 })
})

test('a discount for more than is in the basket takes the price from nothing', () => {
  const till = fakeTill()
  till.page.basketDiscount = { type: 'fixed', value: 20_000, name: 'Dented' }
  till.tap('tea')
  expect(till.basket.safeSale()).toMatchObject({ total: 15_000, error: expect.any(Error) })
  till.tap('coffee')
  expect(till.basket.safeSale().total).toBe(20_000)

  Object.assign(till.page, { basketDiscount: 0 })
  Object.assign(till.page.basket[0] ?? {}, { quantity: 2, discount: { type: 'fixed', value: 20_000, name: 'Dented' } })
  expect(() => till.basket.actions.decrease?.({ dataset: { id: '0' } } as never)).toThrow('DISCOUNT_EXCEEDS_AMOUNT')
  expect([quantities(till)[0], till.basket.safeSale().total]).toEqual([['tea', 2], 35_000])
})

test('a customer who can’t have the basket is refused, and its prices stay', () => {
  const till = fakeTill({ customers: [{ id: 'ayu', name: 'Ayu', active: false }] })
  till.tap('tea')
  expect(() => till.basket.sellTo('ayu')).toThrow('CUSTOMER_INACTIVE')
  expect([till.page.customerId, till.basket.safeSale().total]).toEqual(['', 15_000])
})

test('what is weighed can take the last of the stock', () => {
  const till = fakeTill({ items: [item('rice', 100, { trackStock: true, stockByStore: { main: 1.128 } })] })
  till.page.basket.push({ itemId: 'rice', quantity: 0.128 })
  till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  expect(quantities(till)).toEqual([['rice', 1.128]])
})

test.each([
  ['only a size to choose', { variants: [{ id: 's', name: 'S', price: 1 }] }, 'thing'],
  ['sold by weight', { soldByWeight: true }, [null, 'thing']],
  ['an open price', { variablePrice: true }, [null, 'thing']],
  ['options', { modifiers: [{ id: 'oat', name: 'Oat', price: 1 }] }, [null, 'thing']],
])('%s opens the right sheet', (_, more, sheet) => {
  const till = fakeTill({ items: [item('thing', 1, more)] })
  till.tap('thing')
  expect([till.opened, till.page.basket]).toEqual([[sheet], []])
})

test('an item outside its hours says so', () => {
  const breakfast = item('eggs', 1, { availability: { startTime: '06:00', endTime: '10:00' } })
  const till = fakeTill({ items: [breakfast] })
  till.tap('eggs')
  expect([till.notices, till.page.basket]).toEqual([['eggs is not sold at this hour'], []])
})

test('a removed line comes back in its place, but never in the next basket', () => {
  const till = fakeTill({ items: ['a', 'b', 'c'].map((id) => item(id, 1)) })
  till.tap('a', 'b', 'c')
  till.basket.removeLine(1)
  till.undo()
  till.undo()
  expect(quantities(till).map(([id]) => id)).toEqual(['a', 'b', 'c'])

  till.basket.removeLine(2)
  till.reset()
  till.tap('a')
  till.undo()
  expect(quantities(till)).toEqual([['a', 1]])
})

test('whoever takes off what the kitchen has is told how it hears of that', () => {
  const till = fakeTill()
  till.tap('coffee', 'tea')
  till.cooked.push({ itemId: 'coffee' })
  till.basket.removeLine(1)
  till.basket.removeLine(0)
  expect(till.notices).toEqual(['tea removed', 'coffee removed. Save the order, so that the kitchen knows.'])
})

test('a basket keeps the prices it began with; the next one has the new ones', () => {
  const till = fakeTill()
  till.tap('tea')
  till.client.state = { ...till.client.state, items: [item('tea', 99_000)] }
  expect(till.basket.safeSale().total).toBe(15_000)
  till.reset()
  till.tap('tea')
  expect(till.basket.safeSale().total).toBe(99_000)
})

test('a price that depends on the clock is looked at once a minute', () => {
  const happy = { id: 'happy', name: 'Happy', type: 'percent', value: 10, itemIds: ['tea'], startTime: '12:01' }
  const till = fakeTill({ promotions: [happy] as never })
  till.tap('tea')
  const before = till.basket.safeSale()
  till.clock.now = '2026-03-02T04:00:59.000Z'
  expect(till.basket.safeSale()).toBe(before)
  till.clock.now = '2026-03-02T04:01:00.000Z'
  expect([before.total, till.basket.safeSale().total]).toEqual([15_000, 13_500])
})

test('a dish that is rung up once a friend has paid costs what it costs now, also before it is saved', () => {
  const happy = { id: 'happy', name: 'Happy', type: 'price', value: 10_000, itemIds: ['tea'], endTime: '12:05' }
  const till = fakeTill({ promotions: [happy] as never })
  const ordered = command('ticket.save', { id: 't1', lines: [{ id: 'a', itemId: 'tea', quantity: 2 }] })
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 10_000 })
  till.client.state = run(till.client.state, ordered, share)
  for (const ticket of till.client.state.tickets) openTicket(till.page, ticket)
  till.clock.now = '2026-03-02T04:06:00.000Z'
  const before = till.basket.safeSale().total
  till.tap('tea')
  expect([before, till.basket.safeSale().total]).toEqual([20_000, 45_000])
})

test('what is paid is what was shown, also for a group that was switched off', () => {
  const till = fakeTill({
    customers: [{ id: 'ana', name: 'Ana', groupId: 'staff' }] as never,
    customerGroups: [{ id: 'staff', name: 'Staff', active: false }] as never,
    priceLists: [{ id: 'half', name: 'Half', customerGroupIds: ['staff'], rule: { percent: -50 } }] as never,
  })
  till.page.customerId = 'ana'
  till.tap('tea')
  const paid = calculateSale(till.basket.catalogState(), till.basket.salePayload(), { at: till.clock.now })
  expect([till.basket.safeSale().total, paid.total]).toEqual([15_000, 15_000])
})

test('a basket that cannot be priced shows zeros, and says so', () => {
  const till = fakeTill()
  till.page.basket.push({ itemId: 'gone', quantity: 1 })
  expect(till.basket.safeSale()).toMatchObject({ error: expect.any(Error), total: 0, lines: [] })
})

test('a table with a dish that was off can be charged once it is on again, at the prices that it was opened with otherwise', () => {
  const lines = [{ id: 'l1', itemId: 'cake', quantity: 1 }]
  const menu = (price: number, active: boolean) => ({ items: [item('cake', price, { active })] })
  const till = fakeTill({ ...menu(100, false), tickets: [{ id: 't1', lines }], thirdParty: true })
  Object.assign(till.page, { basket: lines, currentTicket: 't1' })
  till.basket.freezeCatalog()
  const priceWith = (price: number) => {
    till.client.state = { ...till.client.state, ...menu(price, true) }
    till.basket.renewCatalog()
    return till.basket.priceSale(till.basket.salePayload()).total
  }
  expect([priceWith(200), priceWith(300)]).toEqual([200, 200])
})
