/*
 * Checks the defaults that new items get and the own tax class of items that differ from their
 * category. Most tests build a small state with `shop` and `item`, pass it to one function and
 * compare the plain result, so no test depends on another. The cases sit on the borders of the
 * rules: exactly half of the items, no items at all, one active tax against two. The group at the
 * end shares one state with two regional taxes and five categories.
 */
import { describe, expect, it, test } from 'vitest'
import type { TaxClass } from '../schemas/validators.ts'
import type { State } from '../state/model.ts'
import { item, shop } from '../testing/shop.ts'
import {
  createTaxDefaults,
  editedTaxClass,
  itemsOfNewClass,
  itemsWithFirstTax,
  tracksStockByDefault,
} from './new-item.ts'

const shirt = item('shirt', 1, { trackStock: true })
const card = item('card', 1, { kind: 'value' })

// Value items are left out before counting. In the last case that leaves one shirt, and 1 * 2 >= 1
// holds; with both cards counted, 1 * 2 >= 3 would fail. The second case fails for that reason,
// with one counted item of three.
test.each([
  ['only counted goods', [shirt], true],
  ['more dishes than counted goods', [shirt, item('soup', 1), item('rice', 1)], false],
  ['more gift cards than counted goods', [shirt, card, { ...card, id: 'other' }], true],
])('a new item tracks stock if most others do, in a shop with %s', (_, items, counted) => {
  expect(tracksStockByDefault({ items })).toBe(counted)
})

// Without goods there is no majority to follow, so the business type decides.
test('the first item of a shop tracks stock by default, and that of a café doesn’t', () => {
  const start = (businessType: 'shop' | 'cafe') =>
    tracksStockByDefault(shop({ items: [], settings: { businessType } as never }))
  expect([start('shop'), start('cafe')]).toEqual([true, false])
})

test('the first active tax of a shop is added to all taxable items, and a second one to none', () => {
  const pb1 = { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' } as const
  const vat = { id: 'vat', name: 'VAT', rate: 11 }
  const items = [item('soup', 1), item('rice', 1, { taxIds: ['vat'] }), card]
  const taxed = (...taxes: State['taxes']) => itemsWithFirstTax(shop({ items, taxes }), 'pb1')
  // VAT is inactive, so PB1 counts as the first tax. It is appended to the ids that rice already
  // has, and the card is left out as a value item.
  expect(taxed({ ...vat, active: false }, pb1)).toEqual([
    { id: 'soup', taxIds: ['pb1'] },
    { id: 'rice', taxIds: ['vat', 'pb1'] },
  ])
  expect(taxed(vat, pb1)).toEqual([])
  // Rice has this tax already. It is still returned, and the set in `itemsWithFirstTax` keeps the
  // id from appearing twice.
  expect(itemsWithFirstTax(shop({ items, taxes: [vat] }), 'vat').map(({ id }) => id)).toEqual(['soup', 'rice'])
})

// Without items, 0 * 2 >= 0 makes every tax look usual, so the number of active taxes has to
// decide. In the last case one of two items has VAT, and 1 * 2 >= 2 is just enough, while the
// luxury tax has 0 of 2.
test.each([
  ['the only tax of a shop without items', [], ['vat'], ['vat']],
  ['no tax in a shop with two taxes and no items', [], ['vat', 'luxury'], []],
  ['the tax that half of the items have', [shirt, { ...shirt, taxIds: ['vat'] }], ['vat', 'luxury'], ['vat']],
])('a new item gets %s', (_, items, ids, usual) => {
  const categories = [{ id: 'goods', name: 'Goods', serviceChargeExempt: true }]
  const taxes = ids.map((id) => ({ id, name: id, rate: 11 }))
  expect(createTaxDefaults(shop({ items, categories, taxes }))({ categoryId: 'goods' })).toEqual(usual)
})

// PBJT has the class of the food category, which drops PPN there. Soap has no class, so PPN stays.
// PBJT itself isn't among the ids, since a tax of kind `order` applies by class.
test('a new dish gets no PPN in a shop whose goods have it, if a regional tax is for its category', () => {
  const categories = [{ id: 'food', name: 'Food', taxClass: 'food_beverage' } as const, { id: 'soap', name: 'Soap' }]
  const pbjt = { id: 'pbjt', name: 'PBJT', rate: 10, kind: 'order', taxClass: 'food_beverage' } as const
  const state = shop({
    items: [{ ...shirt, taxIds: ['vat'] }],
    categories,
    taxes: [{ id: 'vat', name: 'PPN', rate: 11 }, pbjt],
  })
  expect(categories.map(({ id }) => createTaxDefaults(state)({ categoryId: id }))).toEqual([[], ['vat']])
})

describe('an item', () => {
  const taxed = (id: string, taxClass: TaxClass) => ({ id, name: id, rate: 10, kind: 'order', taxClass }) as const
  const categories = [
    { id: 'food', name: 'Food', taxClass: 'food_beverage' },
    { id: 'rooms', name: 'Rooms', taxClass: 'hotel' },
    { id: 'tours', name: 'Tours', taxClass: 'activity' },
    { id: 'goods', name: 'Goods', taxClass: 'exempt' },
    { id: 'other', name: 'Other' },
  ] as const
  // No tax has the class of tours, and none that of goods: the cases below need both gaps.
  const state = shop({ categories: [...categories], taxes: [taxed('pb1', 'food_beverage'), taxed('hotel', 'hotel')] })

  // The columns are the category, the taxes shown when the form was opened, those switched on when
  // it is saved, and the item's own class. Null means that the item follows its category.
  it.each([
    ['is exempt once its tax is switched off', 'food', ['pb1'], [], 'exempt'],
    ['is exempt, too, if its category has no class yet', 'other', ['pb1'], [], 'exempt'],
    ['bears the tax of its class once there is one, if only PB1 was switched off', 'tours', ['pb1'], [], null],
    ['has the class of another tax that is switched on', 'rooms', ['hotel'], ['pb1'], 'food_beverage'],
    ['has the class of a tax that is switched on in an exempt category', 'goods', [], ['pb1'], 'food_beverage'],
    ['has no class of its own for the tax of its category', 'food', [], ['pb1'], null],
  ])('%s', (_rule, categoryId, shownIds, taxIds, expected) => {
    expect(editedTaxClass(state, { categoryId, taxIds }, { categoryId, taxIds: shownIds }).taxClass).toBe(expected)
  })

  // No tax is switched here, so the own class depends on whether both categories have the same
  // class. Rooms differ from food, which clears the exception.
  it('stays an exception in its category until it is moved to one of another class', () => {
    const mug = item('mug', 1, { categoryId: 'food', taxClass: 'exempt' })
    const movedTo = (categoryId: string) => editedTaxClass(state, { categoryId, taxIds: [] }, mug).taxClass
    expect([movedTo('food'), movedTo('rooms')]).toEqual(['exempt', null])
  })

  it('bears the tax of its category’s new class if the former one was switched off on all', () => {
    const exempt = { taxClass: 'exempt' } as const
    const items = [
      item('room', 1, { categoryId: 'rooms', ...exempt }),
      item('mug', 1, { categoryId: 'food', ...exempt }),
      item('soto', 1, { categoryId: 'food' }),
    ]
    expect(itemsOfNewClass({ ...state, items }, 'rooms')).toEqual([{ id: 'room', taxClass: null }])
    // Soto follows its category, so the food items aren't all exempt and the mug remains a
    // deliberate exception.
    expect(itemsOfNewClass({ ...state, items }, 'food')).toEqual([])
  })
})
