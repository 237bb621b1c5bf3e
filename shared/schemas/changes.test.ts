import { expect, test } from 'vitest'
import { DISCOUNT_FIELDS } from './catalogue.ts'
import { changedFields } from './changes.ts'
import { ITEM_FIELDS } from './items.ts'

const stored = { name: 'Teh', price: 8_000, tags: ['panas'], negotiable: { maxPercent: 20 }, color: 'old' }

test.each([
  ['what was typed, and nothing that it was opened with', { ...stored, price: 9_000 }, { price: 9_000 }],
  ['no default that the row never had', { active: true, variants: [], cost: 0, menu: null }, {}],
  ['what is taken away', { negotiable: null, tags: [], color: '' }, { negotiable: null, tags: [], color: '' }],
  ['no other order of the same', { negotiable: { maxPercent: 20 }, name: undefined }, {}],
])('sends %s', (_, row, changes) => {
  expect(changedFields(ITEM_FIELDS, stored, { id: 'tea', ...row })).toEqual({ id: 'tea', ...changes })
})

test('a new row has what it can’t be without', () => {
  const row = { id: 'tea', name: 'Teh', price: 0, cost: 0, active: false }
  expect(changedFields(ITEM_FIELDS, undefined, row)).toEqual({ id: 'tea', name: 'Teh', price: 0, active: false })
})

test('a value goes with what it is a value of', () => {
  const before = { name: 'Teman', type: 'fixed', value: 5_000 }
  const row = { id: 'friend', ...before, type: 'percent' }
  expect(changedFields(DISCOUNT_FIELDS, before, row)).toEqual({ id: 'friend', type: 'percent', value: 5_000 })
})
