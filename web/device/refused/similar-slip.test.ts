/*
 * Checks, by total only, what is left to return after a booked amount is taken off the payments of
 * a refused slip.
 */
import { expect, test } from 'vitest'
import { restOf, totalOf } from './similar-slip.ts'

/**
 * Only rows with this method are reduced; cash rows keep their amount.
 */
const like = (amount: number) => ({ booked: { methodId: 'edc', amount } })
// In the last case, 90.000 - 80.000 leaves 10.000, and the -15.000 in cash brings the total below
// zero, so the list is empty.
test.each([
  ['a slip that counts with less', [{ methodId: 'edc', amount: 72_000 }], 41_000, 31_000],
  ['a slip that counts in full', [{ methodId: 'edc', amount: 72_000 }], 72_000, 0],
  [
    'a slip whose guest got a part of the rest in cash',
    [
      { methodId: 'edc', amount: 90_000 },
      { methodId: 'cash', amount: -15_000 },
    ],
    60_000,
    15_000,
  ],
  [
    'a slip whose guest got the whole rest in cash',
    [
      { methodId: 'edc', amount: 90_000 },
      { methodId: 'cash', amount: -15_000 },
    ],
    80_000,
    0,
  ],
])('restOf returns the money that is left to give back for %s', (_name, came, booked, rest) => {
  expect(totalOf(restOf(came, like(booked)))).toBe(rest)
})
