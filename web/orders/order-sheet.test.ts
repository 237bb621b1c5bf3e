/*
 * Renders the sheet of one order through a stub client and checks its markup as text. The stub's
 * showModal keeps the content as a string, so a test only has to search that string for an action
 * name or a person.
 */
import { expect, test } from 'vitest'
import type { Engagement } from '../../shared/orders/rows.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createOrderSheet } from './order-sheet.ts'

function sheetOf(order: object, rights: string[] = []): string {
  let body = ''
  // The fields a test passes are spread last, so they replace any of these defaults.
  const cake = { id: 'cake', kind: 'order', status: 'to_make', lines: [], total: 400_000, dueAt: NOON, ...order }
  const client = {
    state: shop({ engagements: [cake as unknown as Engagement] }),
    money: String,
    // The clock stands exactly at dueAt, so the order already counts as due in the sheet, which
    // compares with >=.
    now: () => NOON,
    can: (right: string) => rights.includes(right),
    canView: () => true,
    showModal(_title: string, content: unknown) {
      body = String(content)
    },
  }
  const deps = { messages: { canReach: () => false } } as unknown as Parameters<typeof createOrderSheet>[1]
  createOrderSheet(client as unknown as Client, deps).openSheet('cake')
  return body
}

test('the sheet of an order offers to take a deposit only to roles that may take one', () => {
  const offersDeposit = (rights: string[]) => sheetOf({}, rights).includes('order-deposit')
  expect([['sale.complete', 'account.settle'], ['sale.complete']].map(offersDeposit)).toEqual([true, false])
})

test('the sheet of an order names who picks it up', () => {
  expect(sheetOf({ pickupBy: { name: 'Wayan', phone: '' } })).toContain('Wayan')
})
