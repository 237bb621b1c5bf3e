/*
 * Follows an account's stored posts through `statementModel` to the printed or sent text. The
 * shared `state` has a charge of 100 in February and one of 30 in March on the account `room`.
 * Tests that need other entries spread it and replace `valueReceipts`, so the shared rows stay as
 * they are. Some tests compare the whole text, others only the model's figures or the shortened
 * message.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import { statementModel, statementText, withLastLines } from './statement.ts'
import { fitMessage, whatsappUrl } from './whatsapp.ts'

/**
 * A null time becomes the text 'null', which the tests expect where a model has no date.
 */
const day = (at: string | null | undefined) => String(at).slice(0, 10)
/**
 * `t` gives the last part of the key and then the parameter values: `statement.title` with the
 * label Room 7 becomes `title Room 7`.
 */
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

// 58 mm means 32 columns: `opening` is padded to 25, then a space and the 6 characters of `Rp 100`
// follow. The February charge lies before `from`, so it counts in the opening balance instead of
// having a line, and 100 + 30 closes at 130. The last empty string comes from the final newline.
test('a statement is formatted for the paper width, and without columns in a message', () => {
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

test('a statement shows the address of a store if all charges come from it', () => {
  const place = (...shops: string[]) => {
    const valueReceipts = shops.map((storeId) => ({ ...post(storeId, 5, '2026-03-05T01:00:00Z'), storeId })) as unknown
    const stores = ['main', 'annex'].map((id) => ({ id, name: id, address: `At ${id}` })) as State['stores']
    return statementModel({ ...state, stores, valueReceipts } as State, 'room').header.address
  }
  // Charges from two shops leave no single address to print, so the header falls back to the
  // general settings.
  expect([place('annex'), place('main', 'annex')]).toEqual(['annex\nAt annex', ''])
})

test('a statement starts after the balance was last settled, unless a period is chosen', () => {
  // Pays 10 more than the 100 owed, so the next statement opens at -10 and closes at -10 + 40 + 5
  // = 35.
  const paid = { id: 'paid', type: 'SETTLEMENT', accountId: 'room', amount: 110, storeId: 'main', payments: [] }
  const rows = [
    ...(state.valueReceipts ?? []).slice(0, 1),
    { ...paid, at: '2026-02-25T01:00:00Z' },
    post('three', 40, '2026-03-05T01:00:00Z'),
    post('four', 5, '2026-03-06T01:00:00Z'),
  ]
  const summarize = (count: number, period: object = {}) => {
    const valueReceipts = rows.slice(0, count) as unknown
    const { opening, lines, closing, refs, dueAt } = statementModel(
      { ...state, valueReceipts } as State,
      'room',
      period,
    )
    return [opening, lines.map(({ amount }) => amount), closing, day(refs.from), day(dueAt)]
  }
  expect(summarize(4)).toEqual([-10, [40, 5], 35, '2026-03-05', '2026-03-05'])
  // Who has just paid reads what for.
  expect(summarize(2)).toEqual([0, [100, -110], -10, 'null', 'null'])
  const february = { from: '2026-02-01T00:00:00Z', to: '2026-02-28T00:00:00Z' }
  expect(summarize(4, february)).toEqual([0, [100, -110], -10, '2026-02-01', 'null'])
})

test('a statement of a past month shows what is left after later payments', () => {
  // Pays 60 of February's 100 in March: the month still closes at 100, but 40 is left on 10 March.
  // The March charge of 30 isn't part of that.
  const paid = { ...post('paid', 60, '2026-03-02T01:00:00Z'), type: 'SETTLEMENT' }
  const valueReceipts = [...(state.valueReceipts ?? []), paid] as unknown
  const february = { from: '2026-02-01T00:00:00Z', to: '2026-02-28T00:00:00Z', at: '2026-03-10T00:00:00Z' }
  const model = statementModel({ ...state, valueReceipts } as State, 'room', february)
  expect(statementText(model, { ...words, width: 0 })).toContain('closing: Rp 100\nleft 2026-03-10: Rp 40\n')
})

test('a long statement is shortened to its last lines in a message, and still adds up', () => {
  const valueReceipts = Array.from({ length: 90 }, (_, at) => post(`${at}`, 7, '2026-03-05T01:00:00Z'))
  const model = statementModel({ ...state, valueReceipts } as unknown as State, 'room')
  const texts = [3, 90].map((rows) =>
    fitMessage(rows, (shown) => statementText(withLastLines(model, shown), { ...words, width: 0 })),
  )
  const [short = '', long = ''] = texts
  expect([short, long].map((text) => text.split('charge').length - 1)).toEqual([3, expect.any(Number)])
  const shown = long.split('charge').length - 1
  expect(shown).toBeGreaterThan(10)
  // Each line is 7, so if 40 were shown, the 50 hidden ones would give an opening of 350. The
  // closing stays 90 × 7 = 630.
  expect(long).toContain(`opening: Rp ${7 * (90 - shown)}\n`)
  expect(long).toContain('closing: Rp 630\n')
  expect(whatsappUrl('6281234567890', long).length).toBeLessThan(2_000)
})
