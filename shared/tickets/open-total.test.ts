import { expect, test } from 'vitest'
import { command, item, run, shop } from '../testing/shop.ts'
import { openTotal } from './open-total.ts'

const on = (time: string) => `2026-03-02T${time}:00+08:00`
const at = (time: string) => ({ at: new Date(on(time)).toISOString() })

test('guests pay what their bill says for half an hour, though the happy hour has ended; not for what came later', () => {
  const happyHour = { id: 'hh', name: 'Happy hour', type: 'price', value: 30_000, itemIds: ['beer'], endTime: '20:00' }
  const beers = (quantity: number) => ({ id: 't1', name: 'Agus', lines: [{ id: 'l1', itemId: 'beer', quantity }] })
  const billed = run(
    shop({ items: [item('beer', 45_000)] }),
    command('entity.upsert', happyHour, { entity: 'promotions' }),
    command('ticket.save', beers(2), at('18:30')),
    command('ticket.bill', { ticketId: 't1', revision: 1, total: 60_000 }, at('19:55')),
  )
  const total = (state = billed, time = '20:04') => {
    const [ticket] = state.tickets
    return ticket && openTotal(state, ticket, 'main', at(time).at)
  }
  expect(total()).toBe(60_000)
  expect(total(billed, '20:26')).toBe(90_000)
  expect(total(run(billed, command('ticket.unbill', { ticketId: 't1' }, at('20:01'))))).toBe(90_000)
  expect(total(run(billed, command('ticket.save', { ...beers(3), expectedRevision: 1 }, at('20:01'))))).toBe(135_000)
})
