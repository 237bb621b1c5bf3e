/*
 * Sends each change through diffJson, JSON text and applyDiff, and compares the result with the
 * target. A second test fixes the exact form of a small diff, the identity of untouched parts and
 * the error for a base that doesn't fit.
 */
import { expect, test } from 'vitest'
import { applyDiff, diffJson, type JsonDiff } from './json-diff.ts'

const rows = (...ids: string[]) => ids.map((id) => ({ id, name: id.toUpperCase() }))
/**
 * Most list cases reuse these very objects, so rows match by identity. The deep copy can only
 * match by id and content.
 */
const kept = rows('a', 'b', 'c', 'd')

test.each<[string, unknown, unknown]>([
  ['rows added at the end', { sales: kept }, { sales: [...kept, ...rows('e')] }],
  ['rows removed at the start, and a changed row', { sales: kept }, { sales: [kept[2], { id: 'd', name: 'New' }] }],
  ['a changed row between others', { sales: kept }, { sales: kept.with(1, { id: 'b', name: 'New' }) }],
  ['reordered and repeated rows', { sales: kept }, { sales: [kept[3], kept[1], kept[1], kept[0]] }],
  ['a row added to a deep copy of the list', { sales: kept }, { sales: [...structuredClone(kept), ...rows('e')] }],
  ['an emptied list and a new list', { sales: kept }, { sales: [], tips: rows('t') }],
  ['plain values', { days: [1, 2, 3], open: true }, { days: [3, 2], open: null }],
  [
    'changed fields of nested objects',
    { stock: { tea: 1, milk: { cold: 2 } } },
    { stock: { milk: { cold: 3 }, rice: 4 } },
  ],
  ['an object replaced by a list', { stock: {} }, { stock: [] }],
  ['a field set to undefined', { note: 'x', from: 1 }, { note: undefined, from: 1 }],
  ['a key named __proto__', {}, JSON.parse('{"__proto__":{"a":1}}')],
])('a JSON diff transfers %s', (_what, before, after) => {
  const change = JSON.parse(JSON.stringify(diffJson(before, after))) as JsonDiff
  expect(applyDiff(before, change)).toEqual(JSON.parse(JSON.stringify(after)))
})

test('a JSON diff contains only changes, and applying it copies only changed objects', () => {
  const before = { sales: kept, items: rows('x'), settings: { tax: 1 } }
  // A deep copy shares no object with its source, so null here comes from comparing contents.
  expect(diffJson(before, structuredClone(before))).toBeNull()
  const change = diffJson(before, { ...before, sales: [...kept, ...rows('e')] }) as JsonDiff
  expect(JSON.stringify(change)).toBe('{"in":{"sales":{"rows":[[0,4],{"new":[{"id":"e","name":"E"}]}]}}}')
  const after = applyDiff(before, change) as typeof before
  expect([after.items, after.sales[0]]).toEqual([before.items, kept[0]])
  // toEqual would also accept a copy; toBe demands the very same list.
  expect(after.items).toBe(before.items)
  // The base has only three rows here, while the diff asks for the range from 0 to 4.
  expect(() => applyDiff({ sales: kept.slice(1) }, change)).toThrow('other data')
})
