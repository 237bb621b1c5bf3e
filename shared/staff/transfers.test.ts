/*
 * Takes transfers of beer from `main` to `ubud` through their steps and checks stock, cost,
 * approval and refusals. `ana` asks and receives, `mia` approves and cancels, and `budi` ships.
 * The helpers share the transfer id `t`, so chaining them in one `run` moves the same transfer on
 * from step to step. The sample shop starts with 12 beers in `main` and none in `ubud`.
 */
import { expect, test } from 'vitest'
import { costOf } from '../stock/average-cost.ts'
import { refusal, run } from '../testing/shop.ts'
import { photo, staffCommand, stockIn, stockRoom } from '../testing/stock-room.ts'

const beer = (quantity: number) => [{ itemId: 'beer', quantity }]
/**
 * Asks for all 12 beers that `main` has, so a later step can use up the stock exactly.
 */
const asks = (overrides: object = {}, actor = 'ana') =>
  staffCommand(actor, 'staff.transfer.request', {
    id: 't',
    storeId: 'ubud',
    sourceStoreId: 'main',
    lines: beer(12),
    ...overrides,
  })
const approves = (overrides: object = {}) => staffCommand('mia', 'staff.transfer.approve', { id: 't', ...overrides })
const shipsBeer = (quantity: number, overrides: object = {}) =>
  staffCommand('budi', 'staff.transfer.ship', { id: 't', storeId: 'main', lines: beer(quantity), ...overrides })
const receives = (quantity: number, overrides: object = {}) =>
  staffCommand('ana', 'staff.transfer.receive', {
    id: 't',
    storeId: 'ubud',
    lines: beer(quantity),
    photos: [photo()],
    ...overrides,
  })
const cancels = staffCommand('mia', 'staff.transfer.cancel', { id: 't' })

test('receiving fewer goods than were sent records the difference of a transfer', () => {
  const average = { ...stockRoom().settings, costing: 'average' as const }
  const start = stockRoom({ settings: average, stockCosts: { beer: { main: { _: 25_000 } } } })
  const sent = run(start, asks(), approves(), shipsBeer(12))
  // While the goods are on their way, neither shop counts them.
  expect([stockIn(sent, 'beer'), stockIn(sent, 'beer', 'ubud')]).toEqual([0, 0])
  const state = run(sent, receives(11))
  // The missing beer isn't booked back to `main`. It shows up as the difference 11 − 12 = −1.
  expect([stockIn(state, 'beer'), stockIn(state, 'beer', 'ubud')]).toEqual([0, 11])
  expect(state.staffTransfers[0]).toMatchObject({
    status: 'received',
    discrepancy: true,
    variance: [{ itemId: 'beer', requested: 12, approved: 12, shipped: 12, received: 11, difference: -1 }],
  })
  // They are worth what they cost where they came from.
  expect(costOf(state, state.items[0]!, 'ubud').unitCost).toBe(25_000)
  // The cost in `main` is changed to 60,000 after shipping. The cancelled goods still return at
  // the 25,000 they left with, and as `main` has no beer left, that is also its new average.
  const cancelled = run({ ...sent, stockCosts: { beer: { main: { _: 60_000 } } } }, cancels)
  expect(costOf(cancelled, cancelled.items[0]!, 'main').unitCost).toBe(25_000)
})

test('cancelling a sent transfer returns its goods, also if their stock isn’t tracked any more', () => {
  const uncounted = staffCommand('owner', 'entity.upsert', { id: 'beer', trackStock: false })
  // 12 beers minus 5 shipped plus 5 returned gives 12 again, although tracking was switched off in
  // between. It must still be off afterwards.
  const state = run(stockRoom(), asks(), approves(), shipsBeer(5), { ...uncounted, entity: 'items' }, cancels)
  expect([stockIn(state, 'beer'), state.items[0]?.trackStock]).toEqual([12, false])
})

test('a replenishment needs no approval if the manager of the sending store requests it', () => {
  const replenish = { origin: 'replenish', basis: '14 days' }
  // The same request is approved or not depending on who sends it: `mia` and the deployment owner
  // manage the source `main`, `ana` doesn't.
  const asked = (actor: string) => run(stockRoom(), asks(replenish, actor)).staffTransfers[0]
  expect(asked('mia')).toMatchObject({ status: 'approved', approvedBy: 'mia', basis: '14 days' })
  expect(asked('deployment-owner')).toMatchObject({ status: 'approved', author: { role: 'owner' } })
  expect(asked('ana')).toMatchObject({ status: 'requested', approvedBy: null })
  // With approval switched off, even a plain request by `ana` is approved, and `auto` stands in
  // for the approver.
  const free = staffCommand('mia', 'staff.config.update', { settings: { transfersRequireApproval: false } })
  expect(run(stockRoom(), free, asks()).staffTransfers[0]).toMatchObject({ status: 'approved', approvedBy: 'auto' })
})

test('a manager can approve less than was requested, but neither more nor nothing', () => {
  // The request is for 12, so 8 passes, 13 is too many, and 0 leaves nothing to send.
  const approved = (quantity: number) => run(stockRoom(), asks(), approves({ lines: beer(quantity) }))
  expect(approved(8).staffTransfers[0]?.approvedLines[0]?.quantity).toBe(8)
  expect(refusal(() => approved(13))).toContain('APPROVAL_EXCEEDS_REQUEST')
  expect(refusal(() => approved(0))).toContain('EMPTY_APPROVAL')
})

/**
 * Once `ubud` has a route, it can request from the listed `depot` only, so asking `main` is
 * refused.
 */
const route = staffCommand('mia', 'staff.config.update', {
  settings: { transferRoutes: [{ requesterStoreId: 'ubud', sourceStoreId: 'depot' }] },
})
// The second shipment is refused because the first one moved the status on from `approved`.
// Shipping 13 fails on the stock of 12.
test.each<[string, object[], string]>([
  ['the receiving store as source', [asks({ sourceStoreId: 'ubud' })], 'SAME_STORE'],
  ['the basis of a replenishment if it isn’t one', [asks({ basis: 'x' })], 'INVALID_TRANSFER'],
  ['a shipment without approval', [asks(), shipsBeer(1)], 'TRANSFER_NOT_APPROVED'],
  ['a second shipment', [asks(), approves(), shipsBeer(1), shipsBeer(1)], 'TRANSFER_NOT_APPROVED'],
  ['a shipment above the stock', [asks(), approves(), shipsBeer(13)], 'INSUFFICIENT_STOCK'],
  ['an empty shipment', [asks(), approves(), shipsBeer(0)], 'EMPTY_SHIPMENT'],
  ['a shipment from another store', [asks(), approves(), shipsBeer(1, { storeId: 'ubud' })], 'TRANSFER_OTHER_STORE'],
  ['cancellation after it was received', [asks(), approves(), shipsBeer(1), receives(1), cancels], 'TRANSFER_FINAL'],
  ['a source store that the routes don’t allow', [route, asks()], 'TRANSFER_ROUTE_DENIED'],
])('a transfer refuses %s', (_what, records, code) => {
  expect(refusal(() => run(stockRoom(), ...records))).toContain(code)
})
