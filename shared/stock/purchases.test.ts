/*
 * Runs purchase orders, deliveries, supplier invoices and payments as commands against a small
 * shop, and checks the resulting documents, stock and costs. The helpers build commands with valid
 * defaults, and each test overrides just the fields it is about. Commands run in the order given,
 * so earlier ones set the scene for the last. Several tests continue from an intermediate state in
 * two directions, which relies on a run leaving its starting state unchanged.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import type { PurchaseOrder, PurchaseReceipt, SupplierInvoice } from './document-rows.ts'
import { stockOf } from './ledger.ts'
import { purchaseRemaining } from './purchase-orders.ts'

/**
 * The second store and supplier are there to provoke mismatches. Rice is sold by weight, so it can
 * be bought in fractions.
 */
const start = shop({
  stores: [
    { id: 'main', name: 'Main' },
    { id: 'annex', name: 'Annex' },
  ],
  suppliers: ['agung', 'beras'].map((id) => ({ id, name: id })),
  items: ['A', 'B', 'rice'].map((id) => item(id, 1000, { trackStock: true, soldByWeight: id === 'rice' })),
})

const save = (id: string, data: object) => command('document.save', { id, ...data })
/**
 * The id is fixed, so a second call in a run edits the same order instead of adding one.
 */
const order = (data: object = {}, lines: object[] = [{ itemId: 'A', quantity: 10, cost: 10_000 }]) =>
  save('po', { type: 'purchase_order', status: 'ordered', supplierId: 'agung', lines, ...data })
const receive = (id: string, lines: object[], data: object = {}) =>
  save(id, { type: 'purchase_receipt', status: 'received', purchaseId: 'po', lines, ...data })
/**
 * Names no price, so that a delivery takes the 10,000 of the order.
 */
const line = (quantity: number, damaged = 0, overrides: object = {}) => ({
  itemId: 'A',
  quantity,
  damaged,
  ...overrides,
})
const findDocument = <Row>(state: State, id: string) => state.documents.find((document) => document.id === id) as Row
/**
 * Keeps the code in front of the colon. Commands that are accepted give 'passed', which the tables
 * below use as an expected result.
 */
const refusalCode = (...records: object[]) => refusal(() => run(start, ...records)).split(':')[0]

test('a purchase order can be received in parts until nothing remains, damaged goods included', () => {
  // Of 10 ordered pieces 6 arrive intact and 1 damaged, which leaves 3.
  const partly = run(start, order(), receive('r1', [line(6, 1)]))
  expect(findDocument(partly, 'po')).toMatchObject({ status: 'partial', deliveries: ['r1'], final: false })
  expect(purchaseRemaining(findDocument(partly, 'po'))).toMatchObject([
    { ordered: 10, received: 6, damaged: 1, remaining: 3 },
  ])
  // The damaged piece counts for the order but is not in the stock.
  expect(partly.items[0]?.stockByStore).toEqual({ main: 6 })
  expect(partly.stockMovements).toMatchObject([{ type: 'purchase_receipt', unitCost: 10_000, value: 60_000 }])

  // Saving a note keeps the status that the deliveries set.
  const noted = run(partly, save('po', { note: 'call first' }), save('po', { status: 'ordered', reference: 'PO-1' }))
  expect(findDocument(noted, 'po')).toMatchObject({ status: 'partial', note: 'call first', reference: 'PO-1' })

  // The 3 pieces complete the order: 6 + 1 + 3 = 10.
  const whole = run(noted, receive('r2', [line(3)]))
  expect(findDocument(whole, 'po')).toMatchObject({ status: 'received', final: true, deliveries: ['r1', 'r2'] })
  expect(refusal(() => run(whole, receive('r3', [line(1)])))).toMatch(/^PURCHASE_FINAL/)

  // Continues from the state before the second delivery, where 3 pieces are still open. The key
  // 'A:' ends with a colon because the line has no variant.
  const closed = run(noted, save('po', { status: 'closed', closeReason: 'sold out' }))
  expect(findDocument<PurchaseOrder>(closed, 'po').notDelivered).toEqual({ 'A:': 3 })
  expect(purchaseRemaining(findDocument(closed, 'po'))).toMatchObject([{ notDelivered: 3, remaining: 0 }])
})

test('a purchase order can be closed by a command that repeats all its fields', () => {
  const state = run(start, order({ note: 'x' }), receive('r1', [line(1)]))
  // Fields that the program sets itself are left out of the repeated command; the rest is sent
  // back as it was stored.
  const engineKeys = 'deliveries progress notDelivered stockApplied final createdAt updatedAt actor deviceId orderedAt'
  const sent = Object.entries(findDocument<PurchaseOrder>(state, 'po')).filter(
    ([key]) => !engineKeys.split(' ').includes(key),
  )
  // The repeated lines must count as unchanged, or the locked order would refuse to close.
  const closed = run(state, save('po', { ...Object.fromEntries(sent), status: 'closed', closeReason: 'late' }))
  expect(findDocument(closed, 'po')).toMatchObject({ status: 'closed', closeReason: 'late', stockApplied: true })
})

test('a placed purchase order refuses changes of its lines, and deliveries above 150 % of its quantity', () => {
  // Leaves the order partial, with 7 of its 10 pieces accounted for.
  const live = [order(), receive('r1', [line(6, 1)])] as const
  // Each case holds the expected code and the commands to run. The last four test the limit of 15
  // pieces: 16 at once and 7 + 9 are too many, while 7 + 8 and 15 at once are just allowed.
  const cases: ReadonlyArray<readonly [string, ...object[]]> = [
    ['PURCHASE_SUPPLIER_REQUIRED', order({ supplierId: null })],
    ['PURCHASE_NOT_ORDERED', order({ status: 'closed' })],
    ['INVALID_ENUM', order({ status: 'received' })],
    [
      'PURCHASE_LINES_LOCKED',
      order(),
      order(
        {},
        [line(9)].map(({ damaged, ...rest }) => rest),
      ),
    ],
    ['PURCHASE_LINES_LOCKED', order(), save('po', { supplierId: 'beras' })],
    ['PURCHASE_ALREADY_ORDERED', order(), save('po', { status: 'draft' })],
    ['INVALID_ENUM', ...live, save('po', { status: 'partial' })],
    ['PURCHASE_HAS_DELIVERIES', ...live, save('po', { status: 'cancelled' })],
    ['UNKNOWN_FIELD', order({}, [line(1, 1)])],
    ['UNKNOWN_PURCHASE', receive('r', [line(1)])],
    ['PURCHASE_NOT_ORDERED', order({ status: 'quote' }), receive('r', [line(1)])],
    ['PURCHASE_STORE_MISMATCH', order(), receive('r', [line(1)], { storeId: 'annex' })],
    ['PURCHASE_SUPPLIER_MISMATCH', order(), receive('r', [line(1)], { supplierId: 'beras' })],
    ['UNKNOWN_PURCHASE_LINE', order(), receive('r', [{ itemId: 'B', quantity: 1 }])],
    ['INVALID_QUANTITY', order(), receive('r', [line(0)])],
    ['RECEIPT_EXCEEDS_ORDER', order(), receive('r', [line(16)])],
    ['RECEIPT_EXCEEDS_ORDER', ...live, receive('r', [line(9)])],
    ['passed', ...live, receive('r', [line(8)])],
    ['passed', order(), receive('r', [line(15)])],
  ]
  // The last command serves as the message, to show which case failed.
  for (const [expected, ...records] of cases)
    expect(refusalCode(...records), JSON.stringify(records.at(-1))).toBe(expected)
})

test('an order can be received after its goods got variants, or stopped tracking their stock', () => {
  const edit = (id: string, fields: object) => command('entity.upsert', { id, ...fields }, { entity: 'items' })
  // A single variant, so there is no doubt about where goods ordered without one belong.
  const variants = [{ id: 'red', name: 'Red', price: 1000 }]
  const changes = [edit('A', { variants }), edit('B', { trackStock: false })]
  const lines = ['A', 'B'].map((itemId) => ({ itemId, quantity: 2 }))
  // The items change between order and delivery, which is why both edits stand between these two
  // commands.
  const state = run(start, order({}, lines), ...changes, receive('r', lines))
  expect(findDocument(state, 'po')).toMatchObject({ status: 'received' })
  // B no longer tracks its stock and yields no movement, yet its line counts as delivered, so the
  // order is complete.
  expect(state.stockMovements).toMatchObject([{ itemId: 'A', variantId: 'red', after: 2 }])
})

test('received cartons enter the stock as single pieces, at the cost of one piece', () => {
  // The price is for a carton: 120,000 / 24 = 5,000 per piece, and 2 cartons make 48 pieces.
  const carton = { itemId: 'A', quantity: 2, cost: 120_000, unitFactor: 24, unitName: 'Carton' }
  // The delivery names no unit and takes factor and name from the order line.
  const state = run(start, order({}, [carton]), receive('r', [{ itemId: 'A', quantity: 2 }]))
  expect(state.stockMovements).toMatchObject([{ quantity: 48, unitCost: 5000 }])
  expect(findDocument<PurchaseReceipt>(state, 'r').lines).toMatchObject([
    { unitFactor: 24, unitName: 'Carton', baseQuantity: 48 },
  ])
  // Cartons of 12 can't be counted against an order in cartons of 24.
  const other = receive('r', [{ itemId: 'A', quantity: 2, unitFactor: 12 }])
  expect(refusalCode(order({}, [carton]), other)).toBe('PURCHASE_UNIT_MISMATCH')
})

test('the freight of a purchase is spread over its lines to the last rupiah', () => {
  // Deliveries without an order have no order line to take a price from, so their lines must bring
  // their own.
  const free = (lines: object[], data: object) => receive('r', lines, { purchaseId: null, ...data })
  const charges = [{ label: 'Freight', amount: 10_001 }]
  const two = [
    { itemId: 'A', quantity: 10, cost: 10_000 },
    { itemId: 'B', quantity: 5, cost: 10_000 },
  ]
  const receipt = findDocument<PurchaseReceipt>(run(start, free(two, { charges })), 'r')
  // The goods are worth 100,000 and 50,000, so the freight splits 2 to 1: 6,667 + 3,334 = 10,001,
  // with nothing lost to rounding. The unit costs are 106,667 / 10 and 53,334 / 5.
  expect(receipt.lines.map((entry) => [entry.landedCost, entry.unitCost])).toEqual([
    [6667, 10_666.7],
    [3334, 10_666.8],
  ])
  expect(receipt.payable).toBe(160_001)

  // Without prices or earlier costs all lines are worth 0, so there is nothing to spread freight
  // by value on. The quantities 10 and 5 still work as a basis.
  const unpriced = two.map(({ cost, ...entry }) => entry)
  expect(refusalCode(free(unpriced, { charges }))).toBe('LANDED_COST_NO_BASIS')
  expect(refusalCode(free(unpriced, { charges, allocation: 'quantity' }))).toBe('passed')
  // 0.333 × 10,001 is 3,330.333, which is rounded to 3,330.
  const weighed = run(start, free([{ itemId: 'rice', quantity: 0.333, cost: 10_001 }], {}))
  expect(findDocument<PurchaseReceipt>(weighed, 'r').payable).toBe(3330)
  expect(stockOf(weighed.items[2]!, 'main')).toBe(0.333)
})

const delivered = [order(), receive('r1', [line(10)])]
/**
 * The invoice number is the same by default, so two invoices of one supplier collide unless a case
 * changes it.
 */
const invoice = (id: string, data: object = {}) =>
  save(id, {
    type: 'supplier_invoice',
    status: 'approved',
    supplierId: 'agung',
    invoiceNumber: 'F1',
    amount: 100_000,
    ...data,
  })
/**
 * Pays the invoice with id 'i' unless a case names another document.
 */
const pay = (id: string, amount: number, data: object = {}) =>
  save(id, { type: 'supplier_payment', status: 'applied', invoiceId: 'i', amount, method: 'bank', ...data })

test('a supplier’s invoice can be paid in parts, but not above its balance', () => {
  // The goods received are worth 10 × 10,000 = 100,000. The invoice asks for 10,000 more, which is
  // recorded as a difference and not refused.
  const billed = run(start, ...delivered, invoice('i', { receiptIds: ['r1'], amount: 110_000, purchaseId: 'po' }))
  expect(findDocument(billed, 'i')).toMatchObject({ receivedValue: 100_000, difference: 10_000, balance: 110_000 })
  const partly = run(billed, pay('p1', 60_000))
  // After 60,000 of 110,000 is paid, a second payment of 60,000 exceeds the remaining 50,000.
  expect(refusal(() => run(partly, pay('p2', 60_000)))).toBe('PAYMENT_EXCEEDS_PAYABLE: The invoice balance is 50000')
  const paid = run(partly, pay('p2', 50_000))
  expect(findDocument(paid, 'i')).toMatchObject({
    paid: 110_000,
    balance: 0,
    paymentIds: ['p1', 'p2'],
    stockApplied: true,
  })
  // An invoice that is paid in full is final and can't be cancelled.
  expect(refusal(() => run(paid, save('i', { status: 'cancelled' })))).toMatch(/^DOCUMENT_FINAL/)

  // Goes back to the unpaid invoice. Cancelling it ignores the amount sent along, and frees both
  // its number and its receipt for invoice 'j'.
  const again = run(billed, save('i', { status: 'cancelled', amount: 1 }), invoice('j', { receiptIds: ['r1'] }))
  expect(findDocument<SupplierInvoice>(again, 'i').amount).toBe(110_000)
})

test('invalid supplier invoices and payments are refused', () => {
  const cases: ReadonlyArray<readonly [string, ...object[]]> = [
    ['PURCHASE_SUPPLIER_REQUIRED', invoice('i', { supplierId: null })],
    ['INVALID_DATE', invoice('i', { dueDate: '2026-02-30' })],
    ['INVOICE_DUPLICATE', invoice('i', { status: 'draft' }), invoice('j')],
    ['passed', invoice('i'), invoice('j', { supplierId: 'beras' })],
    ['PAYABLE_SUPPLIER_MISMATCH', order(), invoice('i', { supplierId: 'beras', purchaseId: 'po' })],
    ['UNKNOWN_RECEIPT', order(), invoice('i', { receiptIds: ['po'] })],
    ['PAYABLE_SUPPLIER_MISMATCH', ...delivered, invoice('i', { supplierId: 'beras', receiptIds: ['r1'] })],
    [
      'RECEIPT_ALREADY_INVOICED',
      ...delivered,
      invoice('i', { receiptIds: ['r1'] }),
      invoice('j', { invoiceNumber: 'F2', receiptIds: ['r1'] }),
    ],
    ['INVOICE_LOCKED', invoice('i'), invoice('i', { amount: 5 })],
    ['INVOICE_HAS_PAYMENTS', invoice('i'), pay('p', 1), save('i', { status: 'cancelled' })],
    ['UNKNOWN_INVOICE', order(), pay('p', 1, { invoiceId: 'po' })],
    ['INVOICE_NOT_APPROVED', invoice('i', { status: 'draft' }), pay('p', 1)],
    ['INVALID_ENUM', invoice('i'), pay('p', 1, { method: 'cash' })],
  ]
  for (const [expected, ...records] of cases)
    expect(refusalCode(...records), JSON.stringify(records.at(-1))).toBe(expected)
})

test('goods received without a price enter the stock at the average cost plus their freight', () => {
  const free = { purchaseId: null, charges: [{ label: 'Boat', amount: 20_000 }] }
  // Sets an average cost of 10,000 for A, on which the free delivery below is valued.
  const bought = run(start, receive('r1', [line(10, 0, { cost: 10_000 })], { purchaseId: null }))
  // With a single line both ways of allocation give it the whole freight, so the results must be
  // equal.
  for (const allocation of ['value', 'quantity']) {
    const state = run(bought, receive('r2', [line(10)], { ...free, allocation }))
    // The free goods enter at 10,000 + 20,000 / 10 = 12,000 each. Together with the first ten that
    // makes (100,000 + 120,000) / 20 = 11,000.
    expect(state.stockCosts?.A?.main).toEqual({ _: 11_000 })
    // Just the freight is owed: the assumed value of the goods goes into the unit cost, but not
    // into the line's value.
    expect(findDocument(state, 'r2')).toMatchObject({ payable: 20_000, lines: [{ value: 0, unitCost: 12_000 }] })
  }
})
