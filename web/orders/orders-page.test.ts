/*
 * Renders the orders page from a stub client and a fake document, and checks which rows it lists.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { createOrdersPage } from './orders-page.ts'

const order = { kind: 'order', status: 'to_make', storeId: 'main', customerId: 'budi', total: 0, lines: [] }

/**
 * Returns a render function over one page object, so the selected filter carries over from one
 * call to the next.
 */
function ordersPage(state: object, now: () => string) {
  const client = {
    state: shop(state as never),
    page: { activeStore: 'main', search: '', listLimit: 100 },
    now,
    money: String,
    can: () => false,
    canView: () => false,
  }
  const { renderOrders } = createOrdersPage(client as never, { document: pageWith(), exportOrders: null })
  return () => pageWith(renderOrders())
}

test('the orders page shows the phone numbers of customers with the same name', () => {
  const customers = ['0811', '0812'].map((phone, index) => ({ id: `sari${index}`, name: 'Ibu Sari', phone }))
  // Noon in the shop's time zone, UTC+8, and three hours after this test's clock, so both orders
  // are due today.
  const dueAt = '2026-12-30T04:00:00.000Z'
  const engagements = customers.map(({ id, name }) => ({ ...order, id, dueAt, customerId: id, customerName: name }))
  const render = ordersPage({ customers, engagements }, () => '2026-12-30T01:00:00.000Z')
  const rows = [...render().querySelectorAll('[data-order-row]')]
  expect(rows.map((row) => row.textContent?.match(/08\d\d/)?.[0])).toEqual(['0811', '0812'])
})

test('the orders page selects the orders of today again on the next day', () => {
  const engagements = ['2026-12-31', '2027-01-01'].map((day) => ({ ...order, id: day, dueAt: `${day}T04:00:00.000Z` }))
  // In the shop it is 18:00 on 30 December: nothing is due today, and the first order is due
  // tomorrow.
  let now = '2026-12-30T10:00:00.000Z'
  const render = ordersPage({ engagements }, () => now)
  const shownOrder = () => render().querySelector('[data-order-row]')?.getAttribute('data-order-row')
  expect(shownOrder()).toBe('2026-12-31')
  // In the shop it is now 07:30 on 31 December, though the date in UTC is unchanged. A filter left
  // on tomorrow would show the order of 1 January instead.
  now = '2026-12-30T23:30:00.000Z'
  expect(shownOrder()).toBe('2026-12-31')
})
