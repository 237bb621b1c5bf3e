import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { item, shop } from '../testing/shop.ts'
import { createTaxDefaults, itemsWithFirstTax, tracksStockByDefault } from './new-item.ts'

const shirt = item('shirt', 1, { trackStock: true })
const card = item('card', 1, { kind: 'value' })

test.each([
  ['goods that are counted', [shirt], true],
  ['more dishes than counted goods', [shirt, item('soup', 1), item('rice', 1)], false],
  ['more gift cards than goods', [shirt, card, { ...card, id: 'other' }], true],
])('in a shop with %s a new item starts as the others are', (_, items, counted) => {
  expect(tracksStockByDefault({ items })).toBe(counted)
})

test('the first goods of a shop are counted, the first dishes of a café are not', () => {
  const start = (businessType: 'shop' | 'cafe') =>
    tracksStockByDefault(shop({ items: [], settings: { businessType } as never }))
  expect([start('shop'), start('cafe')]).toEqual([true, false])
})

test('the first tax of a shop is on all that it sells, and the next is ticked', () => {
  const pb1 = { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' } as const
  const vat = { id: 'vat', name: 'VAT', rate: 11 }
  const items = [item('soup', 1), item('rice', 1, { taxIds: ['vat'] }), card]
  const taxed = (...taxes: State['taxes']) => itemsWithFirstTax(shop({ items, taxes }), 'pb1')
  expect(taxed({ ...vat, active: false }, pb1)).toEqual([
    { id: 'soup', taxIds: ['pb1'] },
    { id: 'rice', taxIds: ['vat', 'pb1'] },
  ])
  expect(taxed(vat, pb1)).toEqual([])
  expect(itemsWithFirstTax(shop({ items, taxes: [vat] }), 'vat').map(({ id }) => id)).toEqual(['soup', 'rice'])
})

test.each([
  ['with one tax, before its first goods', [], ['vat'], ['vat']],
  ['with two, before its first goods', [], ['vat', 'luxury'], []],
  ['where most goods carry it', [shirt, { ...shirt, taxIds: ['vat'] }], ['vat', 'luxury'], ['vat']],
])('in a shop %s, the next item starts with the taxes of the others', (_, items, ids, usual) => {
  const categories = [{ id: 'goods', name: 'Goods', serviceChargeExempt: true }]
  const taxes = ids.map((id) => ({ id, name: id, rate: 11 }))
  expect(createTaxDefaults(shop({ items, categories, taxes }))({ categoryId: 'goods' })).toEqual(usual)
})
