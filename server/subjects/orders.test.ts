/*
 * Checks two things about customer orders through the server's routes: that unpaid ones are
 * cancelled on time and exported, and that money from a pickup the server refused is listed as a
 * payment exception. The cancellation tests move the clock, send a sale with the new time and then
 * make another request before they look at the state. Two coffees at 25,000 each make the 50,000
 * that the amounts below rest on.
 */
import { expect, test } from 'vitest'
import { DEFAULT_POLICY } from '../../shared/orders/settings.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../testing.ts'

const DAY = 86_400_000

test('the server cancels an order whose deposit wasn’t paid in time, and exports it as cancelled', async () => {
  // Half of the total must be paid beforehand: 25,000 of 50,000.
  const half = { ...DEFAULT_POLICY, id: 'half', required: true, deposit: { type: 'percent', value: 50, min: 0 } }
  const { owner, till, push, grant, clock, restart, shop, newFetch, key } = await openTill({
    settings: { orders: { enabled: true, unpaidCancelHours: 24, policies: [half] } } as State['settings'],
    customers: [{ id: 'rina', name: '=Rina', phone: '0812 4407 1925', active: true }] as State['customers'],
  })
  // The export shows the id without its prefix and in capitals: o-4f21c8 becomes 4F21C8.
  const order = command('engagement.save', {
    id: 'o-4f21c8',
    kind: 'order',
    customerId: 'rina',
    policyId: 'half',
    dueAt: '2026-03-07T09:30:00.000Z',
    lines: [{ itemId: 'coffee', quantity: 2 }],
  })
  expect(await owner('POST /api/commands', { commands: [order] })).toMatchObject([200, {}])

  // Moves the clock by ms, which may be negative, and counts the open orders after a request has
  // given the server the occasion to cancel.
  const openAfter = async (ms: number) => {
    clock.now += ms
    await owner('GET /api/rejections')
    return shop().state.engagements?.length
  }
  // The server's clock is a month ahead, and is then corrected.
  expect(await openAfter(30 * DAY)).toBe(1)
  // 30 - 29 days leaves the clock one day after the order, where its 24 hours end. The order stays
  // open until a sale carries that time too.
  expect(await openAfter(-29 * DAY)).toBe(1)
  expect(await push(coffeeSale({ grant, at: new Date(clock.now).toISOString() }))).toEqual([200])
  // Now the 24 hours are exceeded by a minute, and a sale from that day is known.
  expect(await openAfter(60_000)).toBe(0)
  restart()
  // A cancelled order moves from the open ones to the archive, and is still there after the
  // restart.
  expect(shop().state.engagementArchive).toMatchObject([{ cancellation: { auto: 'unpaid' } }])

  const headers = { authorization: `Bearer ${key}` }
  const table = await (await newFetch()('/api/export?entity=engagements', { headers })).text()
  // Times are local, eight hours ahead of UTC here: due at 09:30 UTC is written as 17:30.
  expect(table).toContain(`"4F21C8","Pesanan","Dibatalkan","2026-03-02 12:00","2026-03-07 17:30"`)
  // The apostrophe keeps spreadsheets from taking a name that starts with = for a formula. The
  // numbers are the total, the deposit paid and the money held.
  expect(table).toContain(`"'=Rina","0812 4407 1925",50000,0,0`)
  expect(await till('GET /api/export?entity=engagements')).toMatchObject([403, {}])
})

test('an unpaid order is cancelled even if a closed store has one too', async () => {
  const half = { ...DEFAULT_POLICY, id: 'half', required: true, deposit: { type: 'percent', value: 50, min: 0 } }
  const { owner, clock, shop } = await openTill({
    settings: { orders: { enabled: true, unpaidCancelHours: 24, policies: [half] } } as State['settings'],
    customers: [{ id: 'rina', name: 'Rina' }],
    stores: ['main', 'beach'].map((id) => ({ id, name: id })),
  })
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const order = { kind: 'order', customerId: 'rina', policyId: 'half', dueAt: '2026-03-07T09:30:00.000Z', lines }
  const orders = ['beach', 'main'].map((id) => command('engagement.save', { ...order, id, storeId: id }))
  // Sent last, after the order of that store has been taken.
  const closing = command('entity.upsert', { id: 'beach', active: false }, { entity: 'stores' })
  const payments = [{ methodId: 'cash', amount: 1_000 }]
  // 1,000 is less than the 25,000 required, so this order still counts as unpaid.
  const part = { id: 'server:unpaid:main', engagementId: 'main', customerId: 'rina', amount: 1_000, payments }
  const deposit = command('deposit.take', part)
  expect(await owner('POST /api/commands', { commands: [...orders, deposit, closing] })).toMatchObject([200, {}])
  clock.now += 2 * DAY
  const sale = coffeeSale({ actor: 'owner', at: new Date(clock.now).toISOString() })
  await owner('POST /api/commands', { commands: [sale] })
  clock.now += 60_000
  await owner('GET /api/rejections')
  // The order of the closed store can't be cancelled and stays, while the other one is gone.
  expect(shop().state.engagements?.map(({ id }) => id)).toEqual(['beach'])
})

test('card and cash payments of a refused pickup are listed if another till completed the order first', async () => {
  const { owner, push, grant, clock } = await openTill({
    settings: { orders: { enabled: true } } as State['settings'],
    customers: [{ id: 'rina', name: 'Rina' }],
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'edc', name: 'EDC', type: 'card', active: true },
    ],
  })
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const order = { id: 'o', kind: 'order', customerId: 'rina', dueAt: '2026-03-07T09:30:00.000Z', lines }
  await owner('POST /api/commands', { commands: [command('engagement.save', order)] })
  // Both pickups hand over the same order line under different sale ids. The card pays 20,000, and
  // 100,000 in cash is given for the rest.
  const handedOver = (id: string) => {
    const payments = [
      { methodId: 'edc', amount: 20_000, reference: id },
      { methodId: 'cash', amount: 100_000 },
    ]
    const sold = lines.map((line) => ({ ...line, engagementLineId: 1 }))
    return coffeeSale({ grant }, { id, customerId: 'rina', engagementId: 'o', lines: sold, payments })
  }
  // The first pickup completes the order, so the second finds it closed.
  expect(await push(handedOver('first'), handedOver('second'))).toEqual([409, 'ENGAGEMENT_CLOSED'])
  clock.now += 20_000
  const [, { exceptions }] = await owner('GET /api/payments/exceptions')
  // Cash counts without the change: 50,000 - 20,000 by card = 30,000 of the 100,000 given.
  expect(exceptions).toMatchObject([{ attempt: { amount: 50_000 }, came: [{ amount: 20_000 }, { amount: 30_000 }] }])
})

test('the payment of a refused pickup is listed even if its order is unknown to the server', async () => {
  const { owner, push, grant, clock } = await openTill({ settings: { orders: { enabled: true } } as State['settings'] })
  const lines = [{ itemId: 'coffee', quantity: 2, engagementLineId: 1 }]
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  // No command has saved the order o in this test.
  const pickup = { customerId: 'rina', engagementId: 'o', lines, payments }
  expect(await push(coffeeSale({ grant }, pickup))).toEqual([409, 'UNKNOWN_ENGAGEMENT'])
  clock.now += 20_000
  const [, { exceptions }] = await owner('GET /api/payments/exceptions')
  // Without a card payment, the cash kept is the whole price of 2 × 25,000, not the 100,000 handed
  // over.
  expect(exceptions).toMatchObject([{ came: [{ methodId: 'cash', amount: 50_000 }] }])
})
