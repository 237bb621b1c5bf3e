import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { createItemRows } from './item-rows-section.ts'

const stores = ['main', 'annex'].map((id) => ({ id, name: id }))
const rowsFor = (can: () => boolean) =>
  createItemRows({ state: shop({ stores }), uid: () => 'new', can }, { boundStore: () => null })

test('the item form shows one quantity, not one per variant, in a store that counts them together', () => {
  const rows = rowsFor(() => true)
  const shirt = item('shirt', 1, { trackStock: true, stockByStore: { main: 5 } })
  const sized = { ...shirt, variants: [{ id: 's', name: 'S', price: 1 }] }
  for (const opened of [shirt, sized]) {
    const { text } = rows.variantsFacet(opened)
    expect(text).toContain('Stock · main, all variants')
    expect(text.match(/data-store="[^"]*"/g)).toEqual(['data-store="annex"'])
    expect(text).not.toContain('data-stays')
  }
})

test('the item form has no stock fields for users who may not change stock', () => {
  const sized = item('shirt', 1, { trackStock: true, variants: [{ id: 's', name: 'S', price: 1 }] })
  expect(rowsFor(() => false).variantsFacet(sized).text).not.toContain('data-store')
})
