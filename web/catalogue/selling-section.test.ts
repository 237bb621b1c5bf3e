/*
 * Draws a set menu that offers one of two items called Latte and expects its choice to carry the
 * price.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { createSellingSection } from './selling-section.ts'

test('a choice of a set menu shows its price if another item has the same name', () => {
  const steps = [{ id: 'drink', name: 'Drink', min: 1, max: 1, choices: [{ itemId: 'hot' }] }]
  const menu = item('lunch', 60_000, { menu: { steps } } as never)
  const items = [item('hot', 20_000, { name: 'Latte' }), item('iced', 25_000, { name: 'Latte' }), menu]
  const { menuFacet } = createSellingSection({ state: shop({ items }), uid: () => 'row' })
  // The row offers only `hot`, so the price must come from comparing all suitable items.
  expect(String(menuFacet(menu))).toContain('Latte · 20.000')
})
