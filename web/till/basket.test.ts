/*
 * Exercises the till's basket from a tap to the total shown, without a browser. A test builds a
 * till with its own catalogue, orders or settings, presses items or calls the entries of
 * `basket.actions`, then reads back `page.basket`, the notices and `safeSale()`. Shop data sits in
 * `client.state`, which tests replace midway to imitate a change made elsewhere, while `page`
 * holds what this till has open and `clock.now` decides which timed prices apply. Because a basket
 * freezes its catalogue, the order of tapping and changing the state matters. Unless a test sets
 * other prices, tea costs 15,000 and coffee 25,000.
 */
import { expect, test } from 'vitest'
import { calculateSale } from '../../shared/sale/basket.ts'
import { command, item, run } from '../../shared/testing/shop.ts'
import { STUDIO } from '../../shared/testing/studio.ts'
import { openTicket } from '../client/basket.ts'
import { t } from '../i18n.ts'
import { fakeTill } from './fake-till.ts'

/**
 * Keeps the order of the lines, so that a comparison shows both the amounts and whether a tap
 * raised a line or started a new one.
 */
const quantities = ({ page }: ReturnType<typeof fakeTill>) => page.basket.map((line) => [line.itemId, line.quantity])

test('tapping an item adds to its plain line, not to one with a note or for a later course', () => {
  const till = fakeTill()
  till.tap('coffee', 'coffee', 'tea')
  // `findPlainLine` skips a line with a note, so the next coffee starts a line of its own, while
  // the tea line is still plain and rises to 2.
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

test('an option has its group’s name in the basket if the item has another option of this name', () => {
  const group = (id: string, name: string, options: string[]) => {
    // The group is part of the id, so the two options named "Less" stay distinct as `ice-Less` and
    // `sugar-Less`.
    return { id, name, options: options.map((option) => ({ id: `${id}-${option}`, name: option, price: 0 })) }
  }
  const modifierGroups = [group('ice', 'Ice', ['Less', 'Normal']), group('sugar', 'Sugar', ['Less', 'Palm'])]
  const tea = item('tea', 100, { modifierGroupIds: ['ice', 'sugar'] })
  const { basket } = fakeTill({ items: [tea], modifierGroups } as never)
  const names = ['ice-Less', 'sugar-Less', 'sugar-Palm'].map((id) => basket.optionName(tea, id))
  // "Less" is found twice among the tea's options and gets its group's name, while "Palm" is found
  // once and stays bare.
  expect(names).toEqual(['Ice: Less', 'Sugar: Less', 'Palm'])
})

test('tapping an item that was already ordered at a table adds a new line', () => {
  const till = fakeTill({ settings: { plugins: { restaurant: { enabled: true } } } as never })
  const sent = { id: 'sent', itemId: 'coffee', quantity: 1 }
  // The new line is needed because the id `sent` is among `ticketLines`, a ticket is open and the
  // restaurant plugin is on. Without one of the last two, `savedLineIds` is empty and the tap
  // would raise the sent line.
  Object.assign(till.page, { basket: [{ ...sent }], ticketLines: [sent], currentTicket: 't1' })
  // The first tap adds a line with a fresh id, which isn't a saved one, so the second tap raises
  // that line to 2.
  till.tap('coffee', 'coffee')
  expect(quantities(till)).toEqual([
    ['coffee', 1],
    ['coffee', 2],
  ])
})

test('an item can’t be sold beyond its stock, unless the shop allows negative stock', () => {
  const items = [item('cake', 100, { trackStock: true, stockByStore: { main: 3 } })]
  const till = fakeTill({ items: [...items, item('pie', 100, { trackStock: true, stockByStore: { main: 0 } })] })
  till.tap('cake', 'cake', 'cake', 'cake', 'pie')
  // The `id` in the dataset is the position of the line in the basket, not the id of the line or
  // item. The button goes through `exceededLimit`, a different path from a tap, and must stop at
  // the same 3.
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
  // Four were sold from a stock of 3, so the line is accepted but still marked as going below
  // zero.
  expect(lenient.basket.stockMinus(lenient.page.basket[0] as never)).toBe(true)
})

test('a basket line says how much of it is reserved for orders, except for its own order', () => {
  const items = [item('cake', 100, { trackStock: true, stockByStore: { main: 5 } })]
  const reservations = [{ lineId: 1, itemId: 'cake', variantId: null, storeId: 'main', quantity: 1 }]
  const till = fakeTill({ items, engagements: [{ id: 'order-1', status: 'to_make', reservations }] as never })
  const aside = () => till.basket.reservedInLine(till.page.basket[0] as never)
  till.tap('cake', 'cake', 'cake', 'cake')
  // Of the 5 in stock, 1 is reserved, which leaves 4 free: four cakes touch nothing that is set
  // aside, and the fifth takes the reserved one.
  expect(aside()).toBe(0)
  till.tap('cake')
  expect([quantities(till), aside()]).toEqual([[['cake', 5]], 1])
  const [order] = till.client.state.engagements ?? []
  const more = reservations.map((row) => ({ ...row, quantity: 9 }))
  till.client.state = { ...till.client.state, engagements: [{ ...order, reservations: more }] as never }
  // With 9 reserved, the whole line of 5 counts as reserved, but not more than the line holds.
  expect(aside()).toBe(5)
  // A line that picks up the order uses that order's own reservation, so none of it counts as
  // taken from others.
  Object.assign(till.page.basket[0] as object, { pickupEngagementId: 'order-1' })
  expect(aside()).toBe(0)
})

test('selling more than the portions of the day needs a manager’s approval, but not again to choose a size', () => {
  const till = fakeTill({ items: [item('cake', 100, { variants: [{ id: 's', name: 'S', price: 1 }] })] })
  till.client.state = run(
    till.client.state,
    command('availability.portions', { storeId: 'main', itemId: 'cake', count: 1 }),
  )
  const more = () => till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  till.basket.addItem('cake', { variantId: 's' })
  // One portion is set and already in the basket, so this press only asks the manager. The
  // quantity stays 1 until `approve` runs the retry.
  more()
  expect([quantities(till), till.notices]).toEqual([[['cake', 1]], ['manager?']])
  till.approve()
  expect(quantities(till)).toEqual([['cake', 2]])
  // The approval was used up when the second cake was put in the basket, so this tap asks again.
  till.tap('cake')
  till.approve()
  // After the approval, the retried tap only opens the choice of sizes. No line was put yet, so
  // the approval still holds for this item and basket, and choosing the size adds the third cake
  // without a third notice.
  till.basket.addItem('cake', { variantId: 's' })
  expect([quantities(till), till.notices.length]).toEqual([[['cake', 3]], 2])
})

test('a dish without enough of an ingredient is refused, and the message names the ingredient', () => {
  const milk = item('milk', 0, { trackStock: true, stockByStore: { main: 0.3 } })
  const flat = item('flat', 100, { components: [{ itemId: 'milk', quantity: 0.2 }] })
  const till = fakeTill({ items: [milk, flat], stores: [{ id: 'main', name: 'Main', ingredientOut: 'block' }] })
  // The first dish uses 0.2 of the 0.3 milk. The 0.1 left is too little for the second, and
  // `ingredientOut: 'block'` makes that a refusal.
  till.tap('flat', 'flat')
  expect([quantities(till), till.notices]).toEqual([
    [['flat', 1]],
    ['Not enough “milk” for “flat”: 0,1 left. A manager can correct the stock.'],
  ])
})

test('an item that is out of stock can be ordered for another day', () => {
  const items = [item('pie', 100, { trackStock: true, stockByStore: { main: 1 } })]
  const till = fakeTill({ items, settings: { orders: { enabled: true } } as never })
  till.tap('pie', 'pie')
  // Presses the button of the last notice, which here orders ahead instead of undoing. It sets
  // `page.ordering` and repeats the refused tap, giving 2 pies. The next tap is no longer held to
  // the stock of 1.
  till.undo()
  till.tap('pie')
  expect([quantities(till), till.page.ordering]).toEqual([[['pie', 3]], {}])
})

test('what is added to a saved order keeps its price if it gets a new one meanwhile', () => {
  const promised = { id: 1, itemId: 'tea', quantity: 1, basePrice: 10_000, unitPrice: 10_000, total: 10_000 }
  const order = { id: 'o1', storeId: 'main', customerId: 'rina', lines: [promised] }
  const till = fakeTill({ engagements: [order] } as never)
  const basket = [{ id: 'a', itemId: 'tea', quantity: 1, modifierIds: [], engagementLineId: 1 }]
  Object.assign(till.page, { basket, ordering: { id: 'o1', changedFrom: { lines: [promised] } } })
  till.tap('coffee')
  // The tap has frozen the catalogue, so the new price of 99,000 must not reach the coffee in the
  // basket.
  till.client.state = { ...till.client.state, items: [item('tea', 15_000), item('coffee', 99_000)] }
  till.basket.offerChanges()
  // The promised 10,000 for the tea plus 25,000 for the coffee.
  expect(till.basket.safeSale().total).toBe(35_000)
})

test('adding more of an item to a saved order uses today’s price, and a paid order can’t be reduced', () => {
  const promised = { id: 1, itemId: 'tea', quantity: 2, basePrice: 10_000, unitPrice: 10_000, total: 20_000 }
  const order = { id: 'o1', storeId: 'main', customerId: 'rina', lines: [promised] }
  const basket = [{ id: 'a', itemId: 'tea', quantity: 2, modifierIds: [], engagementLineId: 1 }]
  const changing = (valueReceipts: object[] = []) => {
    const till = fakeTill({ engagements: [order], valueReceipts } as never)
    // The basket is cloned because `changing` runs twice, and the presses on the first till must
    // not alter the lines that the second starts with.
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
  // The two ordered teas keep 10,000 each, and the two added beside them cost today's 15,000 each:
  // 20,000 + 30,000.
  expect(till.basket.safeSale().total).toBe(50_000)
  for (const total of [35_000, 20_000, 10_000]) {
    // Pressed on the ordered line, but what was added is taken off first: 50,000 falls to 35,000,
    // then to 20,000 as the added line goes. Only the third press reduces the ordered line itself.
    till.press('decrease')
    expect(till.basket.safeSale().total).toBe(total)
  }
  // The order promised 2, so going from 1 back to 2 stays within it: the line itself is raised at
  // the old price.
  till.press('increase')
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['tea', 2]], 20_000])
  till.press('decrease')
  // Reducing an ordered line to zero goes through `removeLine`, which offers an undo. The line
  // comes back with its `engagementLineId`, and so with its promised price.
  till.press('decrease')
  till.undo()
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['tea', 1]], 10_000])
  // The first tap refills the reduced ordered line to 2 at 10,000 each. The second exceeds the
  // promise and becomes a separate line at 15,000.
  till.tap('tea', 'tea')
  expect(till.basket.safeSale().total).toBe(35_000)
  // One without sugar is exchanged for a usual one.
  Object.assign(till.page.basket[0] ?? {}, { quantity: 1, note: 'No sugar' })
  // The ordered line is below its promised 2, but its note makes it a different dish. The tap
  // therefore raises the plain line instead of refilling it.
  till.tap('tea')
  expect(quantities(till)).toEqual([
    ['tea', 1],
    ['tea', 2],
  ])

  const deposit = { id: 'd1', type: 'DEPOSIT', engagementId: 'o1', customerId: 'rina', amount: 5_000, payments: [] }
  const paid = changing([deposit])
  // `replaceLines` makes the change, finds that it breaks the paid order, restores the line and
  // throws. The quantities below confirm that both teas are still there.
  for (const action of ['decrease', 'remove-line']) expect(() => paid.press(action)).toThrow('only add')
  paid.press('increase')
  expect(quantities(paid)).toEqual([
    ['tea', 2],
    ['tea', 1],
  ])
})

test('the lines of an order that is picked up can’t be reduced or removed', () => {
  const till = fakeTill()
  const basket = [{ id: 'a', itemId: 'tea', quantity: 1, modifierIds: [], engagementLineId: 1 }]
  // The line belongs to an order, but `page.ordering` isn't set, which is how a pickup differs
  // from changing an order. `assertNotOrdered` then throws before the basket is touched.
  Object.assign(till.page, { basket })
  for (const action of ['decrease', 'remove-line']) {
    expect(() => till.basket.actions[action]?.({ dataset: { id: '0' } } as never)).toThrow(
      t('error.ENGAGEMENT_LINES_LOCKED'),
    )
  }
})

test('adding to a line is refused if its discount was switched off, and its price stays', () => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1, discount: { id: 'friend' } }]
  const discounts = [{ id: 'friend', name: 'Friend', type: 'percent' as const, value: 10, active: false }]
  const till = fakeTill({ discounts, tickets: [{ id: 't1', lines }] as never })
  Object.assign(till.page, { basket: structuredClone(lines), currentTicket: 't1' })
  const more = () => till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  expect(more).toThrow('UNKNOWN_DISCOUNT')
  // The refused line was put back at quantity 1, with its old discount: 25,000 less 10 %.
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['coffee', 1]], 22_500])
})

test('a dish with an inactive ingredient can’t be added, and the other lines keep their price', () => {
  const odd = item('odd', 20_000, { components: [{ itemId: 'beans', quantity: 1 }] } as never)
  const till = fakeTill({ items: [item('tea', 15_000), item('beans', 1, { active: false }), odd] })
  till.tap('tea')
  // The dish enters the basket briefly, pricing fails, and it is taken out again. Since the basket
  // has a price without it, the error is passed on.
  expect(() => till.tap('odd')).toThrow('COMPONENT_UNAVAILABLE')
  expect([quantities(till), till.basket.safeSale().total]).toEqual([[['tea', 1]], 15_000])
})

test('punch cards and other prepaid value stay below the goods in the basket', () => {
  const till = fakeTill(STUDIO)
  Object.assign(till.page, { customerId: 'sari' })
  till.tap('pass')
  // Tapping a pass only opens its sheet, so the line is put in directly, as if the sheet had been
  // completed.
  till.basket.putLine({ id: 'v', itemId: 'pass', quantity: 1 }, null)
  till.tap('tea', 'class')
  expect(till.opened).toEqual(['pass'])
  // Goods are inserted at the position of the first value line, because other lines are priced by
  // their position.
  expect(till.page.basket.map(({ itemId }) => itemId)).toEqual(['tea', 'class', 'pass'])
  expect(till.basket.safeSale()).toMatchObject({ total: 65_000, valueTotal: 95_000 })
})

test('a fixed discount isn’t applied while it exceeds the basket', () => {
  const till = fakeTill()
  till.page.basketDiscount = { type: 'fixed', value: 20_000, name: 'Dented' }
  // The discount of 20,000 already fails on the empty basket. Taking the tea out again would not
  // cure the error, so `replaceLines` keeps the line instead of refusing it.
  till.tap('tea')
  expect(till.basket.safeSale()).toMatchObject({ total: 15_000, error: expect.any(Error) })
  till.tap('coffee')
  // Now the goods cost 40,000, and the discount fits.
  expect(till.basket.safeSale().total).toBe(20_000)

  Object.assign(till.page, { basketDiscount: 0 })
  Object.assign(till.page.basket[0] ?? {}, { quantity: 2, discount: { type: 'fixed', value: 20_000, name: 'Dented' } })
  // One tea costs 15,000, less than its discount of 20,000. The basket had a valid price before,
  // so this change is refused and undone.
  expect(() => till.basket.actions.decrease?.({ dataset: { id: '0' } } as never)).toThrow('DISCOUNT_EXCEEDS_AMOUNT')
  // Two teas less the discount make 10,000, plus 25,000 for the coffee.
  expect([quantities(till)[0], till.basket.safeSale().total]).toEqual([['tea', 2], 35_000])
})

test('choosing an inactive customer is refused, and the prices stay', () => {
  const till = fakeTill({ customers: [{ id: 'ayu', name: 'Ayu', active: false }] })
  till.tap('tea')
  expect(() => till.basket.sellTo('ayu')).toThrow('CUSTOMER_INACTIVE')
  expect([till.page.customerId, till.basket.safeSale().total]).toEqual(['', 15_000])
})

test('a weighed line can be raised to exactly the last of the stock', () => {
  const till = fakeTill({ items: [item('rice', 100, { trackStock: true, stockByStore: { main: 1.128 } })] })
  // Pushed directly to start from a fraction. `roundQuantity` keeps 0.128 + 1 at 1.128, so that a
  // binary rounding remainder can't count as more than the stock.
  till.page.basket.push({ itemId: 'rice', quantity: 0.128 })
  till.basket.actions.increase?.({ dataset: { id: '0' } } as never)
  expect(quantities(till)).toEqual([['rice', 1.128]])
})

test.each([
  ['sizes only', { variants: [{ id: 's', name: 'S', price: 1 }] }, 'thing'],
  ['a price by weight', { soldByWeight: true }, [null, 'thing']],
  ['an open price', { variablePrice: true }, [null, 'thing']],
  ['options', { modifiers: [{ id: 'oat', name: 'Oat', price: 1 }] }, [null, 'thing']],
])('tapping an item with %s opens its sheet, and adds nothing yet', (_, more, sheet) => {
  const till = fakeTill({ items: [item('thing', 1, more)] })
  till.tap('thing')
  // A plain name stands for the choice of sizes. A pair stands for the line editor, where `null`
  // means that no existing line is being edited.
  expect([till.opened, till.page.basket]).toEqual([[sheet], []])
})

test('tapping an item outside its hours says so, and adds nothing', () => {
  const breakfast = item('eggs', 1, { availability: { startTime: '06:00', endTime: '10:00' } })
  const till = fakeTill({ items: [breakfast] })
  till.tap('eggs')
  expect([till.notices, till.page.basket]).toEqual([['eggs is not sold at this hour'], []])
})

test('undo puts a removed line back in its place, but never into the next basket', () => {
  const till = fakeTill({ items: ['a', 'b', 'c'].map((id) => item(id, 1)) })
  till.tap('a', 'b', 'c')
  till.basket.removeLine(1)
  till.undo()
  // The button of the same notice is pressed twice. The second press finds the line already in the
  // basket and must not add it again.
  till.undo()
  expect(quantities(till).map(([id]) => id)).toEqual(['a', 'b', 'c'])

  till.basket.removeLine(2)
  // A reset starts another basket array. The undo compares arrays, so the removed `c` can't turn
  // up in the next customer's basket.
  till.reset()
  till.tap('a')
  till.undo()
  expect(quantities(till)).toEqual([['a', 1]])
})

test('removing a dish that was sent asks to save the order, so that the kitchen knows', () => {
  const till = fakeTill()
  till.tap('coffee', 'tea')
  // Stands for a dish that the kitchen received. `removeLine` looks for its item among these to
  // choose the message.
  till.cooked.push({ itemId: 'coffee' })
  till.basket.removeLine(1)
  till.basket.removeLine(0)
  expect(till.notices).toEqual(['tea removed', 'coffee removed. Save the order, so that the kitchen knows.'])

  // The dish stays on the saved ticket.
  for (const action of ['decrease', 'remove-line']) {
    till.tap('coffee')
    till.page.currentTicket = 't4'
    till.basket.actions[action]?.({ dataset: { id: '0' } } as never)
    // With a ticket open, emptying the basket takes priority over the message about the kitchen.
    // `decrease` reaches the same notice because it hands the last dish of a ticket to
    // `removeLine`.
    expect(till.notices.pop()).toMatch('An empty order can’t be saved')
  }
})

test('a basket keeps the prices that it began with, and the next one has the new prices', () => {
  const till = fakeTill()
  till.tap('tea')
  till.client.state = { ...till.client.state, items: [item('tea', 99_000)] }
  expect(till.basket.safeSale().total).toBe(15_000)
  till.reset()
  till.tap('tea')
  expect(till.basket.safeSale().total).toBe(99_000)
})

test('a price that depends on the time is calculated again once a minute', () => {
  const happy = { id: 'happy', name: 'Happy', type: 'percent', value: 10, itemIds: ['tea'], startTime: '12:01' }
  const till = fakeTill({ promotions: [happy] as never })
  till.tap('tea')
  const before = till.basket.safeSale()
  till.clock.now = '2026-03-02T04:00:59.000Z'
  // `toBe` compares identity: within the same minute, the earlier result is returned without
  // calculating it again.
  expect(till.basket.safeSale()).toBe(before)
  // 04:01 UTC is 12:01 at the shop, when the promotion starts and takes 10 % off 15,000.
  till.clock.now = '2026-03-02T04:01:00.000Z'
  expect([before.total, till.basket.safeSale().total]).toEqual([15_000, 13_500])
})

/** Two teas at their happy hour price, which ends at 12:05. */
function openPartlyPaidTicket() {
  const happy = { id: 'happy', name: 'Happy', type: 'price', value: 10_000, itemIds: ['tea'], endTime: '12:05' }
  const till = fakeTill({ promotions: [happy] as never })
  const ordered = command('ticket.save', { id: 't1', lines: [{ id: 'a', itemId: 'tea', quantity: 2 }] })
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 10_000 })
  // The ticket is saved during the happy hour for 20,000, and half of that is paid.
  till.client.state = run(till.client.state, ordered, share)
  for (const ticket of till.client.state.tickets) openTicket(till.page, ticket)
  return till
}

test('a partly paid ticket keeps its prices until a dish is added', () => {
  const till = openPartlyPaidTicket()
  till.clock.now = '2026-03-02T04:06:00.000Z'
  const before = till.basket.safeSale().total
  till.tap('tea')
  // At 12:06 the happy hour is over, yet the two teas keep their 20,000. Adding a third prices the
  // whole ticket again: 3 × 15,000, not 20,000 + 15,000.
  expect([before, till.basket.safeSale().total]).toEqual([20_000, 45_000])
})

test('a partly paid ticket keeps its happy hour prices if the shop ends the happy hour while it is open', () => {
  const till = openPartlyPaidTicket()
  // Must come before the promotion is removed, so that the basket still holds the catalogue with
  // the happy hour.
  till.basket.freezeCatalog()
  till.clock.now = '2026-03-02T04:06:00.000Z'
  till.client.state = { ...till.client.state, promotions: [] }
  till.basket.offerChanges()
  expect(till.basket.safeSale().total).toBe(20_000)
})

test('a pass keeps its price if it gets a new one while it is in the basket', () => {
  const till = fakeTill(STUDIO)
  Object.assign(till.page, { customerId: 'sari', basket: [{ id: 'a', itemId: 'pass', quantity: 1 }] })
  // The basket was filled without a tap, which would have frozen the catalogue, so this is done by
  // hand before the price changes.
  till.basket.freezeCatalog()
  const items = till.client.state.items.map((row) => (row.id === 'pass' ? { ...row, price: 120_000 } : row))
  till.client.state = { ...till.client.state, items }
  till.basket.offerChanges()
  expect(till.basket.safeSale().valueTotal).toBe(95_000)
})

test('the price list of an inactive customer group applies neither on screen nor to the sale', () => {
  const till = fakeTill({
    customers: [{ id: 'ana', name: 'Ana', groupId: 'staff' }] as never,
    customerGroups: [{ id: 'staff', name: 'Staff', active: false }] as never,
    priceLists: [{ id: 'half', name: 'Half', customerGroupIds: ['staff'], rule: { percent: -50 } }] as never,
  })
  till.page.customerId = 'ana'
  till.tap('tea')
  // Calculates the sale from the basket's payload, apart from the total on screen, to show that
  // both ignore the list. With it, the tea would cost 7,500.
  const paid = calculateSale(till.basket.catalogState(), till.basket.salePayload(), { at: till.clock.now })
  expect([till.basket.safeSale().total, paid.total]).toEqual([15_000, 15_000])
})

test('a basket with an unknown item has a total of 0 and an error', () => {
  const till = fakeTill()
  till.page.basket.push({ itemId: 'gone', quantity: 1 })
  // `safeSale` reports the problem in `error` instead of throwing, so the screen still has a total
  // and lines to show.
  expect(till.basket.safeSale()).toMatchObject({ error: expect.any(Error), total: 0, lines: [] })
})

test('a ticket with an inactive dish gets its price once the dish is active again, and keeps it', () => {
  const lines = [{ id: 'l1', itemId: 'cake', quantity: 1 }]
  const menu = (price: number, active: boolean) => ({ items: [item('cake', price, { active })] })
  const till = fakeTill({ ...menu(100, false), tickets: [{ id: 't1', lines }], thirdParty: true })
  Object.assign(till.page, { basket: lines, currentTicket: 't1' })
  till.basket.freezeCatalog()
  const priceWith = (price: number) => {
    till.client.state = { ...till.client.state, ...menu(price, true) }
    // The first call finds the cake active again and takes its price of 200. From then on the
    // price is settled, so renewing at 300 changes nothing.
    till.basket.renewCatalog()
    return till.basket.priceSale(till.basket.salePayload()).total
  }
  expect([priceWith(200), priceWith(300)]).toEqual([200, 200])
})
