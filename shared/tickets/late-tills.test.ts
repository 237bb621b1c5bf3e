/*
 * Replays commands in the order in which the shop receives them, when some were built on an older
 * copy of the ticket. Many tests keep an early state as `seen`, let another till change it, and
 * then run a save, sale or order made from `seen` on the result. The marks `expectedRevision`,
 * `expectedVersion` and `expectedPaid`, and the copy in `changedFrom`, tell the shop what the
 * sending till knew. The checks cover what is charged, what stays on the ticket, which voids are
 * recorded, what the kitchen hears and which commands are refused.
 */
import { expect, test } from 'vitest'
import { approvalNeeds } from '../access/approval-needs.ts'
import { ticketPaid } from '../receipts/held-parts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, refusal, run, shop } from '../testing/shop.ts'
import { copyToSend } from './changes-since.ts'
import { adaptOrder } from './late-order.ts'
import { pricedCopy } from './line-worth.ts'
import { dishesOnSplitBills, pendingOrders } from './orders-under-way.ts'
import { nameOfTable, removedBeforePaid } from './paid-anyway.ts'
import type { Ticket } from './rows.ts'

/** Two tills serve the same tables, each from the copy that it last saw. */

const CHOICES = ['coffee', 'cake'].map((itemId) => ({
  id: itemId,
  name: itemId,
  min: 1,
  max: 1,
  choices: [{ itemId, supplement: 0, isDefault: true as const }],
}))
/**
 * The totals below follow from these prices: coffee 20_000, cake 30_000 and breakfast 40_000. If
 * `more` has `items`, they replace the whole list.
 */
const cafe = (more: Partial<State> = {}) =>
  shop({
    items: [
      item('coffee', 20_000),
      item('cake', 30_000),
      item('breakfast', 40_000, { menu: { allocation: 'list', steps: CHOICES } }),
    ],
    ...more,
  })

/**
 * Has no line id, so the shop names the line itself, such as `t:line1` for the first one on ticket
 * `t`.
 */
const line = (itemId: string, quantity = 1): BasketLine => ({ itemId, quantity })
/**
 * The steps in `CHOICES` have the id of their item, so one id serves for both here.
 */
const pick = (itemId: string, ...modifierIds: string[]) => ({ stepId: itemId, itemId, modifierIds })
/**
 * The cast hides that a closed ticket isn't found. Reading `lines` from the result then throws, so
 * tests for closed tickets look at `tickets` instead.
 */
const ticket = (state: State, id = 't') => state.tickets.find((row) => row.id === id) as Ticket
const dishes = (rows: readonly BasketLine[]) => rows.map((row) => [row.itemId, row.quantity])
const open = (...lines: BasketLine[]) => command('ticket.save', { id: 't', name: 'Table', lines })
/**
 * Comes from another device and person than the other commands, and carries no marks of the copy
 * it was built on.
 */
const add = (...lines: BasketLine[]) =>
  command('ticket.lines.add', { id: 't', lines }, { deviceId: 'till-2', actor: 'ana' })
const send = () => command('kitchen.send', { ticketId: 't' })
/** A save built on this copy of the ticket. */
const save = (seen: State, lines: readonly BasketLine[]) => {
  // The marks are read from `seen`, not from the state that the save later runs on. That
  // difference is what makes a save late.
  const { revision, version } = ticket(seen)
  return command('ticket.save', { id: 't', lines, expectedRevision: revision, expectedVersion: version })
}
/** Takes the money for all that this copy of the ticket holds. */
const pay = (seen: State, amount: number, more = {}) => {
  const { lines, version } = ticket(seen)
  // The shares that this till knows to be paid. A share taken since then makes this figure differ
  // from the shop's.
  const expectedPaid = ticketPaid(seen, 't')
  const payments = [{ methodId: 'cash', amount }]
  return command('sale.complete', { ticketId: 't', lines, payments, expectedVersion: version, expectedPaid, ...more })
}
/** Its till tells which dishes it knew: those are found elsewhere, too. */
const payKnown = (seen: State, amount: number) => pay(seen, amount, { changedFrom: { lines: ticket(seen).lines } })

test('nameOfTable finds the name of a table after it was merged, paid or deleted', () => {
  const lines = [line('coffee')]
  const start = run(cafe(), open(...lines), command('ticket.save', { id: 'u', name: 'Terrace', lines }))
  const joined = run(start, command('ticket.merge', { ids: ['t', 'u'], targetId: 't' }))
  const paid = run(joined, pay(joined, 40_000))
  const deleted = run(start, command('ticket.delete', { id: 'u', voidReason: { reason: 'Left' } }))
  const names = [start, joined, paid, deleted].map((state) => nameOfTable(state, 'u', NOON))
  // While `u` is open it has its own name. After the merge it answers with the name of the ticket
  // it joined, also once that is paid, and after a deletion with the last name it had.
  expect(names).toEqual(['Terrace', 'Table', 'Table', 'Terrace'])
})

test('a save that doesn’t send its older copy is refused, even with the current revision number', () => {
  const start = run(cafe(), open(line('coffee')))
  // `first` is built on the opening ticket and `second` on the ticket after `first`, so they carry
  // different revision numbers.
  const first = save(start, [line('coffee', 2)])
  const seen = run(start, first)
  const second = save(seen, [line('coffee', 3)])
  expect(dishes(ticket(run(seen, second)).lines)).toEqual([['coffee', 3]])

  const elsewhere = run(start, add(line('cake', 2)))
  // Both histories are one change long and reach the same revision number. The number alone would
  // let `second` overwrite the two cakes, so the version has to tell them apart.
  expect(ticket(elsewhere).revision).toBe(ticket(seen).revision)
  for (const late of [first, second]) {
    expect(refusal(() => run(elsewhere, late))).toContain('TICKET_REVISION_CONFLICT')
  }
})

test('deleting a ticket without sending its copy is refused if another till has added dishes', () => {
  const seen = run(cafe(), open(line('coffee')))
  const { revision, version } = ticket(seen)
  const marks = { expectedRevision: revision, expectedVersion: version }
  const remove = command('ticket.delete', { id: 't', voidReason: { reason: 'Left' }, ...marks })
  expect(run(seen, remove).tickets).toEqual([])
  // The marks still describe the ticket before the cake came, and the command has no `changedFrom`
  // from which the shop could see what it meant to delete.
  expect(refusal(() => run(seen, add(line('cake')), remove))).toContain('TICKET_REVISION_CONFLICT')

  // Its guests had paid at a till without its network: that one says what they may want back.
  const late = pay(seen, 20_000, { id: 'sale', ticketId: null, changedFrom: { lines: [], deleted: 't' } })
  // The deletion took the coffee off before the sale arrived. The amount that the guests may want
  // back is the price of that one coffee.
  expect(removedBeforePaid(run(seen, remove, late), 'sale')?.amount).toBe(20_000)
})

test('a sale from an older copy doesn’t void a dish that was added before its table was merged', () => {
  const start = run(cafe(), open(line('coffee')), command('ticket.save', { id: 'u', lines: [line('cake')] }))
  const join = command('ticket.merge', { ids: ['t', 'u'], targetId: 't' })
  // The breakfast is added to `t` before the merge, and the till that takes the money never sees
  // it.
  const now = run(start, save(start, [...ticket(start).lines, line('breakfast')]), join, send())
  // This till knows the merge but not the breakfast, so it asks 20_000 + 30_000. It even sends a
  // void reason, which must not be used to write off the breakfast.
  const sold = run(now, pay(run(start, join), 50_000, { voidReason: { reason: 'Mistake' } }))
  expect([dishes(ticket(sold).lines), sold.voids]).toEqual([[['breakfast', 1]], []])
})

test('a sale from an older copy charges its own dishes, and leaves newer ones on the ticket', () => {
  const seen = run(cafe(), open(line('coffee')), send())
  const now = run(seen, add(line('cake', 6)), send())
  // The till knew one coffee. The six cakes are neither charged nor counted as removed, although
  // the sale doesn't list them.
  const sold = run(now, pay(seen, 20_000))
  expect([sold.sales[0]?.total, dishes(ticket(sold).lines), sold.voids]).toEqual([20_000, [['cake', 6]], []])
  // The stations cancel nothing that was eaten.
  expect(dishes(run(sold, add(line('coffee')), send()).kitchenOrders.at(-1)?.lines ?? [])).toEqual([['coffee', 1]])
  // Built on the current copy, the sale covers 20_000 + 6 × 30_000 = 200_000, so nothing is left
  // and the ticket closes.
  expect(run(now, pay(now, 200_000)).tickets).toEqual([])

  // A merge gives every line another id.
  const other = command('ticket.save', { id: 'o', lines: [line('cake', 2)] })
  // The sale still names the coffee by its id from before the merge, so the shop has to find it
  // another way. The two cakes of `o` come first because `o` is first in `ids`.
  const merged = run(now, other, command('ticket.merge', { ids: ['o', 't'], targetId: 't' }), pay(seen, 20_000))
  expect(dishes(ticket(merged).lines)).toEqual([
    ['cake', 2],
    ['cake', 6],
  ])

  // Wherever its dishes stand by now: on a ticket that was split off, or at the table that the guests joined.
  const split = command('ticket.split', { id: 't', newId: 'n', lineIds: ['t:line1'] })
  // The coffee now stands on `n`. The sale names `t`, yet it takes the coffee from there, and `n`
  // closes as it has nothing left.
  expect(run(now, split, payKnown(seen, 20_000)).tickets.map(({ id, lines }) => [id, dishes(lines)])).toEqual([
    ['t', [['cake', 6]]],
  ])
  // Without `changedFrom` the shop isn't told which dishes the till knew, so it refuses instead of
  // searching other tickets.
  expect(refusal(() => run(now, split, pay(seen, 20_000)))).toContain('REVISION_CONFLICT')
  const joined = run(now, other, command('ticket.merge', { ids: ['o', 't'], targetId: 'o' }))
  expect(dishes(ticket(run(joined, payKnown(seen, 20_000)), 'o').lines)).toEqual([
    ['cake', 2],
    ['cake', 6],
  ])
  // Somebody has paid them there.
  const both = run(now, split)
  // Ticket `n` is paid at its own till first. The late sale for the same coffee must then fail, or
  // the guests would pay for it twice.
  const own = { ticketId: 'n', lines: ticket(both, 'n').lines, payments: [{ methodId: 'cash', amount: 20_000 }] }
  expect(refusal(() => run(both, command('sale.complete', own), payKnown(seen, 20_000)))).toContain('REVISION_CONFLICT')
  const share = command('ticket.pay', { ticketId: 't', methodId: 'cash', amount: 5_000 })
  // The till expected that nothing was paid yet, but a share of 5_000 has come in, so the full
  // 20_000 would be too much.
  expect(refusal(() => run(seen, share, pay(seen, 20_000)))).toContain('TICKET_REVISION_CONFLICT')

  // A share that the till knew of is on its receipt, and pays nothing of the rest.
  const shared = run(seen, share)
  // Here the till knew of the share, so 5_000 + 15_000 covers the coffee. The share is used up
  // with that, and the cake remains open at its full price.
  const rest = run(shared, add(line('cake')), pay(shared, 15_000))
  expect([rest.sales[0]?.total, ticketPaid(rest, 't')]).toEqual([20_000, 0])
  const back = command('ticket.refundPayment', { paymentId: rest.ticketPayments?.[0]?.id, reason: 'Pays for all' })
  // The share is now part of a finished sale, so it can't be refunded through the ticket any more.
  expect(refusal(() => run(rest, back))).toContain('TICKET_CLOSED')
  expect(run(rest, pay(rest, 30_000)).sales[1]?.payments).toHaveLength(1)
})

test('a sale that makes a sent dish cheaper records a void, even if another till has added dishes', () => {
  // The steak costs 150_000 with lobster and 100_000 without, so taking the lobster off a sent
  // steak is a void of 50_000.
  const steak = item('steak', 100_000, { modifiers: [{ id: 'lobster', name: 'Lobster', price: 50_000 }] })
  const served = { ...line('steak'), id: 'a', modifierIds: ['lobster'] }
  const seen = run(cafe({ items: [steak, item('cake', 30_000)] }), open(served), send())
  const now = run(seen, add(line('cake')))
  const cheaper = { lines: [{ ...served, modifierIds: [] }], voidReason: { reason: 'Mistake' } }
  const sale = pay(seen, 100_000, cheaper)
  // The approval check has to give the same answer as the sale itself, and must not count the
  // newly added cake as a change by this cashier.
  expect(approvalNeeds(now, { ...sale, role: 'cashier' })).toEqual([{ action: 'void', amount: 50_000 }])
  const sold = run(now, sale)
  expect([dishes(ticket(sold).lines), sold.voids.map(({ amount }) => amount)]).toEqual([[['cake', 1]], [50_000]])

  // A till that missed the slip saw no reason to give one.
  const copy = (state: State) => ({ changedFrom: { lines: pricedCopy(state, ticket(state).lines) } })
  // This sale gives no reason, but its copy has the prices that the till knew, so the shop can see
  // that the dish became cheaper.
  const unaware = pay(seen, 100_000, { lines: [{ ...served, modifierIds: [] }], ...copy(seen) })
  const joined = run(
    now,
    command('ticket.save', { id: 'o', lines: [line('cake')] }),
    command('ticket.merge', { ids: ['o', 't'], targetId: 'o' }),
  )
  // The answer has to be the same whether the steak is still on `t` or was moved to `o` by the
  // merge.
  for (const state of [now, joined]) {
    expect(approvalNeeds(state, { ...unaware, role: 'cashier' })).toEqual([{ action: 'void', amount: 50_000 }])
    expect(refusal(() => run(state, unaware))).toContain('REASON_REQUIRED')
  }

  // What somebody made dearer meanwhile was never asked of these guests.
  const plain = run(cafe({ items: [steak] }), open({ ...served, modifierIds: [] }), send())
  // Another till adds the lobster after the guests' copy was taken. Their 100_000 is below the
  // present 150_000, but this till took nothing off, so no void is recorded, with or without a
  // priced copy.
  const dearer = run(plain, save(plain, [served]))
  for (const known of [pay(plain, 100_000), pay(plain, 100_000, copy(plain))]) {
    expect([approvalNeeds(dearer, { ...known, role: 'cashier' }), run(dearer, known).voids]).toEqual([[], []])
  }
})

test('a sale charges a dish that another till has just removed, and leaves an equal newer one', () => {
  const seen = run(cafe(), open(line('coffee'), line('cake')))
  const others = run(seen, add(line('coffee')))
  // Takes off the first coffee, which the paying till knew, and keeps the cake and the newer
  // coffee.
  const off = save(others, ticket(others).lines.slice(1))
  const state = run(others, off, payKnown(seen, 50_000))
  // The sum is 20_000 + 30_000, so the coffee that was taken off is charged.
  expect(state.sales[0]?.total).toBe(50_000)
  // The newer coffee looks the same but is another line. Using it in place of the removed one
  // would let a dish go unpaid.
  expect(dishes(ticket(state).lines)).toEqual([['coffee', 1]])
  // Their receipt tells what they may want back.
  const told = state.audit.find((row) => row.data?.takenOff)
  // The audit row points to the sale, so the removed coffee can be found from its receipt.
  expect(told).toMatchObject({ refId: state.sales[0]?.id, data: { takenOff: [{ itemId: 'coffee', quantity: 1 }] } })
})

test('a sale from an older copy charges removed dishes, even after a split and a merge', () => {
  const seen = run(cafe(), open({ id: 'c', ...line('coffee', 4) }))
  // Each call builds its save on the state it gets, so these reductions are up to date and
  // accepted. Only the sale at the end is late.
  const less = (state: State, quantity: number) => run(state, save(state, [{ id: 'c', ...line('coffee', quantity) }]))
  const split = command('ticket.split', { id: 't', newId: 'n', lines: [{ lineId: 'c', quantity: 1 }] })
  // Of four coffees one is removed, one goes to `n` and another one is removed from `t`. That
  // leaves one on each ticket and two that were taken off at different times.
  const apart = less(run(less(seen, 3), split), 1)
  // The order of the ids decides whose lines come first after the merge, and the result must not
  // depend on it.
  for (const ids of [
    ['t', 'n'],
    ['n', 't'],
  ]) {
    // The till knew four coffees and charges 4 × 20_000. Two are on the merged ticket and two were
    // removed, so nothing may be left open.
    const paid = run(apart, command('ticket.merge', { ids, targetId: 't' }), payKnown(seen, 80_000))
    expect([paid.sales[0]?.total, paid.tickets]).toEqual([80_000, []])
  }
})

test('a sale from an older copy leaves an equal dish with another note on the ticket', () => {
  const seen = run(cafe(), open({ id: 'c', ...line('coffee', 2) }))
  // Each ticket now holds one coffee from the same original line, so they differ only by the note
  // that is added next.
  const apart = run(seen, command('ticket.split', { id: 't', newId: 'half', lines: [{ lineId: 'c', quantity: 1 }] }))
  const notes = (state: State) => ticket(state).lines.map(({ note }) => note)
  const { lines, revision } = ticket(apart, 'half')
  const noted = lines.map((row) => ({ ...row, note: 'No sugar' }))
  const other = command('ticket.save', { id: 'half', lines: noted, expectedRevision: revision })
  // The noted coffee comes first in the merged ticket. A sale that took the first equal item would
  // pay the wrong one.
  const joined = run(apart, other, command('ticket.merge', { ids: ['half', 't'], targetId: 't' }))
  expect(notes(run(joined, payKnown(apart, 20_000)))).toEqual(['No sugar'])

  // Another till noted the same dish, and the shop knows no line of that name.
  const sweet = { ...line('coffee'), note: 'Sweet' }
  // The till calls its line `own`, an id that the shop doesn't have.
  const till = run(cafe(), open({ id: 'own', ...sweet }))
  const shopHas = run(cafe(), open({ id: 'a', ...line('coffee'), note: 'No sugar' }, { id: 'b', ...sweet }))
  // With no id to go by, the note decides: the sale takes the coffee marked Sweet, although the
  // other one comes first.
  expect(notes(run(shopHas, payKnown(till, 20_000)))).toEqual(['No sugar'])
})

test('a sale of a dish whose order was refused leaves equal dishes of merged or split tickets open', () => {
  const seen = run(cafe(), open(line('coffee')))
  const other = command('ticket.save', { id: 'o', lines: [line('coffee', 2)] })
  const order = add({ id: 'more', ...line('coffee') })
  // The order exists at this till only. The states on which the sale runs below have never
  // received it.
  const till = run(seen, order)
  // Tells the shop which order brought the line `more`, so that it can see that the dish isn't on
  // any ticket yet.
  const orders = [{ id: order.id, lines: [{ id: 'more', quantity: 1 }] }]
  const sale = pay(till, 40_000, { changedFrom: { lines: ticket(till).lines, orders } })
  // The sale charges two coffees: one from `t` and one from the missing order. The two coffees of
  // `o` belong to other guests and must stay, whichever ticket survives the merge.
  for (const targetId of ['o', 't']) {
    const joined = run(seen, other, command('ticket.merge', { ids: ['o', 't'], targetId }))
    expect(dishes(ticket(run(joined, sale), targetId).lines)).toEqual([['coffee', 2]])
  }
  const split = command('ticket.split', { id: 't', newId: 'half', lineIds: ['t:line1'] })
  // The split moves the line with two coffees to `half` and leaves one on `t`. With the missing
  // order, the sale then covers two, and the two on `half` must not be taken for the second one.
  const apart = run(cafe(), open(line('coffee', 2), line('coffee')), split)
  const later = run(apart, order)
  const own = pay(later, 40_000, { changedFrom: { lines: ticket(later).lines, orders } })
  expect(run(apart, own).tickets.map(({ id, lines }) => [id, dishes(lines)])).toEqual([['half', [['coffee', 2]]]])
})

test('a sale that arrives before the split of its ticket leaves the dishes of the other bill open', () => {
  const seen = run(cafe(), open({ id: 'first', ...line('coffee', 2) }, { id: 'k', ...line('cake') }))
  const order = add({ id: 'more', ...line('coffee', 2) })
  const split = command('ticket.split', { id: 't', newId: 'half', lines: [{ lineId: 'first', quantity: 1 }] })
  // At this till `t` holds one coffee, the cake and two ordered coffees, which makes 20_000 +
  // 30_000 + 40_000 = 90_000.
  const till = run(seen, split, order)
  const orders = [{ id: order.id, lines: [{ id: 'more', quantity: 2 }] }]
  // Notes which dishes went to the other bill, because the shop hasn't heard of the split when the
  // sale arrives.
  const apart = dishesOnSplitBills(ticket(till), till.tickets)
  const sale = pay(till, 90_000, { changedFrom: { lines: ticket(till).lines, orders, apart } })
  const paid = run(seen, sale)
  // The shop still has both coffees on `t`. The sale pays one of them, and the other one waits for
  // the split that is on its way.
  expect(dishes(ticket(paid).lines)).toEqual([['coffee', 1]])
  // The sale has already charged the dishes of this order, so it may not add them when it arrives
  // afterwards.
  expect(refusal(() => run(paid, order))).toContain('paid or sent back')
})

test('an order that arrives late adds only dishes that weren’t paid or removed meanwhile', () => {
  const seen = run(cafe(), open(line('coffee')))
  const order = add({ id: 'tart', ...line('cake', 3) })
  const till = run(seen, order)
  const changedFrom = { lines: ticket(till).lines }
  // The till reduces the order from three cakes to one, while the shop hasn't received the order
  // itself.
  const off = { ...changedFrom.lines[1], quantity: 1 } as BasketLine
  const less = command('ticket.save', { id: 't', lines: [changedFrom.lines[0], off], changedFrom })
  // Two cakes are remembered as removed, so the late order adds 3 - 2 = 1.
  expect(dishes(ticket(run(seen, less, order)).lines)).toEqual([
    ['coffee', 1],
    ['cake', 1],
  ])
  const back = command('ticket.delete', { id: 't', voidReason: { reason: 'Left' }, changedFrom })
  // The deletion covers all three cakes, so nothing of the order is left to add. The coffee from
  // the other till isn't in `changedFrom`, and comes before the deletion.
  expect(refusal(() => run(seen, add(line('coffee')), back, order))).toContain('paid or sent back')

  const orders = [{ id: order.id, lines: [{ id: 'tart', quantity: 3 }] }]
  const sale = pay(till, 110_000, { changedFrom: { ...changedFrom, orders } })
  // The sale covers one coffee and all three cakes, 20_000 + 90_000, so here too the order has
  // nothing left to bring.
  expect(refusal(() => run(seen, add(line('coffee')), sale, order))).toContain('paid or sent back')

  // A bill of their own, which never came to the shop either.
  const split = command('ticket.split', { id: 't', newId: 'half', lines: [{ lineId: 'tart', quantity: 1 }] })
  const { lines } = ticket(run(till, split), 'half')
  // Lists the orders from which the dishes on this bill came, as the shop knows neither the order
  // nor the split.
  const known = { lines, orders: pendingOrders(ticket(run(till, split), 'half'), [order as ClientCommand]) }
  const payments = [{ methodId: 'cash', amount: 30_000 }]
  const apart = command('sale.complete', { lines, payments, changedFrom: known })
  // One cake was paid on the separate bill, so the order opens `t` with the other two.
  expect(dishes(ticket(run(cafe(), apart, order)).lines)).toEqual([['cake', 2]])
  const round = command('ticket.lines.add', { id: 'half', lines: [{ id: 'late', ...line('coffee') }] })
  const sentBack = command('ticket.delete', { id: 'half', voidReason: { reason: 'Left' }, changedFrom: { lines } })
  // The cake on `half` was sent back instead of paid, which counts in the same way. The coffee on
  // `half` only makes sure that there is a ticket to delete.
  expect(dishes(ticket(run(cafe(), round, sentBack, order)).lines)).toEqual([['cake', 2]])

  // Those guests had joined another table.
  const other = command('ticket.save', { id: 'o', lines: [line('coffee')] })
  const join = command('ticket.merge', { ids: ['o', 'half'], targetId: 'o' })
  const joined = ticket(run(till, split, other, join), 'o')
  // Keeps the coffee of `o` and takes off the cake that came over from `half`. The copy has to
  // carry where that cake came from, or the order would bring it back.
  const left = command('ticket.save', { id: 'o', lines: joined.lines.slice(0, 1), changedFrom: copyToSend(joined) })
  expect(dishes(ticket(run(cafe(), other, left, order)).lines)).toEqual([['cake', 2]])
})

test('a late order for a split-off ticket that is paid reopens it with the new dishes only', () => {
  const lines = [
    { id: 'c', ...line('coffee') },
    { id: 'k', ...line('cake') },
  ]
  // The split leaves the coffee on `t`, and only the cake goes to `u`.
  const split = run(cafe(), open(...lines), command('ticket.split', { id: 't', newId: 'u', lineIds: ['k'] }))
  const payments = [{ methodId: 'cash', amount: 30_000 }]
  const paid = run(split, command('sale.complete', { ticketId: 'u', lines: ticket(split, 'u').lines, payments }))
  const late = run(paid, command('ticket.lines.add', { id: 'u', lines: [line('coffee')] }, { deviceId: 'till-2' }))
  // The paid cake must not come back with the reopened ticket, or it would be charged again.
  expect(dishes(ticket(late, 'u').lines)).toEqual([['coffee', 1]])
})

test('an ordered dish can be paid after its item was switched off, but not ordered again', () => {
  const off = command('entity.upsert', { id: 'cake', active: false }, { entity: 'items' })
  const state = run(cafe(), open(line('cake')), off)
  // Raising the quantity from 1 to 2 orders one more cake, so it is refused in the same way as a
  // new line.
  for (const more of [add(line('cake')), save(state, [{ ...ticket(state).lines[0], quantity: 2 } as BasketLine])]) {
    expect(refusal(() => run(state, more))).toContain('ITEM_INACTIVE')
  }
  expect(run(state, add(line('coffee'))).tickets).toHaveLength(1)
  expect(run(state, pay(state, 30_000)).sales[0]?.total).toBe(30_000)

  // As part of a set menu, divided between guests, and at a station that goes on with the next dish.
  const table = run(cafe(), open(line('breakfast', 2), line('cake', 2)), send(), off)
  // Two breakfasts and two cakes cost 80_000 + 60_000. The breakfast contains a cake as well, and
  // that part may not stop the payment either.
  expect(run(table, pay(table, 140_000)).sales[0]?.total).toBe(140_000)
  // Moves one of each dish to `n` and merges it back. Both steps write lines with the inactive
  // item again, and must not treat them as new orders.
  const half = { id: 't', newId: 'n', lines: [1, 2].map((n) => ({ lineId: `t:line${n}`, quantity: 1 })) }
  const joined = run(table, command('ticket.split', half), command('ticket.merge', { ids: ['n', 't'], targetId: 't' }))
  expect(run(joined, pay(joined, 140_000)).sales[0]?.total).toBe(140_000)
  // The kitchen already has the cakes, so only the coffee is checked and sent.
  const next = run(table, add(line('coffee')), send())
  expect(dishes(next.kitchenOrders.at(-1)?.lines ?? [])).toEqual([['coffee', 1]])
})

/** Coffee with a choice that has to be made. */
const askForMilk = [
  command(
    'entity.upsert',
    { id: 'milk', name: 'Milk', min: 1, max: 1, options: [{ id: 'oat', name: 'Oat', price: 0 }] },
    { entity: 'modifierGroups' },
  ),
  command('entity.upsert', { id: 'coffee', modifierGroupIds: ['milk'] }, { entity: 'items' }),
]

test.each(['kitchen.send', 'production.send'])(
  'a sent dish that lacks a new required option doesn’t stop the next dishes (%s)',
  (type) => {
    const tell = () => command(type, { ticketId: 't' })
    const start = run(cafe(), command('plugins.enable', { id: 'production' }))
    // The coffee is sent before the milk becomes required, and the cake is added after it. The
    // second send has to check the cake alone.
    const state = run(start, open(line('coffee')), tell(), ...askForMilk, add(line('cake')), tell())
    expect(dishes(state.kitchenOrders.at(-1)?.lines ?? [])).toEqual([['cake', 1]])
    expect(run(state, pay(state, 50_000)).sales[0]?.total).toBe(50_000)
    // Another coffee with a note is a new dish, so the choice of milk is now asked for, both when
    // sending and when paying.
    const more = run(state, add(line('cake'), { ...line('coffee'), note: 'Hot' }))
    expect(refusal(() => run(more, tell()))).toContain('MODIFIER_REQUIRED')
    expect(refusal(() => run(more, pay(more, 100_000)))).toContain('MODIFIER_REQUIRED')

    // With `thirdParty` set on the state, the coffee that was sent earlier isn't excused from the
    // new choice.
    const elsewhere = run({ ...state, thirdParty: true }, add(line('cake')))
    expect(refusal(() => run(elsewhere, tell()))).toContain('MODIFIER_REQUIRED')
    expect(refusal(() => run(elsewhere, pay(elsewhere, 80_000)))).toContain('MODIFIER_REQUIRED')
    // Keeps just the coffee that was sent. Even without a new dish on the ticket, the send is
    // refused in this state.
    const { data } = save(elsewhere, ticket(elsewhere).lines.slice(0, 1))
    const fewer = command('ticket.save', { ...data, voidReason: { reason: 'Left' } })
    expect(refusal(() => run(elsewhere, fewer, tell()))).toContain('MODIFIER_REQUIRED')
    const coffeeOff = command('entity.upsert', { id: 'coffee', active: false }, { entity: 'items' })
    expect(refusal(() => run(elsewhere, coffeeOff, tell()))).toContain('KITCHEN_ITEM_UNAVAILABLE')

    // Another note asks for no new one, also where it is off the menu by now.
    const noted = save(
      state,
      ticket(state).lines.map((row) => ({ ...row, note: 'Later' })),
    )
    const off = ['coffee', 'cake'].map((id) => command('entity.upsert', { id, active: false }, { entity: 'items' }))
    // Each of the two sent dishes is taken back once and ordered once with its new note, which
    // makes four lines.
    expect(dishes(run(state, ...off, noted, tell()).kitchenOrders.at(-1)?.lines ?? [])).toHaveLength(4)
  },
)

// Each row names the price field, the item's terms when the cake is ordered, and the terms
// afterwards. The agreed 27_000 is 10% below the first price of 30_000. Against 60_000 it would be
// 55% below, and against 20_000 it would be above the list price.
test.each([
  ['price', { variablePrice: true }, { variablePrice: false }],
  ['negotiatedPrice', { negotiable: { maxPercent: 20 } }, { price: 60_000 }],
  ['negotiatedPrice', { negotiable: { maxPercent: 20 } }, { price: 20_000 }],
  ['negotiatedPrice', { negotiable: { maxPercent: 20 } }, { negotiable: null }],
])('an ordered dish keeps its %s if its item changes from %j to %j', (key, terms, since) => {
  const change = (more: object) => command('entity.upsert', { id: 'cake', ...more }, { entity: 'items' })
  const promised = { ...line('cake'), [key]: 27_000 }
  const state = run(cafe(), change(terms), open(promised), change(since), add(line('coffee')))
  // The agreed price holds: 27_000 for the cake and 20_000 for the coffee.
  expect(run(state, pay(state, 47_000)).sales[0]?.total).toBe(47_000)
  // The same line as a new order is judged by the present terms, which no longer allow this price.
  expect(refusal(() => run(state, add(promised)))).toContain('PRICE_')
})

test('an order taken offline is accepted with a dish that was switched off meanwhile', () => {
  // This time lies before that of `off`, although the commands with it reach the shop later.
  const before = { at: '2026-03-02T03:00:00.000Z' }
  const off = command('entity.upsert', { id: 'cake', active: false }, { entity: 'items' })
  const dinner = { id: 't', lines: [line('cake'), line('coffee')] }
  // Both commands bring a cake and a coffee. They run after the switch-off, but count as made
  // before it, so the ticket ends with four lines.
  const state = run(cafe(), off, command('ticket.save', dinner, before), command('ticket.lines.add', dinner, before))
  expect(ticket(state).lines).toHaveLength(4)
  expect(run(state, pay(state, 100_000)).sales[0]?.total).toBe(100_000)
  expect(refusal(() => run(state, command('ticket.lines.add', dinner)))).toContain('ITEM_INACTIVE')

  // The cook sees it all, too, also where a choice has to be made since.
  const sizes = [{ id: 'small', name: 'Small', price: 35_000 }]
  // Now the coffee needs a choice of milk and the cake a size, neither of which existed when the
  // order was taken.
  const asking = run(
    state,
    ...askForMilk,
    command('entity.upsert', { id: 'cake', variants: sizes }, { entity: 'items' }),
  )
  // Sends at the earlier time, and collects the lines of all slips, so it doesn't matter how the
  // dishes are spread over them.
  const cooked = (shown: State, type: string) =>
    dishes(run(shown, command(type, { ticketId: 't' }, before)).kitchenOrders.flatMap((slip) => slip.lines))
  const all = [
    ['cake', 2],
    ['coffee', 2],
  ]
  expect(cooked(asking, 'kitchen.send')).toEqual(all)
  expect(cooked(run(asking, command('plugins.enable', { id: 'production' })), 'production.send')).toEqual(all)
  // At the usual time the cake is already off, and it was never sent, so it counts as new for the
  // kitchen.
  expect(refusal(() => run(state, send()))).toContain('KITCHEN_ITEM_UNAVAILABLE')
})

test('a ticket can be paid after its customer, store and order type were switched off', () => {
  const begun = { customerId: 'budi', storeId: 'main', orderTypeId: 'club' }
  const off = (entity: string, id: string) => command('entity.upsert', { id, active: false }, { entity })
  // Hides the cake in a price list without taking it off the menu, so it has to be excused
  // separately from inactive items.
  const happyHour = { id: 'happy', name: 'Happy hour', entries: [{ itemId: 'cake', hidden: true }] }
  const state = run(
    cafe({
      customers: [{ id: 'budi', name: 'Budi' }],
      orderTypes: ['club', 'box'].map((id) => ({ id, name: id, kind: 'dine_in' as const })),
    }),
    command('ticket.save', { id: 't', name: 'Table', lines: [line('cake')], ...begun }),
    command('entity.upsert', happyHour, { entity: 'priceLists' }),
    off('customers', 'budi'),
    off('stores', 'main'),
    off('orderTypes', 'club'),
    off('orderTypes', 'box'),
  )
  // `pay` copies only the lines and marks of a ticket, so the customer, store and order type are
  // added here, as a till would send them.
  const bill = (more: object) => ({ ...pay(state, 50_000), data: { ...pay(state, 50_000).data, ...begun, ...more } })
  // The cake costs 30_000, less than the 50_000 handed over, and the sale keeps the customer,
  // store and order type that the ticket began with.
  expect(run(state, bill({})).sales[0]).toMatchObject({ total: 30_000, ...begun })
  expect(run(state, add(line('coffee'))).tickets[0]?.lines).toHaveLength(2)
  // The ticket began with `club`. Changing to `box` is a new choice, so its being inactive
  // matters.
  expect(refusal(() => run(state, bill({ orderTypeId: 'box' })))).toContain('ORDER_TYPE_INACTIVE')
  // Without the ticket, nothing shows that the sale began while the store was active.
  expect(refusal(() => run(state, bill({ ticketId: null })))).toContain('STORE_INACTIVE')
  // Sold before that, by a till without a network.
  const coffee = { lines: [line('coffee')], payments: [{ methodId: 'cash', amount: 20_000 }] }
  const earlier = command('sale.complete', coffee, { at: '2026-03-02T03:00:00.000Z' })
  expect(run(state, earlier).sales).toHaveLength(1)
  // The split makes a new ticket in an inactive store, which is allowed because its dishes come
  // from an open one.
  const half = { id: 't', newId: 'n', lines: [{ lineId: 't:line1', quantity: 1 }] }
  expect(run(state, add(line('coffee')), command('ticket.split', half)).tickets).toHaveLength(2)
  expect(refusal(() => run(state, add(line('cake'))))).toContain('ITEM_HIDDEN_FOR_PRICE_LIST')
})

test('a ticket keeps discounts that are switched off, and they can’t be deleted while it is open', () => {
  const discounts = ['staff', 'friend'].map((id) => ({ id, name: id, type: 'percent' as const, value: 10 }))
  // One discount is on the cake and the other on the whole ticket, so both places are covered.
  const lines = [{ ...line('cake'), discount: { id: 'friend' } }, line('coffee')]
  const terms = { discount: { id: 'staff' } }
  const opened = run(cafe({ discounts }), command('ticket.save', { id: 't', lines, ...terms }))
  const change = (type: string, data: object) => command(type, { ...data }, { entity: 'discounts' })
  const state = run(opened, ...discounts.map(({ id }) => change('entity.upsert', { id, active: false })))
  // Made before the discounts were switched off, so it may still use them although it arrives
  // later.
  const early = command('ticket.save', { id: 'o', lines, ...terms }, { at: '2026-03-02T03:00:00.000Z' })
  expect(ticket(run(state, early), 'o').lines).toHaveLength(2)
  const bill = pay(state, 50_000)
  // The cake costs 30_000 less 10%, so 27_000. With the coffee that is 47_000, and 10% off the
  // whole gives 42_300.
  expect(run(state, { ...bill, data: { ...bill.data, ...terms } }).sales[0]?.total).toBe(42_300)
  // The open ticket already has a cake with this discount, but further cakes may not start using
  // it again.
  expect(refusal(() => run(state, add({ ...line('cake', 2), discount: { id: 'friend' } })))).toContain(
    'UNKNOWN_DISCOUNT',
  )
  for (const { id } of discounts) {
    expect(refusal(() => run(state, change('entity.delete', { id })))).toContain('open tickets use this discount')
  }
})

test('an ordered dish can be paid after its options were removed, but not ordered again', () => {
  // Saving the group again with fewer ids removes options from it, while one choice stays
  // required.
  const group = (...ids: string[]) => {
    const options = ids.map((id) => ({ id, name: id, price: 3_000 }))
    return { id: 'milk', name: 'Milk', selection: 'single' as const, min: 1, max: 1, options }
  }
  const state = cafe({ modifierGroups: [group('cow', 'oat')] })
  const milky = { ...state, items: state.items.map((row) => ({ ...row, modifierGroupIds: ['milk'] })) }
  // The removed option is used at two levels: on the parts of the set menu and on the menu itself.
  const breakfast = {
    ...line('breakfast'),
    choices: ['coffee', 'cake'].map((id) => pick(id, 'oat')),
    modifierIds: ['oat'],
  }
  const coffee = { ...line('coffee'), modifierIds: ['oat'] }
  const tea = { id: 'tea', name: 'Tea', min: 1, max: 1, choices: [{ itemId: 'coffee' }] }
  const changed = run(
    milky,
    open(coffee, breakfast),
    send(),
    command('entity.upsert', group('cow'), { entity: 'modifierGroups' }),
    command('entity.upsert', { id: 'breakfast', menu: { steps: [tea] } }, { entity: 'items' }),
  )
  // The sum is 20_000 for the coffee and 40_000 for the breakfast, so the removed options add
  // nothing. The receipt still names the coffee and the cake, although the menu now has only a
  // step for tea.
  const [sale] = run(changed, pay(changed, 60_000)).sales
  expect(sale).toMatchObject({
    total: 60_000,
    lines: [{}, { menu: { parts: [{ name: 'coffee' }, { name: 'cake' }] } }],
  })
  // Goes one step further: the item isn't a set menu at all any more, and the ordered one can
  // still be paid.
  const plain = run(changed, command('entity.upsert', { id: 'breakfast', menu: null }, { entity: 'items' }))
  expect(run(plain, pay(plain, 60_000)).sales[0]?.total).toBe(60_000)
  expect(refusal(() => run(changed, add(coffee)))).toContain('UNKNOWN_MODIFIER')
  // Its own modifier is valid here, so the refusal is about the steps, which no longer exist in
  // the menu.
  expect(refusal(() => run(changed, add({ ...breakfast, modifierIds: ['cow'] })))).toContain('UNKNOWN_MENU_STEP')
  const next = run(changed, add({ ...coffee, modifierIds: ['cow'] }), send())
  expect(dishes(next.kitchenOrders.at(-1)?.lines ?? [])).toEqual([['coffee', 1]])
})

const change = (data: object, entity = 'items') => command('entity.upsert', { ...data }, { entity })

test('sent dishes can be paid after they became a set menu, or got options that a set menu asks for', () => {
  // Gives the soup the same steps as the breakfast, so an item that was sold as a single dish
  // suddenly asks for choices.
  const steps = CHOICES.map((step) => ({ ...step, choices: [{ itemId: step.id }] }))
  const options = [{ id: 'hot', name: 'Hot', price: 0 }]
  const state = run(
    cafe({ items: [...cafe().items, item('soup', 10_000)] }),
    open(line('breakfast'), line('soup')),
    send(),
    change({ id: 'soup', menu: { allocation: 'list', steps } }),
    change({ id: 'heat', name: 'Heat', min: 1, options }, 'modifierGroups'),
    change({ id: 'coffee', modifierGroupIds: ['heat'] }),
  )
  // The order has none of the new choices, and still costs 40_000 + 10_000.
  expect(run(state, pay(state, 50_000)).sales[0]?.total).toBe(50_000)
  expect(refusal(() => run(state, send()))).toContain('KITCHEN_NO_CHANGES')
})

test('a ticket with 0.85 kg of fish can be paid after fish is sold by the piece', () => {
  const fish = item('fish', 100_000, { soldByWeight: true })
  const state = run(cafe({ items: [fish] }), open(line('fish', 0.85)), change({ id: 'fish', soldByWeight: false }))
  // 0.85 × 100_000 = 85_000. The weight may not be refused or rounded just because the item now
  // wants whole numbers.
  expect(run(state, pay(state, 85_000)).sales[0]?.total).toBe(85_000)
  expect(refusal(() => run(state, add(line('fish', 0.5))))).toContain('must be a whole number')
})

test('an ordered dish keeps its price after its item got variants', () => {
  const variants = ['small', 'large'].map((id) => ({ id, name: id, price: 35_000 }))
  const sizes = command('entity.upsert', { id: 'cake', variants }, { entity: 'items' })
  const state = run(cafe(), open(line('cake')), send(), sizes)
  // The price stays at 30_000 and doesn't become the 35_000 of the variants.
  expect(run(state, pay(state, 30_000)).sales[0]?.total).toBe(30_000)
  // Pays with stock counted for the item as a whole, and returns the stock level after each
  // movement.
  const paid = (stockByStore: Record<string, number>) => {
    const stock = { trackStock: true, stockByStore }
    const counted = { ...state, items: state.items.map((row) => (row.id === 'cake' ? { ...row, ...stock } : row)) }
    return run(counted, pay(counted, 30_000)).stockMovements.map(({ after }) => after)
  }
  // With nine in stock at the store, the cake without a variant is taken from that number and
  // leaves eight. Without a count for the store there is nothing to reduce, so no movement is
  // written.
  expect([paid({ main: 9 }), paid({})]).toEqual([[8], []])
  expect(refusal(() => run(state, add(line('cake'))))).toContain('VARIANT_REQUIRED')
  // A set menu goes on with it as it is.
  const lunch = run(state, add(line('breakfast')), send())
  expect(dishes(lunch.kitchenOrders.at(-1)?.lines ?? [])).toEqual([
    ['cake', 1],
    ['coffee', 1],
  ])
  expect(dishes(run(state, add(line('coffee')), send()).kitchenOrders.at(-1)?.lines ?? [])).toEqual([['coffee', 1]])
})

test('removing an unsent dish is no void, even if a sent set menu contains the same dish', () => {
  // The kitchen knows a coffee as part of the breakfast, and the separate coffee is still unsent.
  const state = run(cafe(), open(line('breakfast')), send(), add(line('coffee')))
  const [breakfast, coffee] = ticket(state).lines as [BasketLine, BasketLine]
  // Removing the separate coffee leaves the one in the breakfast alone, so nothing that was made
  // is lost.
  expect(run(state, save(state, [breakfast])).voids).toEqual([])
  // The coffee that stays can't stand in for the one in the breakfast, so taking the breakfast off
  // needs a reason.
  expect(refusal(() => run(state, save(state, [coffee])))).toContain('REASON_REQUIRED')
  const sent = run(state, send())
  // The same save as before, but now the kitchen has the separate coffee too, so a reason is
  // needed.
  expect(refusal(() => run(sent, save(sent, [breakfast])))).toContain('REASON_REQUIRED')
})

test('a sale at a till that missed a new note sends nothing to the kitchen', () => {
  const hot = { ...line('coffee', 2), note: 'Hot' }
  const seen = run(cafe(), open(line('coffee', 3)), send())
  // The ticket grows from three coffees to four, two plain and two hot, and the kitchen knows all
  // of them.
  const noted = run(seen, save(seen, [line('coffee', 2), hot]), send())
  const state = run(noted, pay(seen, 60_000))
  // The old copy pays three coffees, of which the ticket has only two without a note, so a hot one
  // has to count as well. 4 - 3 = 1 stays.
  expect(dishes(ticket(state).lines)).toEqual([['coffee', 1]])
  // The three paid coffees were made, so the smaller ticket must not look like a cancellation.
  expect(refusal(() => run(state, send()))).toContain('KITCHEN_NO_CHANGES')
})

test('a sale at a till that missed a new option pays the dish that has it, not an equal newer one', () => {
  const cheese = { id: 'cheese', name: 'Cheese', price: 3_000 }
  const start = run(cafe(), command('entity.upsert', { id: 'cake', modifiers: [cheese] }, { entity: 'items' }))
  const seen = run(start, open(line('cake')))
  const [own] = ticket(seen).lines as [BasketLine]
  // The cake that the till knew gets cheese, and an equal plain cake is added. By its content the
  // sale fits the new cake, but by its id it belongs to the first one.
  const state = run(seen, save(seen, [{ ...own, modifierIds: ['cheese'] }, line('cake')]), pay(seen, 30_000))
  // The line that stays is the second one, so the guests didn't pay for the newer cake.
  expect(ticket(state).lines).toMatchObject([{ id: 't:line2', quantity: 1 }])
  expect(run(state, pay(state, 30_000)).tickets).toEqual([])
})

test('a paid dish isn’t cancelled in the kitchen because of an unsent note', () => {
  const seen = run(cafe(), open(line('coffee', 2)), send())
  const hot = { ...line('coffee', 2), note: 'Hot' }
  // The note Hot is saved but never sent, so the kitchen still has two plain coffees when the sale
  // takes the noted ones off.
  const state = run(seen, save(seen, [hot, line('cake')]), pay(seen, 40_000), send())
  expect(dishes(state.kitchenOrders.at(-1)?.lines ?? [])).toEqual([['cake', 1]])

  // Nor of a note that only the cook knows by now.
  const iced = run(seen, save(seen, [{ ...hot, note: 'Iced' }]), send())
  // Here three versions differ: the till knows plain coffee, the kitchen iced, and the ticket hot.
  // The slip after the payment may still hold the cake alone.
  const changed = run(iced, save(iced, [hot, line('cake')]), pay(seen, 40_000), send())
  expect(dishes(changed.kitchenOrders.at(-1)?.lines ?? [])).toEqual([['cake', 1]])

  // A slip of another make never stands in the way of a payment.
  const kitchenOrders = seen.kitchenOrders.map((slip) => {
    // Replaces the keys with ones that don't have the usual form, so they match no dish on the
    // ticket.
    return { ...slip, snapshot: slip.snapshot.map((row) => ({ ...row, key: 'coffee' })) }
  })
  expect(run({ ...seen, kitchenOrders }, pay(seen, 40_000)).tickets).toEqual([])
})

test('after a sale from an older copy, dishes on a ticket without line ids aren’t sent again', () => {
  const sent = run(cafe(), open(line('coffee', 1)), send())
  const more = run(sent, save(sent, [line('coffee', 1), line('cake', 2)]), send())
  // Takes the ids off the lines after both slips were written, so the sale's line id finds nothing
  // on the ticket.
  const tickets = more.tickets.map((row) => ({ ...row, lines: row.lines.map(({ id: _id, ...rest }) => rest) }))
  const state = run({ ...more, tickets } as typeof more, pay(sent, 20_000))
  expect(dishes(ticket(state).lines)).toEqual([['cake', 2]])
  // The cakes were on the second slip. They have to be recognised by what they are, and the paid
  // coffee must not be cancelled.
  expect(refusal(() => run(state, send()))).toContain('KITCHEN_NO_CHANGES')
})

test('a claim refuses only saves that were made after it', () => {
  const [before, since] = ['2026-03-02T04:05:00.000Z', '2026-03-02T04:10:00.000Z']
  const claim = command('ticket.claim', { id: 't' }, { actor: 'ana', deviceId: 'till-2', at: since })
  const state = run(cafe(), open(line('coffee')), claim)
  // The save arrives after the claim of the other till but carries an earlier time, and that time
  // is what decides.
  const late = { ...save(state, [line('coffee', 2)]), at: before }
  expect(dishes(ticket(run(state, late)).lines)).toEqual([['coffee', 2]])
  expect(refusal(() => run(state, { ...late, at: since }))).toContain('TICKET_CLAIMED')
})

test('a dish that was left out of its order isn’t added after its guests have paid for it', () => {
  const [coffee, cake] = [
    { ...line('coffee'), id: 'a' },
    { ...line('cake'), id: 'b' },
  ]
  const order = command('ticket.lines.add', { id: 't', lines: [coffee, cake] })
  // The till has both dishes on its copy, so its guests pay 20_000 + 30_000.
  const sale = payKnown(run(cafe(), order), 50_000)
  // The shop received the order without the cake, but the sale charges the cake all the same.
  const paid = run(cafe(), { ...order, data: { id: 't', lines: [coffee] } }, sale)
  expect(paid.sales).toMatchObject([{ total: 50_000 }])
  // The cake follows under another ticket id. It must still be recognised as paid, or it would
  // open a new bill for the same guests.
  const rest = { id: 't-2', lines: [cake] }
  expect(refusal(() => run(paid, command('ticket.lines.add', rest)))).toContain('paid or sent back all of this')
})

test('a dish that was removed before its order arrives is removed only once', () => {
  const lines = [{ ...line('coffee', 3), id: 'a' }]
  const order = command('ticket.lines.add', { id: 't', name: 'Table', lines }) as ClientCommand
  const round = add({ ...line('cake'), id: 'b' })
  // Reduces the three coffees to two. The copy in `changedFrom` is the only sign of the third one,
  // as their order hasn't arrived.
  const less = { id: 't', lines: [{ ...lines[0], quantity: 2 }], changedFrom: { lines } }
  // The cake opens the ticket first, without a name, so the order that should have opened it now
  // finds it in use.
  const now = run(cafe(), round, command('ticket.save', less))
  // The ticket is open and the code isn't `TICKET_CLOSED`, so `adaptOrder` adds the order's dishes
  // to those on the ticket instead of moving them to a next order.
  const late = adaptOrder(now, order, 'TICKET_ADD_CONFLICT')
  // One of three coffees was removed, so two remain. Subtracting it again for the adapted order
  // would leave one.
  expect(dishes(ticket(run(now, { ...late, id: 'late' })).lines)).toContainEqual(['coffee', 2])
})

// In the second case `t` comes from a split, and the ticket that it was split from is deleted, so
// in both cases `u` is the only ticket left after the merge.
test.each([
  ['a whole ticket', [open({ ...line('coffee'), id: 'a' })]],
  [
    'a split-off ticket',
    [
      command('ticket.save', { id: 'v', lines: [{ ...line('coffee'), id: 'a' }, line('cake')] }),
      command('ticket.split', { id: 'v', newId: 't', lineIds: ['a'] }),
      command('ticket.delete', { id: 'v', voidReason: { reason: 'Left' } }),
    ],
  ],
])('a late order for %s goes to the remaining ticket after a merge', (_guests, opening) => {
  const other = command('ticket.save', { id: 'u', name: 'Table 8', lines: [{ ...line('cake'), id: 'c' }] })
  const join = command('ticket.merge', { ids: ['u', 't'], targetId: 'u' })
  const joined = run(cafe(), ...opening, other, join)
  const round = add({ ...line('cake'), id: 'b' }) as ClientCommand
  // The merge ended `t`, so the order is refused under the id that its till still uses.
  expect(refusal(() => run(joined, round))).toContain('TICKET_CLOSED')
  // With this code and no open `t`, `adaptOrder` looks up where the ticket was merged to, and
  // turns the order into one that adds its lines to `u`.
  const { tickets } = run(joined, { ...adaptOrder(joined, round, 'TICKET_CLOSED'), id: 'late' })
  // The three lines are the cake of `u`, the coffee that came with the merge and the late cake,
  // and no second ticket is opened.
  expect(tickets.map(({ id, lines }) => [id, lines.length])).toEqual([['u', 3]])
})
