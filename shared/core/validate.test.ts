/*
 * Checks the validators from both sides of their limits. A table pairs invalid calls with the
 * refusal they must give, and the later tests show that values exactly at a limit pass and come
 * back as given. Depth and size cases count the outer value too.
 */
import { expect, test } from 'vitest'
import { refusal } from '../testing/shop.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertISODate,
  assertMoney,
  assertName,
  assertPhone,
  assertQuantity,
  assertSafeJson,
  assertString,
  assertUnique,
  findById,
  isDayString,
  roundQuantity,
} from './validate.ts'

/**
 * The empty array sits at depth `levels`: 12 just reaches `MAX_JSON_DEPTH`, and 13 goes beyond it.
 */
const nested = (levels: number): unknown => (levels === 0 ? [] : { in: nested(levels - 1) })

// Some rows fail for a less visible reason: "constructor" matches the id pattern but is a
// forbidden key, 0.1 + 0.2 differs from its rounded 0.3, and 60,000 zeros make 60,001 values with
// their array.
test.each<[detail: string, act: () => unknown]>([
  ['INVALID_ID', () => assertId('', 'id')],
  ['INVALID_ID: id must be 1-64 chars of letters, digits, "_", ".", ":" or "-"', () => assertId('_a', 'id')],
  ['INVALID_ID', () => assertId('a'.repeat(65), 'id')],
  ['INVALID_ID', () => assertId('constructor', 'id')],
  ['INVALID_STRING: name must have at least 1 character', () => assertString('', 'name', { min: 1 })],
  ['INVALID_STRING: to must have at least 6 characters', () => assertString('abc', 'to', { min: 6 })],
  ['INVALID_STRING: name contains control characters', () => assertString('ding\u0007', 'name')],
  ['BLANK_NAME: name must not be blank', () => assertName('\u00a0\ufeff ', 'name')],
  ['INVALID_PHONE_NUMBER', () => assertPhone('+6', 'phone')],
  ['INVALID_PHONE_NUMBER', () => assertPhone('0812 call', 'phone')],
  ['INVALID_MONEY: price must be >= 0', () => assertMoney(-1, 'price')],
  ['INVALID_MONEY: price must be an integer amount', () => assertMoney(1.5, 'price')],
  ['INVALID_MONEY: price exceeds the maximum amount', () => assertMoney(10_000_000_000_001, 'price')],
  ['INVALID_QUANTITY: qty allows at most 3 decimals', () => assertQuantity(0.1 + 0.2, 'qty')],
  ['INVALID_QUANTITY: qty must not be negative', () => assertQuantity(-1, 'qty')],
  ['INVALID_QUANTITY: qty must not be zero', () => assertQuantity(0, 'qty')],
  ['qty must be a whole number for this item', () => assertQuantity(1.5, 'qty', { integer: true })],
  ['INVALID_ARRAY: lines needs at least 1 item', () => assertArray([], 'lines', { min: 1 })],
  ['INVALID_ARRAY: lines may hold at most 500 items', () => assertArray(Array(501), 'lines')],
  ['DUPLICATE: tags contains duplicate tag "a"', () => assertUnique(['a', 'b', 'a'], 'tags', 'tag')],
  ['UNKNOWN_FIELD: data.b is not a known field', () => allowKeys<unknown, 'a'>({ b: 1, c: 2 }, ['a'], 'data')],
  ['INVALID_DATE', () => assertISODate('2026-13-01T00:00:00Z', 'at')],
  ['INVALID_DATE', () => assertISODate('2026-02-30T00:00:00Z', 'at')],
  ['INVALID_DATE', () => assertISODate('2026-03-02 04:00:00Z', 'at')],
  ['PAYLOAD_TOO_DEEP', () => assertSafeJson(nested(13), 'command')],
  ['PAYLOAD_TOO_LARGE', () => assertSafeJson(Array(60_000).fill(0), 'command')],
  ['INVALID_STRING: command has an over-long key', () => assertSafeJson({ ['k'.repeat(101)]: 1 }, 'command')],
  ['INVALID_TYPE: command.at holds an unsupported value', () => assertSafeJson({ at: new Date(0) }, 'command')],
])('an invalid value is refused: %s (case %$)', (detail, act) => {
  // The detail may be just a part of the refusal, such as its code.
  expect(refusal(act)).toContain(detail)
})

test('values at their limits are accepted', () => {
  expect(assertId('a_.:-9', 'id')).toBe('a_.:-9')
  expect(assertId('a'.repeat(160), 'id', { command: true })).toHaveLength(160)
  // Tabs and line breaks are left out of the refused control characters.
  expect(assertString('two\n\tlines', 'note')).toBe('two\n\tlines')
  expect(assertPhone('+62 (812) 345-678', 'phone')).toBe('+62 (812) 345-678')
  // An empty phone number counts as not filled in, so the minimum of 3 digits does not apply.
  expect(assertPhone('', 'phone')).toBe('')
  expect(assertMoney(10_000_000_000_000, 'price')).toBe(10_000_000_000_000)
  // `toBe` tells -0 from 0, so this fails if the sign is kept.
  expect(assertMoney(-0, 'price')).toBe(0)
  expect([1.005, 0.001].map((quantity) => assertQuantity(quantity, 'qty'))).toEqual([1.005, 0.001])
  expect(assertISODate('2026-03-02T04:00:00.25+08:00', 'at')).toBe('2026-03-02T04:00:00.25+08:00')
  // 59,999 zeros and their array make exactly 60,000 values. The long text counts as one value,
  // since text length is not limited here.
  for (const value of [nested(12), Array(59_999).fill(0), { note: 'x'.repeat(1_000_000) }]) {
    expect(assertSafeJson(value, 'command')).toBe(value)
  }
})

test('isDayString refuses impossible dates, and roundQuantity rounds to 3 decimals', () => {
  // 29 February 2023 rolls over into March, so its month no longer matches. The last one lacks the
  // two-digit month and day.
  expect(['2024-02-29', '2023-02-29', '2024-2-9'].map(isDayString)).toEqual([true, false, false])
  // -0.0005 rounds to -0, which `|| 0` turns into 0.
  expect([0.0005, -0.0005, 1.005].map(roundQuantity)).toEqual([0.001, 0, 1.005])
  expect(findById([null, { id: '7' }], '7')).toEqual({ id: '7' })
  // An id that is not a string finds nothing, even where a row holds the same number.
  expect(findById([{ id: 7 as unknown as string }], 7)).toBeUndefined()
})
