/*
 * Puts the same sale of two coffees to `managerWord` with different roles and discounts, and
 * compares the results as text.
 */
import { expect, test } from 'vitest'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from './client.ts'
import { managerWord } from './manager-word.ts'
import { createPageMemory } from './page-memory.ts'

test('whoever takes a payment reads that a manager has to agree to its discount, unless they are the owner', () => {
  const told = (role: string, value: number) => {
    const client = { state: shop(), page: createPageMemory(), role: () => role, roleId: () => role, now: () => NOON }
    const discount = { type: 'percent', value, name: 'Regular' }
    const sold = { lines: [{ itemId: 'coffee', quantity: 2 }], discount }
    // Without a need for approval the result is `false` instead of markup, which `String` turns
    // into 'false'.
    return String(managerWord({ ...client, money: String } as unknown as Client, 'sale.complete', sold))
  }
  // The same 50 % warns a cashier but not the owner, whose needs are never looked up.
  expect([told('cashier', 50), told('cashier', 10), told('owner', 50)]).toEqual([
    expect.stringContaining('Discount of 50 %'),
    'false',
    'false',
  ])
})
