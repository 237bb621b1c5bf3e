/*
 * Compares a device's list with a pulled one through `shareRowsAhead` and then `shareRows`, the
 * order in which the second can reuse the first's comparison. One test checks contents, identity
 * and lookups, the other that replaced lists can be collected.
 */
import { setTimeout } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { rowById, rowsWith } from '../../../shared/core/row-index.ts'
import type { State } from '../../../shared/state/model.ts'
import { shareRows, shareRowsAhead } from './share-rows.ts'

const row = (id: string, shiftId = 'morning') => ({ id, shiftId })
const listed = (sales: unknown) => ({ sales }) as unknown as State

test.each([
  ['did not change', [row('a'), row('b')], true],
  ['grew', [row('a'), row('b'), row('c')], false],
  ['lost its first row', [row('b'), row('c')], false],
  ['changed in its middle', [row('a'), row('b', 'evening'), row('c')], false],
])('shareRows returns the server’s rows, with working lookups, if the list %s', async (_name, sales, isSame) => {
  const own = listed([row('a'), row('b')])
  // Looks rows up before sharing, so that an index built here already exists when a grown list is
  // copied from this one.
  expect(rowsWith(own.sales, 'shiftId', 'morning')).toHaveLength(2)
  expect(rowById(own.sales, 'b')).toBeDefined()
  const pulled = shareRows(own, await shareRowsAhead(own, listed(sales)))
  expect(pulled.sales).toEqual(sales)
  expect(pulled.sales === own.sales).toBe(isSame)
  const morning = sales.filter(({ shiftId }) => shiftId === 'morning')
  expect(rowsWith(pulled.sales, 'shiftId', 'morning')).toEqual(morning)
  expect(sales.map(({ id }) => rowById(pulled.sales, id))).toEqual(sales)
  expect(own.sales).toHaveLength(2)
})

test('shareRows keeps no earlier lists in memory', async () => {
  // Has to come before the new context, which gets its `gc` function from this flag.
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const lists: WeakRef<object>[] = []
  let own = listed([row('a')])
  for (const shiftId of ['noon', 'evening', 'night']) {
    lists.push(new WeakRef(own.sales))
    own = shareRows(own, await shareRowsAhead(own, listed([row('a', shiftId)])))
  }
  // A WeakRef holds its target until the current job ends, so collecting without this pause could
  // still find the last list.
  await setTimeout()
  collectGarbage()
  expect(lists.map((list) => list.deref())).toEqual([undefined, undefined, undefined])
  expect(own.sales).toEqual([row('a', 'night')])
})
