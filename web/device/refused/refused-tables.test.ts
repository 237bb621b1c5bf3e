/*
 * Checks how `adaptCommand` rewrites refused table commands to fit the tables as they are now.
 * Each test runs commands on a shop to get a state, wraps it in an envelope with just `state`,
 * `outbox` and `rejected`, and passes the refused command with its refusal code. The result is
 * judged by the adapted command's data or identity, or by the tickets that remain once it has run.
 */
import { expect, test } from 'vitest'
import { nextOrderId } from '../../../shared/catalogue/past-orders.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { adaptCommand } from './refused-tables.ts'

test('a resent sale keeps its closed ticket only if a later order of that table has its dishes', () => {
  const dish = (id: string) => [{ id, itemId: 'coffee', quantity: 1 }]
  const sale = command('sale.complete', { id: 's1', ticketId: 't1', lines: dish('theirs') }) as ClientCommand
  const others = [
    command('ticket.lines.add', { id: 't1', lines: dish('others') }),
    command('ticket.delete', { id: 't1', voidReason: { reason: 'Cold' } }),
  ]
  const paidWith = (state: unknown) =>
    adaptCommand({ state, outbox: [], rejected: [] } as unknown as Envelope, sale, { code: 'UNKNOWN_TICKET' }).data
      .ticketId
  const gone = run(shop(), ...others)
  // The deleted ticket never had the dish `theirs`, so the sale must not name it.
  expect(paidWith(gone)).toBeUndefined()
  // The dish is now on a later order of the same table. The sale keeps `t1` and doesn't take that
  // order's id.
  expect(paidWith(run(gone, command('ticket.lines.add', { id: nextOrderId('t1'), lines: dish('theirs') })))).toBe('t1')
})

test('a resent sale of a split bill takes only its own dishes from the rest of the ticket', () => {
  const coffee = (id: string, quantity: number) => ({ id, itemId: 'coffee', quantity })
  const open = run(
    shop(),
    command('ticket.save', { id: 't1', lines: [coffee('a', 3), coffee('b', 2)] }),
    command('ticket.split', { id: 't1', newId: 't2', lines: [{ lineId: 'a', quantity: 1 }] }),
  )
  const half = open.tickets.find(({ id }) => id === 't2')
  // The half is paid twice, so each payment gets a command of its own.
  const pay = () =>
    command('sale.complete', {
      ticketId: 't2',
      lines: half?.lines,
      expectedVersion: half?.version,
      changedFrom: { lines: half?.lines.map(({ id, quantity }) => ({ id, quantity })) },
      payments: [{ methodId: 'cash', amount: 100_000 }],
    }) as ClientCommand
  const paid = run(open, pay())
  const again = adaptCommand({ state: paid, outbox: [], rejected: [] } as unknown as Envelope, pay(), {
    code: 'SHIFT_CLOSED',
  })
  // The split took 1 of the 3 coffees in `a`, and the repeated sale takes 1 more, which leaves 1.
  // Line `b` was never on the half, so it keeps its 2.
  expect(run(paid, again).tickets.flatMap(({ lines }) => lines.map(({ id, quantity }) => [id, quantity]))).toEqual([
    ['a', 1],
    ['b', 2],
  ])
})

test('resending table commands to a third-party server bills no dish twice, and leaves none unpaid', () => {
  const [coffee, tea] = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const divided = command('ticket.split', { id: 't1', newId: 't2', lineIds: ['tea'], expectedRevision: 1 })
  const paid = command('sale.complete', { ticketId: 't2', lines: [tea] })
  const noted = command('ticket.save', { id: 't1', lines: [coffee, { ...tea, note: 'Hot' }], expectedRevision: 1 })
  const open = run(shop(), command('ticket.save', { id: 't1', lines: [coffee, tea] }))
  // The refused split is the only link from the bill `t2` back to the table `t1`.
  const rejected = [{ id: divided.id, code: 'TICKET_REVISION_CONFLICT', command: divided }]
  const again = (state: State, late: ClientCommand, code: string) =>
    adaptCommand({ state: { ...state, thirdParty: true }, outbox: [], rejected } as unknown as Envelope, late, { code })
  const grown = run(open, command('ticket.lines.add', { id: 't1', lines: [{ ...coffee, id: 'more' }] }))
  // The added coffee raised the table's revision to 2, so a split that still expected 1 would be
  // refused again.
  expect(again(grown, divided, 'TICKET_REVISION_CONFLICT').data.expectedRevision).toBe(2)
  // The tea is still on `t1` beside unpaid coffee. Naming `t1` would close the whole table, so the
  // very same command comes back.
  expect(again(grown, paid, 'UNKNOWN_TICKET')).toBe(paid)
  expect(again(shop(), noted, 'TICKET_CLOSED')).toBe(noted)
  // After a merge, a third-party server can't tell which dishes were paid, so the money pays for the table.
  const share = command('ticket.pay', { ticketId: 't1', amount: 5, lineShares: [{ lineId: 'tea', quantity: 1 }] })
  // This refusal code alone decides: the dish shares are dropped before any ticket is looked up,
  // and the amount stays as paid.
  expect(again(open, share, 'SPLIT_PART_INVALID').data).toEqual({ ticketId: 't1', amount: 5 })
})
