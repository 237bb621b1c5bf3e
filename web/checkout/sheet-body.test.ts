/*
 * Builds the body of the payment sheet for a customer with points, once for each of two kinds of
 * order, and checks whether the button that redeems points is in the markup.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { PaySession } from './pay-session.ts'
import { checkoutBody } from './sheet-body.ts'

test.each([
  ['dine_in', true],
  ['platform', false],
])('points are offered to the customer of a %s order: %s', (kind, isOffered) => {
  // The point value must be above zero: with 0 the balance would be drawn without its button, and
  // the `dine_in` case would fail.
  const state = shop({ customers: [{ id: 'app', name: 'App', points: 50 }] })
  const client = {
    state: { ...state, settings: { ...state.settings, pointsValue: 5 } },
    page: { ...createPageMemory(), customerId: 'app' },
    money: String,
    can: () => true,
    role: () => 'owner',
    currentShift: () => undefined,
  }
  const session = {
    orderType: { id: kind, kind },
    rows: [],
    methods: [],
    extras: [],
    total: 1,
    held: 0,
    priced: { state },
  }
  const body = checkoutBody(client as unknown as Parameters<typeof checkoutBody>[0], session as unknown as PaySession, {
    fastPay: false,
    pluginMethods: '',
  })
  expect(String(body).includes('redeem-points')).toBe(isOffered)
})
