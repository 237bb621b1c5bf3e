import { expect, test } from 'vitest'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { html } from '../ui/html.ts'
import { createStaffPages } from './pages.ts'

test('the number of drafts leaves out a delivery that a colleague has received', () => {
  const client = {
    state: shop({ staffExpectedDeliveries: [] }),
    page: { activeStore: 'main' },
    envelope: { staffDrafts: { 'ana:main:count:free': {}, 'ana:main:delivery:received': {} } },
    can: () => true,
    canView: () => true,
    now: () => NOON,
  }
  const { pages } = createStaffPages(client as unknown as Client, { actorId: () => 'ana' })
  expect(html`${pages['staff-deliveries']()}`.text).toContain('1 draft')
})
