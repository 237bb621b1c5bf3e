import { expect, test } from 'vitest'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { buildCatalogSnapshot, pricingState } from '../../shared/state/snapshot.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { openAgain, openSession, priceAnew } from './open-session.ts'
import { changeMethod } from './pay-amounts.ts'
import { addRow, type PayExtra, type PayMethod, readSheet, savedSheet } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'
import { saleData } from './sale-data.ts'

test('a fee changed while the basket is open holds for the next one, and a new method waits for it', () => {
  const card: PaymentMethod = { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2 }
  const snapshot = buildCatalogSnapshot(shop({ paymentMethods: [card] }))
  const state = shop({
    paymentMethods: [
      { ...card, surchargePercent: 0 },
      { ...card, id: 'wallet' },
    ],
  })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 1 }] }
  const { methods } = openSession(client, {
    payload,
    catalog: pricingState(state, snapshot),
    extras: [],
  })
  expect(methods).toEqual([card])
})

test('a punch card that the till hears of while guests pay changes nothing of their bill', () => {
  const state = shop({ paymentMethods: [{ id: 'cash', name: 'Cash', type: 'cash', active: true }] })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 1 }] }
  const session = openSession(client, { payload, catalog: state, extras: [] })
  const since = { lines: [{ itemId: 'coffee', quantity: 1, redeem: {} }], payments: [] }
  expect(saleData(session, { payload: since, number: '1', networkDown: () => false }).lines).toEqual(payload.lines)
})

test('a sale that becomes somebody else’s is paid with what they have, and with no points of the last customer', () => {
  const cash = { id: 'cash', name: 'Cash', type: 'cash' as const, active: true }
  const state = shop({ paymentMethods: [cash], customers: [{ id: 'ani', name: 'Ani', points: 50 }] })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const held: PayMethod = { id: 'value:deposit', name: 'Deposit', type: 'deposit' }
  const ofAni: PayExtra = { name: 'value', methods: ({ customerId }) => (customerId === 'ani' ? [held] : []) }
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const withPoints = { redeemedPoints: 50, discount: { type: 'fixed' as const, value: 5_000 } }

  const opening = { catalog: state, extras: [ofAni], payload: { lines, customerId: 'ani', ...withPoints } }
  const session = openSession(client, opening)
  for (const row of session.rows) changeMethod(session, row, held)
  addRow(session, 'cash', 12_000)
  for (const row of session.rows.slice(0, 1)) row.amount = 8_000
  priceAnew(client, session, { ...opening, payload: { lines } })
  expect(session.methods).toEqual([cash])
  expect([session.total, session.rows.map(({ methodId, amount }) => [methodId, amount])]).toEqual([
    25_000,
    [
      ['cash', 13_000],
      ['cash', 12_000],
    ],
  ])
})

test('who pays more than their share by transfer leaves the next guest less to pay, and gets no change', () => {
  const methods = (['transfer', 'cash'] as const).map((type) => ({ id: type, name: type, type, active: true }))
  const state = shop({ paymentMethods: methods })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 4 }] }
  const session = openSession(client, { payload, catalog: state, extras: [] })
  session.rows = []
  for (const [id, amount] of [
    ['transfer', 60_000],
    ['cash', 50_000],
  ] as const) {
    addRow(session, id, amount).share = 50_000
  }
  expect(payFigures(session)).toMatchObject({ remaining: 0, change: 10_000 })
  // A dish was taken off the bill since: what came by transfer is no change.
  for (const row of session.rows) row.share = null
  Object.assign(session.rows[0] as object, { amount: 120_000 })
  Object.assign(session.rows[1] as object, { amount: 0 })
  expect(payFigures(session)).toMatchObject({ remaining: 0, change: 0, over: 20_000 })
})

test('of an order that changed, what a guest has paid stays, and their dishes are no longer the same', () => {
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
  Object.assign(row, { amount: 50_000, share: 50_000, part, came: { id: 'a1', amount: 50_000 } })
  const again = openAgain(client, opening(3), readSheet(savedSheet(session, row)))
  expect(again.rows).toMatchObject([
    { amount: 50_000, share: null, part: { label: 'Budi' } },
    { amount: 25_000, share: null },
  ])
  expect(again.rows[0]?.part).not.toHaveProperty('lineShares')
})

test('what was paid ahead for an order stays where its customer adds a drink once some money came', () => {
  const state = shop({ paymentMethods: [{ id: 'bank', name: 'Bank', type: 'transfer', active: true }] })
  const page = { ...createPageMemory(), basket: [{ itemId: 'coffee', quantity: 4, pickupEngagementId: 'o' }] }
  const client = { state, page, uid: () => 's1', now: () => NOON } as unknown as Client
  let held = 40_000
  const deposit: PayExtra = {
    name: 'pickup',
    methods: () => (held ? [{ id: 'value:deposit', name: 'Deposit', type: 'deposit' }] : []),
    ahead: () => (held ? { methodId: 'value:deposit', amount: held } : null),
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
    openAgain(client, opening(quantity), readSheet(sheet)).rows.map(({ amount }) => amount)
  expect([amounts(5), amounts(2)]).toEqual([
    [40_000, 20_000, 65_000],
    [30_000, 20_000],
  ])
  // The shop has refused some of it since, or a colleague took more.
  held = 30_000
  expect(amounts(4)).toEqual([30_000, 20_000, 50_000])
  held = 45_000
  expect(amounts(4)).toEqual([45_000, 20_000, 35_000])
  held = 0
  expect(amounts(4)).toEqual([40_000, 20_000])
  const withoutAny = opened()
  held = 30_000
  expect(amounts(4, withoutAny)).toEqual([20_000, 30_000, 50_000])
})

test('a payment with money in it opens again though another till has closed its order', () => {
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
  const closed = run(state, command('engagement.cancel', { id: 'o', outcome: 'refund', reason: 'Ill' }))
  expect(openAgain(...open(closed), readSheet(savedSheet(session, row))).rows).toMatchObject([{ amount: 50_000 }])
})
