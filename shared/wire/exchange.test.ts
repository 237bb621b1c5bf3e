/*
 * Checks that a till prices a basket as the server it pulled from would. The same shop state goes
 * through readPull under two tags, one of our own server and one of a third party, so any
 * difference in price comes from how the pulled state is marked.
 */
import { expect, test } from 'vitest'
import { calculateSale } from '../sale/basket.ts'
import { DEFAULT_ORDER_TYPES } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { item, NOON, refusal, shop } from '../testing/shop.ts'
import { openTotal } from '../tickets/open-total.ts'
import { ticketDue } from '../tickets/payments.ts'
import { readPull } from './exchange.ts'

/**
 * The tag starts with the shop's id and a dot, so readPull keeps the id and doesn't set
 * `thirdParty`.
 */
const pullFromOwnServer = (state: object) => readPull({ state, shop: 'warung', etag: 'warung.1' }).state
/**
 * This tag lacks the shop's id, so the state is marked as third-party although `shop` is the same.
 */
const pullFromThirdParty = (state: object) => readPull({ state, shop: 'warung', etag: '1' }).state

test('a till adds defaults for lists that an older server doesn’t send', () => {
  const { promotions, modifierGroups, voids, audit, kitchenOrders, receiptRequests, staffConfig, ...older } = shop()
  expect(pullFromOwnServer(older)).toEqual(shop())
})

const lines = [{ id: 't1:line1', itemId: 'coffee', quantity: 1 }]
const table = { id: 't1', lines, orderTypeId: 'dine_in' }
/**
 * The fee explains the split ticket's totals: 25,000 without it, and 25,000 + 3,000 = 28,000 with
 * it.
 */
const withFee = DEFAULT_ORDER_TYPES.map((type) => ({ ...type, fee: { name: 'Cover', amount: 3_000, pb1: true } }))
/**
 * At 10 percent, this tax adds 2,500 to the coffee, which gives 27,500 where the exemption isn't
 * applied.
 */
const pb1 = { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' as const }

// Otherwise such a server refuses the sale after the guests have paid.
test.each<[string, Partial<State>, own: string, thirdParty: string]>([
  [
    'an ordered dish that was switched off',
    { items: [item('coffee', 25_000, { active: false })], tickets: [table] },
    'passed: 25000',
    'ITEM_INACTIVE: data.lines[0]: item "coffee" is inactive',
  ],
  [
    'a split ticket with a fee',
    { orderTypes: withFee, tickets: [{ ...table, feeWith: 't2' }] },
    'passed: 25000',
    'passed: 28000',
  ],
  [
    'exempt goods with a restaurant tax',
    { items: [item('coffee', 25_000, { taxIds: ['pb1'], taxClass: 'exempt' })], taxes: [pb1] },
    'passed: 25000',
    'passed: 27500',
  ],
])('a till computes the same price as its server for %s', (_case, overrides, own, thirdParty) => {
  const state = shop(overrides)
  const priceAt = (pulled: State | null) => {
    const { tickets = [], orderTypes } = pulled ?? {}
    const payload = { lines, ticketId: tickets[0]?.id, ...(orderTypes && { orderTypeId: 'dine_in' }) }
    // Totals and refusals both become text, so one comparison covers either outcome.
    return refusal(() => pulled && calculateSale(pulled, payload).total)
  }
  expect([pullFromOwnServer(state), pullFromThirdParty(state)].map(priceAt)).toEqual([own, thirdParty])
})

test('the total of a table includes a dish that was switched off, also with a third-party server', () => {
  // The same dish and server make calculateSale refuse in the table above, yet both totals here
  // must still count its 25,000.
  const state = pullFromThirdParty(shop({ items: [item('coffee', 25_000, { active: false })], tickets: [table] }))
  // Without it, no refused payment of the table could be sent again.
  expect(state && [openTotal(state, table, 'main', NOON), ticketDue(state, 't1')?.due]).toEqual([25_000, 25_000])
})
