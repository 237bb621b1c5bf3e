/*
 * Checks which period and terms the service pool page proposes, and when it asks for its figures
 * again. Apart from the table of periods, which calls `defaultTerms` directly, the tests draw the
 * page through `pages['service-pool']()` with a stub client. They draw it more than once on
 * purpose: the UI keeps its view between calls, so a changed clock, pool status or connection has
 * to show in the next drawing.
 */
import { expect, test, vi } from 'vitest'
import { shiftDay } from '../../../shared/core/business-day.ts'
import type { ServicePool } from '../../../shared/plugins/team/rows.ts'
import { NOON, shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { initialNetwork, markNetworkRestored } from '../../client/network.ts'
import { t } from '../../i18n.ts'
import { pageWith } from '../../ui/fake-page.ts'
import { html } from '../../ui/html.ts'
import { defaultTerms } from './pool-terms.ts'
import { createServicePoolUI } from './service-pool.ts'

test('the service charge page offers the pool that was voided last again', () => {
  const pool = { storeId: 'main', from: '2026-12-01', options: {}, retentions: [] }
  // This pool ends too early and has no retention, so either its last day or the missing 5 would
  // show that it was picked instead of `december`.
  const mistyped = { ...pool, id: 'a', to: '2026-12-15', status: 'voided', voidedAt: '2027-01-02T04:00:00Z' }
  const december = { ...pool, id: 'b', to: '2026-12-31', retentions: [{ key: 'retention', percent: 5 }] }
  const stateWith = (status: string) =>
    shop({ servicePools: [mistyped, { ...december, status, voidedAt: '2027-01-03T04:00:00Z' }] } as never)
  const client = {
    state: stateWith('validated'),
    page: { activeStore: 'main' },
    now: () => '2027-01-03T04:00:00Z',
    money: String,
    errorText: String,
    render() {},
  }
  const document = pageWith()
  const { pages } = createServicePoolUI(client as unknown as Client, { document, commissions: () => '' } as never)
  const terms = () => {
    const page = pageWith(pages['service-pool']())
    return ['from', 'to', 'retention'].map((name) => page.querySelector(`[name="${name}"]`)?.getAttribute('value'))
  }
  expect(terms()).toEqual(['2027-01-01', '2027-01-02', '5'])
  // No standing pool is left, so the view is built anew. Both voided pools qualify, and `b` wins
  // because it was voided on 3 January, a day after `a`.
  client.state = stateWith('voided')
  expect(terms()).toEqual(['2026-12-01', '2026-12-31', '5'])
})

test('the proposed period of a service pool ends yesterday, also if its page was opened days ago', () => {
  const pool = { id: 'a', storeId: 'main', from: '2026-11-01', to: '2026-11-30', status: 'validated' }
  let now = '2026-12-30T04:00:00Z'
  const client = {
    state: shop({ servicePools: [{ ...pool, options: {}, retentions: [] }] } as never),
    page: { activeStore: 'main' },
    now: () => now,
    money: String,
    errorText: String,
    render() {},
  }
  const { pages } = createServicePoolUI(client as never, { document: pageWith(), commissions: () => '' } as never)
  const lastDay = () => pageWith(pages['service-pool']()).querySelector('[name="to"]')?.getAttribute('value')
  expect(lastDay()).toBe('2026-12-29')
  // The store and the last pool are the same, so the view is kept, and only the day of its
  // proposal is out of date.
  now = '2027-01-01T04:00:00Z'
  expect(lastDay()).toBe('2026-12-31')
})

// A period lasts a month less a day. 30 January has no counterpart in February 2027, so its period
// reaches 1 March.
test.each([
  ['2027-02-01', '2027-02-28'],
  ['2027-02-26', '2027-03-25'],
  ['2027-01-30', '2027-03-01'],
])('a pool that begins on %s is proposed until %s, if that day is over', (from, to) => {
  const pool = { to: shiftDay(from, -1), options: {}, retentions: [] } as unknown as ServicePool
  expect(defaultTerms(pool, '2027-05-03')).toMatchObject({ from, to })
})

test('the preview of the service pool is requested again once the connection is back', async () => {
  let isDown = true
  const page = { activeStore: 'main', ...initialNetwork() }
  // The promise stays pending, so the view remains `asked` and doesn't start another request.
  const request = vi.fn(() => new Promise(() => undefined))
  const client = {
    state: shop(),
    envelope: { outbox: [] },
    page,
    request,
    // The clock stands still, so the age of the preview can't be what causes the request.
    now: () => NOON,
    networkDown: () => isDown,
    render: () => undefined,
    errorText: String,
    money: String,
  }
  const { pages } = createServicePoolUI(
    client as never,
    { document: { querySelector: () => null }, commissions: () => '' } as never,
  )
  const content = () => html`${pages['service-pool']()}`.text
  await vi.waitFor(() => expect(content()).toContain(t('plugin.team.pool.unavailable')))
  isDown = false
  markNetworkRestored(page as never)
  // `request` is called before the first await is over, so the count can be checked right after
  // this drawing.
  content()
  expect(request).toHaveBeenCalledOnce()
})
