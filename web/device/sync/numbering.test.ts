/*
 * Checks how a till numbers its receipts: which number comes next for a prefix, what happens to
 * waiting sales when the prefix changes, and which prefix a till has when none is stored. The
 * helpers build a sale in three forms, as a row of the state, as a queued command and as a
 * refusal. Ids link them: row `s5` belongs to command `c-s5`.
 */
import { expect, test } from 'vitest'
import type { SaleRow } from '../../../shared/receipts/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { command, NOON, shop } from '../../../shared/testing/shop.ts'
import { receiptPrefix } from '../../../shared/wire/receipt-prefix.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { nextReceiptNumber, renumberPrefix } from './numbering.ts'

const sale = (id: string, number: string): ClientCommand => command('sale.complete', { id, number }, { id: `c-${id}` })
const made = (id: string, number: string) => ({ id, type: 'SALE', number }) as SaleRow
const refused = (id: string, number: string): RejectedRow => ({
  id: `c-${id}`,
  code: 'RECEIPT_PREFIX_TAKEN',
  message: '',
  status: 409,
  at: NOON,
  command: sale(id, number),
})
const envelope = (more: Partial<Envelope>): Envelope => ({
  version: 1,
  state: shop(),
  outbox: [],
  deviceId: 'till',
  ...more,
})

test('the next receipt number follows all sales with its prefix: synced, queued, refused and older', () => {
  const sales = [made('s1', 'AB-9'), made('s2', 'A-3')]
  const till = envelope({ state: shop({ sales }), outbox: [sale('s3', 'A-5')], rejected: [refused('s4', 'A-7')] })
  // `AB-9` doesn't start with `A-`, so it doesn't count. Of 3, 5 and 7, the refused sale has the
  // highest number.
  expect(nextReceiptNumber(till, 'A')).toBe('A-8')
  const served = { ...till, state: { ...till.state, history: { receiptNumbers: { A: 41 } } } }
  expect(nextReceiptNumber(served, 'A')).toBe('A-42')
  expect(nextReceiptNumber(envelope({}), 'K7')).toBe('K7-1')
  // Imported sales have numbers that begin with the date. The next one would be too long for a receipt.
  const old = { ...made('old', 'A-2025112000017'), archived: true } as const
  expect(nextReceiptNumber(envelope({ state: shop({ sales: [old] }) }), 'A')).toBe('A-1')
})

test('a till that gets a new receipt prefix renumbers its refused sales, then its queued ones', () => {
  const sales = ['s5', 's9', 's1'].map((id) => made(id, `X-${id.slice(1)}`))
  const resolution = { how: 'returned', actor: 'ana', at: NOON } as const
  const givenBack = { ...refused('s4', 'X-4'), resolution }
  const till = envelope({
    state: shop({ sales }),
    outbox: [command('shift.open'), sale('s9', 'X-9')],
    rejected: [refused('s5', 'X-5'), refused('s3', 'X-3'), givenBack],
    pullTag: 'tag',
  })
  const { envelope: next, moved, count } = renumberPrefix(till, 'K7')
  // The refusals go first by number, X-3 before X-5, though they are listed the other way round.
  // `shift.open` keeps its place and has no number. Each new number follows the one before,
  // because the loop writes into the same queue that it counts from.
  expect(next.outbox.map(({ data }) => data.number)).toEqual(['K7-1', 'K7-2', undefined, 'K7-3'])
  expect(moved.map(({ data }) => data.id)).toEqual(['s3', 's5'])
  expect(next).toMatchObject({ receiptPrefix: 'K7', pullTag: null, rejected: [givenBack] })
  // Accepted sales keep their printed number.
  expect(next.state.sales.map((row) => 'number' in row && row.number)).toEqual(['K7-2', 'K7-3', 'X-1'])
  // `s3` counts too, though the state has no row for it.
  expect(count).toBe(3)
  // `7K` fails the pattern for prefixes, so the envelope comes back unchanged.
  expect(renumberPrefix(till, '7K')).toEqual({ envelope: till, moved: [], count: 0 })
})

test('a till without a stored receipt prefix derives one from its device id', () => {
  expect([receiptPrefix(null, 'abc'), receiptPrefix(null)]).toEqual(['MJ4', 'PQH'])
  expect(receiptPrefix({ deviceId: 'abc', receiptPrefix: 'K7' })).toBe('K7')
  // A stored prefix belongs to its own device id, so it isn't used for another one.
  expect(receiptPrefix({ deviceId: 'abc', receiptPrefix: 'K7' }, 'other')).not.toBe('K7')
})
