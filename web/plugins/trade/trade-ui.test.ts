/*
 * Runs the trade plugin's page rules and period helpers against small shop states. Each page test
 * builds a partial client from a role, a state and an active store, hands it to createTradeUI and
 * asks isPageAllowed. Where the answer depends on data, the same question is put to states without
 * the deciding fact and to one with it, so a rule that always or never allows the page fails. The
 * period test needs no client, because today is passed in as an argument.
 */
import { expect, test } from 'vitest'
import type { Engagement } from '../../../shared/orders/rows.ts'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Client } from '../../client/client.ts'
import { chartPeriod, findPreset } from './period.ts'
import { createTradeUI } from './trade-ui.ts'

test.each([
  ['cashier', 1, ['dashboard', 'staff-transfers', 'tasks', 'tickets']],
  ['manager', 1, ['staff-transfers', 'tickets']],
  ['owner', 2, ['tickets']],
])('the trade plugin hides pages from the role %s (stores: %i): %j', (role, count, left) => {
  // The second store is inactive unless the count is above 1, so both cases hold two stores and
  // only active ones can unlock staff-transfers.
  const stores = [
    { id: 'main', name: 'Main' },
    { id: 'ubud', name: 'Ubud', active: count > 1 },
  ]
  const page = { activeStore: 'main' } as Client['page']
  const { isPageAllowed } = createTradeUI({ role: () => role, state: shop({ stores }), page })
  const pages = ['dashboard', 'pos', 'staff-transfers', 'tasks', 'tickets', 'sales'] as const
  expect(pages.filter((page) => !isPageAllowed(page))).toEqual(left)
})

test('the trade plugin shows the tax page if the business is registered for VAT', () => {
  const page = { activeStore: 'main' } as Client['page']
  const pages = [false, true].map((pkp) => {
    const plugins = { l10n_id: { enabled: true, config: { pkp } } }
    const state = shop({ settings: { ...shop().settings, plugins } })
    return createTradeUI({ role: () => 'owner', state, page }).isPageAllowed('fiscal')
  })
  expect(pages).toEqual([false, true])
})

test('the trade plugin shows cashiers the orders page while an order waits for its pickup', () => {
  const page = { activeStore: 'main' } as Client['page']
  // No order, one that counts as closed once picked up, and one that is still open: only the last
  // unlocks the page.
  const pages = [[], [{ id: 'door', status: 'picked_up' }], [{ id: 'door', status: 'ready' }]].map((engagements) => {
    const state = shop({ engagements: engagements as Engagement[] })
    return createTradeUI({ role: () => 'cashier', state, page }).isPageAllowed('orders')
  })
  expect(pages).toEqual([false, false, true])
})

test('the trade plugin shows the owner the timesheet once somebody clocked in', () => {
  const page = { activeStore: 'main' } as Client['page']
  const clockIn = command('staff.clock.in', { id: 'early', storeId: 'main' }, { actor: 'ana' })
  const pages = [shop(), run(shop(), command('plugins.enable', { id: 'team' }), clockIn)].map((state) =>
    createTradeUI({ role: () => 'owner', state, page }).isPageAllowed('timeclock'),
  )
  expect(pages).toEqual([false, true])
})

test('the trade plugin shows cashiers the tickets page while a ticket of the store is open', () => {
  const page = { activeStore: 'main' } as Client['page']
  // The active store is main, so an open ticket of ubud must not unlock the page.
  const pages = ['ubud', 'main'].map((storeId) => {
    const state = shop({ tickets: [{ id: 't', storeId, lines: [] }] as unknown as Ticket[] })
    return createTradeUI({ role: () => 'cashier', state, page }).isPageAllowed('tickets')
  })
  expect(pages).toEqual([false, true])
})

// Both ends count: 2 November to 1 December is 30 days. The last row ends before today, so it
// matches no preset although it is a whole month.
test.each([
  ['2026-12-01', '2026-12-01', '1', '2026-11-25'],
  ['2026-11-25', '2026-12-01', '7', '2026-11-25'],
  ['2026-11-02', '2026-12-01', '30', '2026-11-02'],
  ['2026-11-01', '2026-11-30', undefined, '2026-11-01'],
])('%s to %s is the preset %s on 1 December, and its chart begins on %s', (from, to, preset, first) => {
  expect([findPreset({ from, to }, '2026-12-01'), chartPeriod({ from, to }).from]).toEqual([preset, first])
})
