/*
 * Runs deliveries through whole chains of commands: an order is placed, announced, counted by
 * staff and then approved or rejected. The builders below give each command working defaults, and
 * a test overrides just the field it is about. Their ids fit together, with order po announced as
 * exp and counted as in, so the commands of one chain must run in that order. The assertions then
 * compare stock, order status, expected deliveries and tasks.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { costOf } from '../stock/average-cost.ts'
import type { PurchaseOrder, PurchaseReceipt } from '../stock/document-rows.ts'
import { refusal, run } from '../testing/shop.ts'
import { approveDocument, photo, staffCommand, stockIn, stockRoom } from '../testing/stock-room.ts'
import { personalTasks } from './open-work.ts'

const beer = (quantity: number) => [{ itemId: 'beer', quantity }]
/**
 * Two crates of 12 make 24 bottles. At 300,000 a crate, one bottle costs 25,000.
 */
const order = (overrides: object = {}) =>
  staffCommand('owner', 'document.save', {
    id: 'po',
    type: 'purchase_order',
    status: 'ordered',
    storeId: 'main',
    supplierId: 'agung',
    reference: 'PO-7',
    lines: [{ itemId: 'beer', quantity: 2, unitFactor: 12, unitName: 'Crate', cost: 300_000 }],
    ...overrides,
  })
const announces = (overrides: object = {}) =>
  staffCommand('mia', 'staff.delivery.expect', { id: 'exp', storeId: 'main', purchaseId: 'po', ...overrides })
/**
 * Counts are given in single bottles, while the order is in crates, so beer(12) stands for one
 * crate.
 */
const receives = (lines: object[], overrides: object = {}) =>
  staffCommand('budi', 'staff.delivery.submit', {
    id: 'in',
    storeId: 'main',
    source: 'expected',
    expectedId: 'exp',
    lines,
    photos: [photo()],
    ...overrides,
  })
/**
 * The default expectedId stays in the command, but submitDelivery reads it only when the source is
 * expected.
 */
const free = (lines: object[], overrides: object = {}) =>
  receives(lines, { source: 'free', origin: 'supplier', ...overrides })
const orderOf = (state: State) => state.documents.find(({ id }) => id === 'po') as PurchaseOrder

// Counts 12 of the 24 ordered bottles first, then the other 12, with an item outside the order and
// a damage report on the way.
test('approving a delivery receives it for its purchase order, and expects the rest again', () => {
  const broken = { type: 'damaged', quantity: 2, note: 'Two bottles', photos: [photo('B')] }
  const average = { ...stockRoom().settings, costing: 'average' as const }
  const counted = run(
    stockRoom({ settings: average }),
    order(),
    announces(),
    receives([...beer(12), { itemId: 'rice', quantity: 1 }], { anomalies: [broken] }),
  )
  // Staff must not learn the ordered quantity, so the exact match also proves that the line
  // carries none.
  expect(counted.staffExpectedDeliveries[0]?.lines).toEqual([
    { itemId: 'beer', variantId: null, name: 'beer', variantName: null, sku: '' },
  ])
  // The command names no supplier and no reference: Agung comes from the supplier's row and PO-7
  // from the order.
  expect(counted.tasks[0]).toMatchObject({
    title: 'Reception · Agung · PO-7',
    status: 'completed',
    completedBy: 'budi',
  })
  // Submitting a count leaves the stock alone. Only the approval below books it.
  expect(stockIn(counted, 'beer')).toBe(12)

  const state = run(counted, approveDocument('in', 9))
  // Beer goes from 12 to 24, so the two damaged bottles are not taken off. The rice was never
  // ordered and is still booked.
  expect([stockIn(state, 'beer'), stockIn(state, 'rice')]).toEqual([24, 6])
  expect(orderOf(state)).toMatchObject({ status: 'partial', deliveries: ['rc-in'] })
  const receipt = state.documents.find(({ id }) => id === 'rc-in') as PurchaseReceipt
  // One of the two crates has arrived, so one crate price is owed.
  expect(receipt.payable).toBe(300_000)
  // The 12 new bottles cost 25,000 each and the 12 in stock 20,000, which averages to 22,500.
  expect(costOf(state, state.items[0]!, 'main').unitCost).toBe(22_500)
  // The order has one delivery by now, so the next one gets number 2.
  expect(state.staffExpectedDeliveries[1]).toMatchObject({ id: 'exp-2', status: 'expected', deliveryOf: 'exp' })
  expect(state.tasks[1]).toMatchObject({ id: 'exp-2', status: 'pending' })

  const completed = run(
    state,
    receives(beer(12), { id: 'in2', expectedId: 'exp-2', photos: [photo('C')] }),
    approveDocument('in2', 9),
  )
  // 12 and 12 make the 24 ordered. Nothing is awaited any more, so no third delivery is announced.
  expect(orderOf(completed).status).toBe('received')
  expect(completed.staffExpectedDeliveries).toHaveLength(2)
})

test('a delivery by size completes a purchase order that names no sizes', () => {
  // Starts the shirts at zero, so the 6 checked at the end come from this delivery alone.
  const items = stockRoom().items.map((item) => (item.id === 'shirt' ? { ...item, stockByStore: { main: 0 } } : item))
  const lines = ['s', 'm'].map((variantId) => ({ itemId: 'shirt', variantId, quantity: 3 }))
  const open = order({ lines: [{ itemId: 'shirt', quantity: 6, cost: 40_000 }] })
  // The order asks for 6 shirts without a size. Three of s and three of m add up to it.
  const state = run(stockRoom({ items }), open, announces(), receives(lines), approveDocument('in', 9))
  expect([stockIn(state, 'shirt'), orderOf(state).status]).toEqual([6, 'received'])
})

test('an announced delivery can be approved after an item stopped tracking its stock', () => {
  const edit = { ...staffCommand('owner', 'entity.upsert', { id: 'beer', trackStock: false }), entity: 'items' }
  const ordered = run(stockRoom(), order(), announces(), edit, receives(beer(24)), approveDocument('in', 9))
  // All 24 bottles count towards the order, yet the stock stays at 12 because beer is no longer
  // tracked.
  expect([stockIn(ordered, 'beer'), orderOf(ordered).status]).toEqual([12, 'received'])
  const lines = [{ itemId: 'beer' }, { itemId: 'rice' }]
  const counted = receives([...beer(24), { itemId: 'rice', quantity: 1 }])
  const promised = run(stockRoom(), announces({ purchaseId: null, lines }), edit, counted, approveDocument('in', 9))
  // Without an order the announced lines alone let the untracked beer through. The rice is still
  // tracked and gains one.
  expect([stockIn(promised, 'beer'), stockIn(promised, 'rice')]).toEqual([12, 6])
})

test('counting a delivery is no open task once its purchase order is received or cancelled', () => {
  const state = run(stockRoom(), order(), announces())
  // Keeps the default line of two crates, so this receipt covers the whole order.
  const receipt = order({ id: 'rc', type: 'purchase_receipt', status: 'received', purchaseId: 'po' })
  const states = [state, run(state, receipt), run(state, order({ status: 'cancelled' }))]
  expect(states.map((each) => personalTasks(each, 'budi', 'main').length)).toEqual([1, 0, 0])
  const assigns = staffCommand('mia', 'task.save', { id: 'exp', assignedTo: 'budi' })
  const removes = { ...staffCommand('owner', 'entity.delete', { id: 'budi' }), entity: 'staff' }
  // Deleting budi is blocked only while the task assigned to him still counts as open, which
  // follows the state of the order.
  const removals = states.map((each) => refusal(() => run(each, assigns, removes)).startsWith('DELETE_BLOCKED'))
  expect(removals).toEqual([true, false, false])
})

test('a rejected delivery is expected again, with its task', () => {
  const no = approveDocument('in', 9, { decision: 'reject', note: 'Count again' })
  const state = run(stockRoom(), order(), announces(), receives(beer(12)), no)
  // Clearing receiptDocumentId along with the status breaks the link to the rejected count.
  expect(state.staffExpectedDeliveries[0]).toMatchObject({ status: 'expected', receiptDocumentId: null })
  expect(state.tasks[0]).toMatchObject({ status: 'pending', completedBy: null })
  // Here the text from refusal starts with "passed" when the commands go through, so a new count
  // under another id is accepted.
  expect(refusal(() => run(state, receives(beer(12), { id: 'again' })))).toMatch(/^passed/)
})

// The crate cases follow from the order of 2 crates of 12. 48 bottles are 4 crates, above the
// limit of 3. 18 bottles are one and a half crates. 40 bottles are 3.33 crates, which has no exact
// decimal, and that is reported before the excess. The damage case has a photo of the delivery,
// but the problem needs its own.
test.each<[string, object[], string]>([
  [
    'more than 1.5 times the ordered quantity',
    [order(), announces(), receives(beer(48)), approveDocument('in', 9)],
    'RECEIPT_EXCEEDS_ORDER',
  ],
  ['a part of a crate', [order(), announces(), receives(beer(18)), approveDocument('in', 9)], 'INVALID_QUANTITY'],
  [
    'a quantity that can’t be expressed in crates',
    [order(), announces(), receives(beer(40)), approveDocument('in', 9)],
    'UNIT_PRECISION',
  ],
  [
    'a second report of the same delivery',
    [order(), announces(), receives(beer(12)), receives(beer(12), { id: 'b' })],
    'DELIVERY_UNAVAILABLE',
  ],
  [
    'an announcement of an order that is still a draft',
    [order({ status: 'draft' }), announces()],
    'PURCHASE_NOT_ORDERED',
  ],
  ['an announcement with lines of its own beside its order', [order(), announces({ lines: beer(1) })], 'INVALID_LINE'],
  ['a delivery without a photo', [free(beer(1), { photos: [] })], 'PHOTO_REQUIRED'],
  ['damage without a photo', [free(beer(1), { anomalies: [{ type: 'damaged' }] })], 'PHOTO_REQUIRED'],
  ['an empty delivery', [free([])], 'EMPTY_DELIVERY'],
  ['an unknown origin', [free(beer(1), { origin: 'moon' })], 'INVALID_ENUM'],
])('receiving goods refuses %s', (_what, records, code) => {
  // Checks the code and not just that something failed, so a refusal for another reason doesn't
  // pass.
  expect(refusal(() => run(stockRoom(), ...records))).toContain(code)
})
