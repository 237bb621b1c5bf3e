import { expect, test } from 'vitest'
import { applyDiff, diffJson, type JsonDiff } from './json-diff.ts'

const rows = (...ids: string[]) => ids.map((id) => ({ id, name: id.toUpperCase() }))
const kept = rows('a', 'b', 'c', 'd')

test.each<[string, unknown, unknown]>([
  ['rows added behind', { sales: kept }, { sales: [...kept, ...rows('e')] }],
  ['rows gone in front, and one put right', { sales: kept }, { sales: [kept[2], { id: 'd', name: 'New' }] }],
  ['one row put right between others', { sales: kept }, { sales: kept.with(1, { id: 'b', name: 'New' }) }],
  ['rows in another order, some told twice', { sales: kept }, { sales: [kept[3], kept[1], kept[1], kept[0]] }],
  ['equal rows that are other objects', { sales: kept }, { sales: [...structuredClone(kept), ...rows('e')] }],
  ['a list that is emptied, and one that is new', { sales: kept }, { sales: [], tips: rows('t') }],
  ['plain values', { days: [1, 2, 3], open: true }, { days: [3, 2], open: null }],
  ['members of records', { stock: { tea: 1, milk: { cold: 2 } } }, { stock: { milk: { cold: 3 }, rice: 4 } }],
  ['a record that becomes a list', { stock: {} }, { stock: [] }],
  ['a member without a value', { note: 'x', from: 1 }, { note: undefined, from: 1 }],
  ['a name that reaches into objects', {}, JSON.parse('{"__proto__":{"a":1}}')],
])('a copy follows %s', (_what, before, after) => {
  const change = JSON.parse(JSON.stringify(diffJson(before, after))) as JsonDiff
  expect(applyDiff(before, change)).toEqual(JSON.parse(JSON.stringify(after)))
})

test('what did not change is neither told nor copied', () => {
  const before = { sales: kept, items: rows('x'), settings: { tax: 1 } }
  expect(diffJson(before, structuredClone(before))).toBeNull()
  const change = diffJson(before, { ...before, sales: [...kept, ...rows('e')] }) as JsonDiff
  expect(JSON.stringify(change)).toBe('{"in":{"sales":{"rows":[[0,4],{"new":[{"id":"e","name":"E"}]}]}}}')
  const after = applyDiff(before, change) as typeof before
  expect([after.items, after.sales[0]]).toEqual([before.items, kept[0]])
  expect(after.items).toBe(before.items)
  expect(() => applyDiff({ sales: kept.slice(1) }, change)).toThrow('other data')
})
