import { expect, test, vi } from 'vitest'
import { coffee, opened, openTill } from './testing.ts'

test('what the shop refuses, or tried before something else, is nowhere in it', () => {
  const { shop, journal } = opened()
  const { length } = journal.rows
  expect(() => shop().keep({ kind: 'command', command: coffee({ id: 'refused' }, { lines: [] }) })).toThrow()
  const first = coffee({ id: 'first' })
  const keepFirst = shop().tried(first)
  shop().keep({ kind: 'command', command: coffee({ id: 'second' }) })
  expect(() => keepFirst(first)).toThrow('taken back')
  expect(journal.rows).toHaveLength(length + 1)
  expect(shop().state.sales).toHaveLength(1)
  expect(['refused', 'first', 'second'].map(shop().accepted.has)).toEqual([false, false, true])
})

test('a shop that gave way to another, read again after a full disk, goes on with nothing by itself', () => {
  const timers = vi.spyOn(globalThis, 'setInterval')
  opened()
  const { length } = timers.mock.calls
  timers.mockRestore()
  expect(length).toBe(0)
})

test('a page that names the money of its payments, as all did for a day, sells on, and its journal is read again', async () => {
  const { push, grant, shop, restart } = await openTill()
  expect(
    await push(coffee({ grant }, { payments: [{ methodId: 'cash', amount: 25_000, moneyId: 'seen-1' }] })),
  ).toEqual([200])
  restart()
  expect(shop().state.sales).toHaveLength(1)
})
