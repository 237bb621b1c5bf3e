/*
 * Checks how a till merges its own queue with commands of other tills that reached it through the
 * hub. The tests build partial envelopes by hand, cast them to the full type, and pass them
 * through the layer functions, the rebase or the wait reasons. States come from the real engine,
 * because the layer decides by what it leaves behind: the log of applied commands, open tickets
 * and kitchen slips. Commands travel as entries with a sequence number and a sending device, and
 * comparing that device with the envelope's own one separates own from foreign commands.
 */
import { expect, test } from 'vitest'
import { applyCommand } from '../../../shared/engine/apply.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { command, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { rebase } from '../sync/rebase.ts'
import { createWaitReasons } from '../wait-reasons.ts'
import { isAwaitingOrder, withEntries, withoutRefused, withTables } from './layer.ts'

// The refused order leaves the peers but is remembered as awaited, with its table t1 and its dish
// a. Later commands are matched against that record by table or by dish, so the wait outlives the
// dropped entry.
test('a change of a ticket waits while the server lacks the order that opened the ticket', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 2 }]
  const order = command('ticket.save', { id: 't1', lines }) as ClientCommand
  const changedFrom = { lines }
  const less = command('ticket.save', { id: 't1', lines: [{ ...lines[0], quantity: 1 }], changedFrom }) as ClientCommand
  const refused = { id: less.id, code: 'TICKET_CLOSED', message: '', status: 409, at: less.at, command: less }
  const entry = { lseq: 1, id: order.id, from: 'floor', at: order.at, cmd: order, sig: '' }
  const till = { deviceId: 'bar', state: shop(), outbox: [], rejected: [refused], relay: { peers: [entry] } }
  const told = withoutRefused(till as unknown as Envelope, new Set([order.id]))
  expect(told.relay?.peers).toEqual([])
  expect(createWaitReasons(told, less.at)(less)).toBe('order')
  // Table t2 was never awaited. The match comes from the dish alone: line t2:a counts as part of
  // dish a, so deleting the other ticket waits as well.
  const half = { id: 't2', changedFrom: { lines: [{ ...lines[0], id: 't2:a' }] } }
  expect(isAwaitingOrder(told, command('ticket.delete', half) as ClientCommand)).toBe(true)
  // Others ordered at the table, but the order of the removed dish is still missing.
  const next = command('ticket.lines.add', { id: 't1', lines: [{ id: 'b', itemId: 'coffee', quantity: 1 }] })
  // Ticket t1 exists now, so the table no longer gives a reason to wait. Going from two coffees to
  // one still removes dish a, and the log lacks the order's id.
  expect(isAwaitingOrder({ ...told, state: applyCommand(shop(), next) }, less)).toBe(true)
  // Once the order itself is in the log, its awaited record is ignored, though it stays in the
  // list.
  expect(isAwaitingOrder({ ...told, state: applyCommand(shop(), order) }, less)).toBe(false)
})

test('printed kitchen slips stay sent if the server refused them only for lack of their order', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 2 }]
  const cafe = applyCommand(shop(), command('plugins.enable', { id: 'production' }))
  const order = command('ticket.lines.add', { id: 't1', lines }, { deviceId: 'floor' }) as ClientCommand
  const told = command('production.send', { ticketId: 't1', changedFrom: { lines } }, { deviceId: 'bar' })
  // The order gets sequence number 1 and the slip 2, each with the device that made it, so both
  // are foreign to the garden till.
  const [first, second] = [order, told as ClientCommand].map((cmd, at) => {
    return { lseq: at + 1, id: cmd.id, from: String(cmd.deviceId), at: cmd.at, cmd, sig: '' }
  })
  const slipsAt = (till: object) => {
    const envelope = { state: cafe, outbox: [], ...till } as unknown as Envelope
    // Replays on a state that has the production plugin but no ticket t1, so a slip can only
    // appear if the floor's order is applied first.
    const { state, conflicts } = rebase(withoutRefused(envelope, new Set([told.id])), cafe, undefined, applyCommand)
    return [state.kitchenOrders.length, conflicts]
  }
  const refused = { id: told.id, code: 'UNKNOWN_TICKET', message: '', status: 409, at: told.at, command: told }
  expect(slipsAt({ deviceId: 'bar', rejected: [refused], relay: { peers: [first] } })).toEqual([1, []])
  // Here the slip is a foreign entry that the server refused. It survives withoutRefused because
  // it is a kitchen command and the floor's order for t1 is still among the peers.
  expect(slipsAt({ deviceId: 'garden', relay: { peers: [first, second] } })).toEqual([1, []])
  // With this code the refusal isn't about a missing order, so the bar's slip is gone after the
  // rebase: 0 instead of 1.
  const elsewhere = { ...refused, code: 'KITCHEN_NO_CHANGES' }
  expect(slipsAt({ deviceId: 'bar', rejected: [elsewhere], relay: { peers: [first] } })).toEqual([0, []])
})

test('a sale waits for another till’s share of the same ticket, but earlier orders don’t', () => {
  const share = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId: 'cash', amount: 5_000 }) as ClientCommand
  const entry = { lseq: 1, id: share.id, from: 'floor', at: share.at, cmd: share, sig: '' }
  const order = command('ticket.lines.add', { id: 't1', lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }] })
  const sent = command('production.send', { ticketId: 't1' })
  const sale = command('sale.complete', { ticketId: 't1', lines: [], payments: [] })
  const next = command('ticket.lines.add', { id: 't1', lines: [{ id: 'b', itemId: 'coffee', quantity: 1 }] })
  const till = { deviceId: 'bar', state: shop(), outbox: [order, sent, sale, next], relay: { peers: [entry] } }
  const waitReasonOf = createWaitReasons(till as unknown as Envelope, share.at)
  // Position in the queue matters, not only the type: the same kind of order gives null before the
  // sale and 'money' behind it.
  expect([share, order, sent, sale, next].map(waitReasonOf)).toEqual(['money', null, null, 'money', 'money'])
})

test('commands that a restored server had before don’t wait for another till’s money', () => {
  const sale = command('sale.complete', { ticketId: 't1', lines: [], payments: [] }) as ClientCommand
  const entry = { lseq: 1, id: sale.id, from: 'floor', at: sale.at, cmd: sale, sig: '' }
  const order = command('ticket.lines.add', { id: 't1', lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }] })
  const till = { deviceId: 'bar', state: shop(), outbox: [order], relay: { peers: [entry] } } as unknown as Envelope
  const waits = (envelope: Envelope) => [sale, order].map(createWaitReasons(envelope, sale.at))
  expect(waits(till)).toEqual(['money', 'money'])
  // The order must be listed here and absent from the peers to count as brought again. The foreign
  // sale isn't listed, so its own reason stays.
  const putBack = { at: sale.at, gone: [], behind: {}, again: [order.id] }
  expect(waits({ ...till, putBack })).toEqual(['money', null])
})

test('a till that gets other tickets from the hub downloads the whole state from the server again', () => {
  const order = (id: string) => command('ticket.save', { id, lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }] })
  const state = applyCommand(shop(), order('t1'))
  const { tickets } = applyCommand(state, order('t2'))
  const tagAfter = (told: typeof tickets) =>
    withTables({ state, pullTag: 'now' } as Envelope, { storeId: 'main', tickets: told, kitchenOrders: [] }).pullTag
  // Equal tickets keep the tag. One ticket more (t2) or one fewer (t1 dropped) clears it, which
  // makes the next pull a full one.
  expect([state.tickets, tickets, []].map(tagAfter)).toEqual(['now', null, null])
})

test('a till that takes over the hub’s tickets keeps new ones that no other till knows', () => {
  const cafe = applyCommand(shop(), command('plugins.enable', { id: 'production' }))
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 1 }]
  const [order, slip, paid, added] = [
    command('ticket.save', { id: 't1', lines }),
    command('production.send', { ticketId: 't1' }),
    command('ticket.save', { id: 't2', lines }),
    command('ticket.lines.add', { id: 't3', lines }),
  ] as ClientCommand[]
  const outbox = [order, slip, paid, added]
  const state = outbox.reduce(applyCommand, cafe)
  // Only the command for t2 is in the hub's log, so the hub's empty list is believed for that
  // ticket.
  const peers = [{ lseq: 1, id: paid?.id, from: paid?.deviceId, cmd: paid }]
  const till = { deviceId: order?.deviceId, state, outbox, relay: { peers } }
  const next = withTables(till as unknown as Envelope, { storeId: 'main', tickets: [], kitchenOrders: [] }).state
  // The remaining ticket is t1, since an open slip stays only with a ticket that this till keeps.
  // Ticket t3 goes because merely adding lines doesn't prove that the table is new.
  expect([next.tickets, next.kitchenOrders].map((rows) => rows.length)).toEqual([1, 1])
})

test('a refused sale that the hub’s log still has isn’t queued again, also after its money was returned', () => {
  // The amount has to suit the sale: an entry that fails to apply is counted as missed and never
  // reaches the queue, so the first case would fail.
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments }) as ClientCommand
  const entry = { lseq: 1, id: sale.id, from: 'bar', at: sale.at, cmd: sale, sig: '' }
  const queueWith = (rejected: object[]) => {
    const till = { deviceId: 'bar', state: shop(), outbox: [], rejected } as unknown as Envelope
    return withEntries(till, [entry], applyCommand, () => false).outbox
  }
  const refusal = { id: sale.id, command: sale }
  // Without a refusal the own entry is applied and queued. A refusal is found by its id alone, so
  // a resolution doesn't make the sale eligible again.
  expect([[], [refusal], [{ ...refusal, resolution: { how: 'returned' } }]].map(queueWith)).toEqual([[sale], [], []])
})

test('a paid ticket stays closed after a sync while its sale and the new shift are still queued', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 1 }]
  const pulled = applyCommand(shop(), command('ticket.save', { id: 't1', lines }))
  const shift = command('shift.open', { id: 's1', staffId: 'ana', startingCash: 0 }) as ClientCommand
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = command('sale.complete', { lines, ticketId: 't1', shiftId: 's1', payments }) as ClientCommand
  const { id, deviceId, at } = sale
  // The sale is in the hub's log and in the queue at once, but must take effect once. If it runs
  // before the queued shift, it borrows a placeholder shift that is removed afterwards, so exactly
  // one shift remains.
  const peers = [{ lseq: 1, id, from: deviceId, at, cmd: sale, sig: '' }]
  const till = { deviceId, state: pulled, outbox: [shift, sale], relay: { peers } }
  const { state, conflicts } = rebase(till as unknown as Envelope, pulled, undefined, applyCommand)
  expect([state.tickets, state.shifts.length, conflicts]).toEqual([[], 1, []])
})
