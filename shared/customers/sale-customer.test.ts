/*
 * Checks that a finished sale can pass from one customer to another, and when this is refused. The
 * tests begin with two customers without points, visits or spending, and `run` applies commands in
 * turn to give the next state. The `give` commands rely on a sale `s1` made earlier in the same
 * run, which has no customer unless one is passed in.
 */
import { expect, it } from 'vitest'
import { effectiveSale } from '../receipts/records.ts'
import { findSales } from '../sale/find-sales.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { createCustomerLookup, customerReceipts } from './sale-customer.ts'
import { customerStats } from './search.ts'

const customer = (id: string, points = 0) => ({ id, name: id, active: true, points, visits: 0, totalSpent: 0 })
const state = shop({
  settings: { loyaltyRate: 1 } as State['settings'],
  customers: [customer('sari'), customer('budi')] as unknown as State['customers'],
})
const sale = (overrides = {}) =>
  command('sale.complete', {
    id: 's1',
    lines: [{ itemId: 'coffee', quantity: 4 }],
    payments: [{ methodId: 'cash', amount: 100_000 }],
    ...overrides,
  })
const give = (customerId: string | null, id?: string) =>
  command('sale.setCustomer', { saleId: 's1', customerId, ...(id && { id }) })
const customerFigures = (now: State) =>
  now.customers.map(({ points, visits, totalSpent }) => [points, visits, totalSpent])

it('assigning a sale to another customer moves its points, visit and spending', () => {
  // The sale had no customer, so Sari's points come from the current loyalty rate: 1% of 100,000
  // is 1,000.
  const walkIn = run(state, sale(), give('sari'))
  expect(customerFigures(walkIn)).toEqual([
    [1_000, 1, 100_000],
    [0, 0, 0],
  ])
  const [sari, budi] = walkIn.customers
  // Some of the points were spent meanwhile.
  const spent = { ...walkIn, customers: [{ ...sari, points: 300 }, budi] } as State
  // Sari holds 300 of the 1,000 points that the sale gave her, so 300 are removed and 700 are
  // short. Budi still gets the full 1,000, which are taken from the last change and not reduced by
  // what she spent.
  const moved = run(spent, give('budi'))
  expect(customerFigures(moved)).toEqual([
    [0, 0, 0],
    [1_000, 1, 100_000],
  ])
  expect(moved.saleCustomers?.at(-1)).toMatchObject({
    from: 'sari',
    to: 'budi',
    toName: 'budi',
    points: { earned: 1_000, removed: 300, short: 700 },
  })
  // Null takes the sale from Budi without a new owner. Repeating it is refused, as the current and
  // the requested customer are then both null, and the refusal comes before any figures are
  // changed.
  const none = run(moved, give(null))
  expect(none.sales.map((row) => effectiveSale(none, row).customerId)).toEqual([null])
  expect(refusal(() => run(none, give(null)))).toContain('SALE_CUSTOMER_UNCHANGED')
})

it('a reassigned sale is found and counted only for its new customer', () => {
  const reassigned = run(state, sale({ customerId: 'sari' }), sale({ id: 's2' }), give('budi'))
  const query = { storeId: 'main', role: 'owner', actorId: '' }
  const found = (customer: string) => [
    findSales(reassigned, { ...query, text: customer }).map(({ id }) => id),
    customerReceipts(reassigned, customer).map(({ id }) => id),
    customerStats(reassigned.sales, ({ total }) => total, createCustomerLookup(reassigned)).get(customer),
  ]
  expect(found('budi')).toEqual([['s1'], ['s1'], { count: 1, total: 100_000 }])
  // The stored sale still names Sari, so `customerReceipts` first collects it for her and drops it
  // because the last change names Budi. Her statistics are undefined instead of zeros, since
  // customers without a counted sale get no entry.
  expect(found('sari')).toEqual([[], [], undefined])
})

it('a sale that was refunded or charged to an account can’t get another customer', () => {
  const refund = command('sale.refund', { saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' })
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true }
  const withTab = { ...state, paymentMethods: [...state.paymentMethods, tab] } as State
  const toTab = command('sale.repay', {
    saleId: 's1',
    payments: [{ methodId: 'tab', amount: 100_000 }],
    reason: 'On the tab',
  })
  // Each entry is a starting state and the commands that lock the sale. Refunding one of four
  // coffees is enough.
  const locked = [
    [state, sale(), refund],
    // Budi would owe what Sari had.
    [withTab, sale({ customerId: 'sari' }), toTab],
  ] as const
  for (const [shopNow, ...steps] of locked) {
    expect(refusal(() => run(shopNow, ...steps, give('budi')))).toContain('SALE_CUSTOMER_LOCKED')
  }
})
