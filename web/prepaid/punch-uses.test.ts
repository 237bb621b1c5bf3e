/*
 * Checks which basket lines a punch card pays and whether the shop accepts them as sold. The tests
 * start from a studio where a pass was bought, usually with nine of its ten uses spent, and build
 * the punch uses on a fake client around a basket. The sold lines are then compared directly or
 * also run as a sale.
 */
import { expect, test } from 'vitest'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run } from '../../shared/testing/shop.ts'
import { passLine, sell, studio } from '../../shared/testing/studio.ts'
import type { Client } from '../client/client.ts'
import { createPunchUses } from './punch-uses.ts'

/**
 * The pass has ten uses, so selling nine classes without any payment leaves one on the lot `p:1`.
 */
const nine = run(studio(), sell(['pass'], 95_000, { id: 'p' }), sell([passLine('class', { quantity: 9 })], []))
const line = (id: string, itemId = 'class', more: Partial<BasketLine> = {}): BasketLine => ({
  id,
  itemId,
  quantity: 1,
  ...more,
})

function usesIn(shop: State, basket: BasketLine[], { auto = true, customerId = 'sari', ordering = null } = {}) {
  const prepaid = { enabled: true, autoRedeem: auto }
  const state = { ...shop, settings: { ...shop.settings, prepaid } } as State
  const page = { basket, customerId, ordering } as unknown as Client['page']
  const client = { state, page, now: () => NOON, uid: () => 'new', render() {} }
  return { state, customerId, ...createPunchUses(client, { open() {} }) }
}

/** Indexes of the lines that a card pays. */
function paid(basket: BasketLine[], options = {}): number[] {
  const { state, customerId, soldLines } = usesIn(nine, basket, options)
  const sold = soldLines(basket)
  // The cash is far more than the lines left unpaid by the card need, so a `redeem` that the shop
  // refuses shows up here as an error.
  expect(() => run(state, sell(sold, [{ methodId: 'cash', amount: 1_000_000 }], { customerId }))).not.toThrow()
  return sold.flatMap(({ redeem }, index) => (redeem ? index : []))
}

// A `redeem` that is left out leaves the choice to `autoRedeem`, `{}` asks for the card and `null`
// declines it. In the second case line b is served first although it comes later, so no use is
// left for a.
test.each<[string, BasketLine[], object, number[]]>([
  ['one of two classes', [line('a'), line('b')], {}, [0]],
  ['the class for which it was chosen', [line('a'), line('b', 'class', { redeem: {} })], {}, [1]],
  ['no class for which it was declined', [line('a', 'class', { redeem: null })], {}, []],
  ['no other item', [line('a', 'tea')], {}, []],
  [
    'no class with a discount',
    [line('a', 'class', { discount: { type: 'fixed', value: 5_000, name: 'Friend' } })],
    {},
    [],
  ],
  ['no class of another customer', [line('a', 'class', { redeem: {} })], { customerId: 'budi' }, []],
  ['no class by itself if autoRedeem is off', [line('a')], { auto: false }, []],
  ['no class that is ordered for another day', [line('a', 'class', { redeem: {} })], { ordering: {} }, []],
])('a punch card with one use left pays for %s', (_, basket, options, places) => {
  expect(paid(basket, options)).toEqual(places)
})

test('a punch card with one use left can pay one of three classes', () => {
  const basket = [line('a', 'class', { quantity: 3 }), line('b', 'tea')]
  const { linePill, soldLines, actions } = usesIn(nine, basket)
  expect(String(linePill(0))).toContain('Use punch card (1 left)')
  // The tap cuts line a down to the one use and puts the other 3 - 1 = 2 classes on a line with
  // the fake id `new`. The basket array itself changes, so `soldLines(basket)` sees the split.
  actions['punch-use']?.({ dataset: { id: '0' } } as unknown as HTMLElement)
  expect(soldLines(basket)).toMatchObject([
    { id: 'a', quantity: 1, redeem: { lotId: 'p:1' } },
    { id: 'new', quantity: 2 },
    { id: 'b' },
  ])
  // The rest has no free use to take, and a voucher is only offered for a quantity of one.
  expect(linePill(1)).toBe(false)
})

test('each of two lines shows how many uses both leave on the punch card', () => {
  const { linePill } = usesIn(run(studio(), sell(['pass'], 95_000)), [line('a'), line('b')])
  // Uses are counted after the whole basket is redeemed: 10 - 2 = 8 on both lines, not 9 and then
  // 8.
  expect([0, 1].map((index) => /\d+ left after/.exec(String(linePill(index)))?.[0])).toEqual([
    '8 left after',
    '8 left after',
  ])
})

test('a punch card isn’t used for a free item that it covers', () => {
  const items = nine.items.map((item) => (item.id === 'class' ? { ...item, price: 0 } : item))
  const { soldLines, linePill } = usesIn({ ...nine, items }, [line('a')])
  expect(soldLines([line('a')])).toEqual([line('a')])
  expect(linePill(0)).toBe('')
})

test('a use that a manager added without an amount pays for nothing', () => {
  // This raises the units to two, but the amount left still covers one use, and the smaller number
  // counts.
  const change = { customerId: 'sari', lotId: 'p:1', units: 1, reason: 'Gift' }
  const basket = [line('a'), line('b')]
  const { soldLines } = usesIn(run(nine, command('value.adjust', change)), basket)
  expect(soldLines(basket).map(({ redeem }) => redeem !== undefined)).toEqual([true, false])
})
