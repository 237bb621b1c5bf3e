import { expect, test } from 'vitest'
import { item } from '../testing/shop.ts'
import { countsStock } from './new-item.ts'

const shirt = item('shirt', 1, { trackStock: true })
const card = item('card', 1, { kind: 'value' })

test.each([
  ['goods that are counted', [shirt], true],
  ['more dishes than counted goods', [shirt, item('soup', 1), item('rice', 1)], false],
  ['more gift cards than goods', [shirt, card, { ...card, id: 'other' }], true],
])('in a shop with %s a new item starts as the others are', (_, items, counted) => {
  expect(countsStock({ items })).toBe(counted)
})
