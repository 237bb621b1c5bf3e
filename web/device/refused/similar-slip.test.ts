import { expect, test } from 'vitest'
import { restOf, totalOf } from './similar-slip.ts'

const like = (amount: number) => ({ booked: { methodId: 'edc', amount } })
test.each([
  ['a slip that counts elsewhere with less', [{ methodId: 'edc', amount: 72_000 }], 41_000, 31_000],
  ['one that counts in full', [{ methodId: 'edc', amount: 72_000 }], 72_000, 0],
  [
    'one whose guest got some cash with the refused sale',
    [
      { methodId: 'edc', amount: 90_000 },
      { methodId: 'cash', amount: -15_000 },
    ],
    60_000,
    15_000,
  ],
  [
    'one whose guest got all that cash',
    [
      { methodId: 'edc', amount: 90_000 },
      { methodId: 'cash', amount: -15_000 },
    ],
    80_000,
    0,
  ],
])('what goes back of %s', (_name, came, booked, rest) => {
  expect(totalOf(restOf(came, like(booked)))).toBe(rest)
})
