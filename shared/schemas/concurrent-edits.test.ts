/*
 * Exercises the merge of an edit with a row that others changed after the form was opened. The
 * calls pass the edited values, the opening values in `known` and the stored row, and the tests
 * compare what is left to save, or expect a refusal.
 */
import { expect, test } from 'vitest'
import { mergeConcurrentEdits } from './concurrent-edits.ts'

const sizes = (...rows: string[]) =>
  rows.map((row) => {
    const [id, price] = row.split(' ')
    return { id, price: Number(price) }
  })

test.each([
  ['sizes that two people added', ['S 5', 'L 8'], ['S 5', 'M 6'], ['S 5', 'L 8', 'M 6']],
  ['an earlier deletion if another size gets a new price', ['S 7', 'X 9'], ['S 5'], ['S 7']],
  ['a deleted size if it gets a new price', ['S 5', 'X 10'], ['S 5'], ['S 5', 'X 10']],
  ['an earlier new price if another size is deleted', ['X 9'], ['S 5', 'X 10'], ['X 10']],
])('merging concurrent edits keeps %s', (_, mine, stored, left) => {
  // Both sizes were there when the form opened. In the second case X 9 is unchanged in the edit
  // but no longer stored, so it drops out.
  const known = { variants: sizes('S 5', 'X 9') }
  const row = { id: 'tea', variants: sizes(...stored) }
  expect(mergeConcurrentEdits({ id: 'tea', variants: sizes(...mine), known }, row, 'data')).toEqual({
    id: 'tea',
    variants: sizes(...left),
  })
})

test('choosing all stores replaces the list of stores', () => {
  // The ids are plain strings and the edited list is empty, so the lists aren't merged. Merging
  // row by row would leave `['beach']` and undo the choice.
  const change = { id: 'tea', storeIds: [], known: { storeIds: ['main'] } }
  expect(mergeConcurrentEdits(change, { storeIds: ['main', 'beach'] }, 'data')).toEqual({ id: 'tea', storeIds: [] })
})

test('points given in a profile are added to those earned or used meanwhile, and only once if two people type the same', () => {
  const give = (stored: number) =>
    mergeConcurrentEdits({ id: 'ayu', points: 680, known: { points: 180 } }, { points: stored }, 'data').points
  // The form went from 180 to 680, a difference of 500: 630 becomes 1130 and 0 becomes 500. A
  // stored 680 equals the typed number, so it stays and doesn't become 1180.
  expect([630, 0, 680].map(give)).toEqual([1130, 500, 680])
})

test('saving a row that was deleted meanwhile is refused', () => {
  expect(() => mergeConcurrentEdits({ id: 'tea', price: 5, known: {} }, undefined, 'data')).toThrow(/deleted/)
})
