import { expect, test } from 'vitest'
import { mergeConcurrentEdits } from './concurrent-edits.ts'

const sizes = (...rows: string[]) =>
  rows.map((row) => {
    const [id, price] = row.split(' ')
    return { id, price: Number(price) }
  })

test.each([
  ['a size of each', ['S 5', 'L 8'], ['S 5', 'M 6'], ['S 5', 'L 8', 'M 6']],
  ['a new price on one size, and the other taken away', ['S 7', 'X 9'], ['S 5'], ['S 7']],
  ['a new price on what was taken away', ['S 5', 'X 10'], ['S 5'], ['S 5', 'X 10']],
  ['one taken away, and a new price on the other', ['X 9'], ['S 5', 'X 10'], ['X 10']],
])('two people leave %s', (_, mine, stored, left) => {
  const known = { variants: sizes('S 5', 'X 9') }
  const row = { id: 'tea', variants: sizes(...stored) }
  expect(mergeConcurrentEdits({ id: 'tea', variants: sizes(...mine), known }, row, 'data')).toEqual({
    id: 'tea',
    variants: sizes(...left),
  })
})

test('what chooses all shops is no shorter list', () => {
  const change = { id: 'tea', storeIds: [], known: { storeIds: ['main'] } }
  expect(mergeConcurrentEdits(change, { storeIds: ['main', 'beach'] }, 'data')).toEqual({ id: 'tea', storeIds: [] })
})

test('who saves what was deleted meanwhile is told', () => {
  expect(() => mergeConcurrentEdits({ id: 'tea', price: 5, known: {} }, undefined, 'data')).toThrow(/deleted/)
})
