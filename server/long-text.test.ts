/*
 * Compares `jsonParts` with `JSON.stringify` after parsing both.
 */
import { expect, test } from 'vitest'
import { jsonParts } from './long-text.ts'

test('a long answer written in parts is the same JSON as one written at once', () => {
  // 250 rows make three parts, of 100, 100 and 50.
  const rows = Array.from({ length: 250 }, (_, id) => ({ id, note: id % 2 ? undefined : 'a "b"' }))
  // `file` has 160,005 UTF-16 units, so it is cut into four slices.
  const answer = {
    rows,
    empty: [],
    none: null,
    left: undefined,
    totals: { sold: 1 },
    file: `x${'😀"\n'.repeat(40_001)}`,
    pair: [[], [1]],
  }
  expect(JSON.parse([...jsonParts(answer)].join(''))).toEqual(JSON.parse(JSON.stringify(answer)))
})
