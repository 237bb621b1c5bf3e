/*
 * Runs ticket commands against a small shop and checks the state that results or the text of the
 * refusal: splits first, then merges, then an order fee that has to survive both. `run` hands back
 * the next state and leaves the one it was given usable, so several branches can start from the
 * same state. The amounts follow from a coffee at 25,000 and a tea at 15,000. Split tickets are
 * read by position, so the tests also rely on the original coming before those split from it.
 */
import { describe, expect, it, test } from 'vitest'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import type { Ticket } from './rows.ts'
import { pricedTicket, ticketKeys } from './ticket-record.ts'

const percent = { type: 'percent' as const, value: 10, name: 'Regular' }
/**
 * Four coffees less 10% come to 90,000. A percentage can be divided, so this is the line that the
 * tests take parts of.
 */
const beers: BasketLine = { id: 'T:line1', itemId: 'coffee', quantity: 4, note: 'Cold', discount: percent }
/**
 * The fixed 500 means that this line can move as a whole but not in part. It comes to 14,500.
 */
const tea: BasketLine = {
  id: 'T:line2',
  itemId: 'tea',
  quantity: 1,
  discount: { ...percent, type: 'fixed', value: 500 },
}
/**
 * Carries a claim, an external reference and line authors, so that the tests can tell what goes
 * along and what stays behind.
 */
const source: Ticket = {
  id: 'T',
  name: 'Table 4',
  storeId: 'main',
  lines: [beers, tea],
  revision: 5,
  createdBy: 'ana',
  externalRef: 'G-1',
  lineAuthors: { 'T:line1': 'ana', 'T:line2': 'owner' },
  claim: { by: 'owner', deviceId: 'till-1', at: '2026-01-01T00:00:00.000Z', until: '2030-01-01T00:00:00.000Z' },
}
/**
 * `more` is spread last, so `tickets` in it replaces the default ticket instead of adding to it.
 */
const tables = (more: Partial<State> = {}) => shop({ tickets: [source], ...more })
/**
 * `data` can override both ids, while `more` sets fields of the command itself, such as the actor.
 */
const split = (data: object, more = {}) => command('ticket.split', { id: 'T', newId: 'N', ...data }, more)
const take = (quantity: number, lineId = 'T:line1') => ({ lines: [{ lineId, quantity }] })

describe('splitting a ticket', () => {
  it('moves part of a line’s quantity to the new ticket', () => {
    const [left, moved] = run(tables(), split({ ...take(1), name: 'Ben' })).tickets
    // The split counts as one change of the original, so revision 5 becomes 6. Its 4 − 1 = 3
    // coffees keep their line id, and the claim stays.
    expect(left).toMatchObject({ revision: 6, lines: [{ ...beers, quantity: 3 }, tea], claim: source.claim })
    expect(moved).toMatchObject({
      id: 'N',
      name: 'Ben',
      revision: 1,
      createdBy: 'ana',
      lineAuthors: { 'N:T:line1': 'ana' },
    })
    // A divided line is on both tickets, so the moved part gets the new ticket's id as a prefix.
    // Its discount and note are unchanged.
    expect(moved?.lines).toEqual([{ ...beers, id: 'N:T:line1', quantity: 1 }])
    expect(moved).not.toHaveProperty('claim')
    expect(moved).not.toHaveProperty('externalRef')
  })

  it('keeps the ids and authors of lines that move as a whole', () => {
    // Taking all 4 by quantity must end like naming the line: without a prefix, since the line is
    // on one ticket afterwards.
    for (const data of [{ lineIds: ['T:line1'] }, take(4)]) {
      const [left, moved] = run(tables(), split(data)).tickets
      expect([left?.lines, moved?.lines]).toEqual([[tea], [beers]])
      expect([left?.lineAuthors, moved?.lineAuthors]).toEqual([{ 'T:line2': 'owner' }, { 'T:line1': 'ana' }])
    }
  })

  it('accepts a line whose id became too long in an earlier split', () => {
    // The moved line's id then has 60 + 1 + 7 = 68 characters. The second split must accept it,
    // because the first one produced it.
    const newId = 'n'.repeat(60)
    const once = run(tables(), split({ newId, ...take(2) }))
    const again = command('ticket.split', { id: newId, newId: 'M', ...take(1, `${newId}:T:line1`) })
    expect(run(once, again).tickets.map((ticket) => ticket.lines[0]?.quantity)).toEqual([2, 1, 1])
  })

  it('doesn’t reopen a split-off ticket that was paid in shares', () => {
    const pay = command('ticket.pay', { ticketId: 'N', methodId: 'cash', amount: 20_000 })
    // Two coffees at 22,500 make 45,000: 20,000 paid beforehand and 25,000 at the sale.
    const parts = run(tables(), split(take(2)), pay)
    const lines = parts.tickets[1]?.lines
    const payments = [{ methodId: 'cash', amount: 25_000 }]
    const collected = run(parts, command('sale.complete', { ticketId: 'N', lines, payments }))
    const late = command('ticket.lines.add', { id: 'N', lines: [{ itemId: 'tea', quantity: 1 }] })
    expect(refusal(() => run(collected, late))).toContain('TICKET_CLOSED')
    // The original still holds 2 coffees, so taking 1 would work if the new id weren't still taken
    // by the paid ticket.
    expect(refusal(() => run(collected, split(take(1))))).toContain('TICKET_EXISTS')
  })

  // Half a tea gets as far as the discount check, so parsing lets fractions through; half a coffee
  // is refused after that, once the parts are priced. Moving 4 of 4 coffees and the tea fails
  // because nothing would stay.
  it.each<[object, string]>([
    [take(5), 'SPLIT_QUANTITY_INVALID: Line T:line1 holds 4, cannot move 5'],
    [take(0.5), 'INVALID_QUANTITY'],
    [take(0.5, 'T:line2'), 'FIXED_DISCOUNT_SPLIT: Line T:line2 has a fixed discount'],
    [take(1, 'T:line9'), 'INVALID_SPLIT: Unknown ticket line T:line9'],
    [take(1, ''), 'INVALID_ID: data.lines[0].lineId'],
    [{ lines: [take(1).lines[0], take(1).lines[0]] }, 'INVALID_SPLIT: data.lines[1].lineId is listed twice'],
    [{ lines: [take(4).lines[0], take(1, 'T:line2').lines[0]] }, 'INVALID_SPLIT: Leave something on the ticket'],
    [{ lineIds: ['T:line1', 'T:line2'] }, 'INVALID_SPLIT: Select some, but not all, ticket lines'],
    [{ lineIds: ['T:line1', 'T:line9'] }, 'INVALID_SPLIT: Select some, but not all, ticket lines'],
    [{}, 'INVALID_SPLIT: Name the lines to move'],
    [{ ...take(1), newId: 'T' }, 'TICKET_EXISTS'],
    [
      { ...take(1), expectedRevision: 4 },
      'TICKET_REVISION_CONFLICT: Ticket "T" changed on another till: now revision 5',
    ],
  ])('refuses %j', (data, message) => {
    expect(refusal(() => run(tables(), split(data)))).toContain(message)
  })

  it('is refused if it has a printed bill, a fixed discount, a colleague’s claim or too much paid', () => {
    const bill = command('ticket.bill', { ticketId: 'T', revision: 5, total: 50_000 })
    const billed = run(tables(), bill)
    expect(refusal(() => run(billed, split(take(1))))).toBe(
      'TICKET_BILLED: Ticket "Table 4" has a bill given: release the bill first',
    )
    // The same split works after the release, so the bill was all that stood in its way.
    const released = run(billed, command('ticket.unbill', { ticketId: 'T' }))
    expect(run(released, split(take(1))).tickets).toHaveLength(2)
    // The claim is the owner's. The default command gets past it, ana's doesn't.
    expect(refusal(() => run(tables(), split(take(1), { actor: 'ana' })))).toContain('TICKET_CLAIMED')
    // A bare number is an amount off the ticket, hence fixed.
    const discounted = tables({ tickets: [{ ...source, discount: 5_000 }] })
    expect(refusal(() => run(discounted, split(take(1))))).toContain('FIXED_DISCOUNT_SPLIT: Remove the fixed')
    // The ticket names its discount by id alone, so its type has to come from the shop's list.
    const voucher = tables({
      discounts: [{ id: 'v', name: 'Voucher', type: 'fixed', value: 5_000 }],
      tickets: [{ ...source, discount: { id: 'v' } }],
    })
    expect(refusal(() => run(voucher, split(take(1))))).toContain('FIXED_DISCOUNT_SPLIT')
    const paid = run(tables(), command('ticket.pay', { ticketId: 'T', methodId: 'cash', amount: 50_000 }))
    // One coffee at 22,500 and the tea at 14,500 would stay, 37,000 in all.
    expect(refusal(() => run(paid, split(take(3))))).toBe(
      'TICKET_TOTAL_BELOW_PAID: Ticket "T" would total 37000, below the 50000 already paid on it',
    )
    // With two coffees left, 45,000 + 14,500 = 59,500 covers the 50,000.
    expect(run(paid, split(take(2))).tickets).toHaveLength(2)
  })
})

describe('merging tickets', () => {
  // `customerId` is null here and absent on the other ticket. The merge must not see a mismatch in
  // that.
  const a: Ticket = { id: 'A', storeId: 'main', customerId: null, lines: [beers, tea], revision: 2 }
  const b: Ticket = {
    id: 'B',
    storeId: 'main',
    lines: [{ itemId: 'tea', quantity: 1, id: 'c9:1' }],
    lineAuthors: { 'c9:1': 'ana' },
  }
  const pair = (more: Partial<Ticket> = {}) => shop({ tickets: [a, { ...b, ...more }] })
  const merge = (ids = ['A', 'B'], targetId = 'A') => command('ticket.merge', { ids, targetId })

  it('renumbers the lines in the order of the tickets, and keeps their authors', () => {
    const [merged, ...others] = run(pair(), merge()).tickets
    expect(others).toEqual([])
    expect(merged).toMatchObject({
      id: 'A',
      revision: 3,
      lines: [{ quantity: 4 }, { id: 'A:line2' }, { id: 'A:line3' }],
    })
    // Ticket A recorded no authors, so its lines get null, while the tea keeps ana under its new
    // id.
    expect(merged?.lineAuthors).toEqual({ 'A:line1': null, 'A:line2': null, 'A:line3': 'ana' })
    const [reversed] = run(pair(), merge(['B', 'A'])).tickets
    expect(reversed?.lines[0]).toEqual({ id: 'A:line1', itemId: 'tea', quantity: 1 })
  })

  // The changes go to B alone. A percentage on the whole ticket is enough to refuse a merge,
  // though a split accepts one.
  it.each<[Partial<Ticket>, string]>([
    [{ storeId: 'annex' }, 'TICKET_MISMATCH: Tickets must belong to the same store and customer'],
    [{ customerId: 'budi' }, 'TICKET_MISMATCH: Tickets must belong to the same store and customer'],
    [{ orderTypeId: 'takeaway' }, 'TICKET_MISMATCH: Tickets must have the same order type'],
    [{ discount: percent }, 'DISCOUNTED_TICKET_MERGE'],
  ])('is refused if only one of them has %j', (more, message) => {
    expect(refusal(() => run(pair(more), merge()))).toContain(message)
  })

  test.each([
    [['A'], 'A', 'INVALID_ARRAY: data.ids needs at least 2 items'],
    [['A', 'A'], 'A', 'DUPLICATE: data.ids contains duplicate id "A"'],
    [['A', 'C'], 'A', 'UNKNOWN_TICKET: A ticket no longer exists'],
    [['A', 'B'], 'C', 'INVALID_TARGET'],
  ])('with the ids %j into %s is refused', (ids, targetId, message) => {
    expect(refusal(() => run(pair(), merge(ids, targetId)))).toContain(message)
  })

  it('is refused if a ticket that disappears has payments', () => {
    const paid = run(pair(), command('ticket.pay', { ticketId: 'B', methodId: 'cash', amount: 5_000 }))
    expect(refusal(() => run(paid, merge()))).toBe(
      'TICKET_HAS_PAYMENTS: Ticket "B" holds 5000 already paid: refund that part first',
    )
    // With B as the target its payment survives, and A, which disappears, has none.
    expect(run(paid, merge(['A', 'B'], 'B')).tickets).toHaveLength(1)
  })
})

test('a split order is charged its fee once, also after one of its bills was paid, merged or deleted', () => {
  const fee = { name: 'Box', amount: 5_000 }
  const orderTypes = [{ id: 'box', name: 'Box', kind: 'takeaway', fee }] as unknown as NonNullable<State['orderTypes']>
  const lines = [{ id: 'c', itemId: 'coffee', quantity: 3 }]
  // Each call takes one coffee from A, so its 3 end up as one each on A, B and C.
  const divide = (newId: string) => command('ticket.split', { id: 'A', newId, lines: [{ lineId: 'c', quantity: 1 }] })
  const bills = run(
    shop({ orderTypes }),
    command('ticket.save', { id: 'A', name: 'A', orderTypeId: 'box', lines }),
    divide('B'),
    divide('C'),
  )
  // Prices each open ticket and gives its id if it would be charged the fee, otherwise a dash.
  const fees = (state: State) =>
    state.tickets.map((ticket) =>
      computeBasket(state, pricedTicket(ticket), { allowedKeys: ticketKeys }).orderFee ? ticket.id : '-',
    )
  expect(fees(bills)).toEqual(['A', '-', '-'])
  expect(fees(run(bills, command('ticket.delete', { id: 'A', voidReason: { reason: 'Left' } })))).toEqual(['B', '-'])
  // A carried the fee, so C takes it over in the merge and B stays free of it until C is deleted
  // too.
  const joined = run(bills, command('ticket.merge', { ids: ['A', 'C'], targetId: 'C' }))
  expect(fees(joined)).toEqual(['-', 'C'])
  expect(fees(run(joined, command('ticket.delete', { id: 'C', voidReason: { reason: 'Left' } })))).toEqual(['B'])

  // What was ordered while its guests paid the fee elsewhere is open without one.
  const [{ lines: had = [], version: known = '' } = {}] = bills.tickets
  const late = command('ticket.lines.add', { id: 'A', lines: [{ id: 'late', itemId: 'coffee', quantity: 1 }] })
  // One coffee at 25,000 plus the fee of 5,000. The till that takes it doesn't know of the late
  // coffee.
  const paid = { lines: had, payments: [{ methodId: 'cash', amount: 30_000 }], changedFrom: { lines: had } }
  const all = command('sale.complete', { ticketId: 'A', orderTypeId: 'box', ...paid, expectedVersion: known })
  expect(fees(run(bills, late, all))).toEqual(['-', '-', '-'])

  // Paid at a till that had not heard that they joined others: the shop takes what it told its guests.
  const [, , { lines: sold = [], version = '' } = {}] = bills.tickets
  // `feeWith` says that the guests of C were shown the fee on A. They owe 25,000 for their coffee,
  // although C carries the fee in `joined`.
  const changedFrom = { lines: sold, feeWith: 'A' }
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = { ticketId: 'C', orderTypeId: 'box', lines: sold, payments, expectedVersion: version, changedFrom }
  expect(run(joined, command('sale.complete', sale)).sales).toMatchObject([{ total: 25_000 }])
})
