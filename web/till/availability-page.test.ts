import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { createAvailabilityPage } from './availability-page.ts'

test('the availability of a store leaves out items that only other stores sell', () => {
  const client = {
    state: shop({ items: [item('coffee', 0), item('shirt', 0, { availability: { storeIds: ['ubud'] } })] }),
    actor: () => 'owner',
    page: { activeStore: 'main', search: '' },
    t: String,
    can: () => true,
  }
  const deps = { availabilityStatus: () => ({ paused: '', portions: '', left: null }) }
  const { text } = createAvailabilityPage(client as never, deps as never).pages.availability()
  expect(text).toContain('coffee')
  expect(text).not.toContain('shirt')
})
