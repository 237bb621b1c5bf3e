/*
 * Checks how the reason of a command is parsed, which reasons a shop offers, and when a discount
 * must carry a reason. The cases share one shop state, and those that need another list of reasons
 * spread it into a copy. In the tables, a row that expects "passed" is one that the function
 * accepts.
 */
import { expect, test } from 'vitest'
import { refusal, shop } from '../testing/shop.ts'
import { assertDiscountReason, parseReason, reasonsOf, stateReasons } from './reasons.ts'

const state = shop()

test('parseReason keeps the chosen or typed text, also if the reason is not listed', () => {
  // An id that the list lacks gives no row to compare types with, so it is kept as sent. The label
  // is trimmed, and an empty note is left out.
  const parse = (spec: unknown) => parseReason(state, spec, 'void', 'data.voidReason')
  expect(parse({ reasonId: 'void-old-9', reason: ' Old entry ', note: '' })).toEqual({
    reasonId: 'void-old-9',
    reason: 'Old entry',
  })
  // The note keeps its leading space, since the code trims just the reason.
  expect(parse({ reason: 'Spilled', note: ' by the cat' })).toEqual({
    reasonId: null,
    reason: 'Spilled',
    note: ' by the cat',
  })
  expect(parseReason(state, null, 'void', 'x', { required: false })).toBeNull()
})

test.each<[unknown, string]>([
  [undefined, 'REASON_REQUIRED: r: a void reason is required'],
  ['late', 'INVALID_REASON: r must be { reasonId, reason, note }'],
  [{ reason: '  ' }, 'REASON_REQUIRED: r.reason: a void reason is required'],
  [{ reason: 'x'.repeat(121) }, 'INVALID_STRING'],
  [{ reason: 5 }, 'INVALID_TYPE'],
  [{ reason: 'x', note: 'n' }, 'UNKNOWN_FIELD'],
  [
    { reasonId: 'comp-marketing', reason: 'Marketing' },
    'INVALID_REASON: r.reasonId "comp-marketing" is a comp reason, not void',
  ],
])('parseReason refuses %j', (spec, message) => {
  // With `note: false`, "note" isn't among the allowed keys, so even a valid one is refused as an
  // unknown field.
  expect(refusal(() => parseReason(state, spec, 'void', 'r', { note: false }))).toContain(message)
})

test('active reasons of a type are offered, from the defaults if the shop has no list', () => {
  const { reasons: _none, ...older } = shop()
  expect(stateReasons(older as typeof state)).toHaveLength(26)
  const reasons = stateReasons(state).map((row) => (row.key === 'ice' ? { ...row, active: false } : row))
  expect(reasonsOf({ ...state, reasons }, 'cash_out').map((row) => row.key)).toEqual([
    'market',
    'gas',
    'transport',
    'supplies',
    'tip_payout',
  ])
})

const percent = { type: 'percent', value: 10 }
// A value of 0 or a discount with an id needs no name. Points waive the reason of a discount but
// not of a comp, whose blank name counts as missing.
test.each<[unknown, boolean, string]>([
  [null, false, 'passed'],
  [5000, false, 'REASON_REQUIRED: d: a manual discount needs a reason ({ type, value, name })'],
  [5000, true, 'passed'],
  [percent, false, 'REASON_REQUIRED: d.name: a discount reason is required'],
  [{ ...percent, name: 'Regular' }, false, 'passed'],
  [{ ...percent, value: 0 }, false, 'passed'],
  [{ ...percent, id: 'happy' }, false, 'passed'],
  [percent, true, 'passed'],
  [{ ...percent, comp: true, name: ' ' }, true, 'REASON_REQUIRED: d.name: a comp reason is required'],
])('checking the reason of the discount %j (points: %s): %s', (spec, points, message) => {
  expect(refusal(() => assertDiscountReason(spec, 'd', { points }))).toContain(message)
})
