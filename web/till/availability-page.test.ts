/*
 * Renders the page with a hand-made client and checks the markup text for the names and prices of
 * items.
 */
import { expect, test } from 'vitest'
import type { Item } from '../../shared/schemas/items.ts'
import { item, shop } from '../../shared/testing/shop.ts'
import { createAvailabilityPage } from './availability-page.ts'

function pageText(...items: Item[]): string {
  const client = {
    state: shop({ items }),
    actor: () => 'owner',
    page: { activeStore: 'main', search: '' },
    t: String,
    can: () => true,
  }
  // Nothing is paused or counted here, so a missing item was dropped by the page's own filter.
  const deps = { availabilityStatus: () => ({ paused: '', portions: '', left: null }) }
  return createAvailabilityPage(client as never, deps as never).pages.availability().text
}

test('the availability of a store leaves out items that only other stores sell', () => {
  const text = pageText(item('coffee', 0), item('shirt', 0, { availability: { storeIds: ['ubud'] } }))
  expect(text).toContain('coffee')
  expect(text).not.toContain('shirt')
})

test('the availability page shows the prices of items with the same name', () => {
  // The names are equal but the ids differ, which makes the title add the price: 20_000 is shown
  // as 20.000.
  const text = pageText(item('hot', 20_000, { name: 'Latte' }), item('iced', 25_000, { name: 'Latte' }))
  expect(text.match(/Latte[^<]*/g)).toEqual(['Latte · 20.000', 'Latte · 25.000'])
})
