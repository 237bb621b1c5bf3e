/*
 * Checks when a cached report is kept, reloaded or replaced, using hand-made clients. Each
 * `getReport` call returns at once and may start a load that ends in `render`, so the tests wait
 * for renders or ask repeatedly.
 */
import { expect, test, vi } from 'vitest'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createReplenishReports, type ReplenishReportsClient } from './replenish-reports.ts'

test('a purchase proposal stays the same while it is open, and is updated for the next visit', async () => {
  // Filling up from 2 to the maximum of 10 gives a proposal of 8.
  const goods = item('beans', 50_000, { trackStock: true, stockByStore: { main: 2 }, reorder: { main: { max: 10 } } })
  const client = {
    state: shop({ items: [goods] }),
    page: {},
    networkDown: () => true,
    // Time stands still, so the cached report doesn't grow old by itself.
    now: () => NOON,
    render: vi.fn(),
    errorText: String,
  }
  const reports = createReplenishReports(client as unknown as ReplenishReportsClient)
  const proposedQuantity = () =>
    reports.getReport('to-order', { storeId: 'main' }).value?.suppliers[0]?.lines[0]?.quantity
  const waitForRenders = (times: number) => vi.waitFor(() => expect(client.render).toHaveBeenCalledTimes(times))

  expect(proposedQuantity()).toBeUndefined()
  await waitForRenders(1)
  expect(proposedQuantity()).toBe(8)
  // Stock is now 2 + 3 = 5, but the cached report is still young enough to be kept.
  client.state = run(client.state, command('stock.adjust', { itemId: 'beans', quantity: 3, reason: 'Found' }))
  expect(proposedQuantity()).toBe(8)
  reports.expireOutdated()
  // This call starts the reload and still gets the old value; the new one is 10 − 5 = 5.
  expect(proposedQuantity()).toBe(8)
  await waitForRenders(2)
  expect(proposedQuantity()).toBe(5)
})

test('a purchase proposal is requested only after the queue was synced', async () => {
  const requests: string[] = []
  // One waiting entry in the outbox makes a sync necessary.
  const envelope = { principal: { kind: 'owner' }, outbox: [{}] }
  const client = {
    state: shop(),
    envelope,
    page: {},
    networkDown: () => false,
    sync: async () => {
      requests.push('sync')
      envelope.outbox = []
    },
    // Resolves to undefined, which isn't accepted as a report, so a local one is calculated. Only
    // the order of the calls matters here.
    request: async () => void requests.push('report'),
    now: () => NOON,
    render: vi.fn(),
    errorText: String,
  }
  createReplenishReports(client as unknown as ReplenishReportsClient).getReport('to-order', { storeId: 'main' })
  await vi.waitFor(() => expect(client.render).toHaveBeenCalled())
  expect(requests).toEqual(['sync', 'report'])
})

test('a purchase proposal from offline data is replaced by the server’s once the connection is back', async () => {
  let isDown = true
  const client = {
    state: shop(),
    envelope: { principal: { kind: 'owner' }, outbox: [] },
    page: { reconnects: 0 },
    networkDown: () => isDown,
    request: async () => ({ suppliers: [] }),
    now: () => NOON,
    render: vi.fn(),
    errorText: String,
  }
  const reports = createReplenishReports(client as unknown as ReplenishReportsClient)
  const isLocal = () => reports.getReport('to-order', { storeId: 'main' }).isLocal
  await vi.waitFor(() => expect(isLocal()).toBe(true))
  isDown = false
  // State and time are unchanged, so the new count alone makes the cached report outdated.
  client.page.reconnects++
  await vi.waitFor(() => expect(isLocal()).toBe(false))
})
