import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import { statementModel, statementText } from './statement.ts'

const day = (at: string | null | undefined) => String(at).slice(0, 10)
const words = {
  t: (key: string, params: object = {}) => [key.split('.').at(-1), ...Object.values(params)].join(' '),
  money: (amount: number) => `Rp ${amount}`,
  date: day,
}
const post = (id: string, amount: number, at: string) => ({
  id,
  type: 'ACCOUNT_POST',
  accountId: 'room',
  amount,
  storeId: 'main',
  payments: [],
  at,
  dueAt: null,
})
const state = {
  ...shop({ stores: [{ id: 'main', name: 'Beach' }] as State['stores'] }),
  accounts: [{ id: 'room', kind: 'folio', label: 'Room 7', status: 'open', storeIds: [], customerId: null }],
  valueReceipts: [post('one', 100, '2026-02-20T01:00:00Z'), post('two', 30, '2026-03-05T01:00:00Z')],
} as unknown as State

test('a statement fits the paper of the shop, and follows its labels in a message', () => {
  const [from, to] = ['2026-03-01T00:00:00Z', '2026-03-31T00:00:00Z']
  const model = statementModel(state, 'room', { from, to, settings: { businessName: 'Senja', paperWidth: 58 } })
  expect(statementText(model, words).split('\n')).toEqual([
    'Senja',
    '-'.repeat(32),
    'title Room 7',
    'period 2026-03-01 2026-03-31',
    '-'.repeat(32),
    'opening                   Rp 100',
    '2026-03-05 charge · Beach',
    '                           Rp 30',
    '-'.repeat(32),
    'closing                   Rp 130',
    'dueBy                 2026-02-20',
    '',
  ])
  const message = statementText(model, { ...words, width: 0 })
  expect(message).toContain('opening: Rp 100\n2026-03-05 charge · Beach\nRp 30\nclosing: Rp 130\n')
})
