import { expect, test } from 'vitest'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { NOON, run } from '../../shared/testing/shop.ts'
import { passLine, sell, studio } from '../../shared/testing/studio.ts'
import type { Client } from '../client/client.ts'
import { createPunchUses } from './punch-uses.ts'

const nine = run(studio(), sell(['pass'], 95_000, { id: 'p' }), sell([passLine('class', { quantity: 9 })], []))
const line = (id: string, itemId = 'class', more: Partial<BasketLine> = {}): BasketLine => ({
  id,
  itemId,
  quantity: 1,
  ...more,
})

function usesIn(shop: State, basket: BasketLine[], { auto = true, customerId = 'sari' } = {}) {
  const prepaid = { enabled: true, autoRedeem: auto }
  const state = { ...shop, settings: { ...shop.settings, prepaid } } as State
  const page = { basket, customerId } as unknown as Client['page']
  return { state, customerId, ...createPunchUses({ state, page, now: () => NOON, render() {} }, { open() {} }) }
}

/** Indexes of the lines that a card pays. */
function paid(basket: BasketLine[], options = {}): number[] {
  const { state, customerId, soldLines } = usesIn(nine, basket, options)
  const sold = soldLines(basket)
  expect(() => run(state, sell(sold, [{ methodId: 'cash', amount: 1_000_000 }], { customerId }))).not.toThrow()
  return sold.flatMap(({ redeem }, index) => (redeem ? index : []))
}

test.each<[string, BasketLine[], object, number[]]>([
  ['the last use pays one class of two', [line('a'), line('b')], {}, [0]],
  ['and the one that somebody chose', [line('a'), line('b', 'class', { redeem: {} })], {}, [1]],
  ['declined, it stays off', [line('a', 'class', { redeem: null })], {}, []],
  ['nothing else is for it', [line('a', 'tea')], {}, []],
  [
    'a discount keeps it off',
    [line('a', 'class', { discount: { type: 'fixed', value: 5_000, name: 'Friend' } })],
    {},
    [],
  ],
  ['it goes with its customer', [line('a', 'class', { redeem: {} })], { customerId: 'budi' }, []],
  ['by hand only', [line('a')], { auto: false }, []],
])('a pass with one use left: %s', (_, basket, options, places) => {
  expect(paid(basket, options)).toEqual(places)
})

test('each line of two tells what both leave on the card, as their receipt does', () => {
  const { linePill } = usesIn(run(studio(), sell(['pass'], 95_000)), [line('a'), line('b')])
  expect([0, 1].map((index) => /\d+ left after/.exec(String(linePill(index)))?.[0])).toEqual([
    '8 left after',
    '8 left after',
  ])
})
