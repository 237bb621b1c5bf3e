/*
 * Tests how a deposit is offered at checkout. A studio order with 50,000 paid in advance is saved
 * once as shared state, and each test builds the payment part with its own clock and a bare
 * session. One session hands that order over, the other sells something else.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, run } from '../../shared/testing/shop.ts'
import { studio } from '../../shared/testing/studio.ts'
import type { PayRow, PaySession } from '../checkout/pay-session.ts'
import type { Client } from '../client/client.ts'
import { createPickupPayment } from './pickup-payment.ts'

const settings = { ...studio().settings, orders: { enabled: true } } as State['settings']
const order = {
  id: 'o',
  kind: 'order',
  customerId: 'sari',
  dueAt: '2026-03-07T09:30:00.000Z',
  lines: [{ itemId: 'class', quantity: 1 }],
  deposit: { id: 'd', amount: 50_000, payments: [{ methodId: 'cash', amount: 50_000 }] },
}
const state = run(studio({ settings }), command('engagement.save', order))
const page = { customerId: 'sari' } as Client['page']
const createPayment = (now: string) => createPickupPayment({ state, page, money: String, now: () => now })

test('two deposit payments for one pickup can’t take more than was paid in advance', () => {
  // The second row asks for more than the whole deposit, so a limit has to come from what the
  // first leaves.
  const [first, second] = [20_000, 90_000].map((amount) => ({ methodId: 'value:deposit', amount }) as PayRow)
  const basket = [{ itemId: 'class', quantity: 1, pickupEngagementId: 'o' }]
  const session = { rows: [first, second], basket } as unknown as PaySession
  // Only rows before the given one count: 50,000 − 20,000 = 30,000. The row's own 90,000 plays no
  // part.
  expect(createPayment(order.dueAt).maxAmount?.(second as PayRow, session)).toBe(30_000)
})

test('a payment for something else reminds of the deposit for an order of today, or for a late one', () => {
  // No line has a `pickupEngagementId`, so the headline looks for due orders of the page's
  // customer instead.
  const session = { basket: [] } as unknown as PaySession
  // Days are compared, not times: the order's own day is due, and so is a day two days later.
  for (const now of [order.dueAt, '2026-03-09T02:00:00.000Z'])
    expect(String(createPayment(now).headline?.(session))).toContain('50000')
})
