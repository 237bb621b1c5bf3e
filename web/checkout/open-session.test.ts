/*
 * Checks what an open payment keeps from the moment it was opened, and what follows a change of
 * customer or amounts. The sessions come from openSession on a stub client that has just the
 * state, page, id and clock it reads. Later steps change a session in place, then compare its
 * rows, the sale data or the calculated figures with amounts worked out by hand.
 */
import { expect, test } from 'vitest'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { buildCatalogSnapshot, pricingState } from '../../shared/state/snapshot.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { openSession, repriceSession } from './open-session.ts'
import { changeMethod } from './pay-amounts.ts'
import { addRow, type PayExtra, type PayMethod } from './pay-session.ts'
import { payFigures } from './rehearsal.ts'
import { saleData } from './sale-data.ts'

test('a payment uses the methods and fees that its basket began with', () => {
  const card: PaymentMethod = { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2 }
  const snapshot = buildCatalogSnapshot(shop({ paymentMethods: [card] }))
  // Since the snapshot, the card has lost its fee and a wallet was added. A method must be in both
  // states to be offered, and its fee comes from the snapshot: the card keeps its 2 percent and
  // the wallet is left out.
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

test('a punch card that arrives by sync during a payment doesn’t change the lines of the sale', () => {
  const state = shop({ paymentMethods: [{ id: 'cash', name: 'Cash', type: 'cash', active: true }] })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 1 }] }
  const session = openSession(client, { payload, catalog: state, extras: [] })
  const since = { lines: [{ itemId: 'coffee', quantity: 1, redeem: {} }], payments: [] }
  // The payload given here carries a redeem, but the lines expected are those the session stored
  // in `sold` when it opened.
  expect(saleData(session, { payload: since, number: '1', networkDown: () => false }).lines).toEqual(payload.lines)
})

test('removing the customer during a payment also removes their deposit and redeemed points', () => {
  const cash = { id: 'cash', name: 'Cash', type: 'cash' as const, active: true }
  const state = shop({ paymentMethods: [cash], customers: [{ id: 'ani', name: 'Ani', points: 50 }] })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const held: PayMethod = { id: 'value:deposit', name: 'Deposit', type: 'deposit' }
  // The deposit is offered for this customer alone, so a payload without a customerId drops it
  // from the methods.
  const ofAni: PayExtra = { name: 'value', methods: ({ customerId }) => (customerId === 'ani' ? [held] : []) }
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const withPoints = { redeemedPoints: 50, discount: { type: 'fixed' as const, value: 5_000 } }

  const opening = { catalog: state, extras: [ofAni], payload: { lines, customerId: 'ani', ...withPoints } }
  const session = openSession(client, opening)
  // Opening put the whole bill on one cash payment, which now becomes the deposit.
  for (const row of session.rows) changeMethod(session, row, held)
  addRow(session, 'cash', 12_000)
  // Set directly rather than through setRowAmount, so the amount isn't marked as typed and may
  // still follow the bill. With the discount of 5,000 the bill is 20,000, which 8,000 and 12,000
  // cover exactly.
  for (const row of session.rows.slice(0, 1)) row.amount = 8_000
  repriceSession(client, session, { ...opening, payload: { lines } })
  expect(session.methods).toEqual([cash])
  // Without the discount the bill is 25,000. The first payment takes the extra 5,000, from 8,000
  // to 13,000, and turns into cash because its method is gone.
  expect([session.total, session.rows.map(({ methodId, amount }) => [methodId, amount])]).toEqual([
    25_000,
    [
      ['cash', 13_000],
      ['cash', 12_000],
    ],
  ])
})

test('a transfer above its share reduces what the next guest owes, and gives no change', () => {
  const methods = (['transfer', 'cash'] as const).map((type) => ({ id: type, name: type, type, active: true }))
  const state = shop({ paymentMethods: methods })
  const client = { state, page: createPageMemory(), uid: () => 's1', now: () => NOON } as unknown as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 4 }] }
  const session = openSession(client, { payload, catalog: state, extras: [] })
  // Removes the payment for the whole bill that opening added, so that just the two shares count.
  session.rows = []
  for (const [id, amount] of [
    ['transfer', 60_000],
    ['cash', 50_000],
  ] as const) {
    addRow(session, id, amount).share = 50_000
  }
  // The transfer is 10,000 above its share of 50,000, so the cash guest owes 40,000 and gets
  // 10,000 back from 50,000.
  expect(payFigures(session)).toMatchObject({ remaining: 0, change: 10_000 })
  // After a dish was removed, the excess of a transfer isn't change.
  for (const row of session.rows) row.share = null
  // Now 120,000 by transfer stands against a bill of 100,000, with no cash to give change from.
  Object.assign(session.rows[0] as object, { amount: 120_000 })
  Object.assign(session.rows[1] as object, { amount: 0 })
  expect(payFigures(session)).toMatchObject({ remaining: 0, change: 0, excess: 20_000 })
})
