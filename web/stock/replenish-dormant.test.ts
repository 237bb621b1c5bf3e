/*
 * Draws the tab of goods that don't sell while the network is down, and reads the text of the
 * page. The client, the reports and the tab refer to each other: `render` draws the tab, and the
 * reports get the client so that they can work with it.
 */
import { expect, test, vi } from 'vitest'
import { item, NOON, shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { live } from '../ui/live.ts'
import { createPageDrawer } from '../ui/page-drawer.ts'
import { createDormantTab } from './replenish-dormant.ts'
import { createReplenishReports, type ReplenishReportsClient } from './replenish-reports.ts'
import { createReplenishView } from './replenish-view.ts'

test('the list of goods that don’t sell is also shown offline, with a note', async () => {
  const document = pageWith()
  const draw = createPageDrawer(() => document.body)
  const hats = item('hat', 60_000, { trackStock: true, stockByStore: { main: 9 } })
  // `render` uses `tab`, which is declared further down. This works because nothing calls it
  // before `tab` exists.
  const client = {
    state: shop({ items: [hats], history: { stockFrom: '2026-02-20T16:00:00.000Z' } }),
    page: {},
    networkDown: () => true,
    now: () => NOON,
    money: String,
    errorText: String,
    render: vi.fn(() => draw('replenish/', live('main', {}, tab.content()))),
  }
  const reports = createReplenishReports(client as unknown as ReplenishReportsClient)
  const tab = createDormantTab(client, { ...createReplenishView(), storeId: 'main' }, { document, reports })
  client.render()
  // The first call is the test's own. The second comes once the list is ready, so the text is read
  // after it.
  await vi.waitFor(() => expect(client.render).toHaveBeenCalledTimes(2))
  expect(document.body.textContent).toMatch(/Offline: .*hat/)
})
