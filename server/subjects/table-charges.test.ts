import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { isOwnShare } from './table-charges.ts'

test('a sale counts no share of guests who joined its table unheard: their money pays nothing twice', () => {
  const saved = (id: string) =>
    command('ticket.save', { id, lines: [{ id: `l-${id}`, itemId: 'coffee', quantity: 1 }] })
  const joined = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  const share = command('ticket.pay', { id: 'p2', ticketId: 't2', methodId: 'cash', amount: 10_000 })
  const state = run(shop(), saved('t1'), saved('t2'), joined, share)
  const isCounted = (known: string[]) =>
    isOwnShare(state, 'p2', command('sale.complete', { ticketId: 't1', changedFrom: { lines: [], joined: known } }))
  expect([isCounted(['t2']), isCounted([])]).toEqual([true, false])
})
