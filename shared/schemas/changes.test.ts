/*
 * Checks which fields of an edited row are sent on, using the real field tables of items and
 * discounts, so the expected results depend on the defaults and required flags in those tables.
 */
import { expect, test } from 'vitest'
import { DISCOUNT_FIELDS } from './catalogue.ts'
import { changedFields } from './changes.ts'
import { ITEM_FIELDS } from './items.ts'

/**
 * Has no `active`, `variants`, `cost` or `menu`, which the case about defaults relies on.
 */
const stored = { name: 'Teh', price: 8_000, tags: ['panas'], negotiable: { maxPercent: 20 }, color: 'old' }

test.each([
  ['only edited fields', { ...stored, price: 9_000 }, { price: 9_000 }],
  ['no defaults that the stored row lacks', { active: true, variants: [], cost: 0, menu: null }, {}],
  ['emptied fields', { negotiable: null, tags: [], color: '' }, { negotiable: null, tags: [], color: '' }],
  ['no unchanged or undefined values', { negotiable: { maxPercent: 20 }, name: undefined }, {}],
])('changedFields returns %s', (_, row, changes) => {
  expect(changedFields(ITEM_FIELDS, stored, { id: 'tea', ...row })).toEqual({ id: 'tea', ...changes })
})

test('changedFields returns required and non-default fields of a new row', () => {
  const row = { id: 'tea', name: 'Teh', price: 0, cost: 0, active: false }
  // Both amounts are 0, but `price` stays because it is required, while `cost` equals its default
  // and is dropped.
  expect(changedFields(ITEM_FIELDS, undefined, row)).toEqual({ id: 'tea', name: 'Teh', price: 0, active: false })
})

test('changing the type of a discount also sends its value', () => {
  const before = { name: 'Teman', type: 'fixed', value: 5_000 }
  const row = { id: 'friend', ...before, type: 'percent' }
  // The value is still 5,000, so comparison alone would leave it out.
  expect(changedFields(DISCOUNT_FIELDS, before, row)).toEqual({ id: 'friend', type: 'percent', value: 5_000 })
})
