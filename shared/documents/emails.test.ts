/*
 * Runs the e-mail commands on a small shop and checks the requests they queue, the codes they
 * refuse with, and the address rule underneath. The shared state holds just what the accepted
 * commands refer to, so each refused row differs from a valid command in one respect.
 */
import { expect, it } from 'vitest'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { isEmailAddress } from './emails.ts'

const state = { ...shop({ customers: [{ id: 'budi', name: 'Budi' }] }), sales: [{ id: 's1' }] } as State

it('emailing a receipt or a statement adds a request for the server', () => {
  // The ids given here return as the request ids, since a request takes the id of its command.
  const receipt = command('receipt.email', { saleId: 's1', to: 'budi@example.com' }, { id: 'r1' })
  const period = { from: null, to: '2026-03-31' }
  const statement = command(
    'statement.email',
    { accountId: 'cust:budi', ...period, recipient: 'budi@example.com' },
    { id: 'r2' },
  )
  const trail =
    '"to":"budi@example.com","status":"queued","actor":"owner","deviceId":"till-1","at":"2026-03-02T04:00:00.000Z"}'
  // Compared as text, so the order of the keys counts too: subject first, then address, status and
  // trace.
  expect(JSON.stringify(run(state, receipt, statement).receiptRequests)).toBe(
    `[{"id":"r1","saleId":"s1",${trail},` +
      `{"id":"r2","kind":"statement","accountId":"cust:budi","period":{"from":null,"to":"2026-03-31"},${trail}]`,
  )
})

it.each([
  ['receipt.email', { saleId: 's1', to: 'a@b.c' }, 'INVALID_STRING'],
  ['receipt.email', { saleId: 's1', to: 'budi@example' }, 'INVALID_EMAIL'],
  ['receipt.email', { saleId: 's1', to: 'budi@example.com,ana@example.com' }, 'INVALID_EMAIL'],
  ['receipt.email', { saleId: 's2', to: 'budi@example.com' }, 'UNKNOWN_SALE'],
  ['statement.email', { accountId: 'cust:ana', recipient: 'ana@example.com' }, 'UNKNOWN_ACCOUNT'],
  ['statement.email', { accountId: 'cust:budi', from: 'soon', recipient: 'budi@example.com' }, 'INVALID_PERIOD'],
])('%s refuses %o', (type, data, code) => {
  expect(refusal(() => run(state, command(type, data)))).toContain(code)
})

it.each([
  ['a@b.c', false],
  ['aa@b.c', true],
  ['budi@example', false],
  ['budi wayan@example.com', false],
  ['a@b.com,c@d.com', false],
  ['budi@home@example.com', false],
])('the email address %s is accepted: %s', (address, accepted) => {
  expect(isEmailAddress(address)).toBe(accepted)
})
