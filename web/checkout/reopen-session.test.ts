/*
 * Checks what a reopened payment keeps when the basket, the deposit or the order has changed since
 * it was saved. The tests open a session, mark a row as received by setting `came`, save it with
 * `savedSheet`, and pass the result through `readSheet` to `reopenSession` with a new input or
 * state. A coffee costs 25 000 in this shop, and the expected amounts follow from that.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { openSession } from './open-session.ts'
import { type PayExtra, readSheet, savedSheet } from './pay-session.ts'
import { reopenSession } from './reopen-session.ts'

test('a payment reopened for a changed basket keeps what a guest paid, but not their list of dishes', () => {
  const client = { state: shop(), page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const opening = (quantity: number) => ({
    payload: { lines: [{ itemId: 'coffee', quantity }] },
    catalog: client.state,
    extras: [],
  })
  const session = openSession(client, opening(4))
  const [row] = session.rows
  if (!row) throw new Error('no payment')
  const part = { label: 'Budi', lineShares: [{ lineId: 1, quantity: 2 }] }
  // The guest paid for two of the four coffees, 2 × 25 000. Setting `came` makes the row count as
  // received, so it has to survive the new bill.
  Object.assign(row, { amount: 50_000, share: 50_000, part, came: { id: 'a1', amount: 50_000 } })
  const again = reopenSession(client, opening(3), readSheet(savedSheet(session, row)))
  expect(again.rows).toMatchObject([
    { amount: 50_000, share: null, part: { label: 'Budi' } },
    { amount: 25_000, share: null },
  ])
  // `toMatchObject` ignores extra properties, so the missing list of dishes needs its own check.
  expect(again.rows[0]?.part).not.toHaveProperty('lineShares')
})

test('a payment reopened for a changed order uses the deposit that is available now', () => {
  const state = shop({ paymentMethods: [{ id: 'bank', name: 'Bank', type: 'transfer', active: true }] })
  const page = { ...createPageMemory(), basket: [{ itemId: 'coffee', quantity: 4, pickupEngagementId: 'o' }] }
  const client = { state, page, uid: () => 's1', now: () => NOON } as unknown as Client
  let held = 40_000
  const deposit: PayExtra = {
    name: 'pickup',
    // Both functions read `held` when they are called, so assigning it later changes the deposit
    // that the next opening finds.
    methods: () => (held ? [{ id: 'value:deposit', name: 'Deposit', type: 'deposit' }] : []),
    prepayment: () => (held ? { methodId: 'value:deposit', amount: held } : null),
  }
  const opening = (quantity: number) => ({
    payload: { lines: [{ itemId: 'coffee', quantity }] },
    catalog: state,
    extras: [deposit],
  })
  const opened = () => {
    const session = openSession(client, opening(4))
    const rest = session.rows.at(-1)
    if (!rest) throw new Error('no payment')
    Object.assign(rest, { amount: 20_000, came: { id: 'a1', amount: 20_000 } })
    return savedSheet(session, rest)
  }
  const before = opened()
  const amounts = (quantity: number, sheet = before) =>
    reopenSession(client, opening(quantity), readSheet(sheet)).rows.map(({ amount }) => amount)
  // Five coffees cost 125 000, which leaves 65 000 after the deposit of 40 000 and the received 20
  // 000. Two cost 50 000: the received 20 000 stays, the deposit shrinks to 30 000, and no row is
  // left for a rest.
  expect([amounts(5), amounts(2)]).toEqual([
    [40_000, 20_000, 65_000],
    [30_000, 20_000],
  ])
  // The shop refused a part of the deposit, or a colleague took another one.
  held = 30_000
  // The bill is still 100 000, but a different deposit counts as a changed bill too, so a new row
  // takes the rest.
  expect(amounts(4)).toEqual([30_000, 20_000, 50_000])
  held = 45_000
  expect(amounts(4)).toEqual([45_000, 20_000, 35_000])
  held = 0
  // With nothing held any more, the saved rows come back as they were, and no row is added for the
  // other 40 000.
  expect(amounts(4)).toEqual([40_000, 20_000])
  const withoutAny = opened()
  held = 30_000
  // This sheet was saved without a deposit row, so the deposit is added behind the received
  // payment, and the rest of 50 000 follows.
  expect(amounts(4, withoutAny)).toEqual([20_000, 30_000, 50_000])
})

test('a payment that received money reopens although another till has cancelled its order', () => {
  const state = run(
    shop({ customers: [{ id: 'rina', name: 'Rina' }], settings: { orders: { enabled: true } } as State['settings'] }),
    command('engagement.save', {
      id: 'o',
      kind: 'order',
      customerId: 'rina',
      dueAt: '2026-03-07T09:30:00.000Z',
      lines: [{ itemId: 'coffee', quantity: 2 }],
    }),
  )
  const page = { ...createPageMemory(), basket: [{ itemId: 'coffee', quantity: 2, pickupEngagementId: 'o' }] }
  const lines = [{ itemId: 'coffee', quantity: 2, engagementLineId: 1 }]
  const payload = { storeId: 'main', customerId: 'rina', engagementId: 'o', lines }
  const open = (catalog: State) =>
    [
      { state: catalog, page, uid: () => 's1', now: () => NOON } as unknown as Client,
      { payload, catalog, extras: [] },
    ] as const
  const session = openSession(...open(state))
  const [row] = session.rows
  if (!row) throw new Error('no payment')
  row.came = { id: 'a1', amount: 50_000, seen: true }
  // The order is open when the sheet is saved and cancelled when it is reopened, while the payload
  // still refers to it.
  const closed = run(state, command('engagement.cancel', { id: 'o', outcome: 'refund', reason: 'Ill' }))
  expect(reopenSession(...open(closed), readSheet(savedSheet(session, row))).rows).toMatchObject([{ amount: 50_000 }])
})
