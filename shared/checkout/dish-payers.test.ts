/*
 * Runs whole sales and refunds in a test shop to check which payment methods a dish refund goes
 * back to when guests split the bill. Each refund is first planned on the current state, then the
 * planned payments are sent as a command, so a plan that the engine refuses fails the test too.
 * The checks compare amounts by method id. They cover shares named at checkout, shares paid
 * earlier on the open ticket, and a refund forced to a single method.
 */
import { expect, test } from 'vitest'
import { effectiveSale } from '../receipts/records.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, run, shop } from '../testing/shop.ts'
import { receivableBalance } from '../value/ledger.ts'
import { AS_PAID, canRefundBy, planRefund } from './way-back.ts'

const METHODS = (['cash', 'card', 'account'] as const).map(
  (type): PaymentMethod => ({ id: type, name: type, type, active: true }),
)
const items = [item('soup', 30_000), item('beer', 20_000), item('rice', 45_000)]
const lines = [
  { id: 'a', itemId: 'soup', quantity: 1 },
  { id: 'b', itemId: 'beer', quantity: 2 },
  { id: 'c', itemId: 'rice', quantity: 1 },
]
/**
 * Takes the number of the sale line: 1 is the soup, 2 the beers, 3 the rice. The ids a, b and c
 * belong to the lines as sent.
 */
const dish = (lineId: number, quantity = 1) => ({ lineId, quantity })

const saleOf = (state: State) => effectiveSale(state, state.sales[0] as SaleRow)

/** Refunds some dishes. `ways` has the amounts by method. */
function refundedMethods(state: State, goods: ReturnType<typeof dish>[], way = AS_PAID) {
  const { payments, rows } = planRefund(state, saleOf(state), { lines: goods, way, at: NOON })
  const after = run(state, command('sale.refund', { saleId: 's', lines: goods, payments, reason: 'Cold' }))
  // Keyed by method id, so two rows of one method would keep only the last amount, not their sum.
  return { after, ways: Object.fromEntries(rows.map((paid) => [paid.methodId, paid.amount])) }
}

/** Anna charges the soup and a beer to her room, Budi pays a beer by card, and the rest is paid in cash. */
function divided(): State {
  // The sale totals 30,000 + 2 × 20,000 + 45,000 = 115,000. The cash row names no dishes, so it
  // stands for what the others left over: the rice.
  const payments = [
    { methodId: 'account', accountId: 'room', amount: 50_000, part: { lineShares: [dish(1), dish(2)] } },
    { methodId: 'card', amount: 20_000, part: { label: 'Budi', lineShares: [dish(2)] } },
    { methodId: 'cash', amount: 45_000 },
  ]
  const open = command('account.open', { id: 'room', kind: 'folio', label: 'Room' })
  return run(shop({ items, paymentMethods: METHODS }), open, command('sale.complete', { id: 's', lines, payments }))
}

test.each<[what: string, goods: ReturnType<typeof dish>[], ways: object]>([
  ['a soup', [dish(1)], { account: 30_000 }],
  ['a dish that no guest named', [dish(3)], { cash: 45_000 }],
  ['one of two guests’ beers', [dish(2)], { account: 10_000, card: 10_000 }],
  ['the whole sale', [dish(1), dish(2, 2), dish(3)], { account: 50_000, card: 20_000, cash: 45_000 }],
])('the refund of %s uses the methods that paid for it', (_what, goods, ways) => {
  expect(refundedMethods(divided(), goods).ways).toEqual(ways)
})

test('refunds of all dishes one by one return to each guest the amount paid', () => {
  let state = divided()
  const total: Record<string, number> = {}
  // Each beer refund of 20,000 splits evenly between its two payers. The room thus gets 10,000 +
  // 30,000 + 10,000 and the card 2 × 10,000.
  for (const goods of [dish(2), dish(1), dish(2), dish(3)]) {
    const { after, ways } = refundedMethods(state, [goods])
    // The next refund must see this one, or the second beer would be planned as if it were the
    // first.
    state = after
    for (const [way, amount] of Object.entries(ways)) total[way] = (total[way] ?? 0) + Number(amount)
  }
  expect(total).toEqual({ account: 50_000, card: 20_000, cash: 45_000 })
  expect(receivableBalance(state, 'room')).toBe(0)
})

test('a refund to a room alone is possible up to the amount charged to the room', () => {
  const state = divided()
  expect(refundedMethods(state, [dish(3)], 'account').ways).toEqual({ account: 45_000 })
  const isOpen = (goods: ReturnType<typeof dish>[]) =>
    canRefundBy(state, saleOf(state), { lines: goods, way: 'account', at: NOON }, false)
  // The room was charged 50,000: the rice at 45,000 fits, but soup and rice at 75,000 don't.
  expect([isOpen([dish(3)]), isOpen([dish(1), dish(3)])]).toEqual([true, false])
})

test('a dish that a guest paid on the open ticket is refunded by the same method', () => {
  const pay = (methodId: string, lineId: string, amount: number) =>
    command('ticket.pay', { ticketId: 't', methodId, amount, lineShares: [{ lineId, quantity: 1 }] })
  const cash = { ticketId: 't', payments: [{ methodId: 'cash', amount: 65_000 }] }
  // Both shares are paid before the sale completes, and the cash covers the remaining 115,000 -
  // 50,000 = 65,000.
  const state = run(
    shop({ items, paymentMethods: METHODS }),
    command('ticket.save', { id: 't', name: 'Table 1', lines }),
    ...[pay('card', 'a', 30_000), pay('card', 'b', 20_000), command('sale.complete', { id: 's', lines, ...cash })],
  )
  expect(refundedMethods(state, [dish(1)]).ways).toEqual({ card: 30_000 })
  expect(refundedMethods(state, [dish(3)]).ways).toEqual({ cash: 45_000 })
})
