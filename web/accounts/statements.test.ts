import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createServedAccounts, type ServedClient } from './served-accounts.ts'
import { monthPeriod } from './statement-months.ts'
import { createStatements, type StatementClient, type StatementDeps } from './statements.ts'

const MINUTE = 60_000

test('a payment reminder includes a sale dated after this till’s clock, and omits an unknown due date', async () => {
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true }
  const breakfast = { customerId: 'budi', lines: [{ itemId: 'coffee', quantity: 1 }] }
  const start = { ...shop(), customers: [{ id: 'budi', name: 'Budi' }], paymentMethods: [tab] } as unknown as State
  const sold = run(
    start,
    command('sale.complete', { ...breakfast, payments: [{ methodId: 'tab', amount: 25_000 }] }, { at: NOON }),
  )
  const messages: string[] = []
  const client = {
    // As an earlier version stored it: without the due dates of what is older.
    state: { ...sold, history: { from: '2026-02-01T00:00:00.000Z', accountCarry: { budi: 40_000 } } },
    page: { presses: 0 },
    // This till's clock is behind.
    now: () => new Date(Date.parse(NOON) - 5 * MINUTE).toISOString(),
  } as unknown as StatementClient & ServedClient
  const chatSheet: StatementDeps['chatSheet'] = ({ text }) => void messages.push(text)
  const { statementOf } = createServedAccounts(client)
  const { actions } = createStatements(client, { chatSheet, statementOf, dispatch: async () => undefined })
  await actions['tf-remind']?.({ dataset: { id: 'cust:budi' } } as unknown as HTMLElement)
  // The carried 40,000 and the new sale of 25,000 make the balance of 65,000, but only the carried
  // part is overdue, so the first line asks for 40,000. The patterns accept a point or a comma
  // between thousands, and any currency sign before the number.
  expect(messages[0]).toMatch(/^Reminder: Budi owes \D*40[.,]000\.\n/)
  expect(messages[0]).toMatch(/Balance due: \D*65[.,]000\n/)
  expect(messages[0]).not.toMatch(/Due date/)
})

test.each([
  ['no choice', '', null, NOON],
  ['start date', '2025-11-30T09:00:00.000Z', '2025-11-30T09:00:00.000Z', NOON],
  ['month', '2026-02', '2026-01-31T16:00:00.000Z', '2026-02-28T15:59:59.999Z'],
])('monthPeriod gives the start and the end of a statement: %s', (_, chosen, from, to) => {
  // The month case starts at 16:00 UTC on 31 January, which is midnight at UTC+8, and ends one
  // millisecond before March starts there.
  expect(monthPeriod(chosen, NOON)).toEqual({ from, to })
})
