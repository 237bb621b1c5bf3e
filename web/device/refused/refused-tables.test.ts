import { expect, test } from 'vitest'
import { nextOrder } from '../../../shared/catalogue/as-ordered.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { asItFits } from './refused-tables.ts'

test('guests pay for their own dishes, though others at that table sent the same back', () => {
  const dish = (id: string) => [{ id, itemId: 'coffee', quantity: 1 }]
  const sale = command('sale.complete', { id: 's1', ticketId: 't1', lines: dish('theirs') }) as ClientCommand
  const others = [
    command('ticket.lines.add', { id: 't1', lines: dish('others') }),
    command('ticket.delete', { id: 't1', voidReason: { reason: 'Cold' } }),
  ]
  const paidWith = (state: unknown) =>
    asItFits({ state, outbox: [], rejected: [] } as unknown as Envelope, sale, 'UNKNOWN_TICKET').data.ticketId
  const gone = run(shop(), ...others)
  expect(paidWith(gone)).toBeUndefined()
  expect(paidWith(run(gone, command('ticket.lines.add', { id: nextOrder('t1'), lines: dish('theirs') })))).toBe('t1')
})
