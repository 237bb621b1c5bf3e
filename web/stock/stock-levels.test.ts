/*
 * Checks the 'out' filter in the store 'main'. Neither item has stock, but 'shirt' is available in
 * 'ubud' alone, so only 'beans' may be listed as out of stock.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { createStockLevels } from './stock-levels.ts'

test('an item that only other stores sell isn’t listed as out of stock', () => {
  const stocked = { trackStock: true, stockByStore: {} }
  const client = {
    state: shop({
      items: [item('beans', 0, stocked), item('shirt', 0, { ...stocked, availability: { storeIds: ['ubud'] } })],
    }),
    page: { activeStore: 'main', search: '', listLimit: 50 },
    can: () => false,
  }
  const levels = createStockLevels(client as never)
  levels.setFilter('out')
  expect(levels.table().text).toContain('beans')
  expect(levels.table().text).not.toContain('shirt')
})
