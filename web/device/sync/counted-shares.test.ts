import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { withCashTaken, withPaidTwice } from './counted-shares.ts'

test('a till that hears of a share before its sale is judged still knows what the guests handed over', () => {
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
  const open = run(shop(), command('ticket.save', { id: 't1', name: 'Table 1', lines }))
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 10_000 }, { deviceId: 'till-2' })
  const payments = [{ methodId: 'cash', amount: 30_000 }]
  const sale = command('sale.complete', { id: 's1', ticketId: 't1', lines, payments })
  const sold = { state: run(open, sale), outbox: [sale], deviceId: 'till-1' } as unknown as Envelope
  const heard = { ...withCashTaken(sold, open, sale), state: run(open, share, sale) }
  expect(withPaidTwice(heard, NOON).rejected).toBeUndefined()

  const judged = withPaidTwice({ ...heard, outbox: [] }, NOON)
  expect(judged.rejected).toMatchObject([{ code: 'OVERPAYMENT', table: 'Table 1', part: { cash: 10_000 } }])
  expect(withPaidTwice(judged, NOON)).toBe(judged)
})
