import { expect, test } from 'vitest'
import { allocate, allocateWithin, includedTax, mulMoney, percentOf, prorate, roundCash, roundMoney } from './money.ts'

test.each<[rule: string, amount: number | number[], expected: number | number[]]>([
  ['a half goes away from zero', [0.5, -0.5, 2.5, -2.5].map(roundMoney), [1, -1, 3, -3]],
  ['the noise of fractions is cut first', roundMoney(1.005 * 100), 101],
  ['never a negative zero', roundMoney(-0.4), 0],
  ['no number, no amount', [Number.POSITIVE_INFINITY, Number.NaN].map(roundMoney), [0, 0]],
  ['a weight times a price', mulMoney(35_000, 0.333), 11_655],
  ['a percentage', [percentOf(12_345, 10), percentOf(-12_345, 10)], [1_235, -1_235]],
  ['the tax inside a price', [includedTax(11_000, 10), includedTax(11_000, 0)], [1_000, 0]],
  ['a remainder goes to the last share', allocate(100, [1, 1, 1]), [33, 33, 34]],
  ['but never to one that weighs nothing', allocate(10, [1, 0, 2, 0]), [3, 0, 7, 0]],
  ['unless none weighs anything', allocate(7, [0, 0]), [0, 7]],
  ['no more than the weight of each', allocateWithin(1_012, [140, 340, 190, 340, 2]), [140, 340, 190, 340, 2]],
  ['an excess to who has room', allocateWithin(995, [140, 340, 190, 340, 1]), [137, 334, 186, 337, 1]],
  ['a negative total', allocate(-10, [1, 1, 1]), [-4, -4, -2]],
  ['refunds of an amount add up to it', [1, 2, 3].map((returned) => prorate(1_000, returned, 3)), [333, 667, 1_000]],
  ['cash to the nearest step', [12_345, 12_350, -150].map((amount) => roundCash(amount, 100)), [12_300, 12_400, -100]],
  ['cash down and up', [roundCash(12_345, 500, 'down'), roundCash(12_345, 1_000, 'up')], [12_000, 13_000]],
  ['cash as it is', [roundCash(12_345, 0), roundCash(0.5, 100)], [12_345, 0.5]],
])('%s', (_rule, amount, expected) => {
  expect(amount).toEqual(expected)
})
