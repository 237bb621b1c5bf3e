/*
 * Checks through `createTestShop` that a command reaches the journal and the state only once it is
 * recorded, and that creating a shop sets no interval.
 */
import { expect, test, vi } from 'vitest'
import { coffeeSale, createTestShop } from './testing.ts'

test('a refused command isn’t stored, and one that was only tried can’t be kept after another was recorded', () => {
  const { shop, journal } = createTestShop()
  const { length } = journal.rows
  expect(() => shop().record({ kind: 'command', command: coffeeSale({ id: 'refused' }, { lines: [] }) })).toThrow()
  const first = coffeeSale({ id: 'first' })
  const keepFirst = shop().tryCommand(first)
  shop().record({ kind: 'command', command: coffeeSale({ id: 'second' }) })
  // Recording `second` took back the trial of `first` and installed another undo, so `keepFirst`
  // no longer finds its own and throws before it appends.
  expect(() => keepFirst(first)).toThrow('taken back')
  expect(journal.rows).toHaveLength(length + 1)
  expect(shop().state.sales).toHaveLength(1)
  expect(['refused', 'first', 'second'].map(shop().accepted.has)).toEqual([false, false, true])
})

test('a shop starts no timers, so that nothing runs after it was replaced', () => {
  const timers = vi.spyOn(globalThis, 'setInterval')
  createTestShop()
  const { length } = timers.mock.calls
  timers.mockRestore()
  expect(length).toBe(0)
})
