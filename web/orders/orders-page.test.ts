import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { createOrdersPage } from './orders-page.ts'

test('the orders page selects the orders of today again on the next day', () => {
  const order = { kind: 'order', status: 'to_make', storeId: 'main', customerId: 'budi', total: 0, lines: [] }
  const engagements = ['2026-12-31', '2027-01-01'].map((day) => ({ ...order, id: day, dueAt: `${day}T04:00:00.000Z` }))
  let now = '2026-12-30T10:00:00.000Z'
  const client = {
    state: shop({ engagements } as never),
    page: { activeStore: 'main', search: '', listLimit: 100 },
    now: () => now,
    money: String,
    can: () => false,
    canView: () => false,
  }
  const { renderOrders } = createOrdersPage(client as never, { document: pageWith(), exportOrders: null })
  const shownOrder = () => pageWith(renderOrders()).querySelector('[data-order-row]')?.getAttribute('data-order-row')
  expect(shownOrder()).toBe('2026-12-31')
  now = '2026-12-30T23:30:00.000Z'
  expect(shownOrder()).toBe('2026-12-31')
})
