import { expect, test } from 'vitest'
import { copyRows, rowById } from './row-index.ts'

const rows = (...ids: string[]) => ids.map((id) => ({ id }))
const has = (list: readonly { id: string }[], ...ids: string[]) => ids.map((id) => rowById(list, id)?.id === id)

test('copies that grow apart find their own rows, and only those', () => {
  const list = rows('a', 'b')
  expect(has(list, 'a', 'c')).toEqual([true, false])
  const [one, other] = [copyRows(list), copyRows(list)]
  one.push({ id: 'c' })
  expect(has(one, 'c')).toEqual([true])
  other.push({ id: 'd' }, { id: 'c' })
  expect(has(other, 'a', 'c', 'd')).toEqual([true, true, true])
  expect(has(one, 'c', 'd')).toEqual([true, false])
  expect(has(list, 'b', 'c', 'd')).toEqual([true, false, false])
})

test('a list that changed in place is read anew', () => {
  const list = rows('a', 'b', 'c')
  expect(has(list, 'a')).toEqual([true])
  list.splice(0, 1, { id: 'x' }, { id: 'y' })
  expect(has(list, 'a', 'x', 'y', 'c')).toEqual([false, true, true, true])
  list.splice(1, 2)
  expect(has(list, 'y', 'x', 'c')).toEqual([false, true, true])
})
