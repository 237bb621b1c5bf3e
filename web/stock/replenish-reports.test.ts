import { expect, test, vi } from 'vitest'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createReplenishReports, type ReplenishReportsClient } from './replenish-reports.ts'

test('a proposal stays while the shop sells, and is made anew for whoever comes back to it', async () => {
  const goods = item('beans', 50_000, { trackStock: true, stockByStore: { main: 2 }, reorder: { main: { max: 10 } } })
  const client = {
    state: shop({ items: [goods] }),
    networkDown: () => true,
    now: () => NOON,
    render: vi.fn(),
    errorText: String,
  }
  const reports = createReplenishReports(client as unknown as ReplenishReportsClient)
  const proposed = () => reports.report('to-order', { storeId: 'main' }).value?.suppliers[0]?.lines[0]?.quantity
  const drawn = (times: number) => vi.waitFor(() => expect(client.render).toHaveBeenCalledTimes(times))

  expect(proposed()).toBeUndefined()
  await drawn(1)
  expect(proposed()).toBe(8)
  client.state = run(client.state, command('stock.adjust', { itemId: 'beans', quantity: 3, reason: 'Found' }))
  expect(proposed()).toBe(8)
  reports.renew()
  expect(proposed()).toBe(8)
  await drawn(2)
  expect(proposed()).toBe(5)
})
