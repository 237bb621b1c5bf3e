/*
 * Checks what becomes of a command that a till made from an older copy of a ticket once other
 * commands have changed that ticket. The tests build a current state with `run`, then apply the
 * late save, split, sale or deletion, which carries its old copy as `changedFrom`. They compare
 * the remaining dishes, the paid shares or the text of the refusal. Many cases begin from the same
 * `start` state, so they rely on `run` leaving its input as it was.
 */
import { expect, test } from 'vitest'
import { ticketPaid } from '../receipts/held-parts.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { copyOf, copyToSend } from './changes-since.ts'
import type { Ticket } from './rows.ts'

/** A till without its network changes table t, which the others go on with. */

const line = (id: string, itemId: string, quantity = 1) => ({ id, itemId, quantity })
const start = run(
  shop(),
  command('ticket.save', { id: 't', name: 'M1', note: 'Window', lines: [line('a', 'coffee', 3), line('b', 'tea')] }),
)
const ticket = (state: State) => state.tickets[0] as Ticket
/**
 * Gives one text per open ticket, with its lines in order. An expected list therefore also fixes
 * the number of tickets and the order of their dishes, and an empty list means that no ticket is
 * open.
 */
const dishes = (state: State) =>
  state.tickets.map(({ lines }) => lines.map(({ itemId, quantity }) => `${quantity} ${itemId}`).join(', '))
/**
 * The whole copy is sent with `data` laid over it, so a field that a test doesn't name counts as
 * unchanged. Its revision marks and `changedFrom` come from `seen`, not from the state that the
 * command later runs on.
 */
const changed = (data: object, seen = start) => {
  const copy = ticket(seen)
  const marks = { expectedRevision: copy.revision, expectedVersion: copy.version }
  const whole = { ...copyOf(copy), ...marks, ...data, changedFrom: copyToSend(copy) }
  return command('ticket.save', whole, { deviceId: 'till-2', actor: 'ana' })
}
const add = (itemId: string) => command('ticket.lines.add', { id: 't', lines: [{ itemId, quantity: 1 }] })
/**
 * Line a has three coffees: a quantity of 3 takes it off t entirely, while 1 leaves two there and
 * puts one on n.
 */
const split = (quantity: number) =>
  command('ticket.split', { id: 't', newId: 'n', lines: [{ lineId: 'a', quantity }] }, { id: 'split' })
/**
 * Ticket o comes first in `ids`, so its five teas stand before the dishes of t in the expected
 * results.
 */
const merge = [
  command('ticket.save', { id: 'o', lines: [line('c', 'tea', 5)] }),
  command('ticket.merge', { ids: ['o', 't'], targetId: 't' }),
]

// Columns: the name, the lines that the late till saves, what happened since, and the result. What
// happened is either a key of `others` or a list of commands. A text as result is part of a
// refusal, a list is the dishes.
test.each([
  [
    'removes a dish, and keeps one that another till added',
    [line('a', 'coffee', 3)],
    [add('tea')],
    ['3 coffee, 1 tea'],
  ],
  [
    'removes one more dish after another till removed one',
    [line('a', 'coffee', 2), line('b', 'tea')],
    'one less',
    ['1 coffee, 1 tea'],
  ],
  [
    'adds a dish, and restores none that another till removed',
    [line('a', 'coffee', 3), line('b', 'tea'), line('d', 'tea')],
    'no tea',
    ['3 coffee, 1 tea'],
  ],
  ['removes no more of a dish than there is', [line('a', 'coffee', 1), line('b', 'tea')], 'two less', ['1 tea']],
  ['closes the ticket if no dish is left', [line('a', 'coffee', 3)], 'no coffee', []],
  [
    'removes a dish that stayed after a split',
    [line('a', 'coffee', 2), line('b', 'tea')],
    [split(1)],
    ['1 coffee, 1 tea', '1 coffee'],
  ],
  [
    'is refused if it removes a dish that was split off',
    [line('b', 'tea')],
    [split(3)],
    'coffee is no longer where it was',
  ],
  [
    'is refused if it removes more of a dish than a split left',
    [line('b', 'tea')],
    [split(1)],
    'coffee is no longer where it was',
  ],
  ['removes a dish whose id changed in a merge', [line('b', 'tea')], merge, ['5 tea, 1 tea']],
  [
    'adds a dish after a merge',
    [line('a', 'coffee', 3), line('b', 'tea'), line('d', 'coffee')],
    merge,
    ['5 tea, 3 coffee, 1 tea, 1 coffee'],
  ],
])('a save from an older copy %s', (_name, lines, since, result) => {
  // A list of commands turns into text such as "[object Object]", which matches no key, so
  // `others` is undefined and the commands themselves are run.
  const others = {
    'one less': [line('a', 'coffee', 2), line('b', 'tea')],
    'no tea': [line('a', 'coffee', 3)],
    'no coffee': [line('b', 'tea')],
    'two less': [line('a', 'coffee', 1), line('b', 'tea')],
  }[String(since)]
  // This save has no `changedFrom`, so its lines replace those of the ticket. For "one less",
  // coffee is then 2 now, 3 in the old copy and 2 in the late save: 2 + 2 - 3 = 1 stays.
  const now = run(start, ...(others ? [command('ticket.save', { id: 't', lines: others })] : (since as object[])))
  const late = () => run(now, changed({ lines }))
  if (typeof result === 'string') expect(refusal(late)).toContain(result)
  else expect(dishes(late())).toEqual(result)
})

test('the order fee moves to the next bill if two tills together remove all dishes of the first', () => {
  const orderTypes = [{ id: 'box', name: 'Box', kind: 'takeaway', fee: { name: 'Box', amount: 5_000 } }]
  const order = { id: 't', orderTypeId: 'box', lines: [line('a', 'coffee', 3), line('b', 'tea')] }
  const seen = run(shop({ orderTypes } as object), command('ticket.save', order), split(1))
  expect(seen.tickets.map(({ feeWith }) => feeWith)).toEqual([undefined, 't'])
  // This till drops the tea and the other drops both coffees left on t. Applied in turn, they
  // empty t, so n remains and must no longer point to t for the fee.
  const here = changed({ lines: [line('a', 'coffee', 2)] }, seen)
  const there = changed({ lines: [line('b', 'tea')] }, seen)
  expect(run(seen, here, there).tickets.map(({ id, feeWith }) => [id, feeWith])).toEqual([['n', undefined]])
})

test('a save removes the right dish if two tills merged the same tables with different dishes', () => {
  const seen = run(start, ...merge)
  const off = changed({ lines: ticket(seen).lines.filter(({ itemId }) => itemId !== 'coffee') }, seen)
  const [other, join] = merge as [object, object]
  // Here o gets a coffee of its own before the merge. Both bills then bring coffee to t, and only
  // the three from line a may go, which the first ids in the copy tell apart.
  const now = run(start, other, command('ticket.lines.add', { id: 'o', lines: [line('d', 'coffee')] }), join)
  expect(dishes(run(now, off))).toEqual(['5 tea, 1 coffee, 1 tea'])
})

test.each([
  ['leaves a newer dish on the ticket', ['a'], [add('tea')], ['1 tea, 1 tea', '3 coffee']],
  ['moves only the quantity that is left', ['a'], 'one less', ['1 tea', '2 coffee']],
  ['moves a dish whose id changed in a merge', ['a'], merge, ['5 tea, 1 tea', '3 coffee']],
  ['results in one ticket if the other dishes were removed', ['a'], 'no tea', ['3 coffee']],
  ['is refused if its dish was removed', ['b'], 'no tea', 'tea is no longer where it was'],
])('a split from an older copy %s', (_name, lineIds, since, result) => {
  const { lines } = ticket(start)
  const others = {
    'one less': [line('a', 'coffee', 2), line('b', 'tea')],
    'no tea': [line('a', 'coffee', 3)],
  }[String(since)]
  // The share is paid before the split, so each accepted case also checks that the first ticket
  // still holds the 5,000.
  const share = command('ticket.pay', { ticketId: 't', methodId: 'cash', amount: 5_000 })
  const now = run(
    start,
    share,
    ...(others ? [command('ticket.save', { id: 't', lines: others })] : (since as object[])),
  )
  // Whole lines are named, but no more moves than is left: the copy has three coffees, and after
  // "one less" only two go to n.
  const late = () => run(now, command('ticket.split', { id: 't', newId: 'n', lineIds, changedFrom: { lines } }))
  if (typeof result === 'string') expect(refusal(late)).toContain(result)
  else expect([dishes(late()), ticketPaid(late(), late().tickets[0]?.id)]).toEqual([result, 5_000])
})

test('a share paid for a merged ticket counts on the ticket that it was merged into', () => {
  const share = command('ticket.pay', { ticketId: 'o', methodId: 'cash', amount: 5_000 })
  const joined = run(start, ...merge, share)
  expect(ticketPaid(joined, 't')).toBe(5_000)
  const lines = [line('c', 'tea', 5)]
  // Five teas cost 75,000, and the share covers 5,000 of it, so 70,000 completes the sale.
  // Afterwards t has no paid share left.
  const payments = [{ methodId: 'cash', amount: 70_000 }]
  const paid = { ticketId: 'o', lines, payments, expectedPaid: 5_000, changedFrom: { lines } }
  const sold = run(joined, command('sale.complete', paid))
  expect([dishes(sold), ticketPaid(sold, 't'), sold.sales[0]?.total]).toEqual([['3 coffee, 1 tea'], 0, 75_000])
})

test('a share that is on a receipt doesn’t pay for later dishes, even after a merge', () => {
  const [order, join] = merge
  const lines = [line('c', 'tea', 5)]
  const share = command('ticket.pay', { ticketId: 'o', methodId: 'cash', amount: 5_000 })
  const more = command('ticket.lines.add', { id: 'o', lines: [{ itemId: 'coffee', quantity: 1 }] })
  const payments = [{ methodId: 'cash', amount: 70_000 }]
  const seen = { expectedVersion: 'before', expectedPaid: 5_000, changedFrom: { lines } }
  const sale = command('sale.complete', { ticketId: 'o', lines, payments, ...seen })
  // The order matters: the coffee is added before the sale, which pays only for the teas in its
  // copy. The coffee stays open and joins t without the share, which the sale has used.
  const joined = run(start, order as object, share, more, sale, join as object)
  expect([dishes(joined), ticketPaid(joined, 't')]).toEqual([['1 coffee, 3 coffee, 1 tea'], 0])
})

test('a save from an older copy changes only the fields that its till changed', () => {
  const { lines } = ticket(start)
  const ext = { restaurant: { tableId: 'm3', covers: 2 } }
  const moved = run(
    start,
    command('ticket.save', { id: 't', name: 'M3', lines, note: 'Window', ext }),
    command('ticket.claim', { id: 't' }),
  )
  // Only `covers` differs from the old copy inside `ext`, so the newer `tableId` must survive, as
  // must the name M3.
  const late = run(moved, changed({ note: 'Birthday', ext: { restaurant: { covers: 4 } } }))
  expect(ticket(late)).toMatchObject({
    name: 'M3',
    note: 'Birthday',
    ext: { restaurant: { tableId: 'm3', covers: 4 } },
  })
  // Clearing a note is a change too: the empty text must replace "Window" instead of counting as a
  // missing field.
  expect(ticket(run(start, changed({ note: '' })))).toMatchObject({ name: 'M1', note: '' })
})

test('removing a dish that was sent to the kitchen meanwhile needs a reason', () => {
  const sent = run(start, command('kitchen.send', { ticketId: 't' }))
  const off = { lines: [line('a', 'coffee', 3)] }
  expect(refusal(() => run(sent, changed(off)))).toContain('REASON_REQUIRED')
  const late = run(sent, changed({ ...off, voidReason: { reason: 'Cold' } }))
  expect(late.voids).toMatchObject([{ reason: 'Cold', lines: [{ itemId: 'tea' }] }])
})

test('deleting a ticket from an older copy keeps the dishes that were added since', () => {
  const off = { id: 't', voidReason: { reason: 'Left' }, expectedRevision: 1, changedFrom: copyOf(ticket(start)) }
  const late = run(start, add('coffee'), command('ticket.delete', off))
  // The void lists the three coffees and the tea of the old copy, but not the coffee added later,
  // which keeps the ticket open.
  expect([dishes(late), late.voids?.[0]?.lines.map(({ quantity }) => quantity)]).toEqual([['1 coffee'], [3, 1]])
  expect(run(start, command('ticket.delete', off)).tickets).toEqual([])
  expect(refusal(() => run(start, split(3), command('ticket.delete', off)))).toContain('no longer where it was')
})

test('deleting a ticket is refused if its copy has an impossible quantity', () => {
  // The quantity is over the allowed maximum, so the copy is refused before its lines are compared
  // with the ticket.
  const changedFrom = { lines: [line('a', 'coffee', Number.MAX_SAFE_INTEGER)] }
  const off = command('ticket.delete', { id: 't', voidReason: { reason: 'Left' }, changedFrom })
  expect(refusal(() => run(start, off))).toContain('INVALID_LINE')
})

test('a second split from an older copy is refused if the first one moved its dishes', () => {
  const half = {
    id: 't',
    newId: 'n',
    lines: [{ lineId: 'a', quantity: 2 }],
    changedFrom: { lines: ticket(start).lines },
  }
  // Another till leaves one coffee before the split arrives. The split asks for two of three, so
  // it moves just that one and t keeps only the tea.
  const off = command('ticket.save', { id: 't', lines: [line('a', 'coffee'), line('b', 'tea')] })
  const now = run(start, off, command('ticket.split', half))
  // The sending till still counts one coffee on t, as 3 - 2 = 1, but the first split took the last
  // one.
  const rest = { id: 't', newId: 'o', lineIds: ['a'], changedFrom: { lines: [line('a', 'coffee'), line('b', 'tea')] } }
  expect(refusal(() => run(now, command('ticket.split', rest)))).toContain('coffee is no longer where it was')
  // The till calls its part `n:a` and counts two coffees, while n has one. The sale is accepted,
  // and the audit records the other one as taken off.
  const lines = [line('n:a', 'coffee', 2)]
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const sale = { ticketId: 'n', lines, payments, expectedVersion: 'theirs', changedFrom: { lines } }
  const paid = run(now, command('sale.complete', sale))
  expect([dishes(paid), paid.audit.findLast((row) => row.data?.takenOff)?.data]).toEqual([
    ['1 tea'],
    { takenOff: [expect.objectContaining({ itemId: 'coffee', quantity: 1 })] },
  ])
})
