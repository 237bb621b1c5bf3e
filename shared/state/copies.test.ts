/*
 * Runs one sale on a test shop and checks that cloning the resulting state shares history rows,
 * copies other rows and adds no members.
 */
import { expect, test } from 'vitest'
import { command, deepFreeze, run, shop } from '../testing/shop.ts'
import { cloneState, HISTORY_COLLECTIONS } from './copies.ts'
import type { State } from './model.ts'

test('cloneState copies all rows except the history, and keeps the order of keys', () => {
  expect(HISTORY_COLLECTIONS.join(' ')).toBe(
    'sales stockMovements audit ticketPayments paymentCorrections tips paymentProofs saleCustomers',
  )
  const sale = { lines: [{ itemId: 'tea', quantity: 1 }], payments: [{ methodId: 'cash', amount: 15_000 }] }
  const { version, ...rest } = run(shop(), command('sale.complete', sale))
  // Puts an unknown member first and `version` last, so the text comparison below fails if a copy
  // drops unknown members or writes them in a fixed order.
  const state = deepFreeze({ plugin: { kept: true }, ...rest, version } as State)
  const copy = cloneState(state)
  expect(JSON.stringify(copy)).toBe(JSON.stringify(state))
  expect(copy.sales).not.toBe(state.sales)
  expect(copy.sales[0]).toBe(state.sales[0])
  expect(copy.items[0]).not.toBe(state.items[0])
  // The text comparison can't see this: JSON leaves out members that are undefined.
  expect(copy).not.toHaveProperty('tips')
})
