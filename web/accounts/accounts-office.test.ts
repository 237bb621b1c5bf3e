/*
 * Renders the accounts list twice from one unchanged state and moves only the clock, to check that
 * the overdue mark appears without a new command.
 */
import { expect, test } from 'vitest'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { createAccountsUI } from './accounts-office.ts'

test('the accounts page shows a debt that became overdue while the office was left open', () => {
  const paymentMethods = [{ id: 'tab', name: 'Tab', type: 'account', active: true }]
  const payments = [{ methodId: 'tab', amount: 25_000, accountId: 'villa' }]
  // The account gets payment terms of one day before the sale, so the debt of 25,000 has a short
  // term.
  const state = run(
    shop({ items: [item('coffee', 25_000)], paymentMethods } as never),
    command('account.open', { id: 'villa', kind: 'company', label: 'Villa' }),
    command('account.update', { id: 'villa', termsDays: 1 }),
    command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments }),
  )
  let now = '2026-03-02T10:00:00.000Z'
  const client = {
    state,
    page: createPageMemory(),
    money: String,
    now: () => now,
    can: () => true,
    role: () => 'owner',
  }
  const { pages } = createAccountsUI(client as never, { document: {} } as never)
  const isOverdue = () => `${pages?.accounts?.()}`.includes('is-late')
  expect(isOverdue()).toBe(false)
  // Seven days pass against terms of one day. The state stays the same object, so a list
  // remembered by state alone would still show no debt as late.
  now = '2026-03-09T10:00:00.000Z'
  expect(isOverdue()).toBe(true)
})
