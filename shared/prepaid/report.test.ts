/*
 * Runs a few sales once, and checks what the report, its CSV, the summaries of a shift and a day,
 * and the card lookup make of them. The shared state has four lots: a balance, a punch card, a
 * gift card, and the store credit from a refund. The expected figures follow from these sales, so
 * a change to them touches several tests.
 */
import { expect, test } from 'vitest'
import { runToEnd } from '../core/incremental-sum.ts'
import { shiftReport } from '../reports/shift.ts'
import type { State } from '../state/model.ts'
import { command, NOON, openShift, run } from '../testing/shop.ts'
import { balancePayment, GIFT, giftCardLine, passLine, refundLines, sell, studio } from '../testing/studio.ts'
import { prepaidCsv } from './csv.ts'
import { cardLookup } from './lookup.ts'
import { prepaidReport } from './report.ts'
import { prepaidDigestSteps } from './summaries.ts'

/**
 * The first sale is 90000 for the balance, 95000 for the punch card and 200000 for the gift card.
 */
const state = run(
  studio({ shifts: [openShift('one')] }),
  sell(['balance', 'pass', giftCardLine(200_000)], 385_000, { id: 's' }),
  sell(['class'], [balancePayment(30_000), { methodId: 'cash', amount: 20_000 }]),
  sell([passLine('class')], []),
  sell(['class'], 50_000, { id: 'v' }),
  refundLines('v', [[1, 1]], { payments: [balancePayment(50_000)] }),
)

test('the prepaid report shows the liability by type without bonuses, and value that expires soon', () => {
  const report = prepaidReport(state, { at: NOON, code: GIFT })
  // The liability leaves out the bonus: 70000 is left of the balance of 100000 that cost 90000, so
  // 63000 is owed. One of ten uses at 9500 leaves 85500.
  expect(
    report.byType.map(({ type, issued, paid, consumed, liability }) => [type, issued, paid, consumed, liability]),
  ).toEqual([
    ['stored', 100_000, 90_000, 30_000, 63_000],
    ['units', 95_000, 95_000, 9_500, 85_500],
    ['giftcard', 200_000, 200_000, 0, 200_000],
    ['credit', 50_000, 50_000, 0, 50_000],
  ])
  expect(report.card).toMatchObject({ code: '****CDEF', lots: [{ status: 'open' }], moves: [{ kind: 'issue' }] })
  // The gift card ends on 2 March 2027. Thirty days from 1 February reach 3 March, but from 30
  // January only 1 March.
  const ending = (at: string) => prepaidReport(state, { at }).upcoming.map(({ account }) => account)
  expect([ending('2027-02-01T04:00:00.000Z'), ending('2027-01-30T04:00:00.000Z')]).toEqual([['card:****CDEF'], []])
  const files = [{}, { moves: true }].map((file) => prepaidCsv(state, { at: NOON, ...file }))
  // One line more than there are rows: four lots, and six moves, which are four issues and two
  // uses.
  expect(files.map((text) => text.split('\r\n').length)).toEqual([5, 7])
  const atTill = { ...state, history: { cards: ['OLDCARD1 50000'] } } as State
  expect(prepaidCsv(atTill, { at: NOON })).toContain('****ARD1')
  expect(JSON.stringify([report, files, prepaidCsv(atTill, { at: NOON })])).not.toMatch(new RegExp(`${GIFT}|OLDCARD1`))
})

test('reports of a shift and a day include prepaid value that was sold, but no voided sales', () => {
  // Used is 30000 of the balance plus one use at 9500. The 50000 that a refund left as credit is
  // counted apart.
  expect(shiftReport(state, 'one').prepaid).toMatchObject({
    sold: { count: 3, amount: 385_000, cash: 385_000 },
    used: 39_500,
    units: 1,
    credit: 50_000,
  })
  const empty = studio({ shifts: [openShift('one')] })
  // The sale and its void are both skipped, so nothing prepaid is left to report.
  const voided = run(empty, sell(['pass'], 95_000, { id: 's' }), refundLines('s', [[1, 1]], { void: true }))
  expect(shiftReport(voided, 'one').prepaid).toBeUndefined()
  const day = { storeId: 'main', start: Date.parse('2026-03-02'), end: Date.parse('2026-03-03') }
  expect(runToEnd(prepaidDigestSteps(state, day))).toEqual({ sold: 385_000, used: 39_500, expiring: [] })
  const topUp = { customerId: 'sari', amount: 200_000, payments: [{ methodId: 'cash', amount: 200_000 }] }
  const toppedUp = run(empty, command('prepaid.issue', topUp))
  // This value has no sale row. The digest finds it among the value receipts.
  expect(runToEnd(prepaidDigestSteps(toppedUp, day))).toEqual({ sold: 200_000, used: 0, expiring: [] })
})

test('looking up a gift card shows its balance and expiry, but not its holder', () => {
  const at = (instant: string, now: State = state) => cardLookup(now, '0123456789ABCDEF', instant)
  expect(at(NOON)).toEqual({
    code: '****CDEF',
    balance: 200_000,
    expiresAt: '2027-03-02T04:00:00.000Z',
    status: 'active',
  })
  // A card has already ended at the very instant of its expiry.
  expect(at('2027-03-02T04:00:00.000Z')).toMatchObject({ status: 'expired', balance: 0 })
  // The lot id is made of the sale's id and the line number, and the gift card was the third line.
  const spent = run(state, command('prepaid.adjust', { code: GIFT, lotId: 's:3', amount: -200_000, reason: 'Lost' }))
  expect(at(NOON, spent)?.status).toBe('empty')
  expect(cardLookup(state, 'NOCARD99', NOON)).toBeNull()
})
