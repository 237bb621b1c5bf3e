import { expect, test } from 'vitest'
import { shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { pageWith } from '../../ui/fake-page.ts'
import { createServicePoolUI } from './service-pool.ts'

test('the service charge page offers the period of a voided pool again', () => {
  const december = {
    id: 'december',
    storeId: 'main',
    from: '2026-12-01',
    to: '2026-12-31',
    options: {},
    retentions: [],
  }
  const stateWith = (status: string) => shop({ servicePools: [{ ...december, status }] } as never)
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
  const period = () => {
    const page = pageWith(pages['service-pool']())
    return ['from', 'to'].map((name) => page.querySelector(`[name="${name}"]`)?.getAttribute('value'))
  }
  expect(period()).toEqual(['2027-01-01', '2027-01-02'])
  client.state = stateWith('voided')
  expect(period()).toEqual(['2026-12-01', '2026-12-31'])
})
