/*
 * Tests report and digest requests from the outside, through a till, an office or the owner,
 * against a server opened for each test. They cover who may read which store, how refused sales
 * and refunds show in the digest, and how odd input is survived. Two tests replace a part of the
 * shop, to hold reports back or to catch a forbidden read. The long test on rights builds up one
 * history, so its steps depend on their order.
 */
import { expect, test, vi } from 'vitest'
import { command, item } from '../../shared/testing/shop.ts'
import type { Client } from '../../web/client/client.ts'
import { createFleetPanel } from '../../web/device/fleet/fleet-panel.ts'
import { coffeeSale, openOffice, openTill, PIN } from '../testing.ts'

const DAY = 'storeId=main&from=2026-03-02&to=2026-03-02'

// The closed store isn't among the manager's stores, but it doesn't count: managing each active
// store is enough to read the sums of all.
test('a manager of all open stores can read the reports of all stores together', async () => {
  const stores = ['main', 'annex', 'closed'].map((id) => ({ id, name: id, active: id !== 'closed' }))
  const staff = [{ id: 'ana', name: 'Ana', role: 'manager', storeIds: ['main', 'annex'], active: true }]
  const { till, grant } = await openTill({ staff, stores })
  const read = () => till('GET /api/reports?kind=receivables', undefined, { 'x-tobrena-grant': String(grant) })
  expect(await read()).toMatchObject([200, { rows: [] }])
})

test('the owner and a manager with a PIN can read the reports of their store, but a cashier can’t', async () => {
  const staff = [
    { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    { id: 'mila', name: 'Mila', role: 'manager', storeIds: ['main'], active: true },
  ]
  const stores = ['main', 'annex'].map((id) => ({ id, name: id, active: true }))
  const { owner, till, push, grant } = await openTill({ staff, stores })
  await push(coffeeSale({ grant }))
  // Rights follow the grant sent with the request, not the till. The same till therefore gets
  // different answers with the cashier's grant and with this one.
  const manager = await till('POST /api/staff/grant', { staffId: 'mila', pin: PIN, deviceId: 'till-1' })
  const read = (path: string, proof: unknown) =>
    till(`GET /api/${path}`, undefined, { 'x-tobrena-grant': String(proof) })

  expect(await read(`reports?kind=summary&${DAY}`, grant)).toMatchObject([403, { code: 'FORBIDDEN' }])
  expect(await read(`reports?kind=summary&${DAY}`, manager[1].grant)).toMatchObject([200, { totalSales: 25_000 }])
  expect(await read('reports?kind=summary&storeId=annex', manager[1].grant)).toMatchObject([403, {}])
  // `all` stands for the whole shop. The manager has one of two open stores, so the sums are
  // refused.
  expect(await read('digest?storeId=all&day=2026-03-02', manager[1].grant)).toMatchObject([403, {}])
  expect(await owner(`GET /api/reports?kind=breakdown&${DAY}`)).toMatchObject([200, { totals: { net: 25_000 } }])
  const [, { text }] = await owner('GET /api/digest?storeId=all&day=2026-03-02')
  expect(text).toContain('Penjualan bersih: Rp 25.000')
  // Refused for its missing grant, but its cash is in the drawer: the summary lists it until the sale is accepted.
  const sold = coffeeSale()
  await push(sold)
  const told = async (day = '02') => String((await owner(`GET /api/digest?storeId=main&day=2026-03-${day}`))[1].text)
  const refused = '*Penjualan yang ditolak*\n- Ana · Rp 25.000, termasuk tunai Rp 25.000 · '
  // A refusal that nobody has settled is carried on from day to day, so the digests of the 2nd and
  // the 3rd both list it.
  expect([await told(), await told('03')]).toEqual(Array(2).fill(expect.stringContaining(`${refused}belum diurus`)))
  await till(`POST /api/rejections/${sold.id}/settled`, { how: 'returned' })
  expect(await told()).toContain(`${refused}uang sudah dikembalikan`)
  // Once settled, it stays on the day of settlement and disappears from later days.
  expect(await told('03')).not.toContain('ditolak')
  // Sends the same command id again, this time with the grant. Accepted commands are left out of
  // the refusals, so the sale now counts in the figures instead.
  await push({ ...sold, grant })
  expect(await told()).not.toContain('ditolak')
  // Two tills refund the same coffee. The second refund is refused, but its cash is gone.
  const back = () => ({ saleId: sold.data.id ?? sold.id, lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' })
  // Each round makes a new command for the same receipt line. One coffee was sold, so the second
  // has nothing left to refund.
  for (const _ of [1, 2]) await owner('POST /api/commands', { commands: [command('sale.refund', back())] })
  expect(await told()).toContain('1 refund · Rp 25.000, termasuk tunai Rp 25.000')
  // February has no 30th, and the date must be refused rather than rolled over into March.
  expect(await owner('GET /api/reports?kind=summary&from=2026-02-30')).toMatchObject([400, { code: 'INVALID_FILTER' }])
  const restocking = `storeId=main&days=60&at=2026-03-03T00:00:00.000Z`
  // A manager refills another store from their own, but not others from each other.
  const refill = (storeId: string, sourceId: string) =>
    read(`reports?kind=replenish&storeId=${storeId}&sourceId=${sourceId}&at=2026-03-03T00:00:00.000Z`, manager[1].grant)
  // For this report, the right is checked on the source store if the caller manages it. From
  // `main` to `annex` passes on `main`. With `annex` as the source, the check falls back to the
  // receiving store, which the manager doesn't run.
  expect(await refill('annex', 'main')).toMatchObject([200, { lines: [] }])
  expect(await refill('annex', 'annex')).toMatchObject([403, {}])
  expect(await owner(`GET /api/reports?kind=to-order&${restocking}`)).toMatchObject([200, { suppliers: [] }])
  expect(await owner(`GET /api/reports?kind=dormant&${restocking}`)).toMatchObject([200, { days: 60, rows: [] }])
  const file = await owner('GET /api/reports?kind=movements&format=csv')
  expect(file).toEqual([200, { text: expect.stringMatching(/^"Date","Type"/) }])
  expect(await owner('GET /api/stock/elsewhere?itemId=coffee')).toMatchObject([200, { stores: {} }])
  // The owner passes the check of rights, so the answer is about the unknown report and not about
  // access.
  expect(await owner('GET /api/reports?kind=unheard')).toMatchObject([501, { code: 'NOT_AVAILABLE' }])
})

test('an invalid device report or an absurd price doesn’t break the fleet page or the reports', async () => {
  const { owner, till, push, grant } = await openTill()
  // With a million pieces, the value would be 10^19, far above the largest integer that a
  // JavaScript number holds exactly, about 9 × 10^15. The summary below shows a value of 0 but
  // keeps the quantity.
  const gold = { ...item('gold', 10_000_000_000_000), trackStock: true, cost: 10_000_000_000_000 }
  const commands = [
    command('entity.upsert', gold, { entity: 'items' }),
    command('stock.adjust', { itemId: 'gold', storeId: 'main', quantity: 1_000_000, reason: 'Typed' }),
  ]
  expect(await owner('POST /api/commands', { commands })).toMatchObject([200, { rejected: [] }])
  const summary = await owner(`GET /api/reports?kind=summary&${DAY}`)
  expect(summary).toMatchObject([200, { stockValue: 0, stockQuantity: 1_000_000 }])

  // Turning this object into text throws a TypeError, because its `toString` isn't a function. Any
  // place that formats it without checking would break.
  const odd = { toString: 1 }
  const attention = [null, { requestId: odd, state: [], at: odd }]
  await till('POST /api/fleet/report', { apkVersion: 5, model: odd, capabilities: [], hardware: { attention } })
  const [, fleet] = await owner('GET /api/fleet')
  const state = { stores: [] }
  // Has just what the panel needs to draw. Its request returns the server's real answer from
  // above, odd values included.
  const client = {
    state,
    envelope: { state, principal: { kind: 'owner' } },
    page: {},
    request: async () => fleet,
    role: () => 'owner',
  }
  const drawn = createFleetPanel({ ...client, render() {} } as unknown as Client, {
    online: () => true,
    latestVersion: () => '2',
  })
  // The first drawing starts the request. The two empty waits let its promises settle, so that the
  // second drawing has the devices to show.
  drawn.panel()
  await null
  await null
  expect(String(drawn.panel())).toContain('Bar')
  // An invalid command doesn't block the following ones.
  const part = command('ticket.pay', { paymentId: odd, methodId: odd, ticketId: odd }, { actor: 'ana', grant })
  expect(await push(part, coffeeSale({ grant }))).toEqual([409, expect.any(String)])
})

test('reports wait while the server reads old rows after an update, but tills are answered at once', async () => {
  const { owner, till, shop } = await openTill()
  const told: string[] = []
  let read = () => {}
  // Stays pending until `read` is called, which stands for the end of the reading of old rows.
  const ahead = new Promise<void>((resolve) => {
    read = resolve
  })
  vi.spyOn(shop(), 'readAhead').mockReturnValue(ahead)
  const asked = ['/api/reports?kind=summary', '/api/digest?storeId=main&day=2026-03-02'].map((path) =>
    owner(`GET ${path}`).then(([status]) => told.push(`owner ${status}`)),
  )
  // Awaited before `read` is called. If tills had to wait for the old rows too, the test would
  // hang here.
  told.push(`till ${(await till('GET /api/bootstrap'))[0]}`)
  read()
  await Promise.all(asked)
  // Both owner entries are the same text, so it doesn't matter which report finishes first.
  expect(told).toEqual(['till 200', 'owner 200', 'owner 200'])
})

test('a manager’s reports on debts don’t go through paid receipts', async () => {
  const { mia, till, grant, shop } = await openOffice()
  await till('POST /api/commands', { commands: [coffeeSale({ grant })], deviceId: 'till-1' })
  const [paid] = shop().state.sales
  // Reading this field now throws, so a report that goes through the paid receipt can't answer
  // with 200.
  Object.defineProperty(paid, 'originalSaleId', { get: () => expect.fail('A paid receipt was read') })
  for (const kind of ['receivables', 'account-entries&accountId=cust:budi'])
    expect(await mia(`GET /api/reports?kind=${kind}&storeId=beach`)).toMatchObject([200, {}])
})
