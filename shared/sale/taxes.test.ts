/*
 * Checks which taxes an item gets in a store, and the amounts of its line taxes. The first table
 * runs resolveTaxes against one shared shop, and its rows vary the ticked taxes, the category and
 * the store. The second calls lineTaxDetails directly and needs no shop.
 */
import { describe, expect, it } from 'vitest'
import type { Tax } from '../schemas/catalogue.ts'
import { item, shop } from '../testing/shop.ts'
import { lineTaxDetails, resolveTaxes } from './taxes.ts'

const tax = (id: string, rate: number, more: Partial<Tax> = {}): Tax => ({ id, name: id, rate, ...more })

describe('the taxes of an item', () => {
  const state = shop({
    categories: [
      { id: 'food', name: 'Food', taxClass: 'food_beverage' },
      { id: 'goods', name: 'Goods', taxClass: 'exempt' },
      { id: 'tours', name: 'Tours', taxClass: 'activity' },
    ],
    taxes: [
      tax('pb1', 10, { kind: 'pb1', taxClass: 'food_beverage' }),
      tax('local', 2, { kind: 'order', taxClass: 'food_beverage', storeIds: ['ubud'] }),
      tax('bar', 5, { kind: 'order', taxClass: 'food_beverage', storeIds: ['main'] }),
      tax('spa', 5, { kind: 'order', taxClass: 'activity' }),
      tax('ppn', 11),
      tax('gone', 11, { active: false }),
      tax('own', 10, { kind: 'pb1' }),
      tax('rooms', 10, { kind: 'order', taxClass: 'hotel' }),
    ],
  })
  // Expected ids are in result order: ticked taxes first, then those of the class sorted by id,
  // hence "bar" before "pb1". The id "lost" matches no tax and is dropped. With "spa" ticked on
  // food, its foreign class ranks 2 while "pb1" and "bar" rank 1, so only "spa" remains.
  it.each([
    ['its own first, then the taxes of its class', ['ppn', 'gone', 'lost'], 'food', 'main', ['ppn', 'bar', 'pb1']],
    ['a tax only once if its class has it too', ['pb1'], 'food', 'main', ['pb1', 'bar']],
    ['no tax of another store, even if the item names it', ['local', 'ppn'], null, 'main', ['ppn']],
    ['a tax that is limited to its store', ['local'], null, 'ubud', ['local']],
    ['no restaurant tax if its class has another one', ['pb1', 'ppn'], 'tours', 'main', ['ppn', 'spa']],
    ['no restaurant tax if another one was ticked', ['spa'], 'food', 'main', ['spa']],
    ['no restaurant tax beside another one, even if both were ticked', ['pb1', 'spa'], null, 'main', ['spa']],
    ['no PB1 without a class if its class has one', ['own'], 'food', 'main', ['bar', 'pb1']],
    ['no PB1 without a class beside a ticked one that has one', ['own', 'pb1'], null, 'main', ['pb1']],
    ['no hotel tax if its class has another one', ['rooms'], 'tours', 'main', ['spa']],
    ['no order tax if its category is exempt', ['pb1', 'ppn'], 'goods', 'main', ['ppn']],
  ])('include %s', (_rule, taxIds, categoryId, storeId, expected) => {
    const taxes = resolveTaxes(state, item('soto', 1, { taxIds, categoryId }), storeId)
    expect(taxes.map(({ id }) => id)).toEqual(expected)
  })
})

// Inclusive taxes are extracted together: 115,000 holds 100,000 plus 15%, and those 15,000 split
// 10 to 5. The exclusive 10% of 12,345 is 1,234.5 and rounds up to 1,235.
it.each([
  [111_000, [tax('ppn', 11, { included: true })], [11_000]],
  [115_000, [tax('a', 10, { included: true }), tax('b', 5, { included: true })], [10_000, 5_000]],
  [12_345, [tax('ppn', 10)], [1_235]],
  [0, [tax('ppn', 11, { included: true })], [0]],
])('the line taxes on %i are $2', (taxable, taxes, amounts) => {
  expect(lineTaxDetails(taxable, taxes).map(({ amount }) => amount)).toEqual(amounts)
})
