/*
 * Checks that lookups return rows of the list they were asked for, although copies can share index
 * maps, lists are spliced and old rows may lie outside memory. Where an index has to exist before
 * a list is changed or copied, a lookup or indexBy builds it first.
 */
import { expect, test } from 'vitest'
import { listWithPast, type PastRows } from './long-list.ts'
import { copyRows, editRow, indexBy, replaceRow, rowById, rowsWith, shareIdIndex } from './row-index.ts'

const rows = (...ids: string[]) => ids.map((id) => ({ id }))
const has = (list: readonly { id: string }[], ...ids: string[]) => ids.map((id) => rowById(list, id)?.id === id)

test('rowById finds only rows of the given list after two copies diverged', () => {
  const list = rows('a', 'b')
  expect(has(list, 'a', 'c')).toEqual([true, false])
  const [one, other] = [copyRows(list), copyRows(list)]
  one.push({ id: 'c' })
  expect(has(one, 'c')).toEqual([true])
  // Both copies write to one map: it then holds c at places 2 and 3, and each list accepts only
  // the place where its own row has that id.
  other.push({ id: 'd' }, { id: 'c' })
  expect(has(other, 'a', 'c', 'd')).toEqual([true, true, true])
  expect(has(one, 'c', 'd')).toEqual([true, false])
  expect(has(list, 'b', 'c', 'd')).toEqual([true, false, false])
})

test('copies of an indexed list reuse its index', () => {
  let reads = 0
  const row = {
    get id() {
      reads++
      return 'a'
    },
  }
  const list = [row]
  indexBy(list, 'id')
  // Building the index read the id, so the count starts again for the copies.
  reads = 0
  for (let copies = 0; copies < 3; copies++) rowById(copyRows(list), 'b')
  expect(reads).toBe(0)
})

test('rowById finds a recent row without searching older rows', () => {
  let searches = 0
  const find = () => {
    searches++
    return [0]
  }
  // find offers place 0 for any id, so a missing one such as c is ruled out only by checking the
  // row itself.
  const past = { length: 1, at: () => ({ id: 'old' }), find } as unknown as PastRows
  const list = listWithPast(past, () => rows('a', 'b'))
  expect([has(list, 'a', 'b'), searches]).toEqual([[true, true], 0])
  expect(has(list, 'old', 'c')).toEqual([true, false])
})

test('rowById finds the current rows after splice changed the list', () => {
  const list = rows('a', 'b', 'c')
  expect(has(list, 'a')).toEqual([true])
  // The index remembers c as its third and last row, but b stands there now, so the list is
  // indexed anew.
  list.splice(0, 1, { id: 'x' }, { id: 'y' })
  expect(has(list, 'a', 'x', 'y', 'c')).toEqual([false, true, true, true])
  list.splice(1, 2)
  expect(has(list, 'y', 'x', 'c')).toEqual([false, true, true])
})

test('rowsWith returns rows in the order of the list, also after two copies diverged', () => {
  const row = (id: string, shiftId: string | null) => ({ id, shiftId })
  const list = [row('a', 'x'), row('b', null)]
  const [one, other] = [copyRows(list), copyRows(list)]
  const found = (rows: typeof list) => ['x', 'y'].map((shift) => rowsWith(rows, 'shiftId', shift).map(({ id }) => id))
  expect(found(list)).toEqual([['a'], []])
  one.push(row('c', 'x'), row('d', 'y'), row('e', 'x'))
  other.push(row('f', 'y'), row('g', 'x'))
  expect(found(copyRows(one))).toEqual([['a', 'c', 'e'], ['d']])
  expect(found(copyRows(other))).toEqual([['a', 'g'], ['f']])
  expect(found(one)).toEqual([['a', 'c', 'e'], ['d']])
})

test('editRow and replaceRow refuse a row that is no longer in the list', () => {
  const row = { id: 'a' }
  const rows = [row]
  expect(editRow(rows, row)).toBe(rows[0])
  // The first edit put a copy in the row's place, so the old object is no longer found.
  expect(() => editRow(rows, row)).toThrow('not in its list')
  expect(() => replaceRow(rows, row, { id: 'a' })).toThrow('not in its list')
  // A write to place -1 would leave an extra key on the array.
  expect(Object.keys(rows)).toEqual(['0'])
})

test('shareIdIndex finds all rows of the second list, also if the first one lacks some', () => {
  const [list, others] = [rows('a', 'b'), rows('a', 'b', 'c')]
  const found = shareIdIndex(list, others)
  // The shared index covers two places; c lies behind them and is added by the first lookup.
  expect(['a', 'b', 'c', 'd'].map((id) => rowById(found, id))).toEqual([...others, undefined])
  expect(rowById(found, 'b')).toBe(others[1])
  expect(has(list, 'b', 'c')).toEqual([true, false])
})
