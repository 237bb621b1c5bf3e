/*
 * Sends requests to the report routes as owner, cashier and manager, and checks who is let in and
 * what the figures say. One coffee of 25,000 is sold with a grant and another is pushed without
 * one, so the numbers show which sales a report counts.
 */
import { expect, test } from 'vitest'
import { coffee, openTill, PIN } from './testing.ts'

const DAY = 'storeId=main&from=2026-03-02&to=2026-03-02'

test('whoever runs the shop reads its reports, at a till with their PIN; a cashier does not', async () => {
  const staff = [
    { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    { id: 'mila', name: 'Mila', role: 'manager', storeIds: ['main'], active: true },
  ]
  const stores = ['main', 'annex'].map((id) => ({ id, name: id, active: true }))
  const { owner, till, push, grant } = await openTill({ staff, stores })
  await push(coffee({ grant }))
  const manager = await till('POST /api/staff/grant', { staffId: 'mila', pin: PIN, deviceId: 'till-1' })
  // The till's own key stays the same in each request; the grant in the header tells which member
  // is asking.
  const read = (path: string, proof: unknown) =>
    till(`GET /api/${path}`, undefined, { 'x-tobrena-grant': String(proof) })

  expect(await read(`reports?kind=summary&${DAY}`, grant)).toMatchObject([403, { code: 'FORBIDDEN' }])
  expect(await read(`reports?kind=summary&${DAY}`, manager[1].grant)).toMatchObject([200, { totalSales: 25_000 }])
  expect(await read('reports?kind=summary&storeId=annex', manager[1].grant)).toMatchObject([403, {}])
  expect(await read('digest?storeId=all&day=2026-03-02', manager[1].grant)).toMatchObject([403, {}])
  expect(await owner(`GET /api/reports?kind=breakdown&${DAY}`)).toMatchObject([200, { totals: { net: 25_000 } }])
  const [, { text }] = await owner('GET /api/digest?storeId=all&day=2026-03-02')
  expect(text).toContain('Penjualan bersih: Rp 25.000')
  // Refused without a proof of who sold it: the cash is in the drawer all the same.
  await push(coffee())
  const [, told] = await owner('GET /api/digest?storeId=main&day=2026-03-02')
  expect(told.text).toContain('1 penjualan · Rp 25.000, termasuk tunai Rp 25.000')
  // 30 February doesn't exist, and the filter must be refused, not moved on into March.
  expect(await owner('GET /api/reports?kind=summary&from=2026-02-30')).toMatchObject([400, { code: 'INVALID_FILTER' }])
  const restocking = `storeId=main&days=60&at=2026-03-03T00:00:00.000Z`
  expect(await owner(`GET /api/reports?kind=to-order&${restocking}`)).toMatchObject([200, { suppliers: [] }])
  expect(await owner(`GET /api/reports?kind=dormant&${restocking}`)).toMatchObject([200, { days: 60, rows: [] }])
  expect(await owner('GET /api/stock/elsewhere?itemId=coffee')).toMatchObject([200, { stores: {} }])
  // A kind that the route has no report for answers 501, so nobody takes it for an empty report.
  expect(await owner('GET /api/reports?kind=prepaid')).toMatchObject([501, { code: 'NOT_AVAILABLE' }])
})
