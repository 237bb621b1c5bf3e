import { expect, test, vi } from 'vitest'
import { command } from '../shared/testing/shop.ts'
import { coffee, opened } from './testing.ts'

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

test('a journal is read again in the words of a few days: payments named their money, and nobody said why some went back', () => {
  const { shop, journal, restart } = opened()
  const write = (type: string, data: object) => journal.append({ kind: 'command', command: command(type, { ...data }) })
  const line = { id: 'c', itemId: 'coffee' }
  write('ticket.save', { id: 't', lines: [{ ...line, quantity: 2 }] })
  write('ticket.pay', { ticketId: 't', methodId: 'cash', amount: 50_000, moneyId: 'seen-1' })
  const paid = { ticketId: 't', expectedPaid: 50_000, givesBack: true, voidReason: { reason: 'Sent back' } }
  write('sale.complete', { ...paid, lines: [{ ...line, quantity: 1 }], payments: [] })
  restart()
  expect(shop().state.sales).toMatchObject([{ total: 25_000 }])
})
