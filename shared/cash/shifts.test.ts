/*
 * Runs whole commands through a test shop to check a shift from opening to close: its expected
 * cash and slip totals, the limits on differences, and the rules for cash movements. Each run
 * takes a state and returns the next one, so a case can branch several outcomes from the same
 * starting state. Times matter in the cases about partial history, where a till may lack receipts
 * of the shift.
 */
import { expect, test } from 'vitest'
import { shiftReport } from '../reports/shift.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { hasAllReceipts, shiftExpected, shiftMethodExpected } from './expected.ts'

const open = (data = {}, more = {}) => command('shift.open', { id: 's1', startingCash: 100_000, ...data }, more)
const close = (data: object) => command('shift.close', { id: 's1', ...data })
const shopWith = (store: object, settings = {}) =>
  shop({ stores: [{ id: 'main', name: 'Main', ...store }], settings } as Partial<State>)
/**
 * The amount is what the customer hands over, which can exceed the price of the one coffee.
 */
const pay = (methodId: string, amount: number, more = {}) =>
  command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId, amount }] }, more)

test('the expected cash of a shift adds up opening cash, sales and cash movements', () => {
  const state = run(
    shop(),
    open(),
    pay('cash', 50_000),
    pay('qris', 25_000),
    command('cash.move', { shiftId: 's1', type: 'out', amount: 30_000, reason: 'Ice' }),
    command('cash.move', { shiftId: 's1', type: 'in', amount: 5_000 }),
  )
  // This row is reused with later states below, which works because the sums find their records by
  // shift id.
  const [shift] = state.shifts
  // The coffee costs 25,000, so the 50,000 in cash adds only 25,000 after change: 100,000 + 25,000
  // - 30,000 + 5,000 = 100,000.
  expect(shift && shiftExpected(state, shift)).toBe(100_000)
  expect(shift && shiftMethodExpected(state, shift, 'qris')).toBe(25_000)
  // A payment that was given back in cash is still on the terminal's slip.
  const wentBack = {
    shiftId: 's1',
    type: 'out',
    amount: 8_000,
    moneyId: 'm1',
    came: [{ methodId: 'qris', amount: 8_000 }],
  }
  const lessCash = run(state, command('cash.move', wentBack))
  // The slip total is the sale's 25,000 plus the 8,000 of the refused payment.
  expect(shift && shiftMethodExpected(lessCash, shift, 'qris')).toBe(33_000)
  // The refused sale had also taken cash, which was in the drawer but on no receipt.
  const came = [...wentBack.came, { methodId: 'cash', amount: 2_000 }]
  // Starts again from the state before the first refund, so that the 8,000 isn't paid out twice.
  const lessBoth = run(state, command('cash.move', { ...wentBack, amount: 10_000, came }))
  const { startingCash, cashPayments, cashIn, cashOut, expectedCash } = shiftReport(lessBoth, 's1')
  // The refused sale's 2,000 in cash is added and the 10,000 given back is subtracted: 100,000 +
  // 2,000 - 10,000 = 92,000. The report's separate figures must add up to the same sum.
  expect([expectedCash, startingCash + cashPayments + cashIn - cashOut]).toEqual([92_000, 92_000])
  const closed = run(
    state,
    close({
      denominations: [
        { value: 50_000, count: 2 },
        { value: 500, count: 0 },
      ],
    }),
  )
  // No actualCash was sent, so the count is 2 × 50,000. The row with a count of 0 is not stored.
  expect(closed.shifts[0]).toMatchObject({
    status: 'closed',
    expectedCash: 100_000,
    actualCash: 100_000,
    difference: 0,
    denominations: [{ value: 50_000, count: 2 }],
  })
  expect(refusal(() => run(closed, close({ actualCash: 0 })))).toBe('SHIFT_CLOSED: An open shift is required')
})

// With a limit of 10,000 and 100,000 expected, a count of 90,000 is exactly at the limit and
// passes, while 89,999 is one over. A reason of spaces is trimmed to nothing. In the slip case the
// cash matches, but 20,000 on a slip with no sales exceeds the limit alone. Without a limit no
// reason is asked, and an empty list of denominations is a valid count of 0. Duplicate values are
// refused even if one row has a count of 0.
test.each<[object, object, string]>([
  [{ maxCashDifference: 10_000 }, { actualCash: 90_000 }, 'passed'],
  [
    { maxCashDifference: 10_000 },
    { actualCash: 89_999 },
    'DIFFERENCE_REASON_REQUIRED: a difference above 10000 needs a reason',
  ],
  [{ maxCashDifference: 10_000 }, { actualCash: 89_999, differenceReason: '  ' }, 'DIFFERENCE_REASON_REQUIRED'],
  [{ maxCashDifference: 10_000 }, { actualCash: 0, differenceReason: 'Robbed' }, 'passed'],
  [
    { maxCashDifference: 10_000 },
    { actualCash: 100_000, counts: [{ methodId: 'qris', actual: 20_000 }] },
    'DIFFERENCE_REASON_REQUIRED',
  ],
  [{}, { actualCash: 0 }, 'passed'],
  [{}, { actualCash: 0, recounts: 1 }, 'passed'],
  [{}, {}, 'INVALID_MONEY: data.actualCash is required'],
  [{}, { denominations: [] }, 'passed'],
  [
    {},
    { actualCash: 1, denominations: [{ value: 500, count: 2 }] },
    'DENOMINATIONS_MISMATCH: the counted notes and coins make 1000, not 1',
  ],
  [
    {},
    {
      denominations: [
        { value: 500, count: 0 },
        { value: 500, count: 1 },
      ],
    },
    'DUPLICATE: data.denominations contains duplicate value "500"',
  ],
  [
    {},
    { actualCash: 0, counts: [{ methodId: 'cash', actual: 0 }] },
    'INVALID_COUNT: data.counts[0]: cash is not counted by slip',
  ],
])('in a store with %o, closing a shift with %o results in %s', (store, data, expected) => {
  expect(refusal(() => run(shopWith(store), open(), close(data)))).toContain(expected)
})

test('closing a shift stores no cash difference on a till that lacks some of its sales', () => {
  const long = run(shopWith({ maxCashDifference: 10_000 }), open({}, { at: '2026-02-01T03:00:00.000Z' }))
  // The history begins after the shift was opened on 1 February, so this till can't vouch for all
  // its receipts.
  const partial = { ...long, history: { partial: true, from: '2026-02-20T16:00:00.000Z' } }
  const counted = { actualCash: 100_000, counts: [{ methodId: 'qris', actual: 0 }] }
  // Both counts match what this till expects, yet a reason is required because missing receipts
  // could hide a difference.
  expect(refusal(() => run(partial, close(counted)))).toContain('DIFFERENCE_REASON_REQUIRED')
  const explained = close({ ...counted, differenceReason: 'None known' })
  const [shift] = run(partial, explained).shifts
  expect(shift).toMatchObject({ status: 'closed', actualCash: 100_000 })
  for (const figure of ['expectedCash', 'difference', 'variance', 'methodCounts'])
    expect(shift).not.toHaveProperty(figure)
  // Listing the shift as whole overrides the start date of the history, so the difference is
  // stored again.
  const whole = { ...partial, history: { ...partial.history, wholeShifts: ['s1'] } }
  expect(run(whole, explained).shifts[0]).toMatchObject({ difference: 0 })
})

test('hasAllReceipts returns false if a sale is dated years before its shift', () => {
  const sold = (at: string) => {
    const state = run(shopWith({}), open(), pay('cash', 50_000, { at }))
    return hasAllReceipts({ ...state, history: { partial: true, from: '2026-02-20T16:00:00.000Z' } }, state.shifts[0]!)
  }
  // Both shifts open at the same time, so only the sale's date can change the result. The 2020
  // sale moves the shift's first receipt to before the history begins.
  expect(['2026-03-02T09:00:00.000Z', '2020-01-01T01:00:00.000Z'].map(sold)).toEqual([true, false])
})

// The second opening shares the till but names other staff, and the third has the same staff on
// another till. Personal shifts lift only the limit for each till, so the third is still refused.
test('a store allows one open shift for each staff member, and for each till unless shifts are personal', () => {
  const again = open({ id: 's2', staffId: 'ana' })
  const elsewhere = open({ id: 's3' }, { deviceId: 'till-2' })
  expect(refusal(() => run(shop(), open(), again))).toContain('SHIFT_ALREADY_OPEN: This till or staff member')
  expect(refusal(() => run(shop(), open(), elsewhere))).toContain('SHIFT_ALREADY_OPEN')
  const personal = { personalShifts: true }
  expect(run(shopWith({}, personal), open(), again).shifts).toHaveLength(2)
  expect(refusal(() => run(shopWith({}, personal), open(), elsewhere))).toContain('This staff member already')
})

const photo = `data:image/png;base64,${'A'.repeat(1_000)}`

// The photo threshold is exclusive: 200,000 passes without a photo and 200,001 needs one. That
// amount is also more than the 100,000 in the drawer, so expected cash doesn't cap a cash out.
// Cash in may not carry the photos field, even as an empty list.
test.each<[object, string]>([
  [{ type: 'out', amount: 200_000 }, 'passed'],
  [{ type: 'out', amount: 200_001, photos: [photo] }, 'passed'],
  [
    { type: 'out', amount: 1, photos: [photo, photo] },
    `DUPLICATE: data.photos contains duplicate photo "${photo.slice(0, 80)}…"`,
  ],
  [{ type: 'out', amount: 200_001 }, 'PHOTO_REQUIRED: a cash out above 200000 needs a receipt photo'],
  [{ type: 'in', amount: 1, photos: [] }, 'INVALID_CASH_MOVE'],
  [{ type: 'in', amount: 0 }, 'INVALID_MONEY: data.amount must be >= 1'],
  [
    { type: 'out', amount: 1, reasonId: 'void-entry-error', reason: 'x' },
    'INVALID_REASON: data.reasonId "void-entry-error" is a void reason, not cash_out',
  ],
  [{ type: 'out', amount: 1, supplierId: 'nobody' }, 'UNKNOWN_SUPPLIER'],
])('a cash movement with $0 results in $1', (data, expected) => {
  const state = run(shopWith({ cashOutPhotoThreshold: 200_000 }), open())
  expect(refusal(() => run(state, command('cash.move', { shiftId: 's1', ...data })))).toContain(expected)
})
