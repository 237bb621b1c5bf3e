/*
 * Compares computed amounts with expected ones in a single table. The calls run while the table is
 * built, before its tests start, so a function that throws stops the whole table instead of one
 * case.
 */
import { expect, test } from 'vitest'
import { allocate, allocateWithin, includedTax, mulMoney, percentOf, prorate, roundCash, roundMoney } from './money.ts'

// Two results worth tracing: allocate rounds -10 / 3 down to -4 for each share, and the last one
// gets the rest, -4 - 10 + 12 = -2. allocateWithin first splits 995 into 137, 334, 186, 334 and 4.
// The last may hold only 1, so its surplus of 3 goes to the nearest share before it that has room:
// 334 + 3 = 337.
test.each<[rule: string, amount: number | number[], expected: number | number[]]>([
  ['roundMoney rounds halves away from zero', [0.5, -0.5, 2.5, -2.5].map(roundMoney), [1, -1, 3, -3]],
  ['roundMoney removes floating-point errors before it rounds', roundMoney(1.005 * 100), 101],
  ['roundMoney never returns a negative zero', roundMoney(-0.4), 0],
  ['roundMoney turns NaN and infinity into 0', [Number.POSITIVE_INFINITY, Number.NaN].map(roundMoney), [0, 0]],
  ['mulMoney multiplies a price by a weight', mulMoney(35_000, 0.333), 11_655],
  ['percentOf rounds the percentage of an amount', [percentOf(12_345, 10), percentOf(-12_345, 10)], [1_235, -1_235]],
  ['includedTax returns the tax that a price contains', [includedTax(11_000, 10), includedTax(11_000, 0)], [1_000, 0]],
  ['allocate adds the remainder to the last share', allocate(100, [1, 1, 1]), [33, 33, 34]],
  ['allocate gives nothing to a share of weight 0', allocate(10, [1, 0, 2, 0]), [3, 0, 7, 0]],
  ['allocate gives everything to the last share if all weights are 0', allocate(7, [0, 0]), [0, 7]],
  [
    'allocateWithin gives each share no more than its weight',
    allocateWithin(1_012, [140, 340, 190, 340, 2]),
    [140, 340, 190, 340, 2],
  ],
  [
    'allocateWithin moves an excess to shares that have room',
    allocateWithin(995, [140, 340, 190, 340, 1]),
    [137, 334, 186, 337, 1],
  ],
  ['allocate divides a negative total', allocate(-10, [1, 1, 1]), [-4, -4, -2]],
  [
    'prorate makes partial refunds add up to the whole amount',
    [1, 2, 3].map((returned) => prorate(1_000, returned, 3)),
    [333, 667, 1_000],
  ],
  [
    'roundCash rounds to the nearest step',
    [12_345, 12_350, -150].map((amount) => roundCash(amount, 100)),
    [12_300, 12_400, -100],
  ],
  [
    'roundCash rounds down or up if it is told to',
    [roundCash(12_345, 500, 'down'), roundCash(12_345, 1_000, 'up')],
    [12_000, 13_000],
  ],
  [
    'roundCash returns the amount unchanged if the step is 0 or the amount has a fraction',
    [roundCash(12_345, 0), roundCash(0.5, 100)],
    [12_345, 0.5],
  ],
])('%s', (_rule, amount, expected) => {
  // toEqual tells 0 from -0, so the case about negative zero needs a true 0.
  expect(amount).toEqual(expected)
})
