/*
 * Runs document commands against a small shop and checks the stock, movements, average costs or
 * error code that follow. Commands go through `save`, which gives them the id `d`, so several in
 * one `run` work on the same record, and `storedDocument` reads it back. Some states start more
 * than one run, such as `dearer` and `sized`, so `run` has to leave its argument unchanged.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import type { Shipment, StockDocument } from './document-rows.ts'
import { stockOf } from './ledger.ts'

const variants = [
  { id: 'red', name: 'Red', price: 1000 },
  { id: 'blue', name: 'Blue', price: 1000 },
]

/**
 * Only A is given stock here: 5 in main. The overrides apply to A alone and replace whole fields,
 * so `stockByStore: {}` takes those 5 away.
 */
function stockedShop(overrides: Partial<Item> = {}, settings: Partial<State['settings']> = {}): State {
  return shop({
    settings: settings as State['settings'],
    stores: ['main', 'depot', 'annex'].map((id) => ({ id, name: id })),
    suppliers: [{ id: 'agung', name: 'Agung' }],
    items: [
      item('A', 1000, { trackStock: true, stockByStore: { main: 5 }, ...overrides }),
      item('rice', 1000, { trackStock: true, soldByWeight: true }),
      item('shirt', 1000, { trackStock: true, variants }),
    ],
  })
}

/**
 * `document.save` creates the record if need be; `document.update` refuses an id that isn't
 * stored.
 */
const save = (data: object, type = 'document.save') => command(type, { id: 'd', ...data })
/**
 * Applies a document with its first save, without a draft before it.
 */
const appliedDocument = (type: string, ...lines: object[]) => save({ type, status: 'applied', lines })
const stockAt = (state: State, storeId: string, itemId = 'A') => {
  const found = state.items.find((row) => row.id === itemId)
  return found && stockOf(found, storeId)
}
const storedDocument = (state: State) => state.documents.find((row) => row.id === 'd') as StockDocument

// The number is the stock of A in main afterwards, from 5 at the start: the reception gives 5 + 3
// = 8, the removal 5 - 3 = 2. In the first row `counted` goes before `quantity`, hence 4 and not
// 9.
test.each<[string, object, number]>([
  ['a count sets the stock', { type: 'inventory_count', lines: [{ itemId: 'A', counted: 4, quantity: 9 }] }, 4],
  ['a count of 0 empties the stock', { type: 'inventory_count', lines: [{ itemId: 'A', quantity: 0 }] }, 0],
  ['a reception adds to the stock', { type: 'reception', lines: [{ itemId: 'A', quantity: 3 }] }, 8],
  ['a removal takes from the stock', { type: 'stock_op', lines: [{ itemId: 'A', quantity: -3 }] }, 2],
  ['a transfer request changes nothing', { type: 'transfer_request', lines: [{ itemId: 'A', quantity: 3 }] }, 5],
])('a stock document is applied once: %s', (_name, data, quantity) => {
  const draft = run(stockedShop(), save({ ...data, note: 'Monday' }))
  expect(stockAt(draft, 'main')).toBe(5)
  // Fields that aren't sent keep their values from the draft.
  const applied = run(draft, save({ status: 'applied' }, 'document.update'))
  expect(stockAt(applied, 'main')).toBe(quantity)
  // A transfer request can have the status `applied` without `stockApplied`, so it has no movement
  // to check and isn't final.
  if (!storedDocument(applied).stockApplied) return
  // The pattern also fixes the length of the list: one movement for the draft and its application
  // together. Its reason is the note.
  expect(applied.stockMovements).toMatchObject([{ reason: 'Monday', refType: 'document', refId: 'd' }])
  expect(refusal(() => run(applied, save({ note: 'again' })))).toMatch(/^DOCUMENT_FINAL/)
})

// Each row names the code of the check that fails first. The purchase with an unknown supplier has
// no lines either, but suppliers are checked before lines. In `one item twice`, an empty variant
// counts as none, so both lines have the key `A:`.
test.each<[string, object, string]>([
  ['a document nobody saved', save({ type: 'reception' }, 'document.update'), 'UNKNOWN_DOCUMENT'],
  ['an unknown type', appliedDocument('gift', { itemId: 'A', quantity: 1 }), 'INVALID_ENUM'],
  ['an unknown member', save({ type: 'reception', stockApplied: true }), 'UNKNOWN_FIELD'],
  [
    'a purchase line on a reception',
    appliedDocument('reception', { itemId: 'A', quantity: 1, unitFactor: 2 }),
    'UNKNOWN_FIELD',
  ],
  ['no line', save({ type: 'reception', lines: [] }), 'INVALID_ARRAY'],
  ['goods taken without a quantity', appliedDocument('stock_op', { itemId: 'A', quantity: 0 }), 'INVALID_QUANTITY'],
  ['half a piece', appliedDocument('reception', { itemId: 'A', quantity: 0.5 }), 'INVALID_QUANTITY'],
  [
    'one item twice',
    appliedDocument('reception', { itemId: 'A', quantity: 1 }, { itemId: 'A', variantId: '', quantity: 1 }),
    'DUPLICATE',
  ],
  ['an unknown variant', appliedDocument('reception', { itemId: 'A', variantId: 'x', quantity: 1 }), 'UNKNOWN_VARIANT'],
  ['a purchase applied', appliedDocument('purchase', { itemId: 'A', quantity: 1 }), 'PURCHASE_NOT_RECEIVED'],
  ['an unknown supplier', save({ type: 'purchase', supplierId: 'x', lines: [] }), 'UNKNOWN_SUPPLIER'],
  ['another type', save({ type: 'stock_op' }), 'DOCUMENT_TYPE_LOCKED'],
])('a stock document is refused: %s', (name, record, code) => {
  const storedDraft = save({ type: 'reception', lines: [{ itemId: 'A', quantity: 1 }] })
  // A type can only be locked once a document is stored, so this case alone starts with a saved
  // reception.
  const state = name === 'another type' ? run(stockedShop(), storedDraft) : stockedShop()
  expect(refusal(() => run(state, record)).split(':')[0]).toBe(code)
})

test('a count of all variants sets the stock of their item to the sum, also if it was pooled', () => {
  // Red is counted at 4 and blue at 3, which makes 7. The first shop starts with 5 pieces without
  // a variant, the second with none.
  const lines = variants.map(({ id }, index) => ({ itemId: 'A', variantId: id, quantity: 4 - index }))
  expect(stockAt(run(stockedShop({ variants }), appliedDocument('inventory_count', ...lines)), 'main')).toBe(7)
  expect(
    stockAt(run(stockedShop({ variants, stockByStore: {} }), appliedDocument('inventory_count', ...lines)), 'main'),
  ).toBe(7)
})

test('a reception changes the average cost only if the shop uses average costing', () => {
  const receive = appliedDocument(
    'reception',
    { itemId: 'A', quantity: 5, cost: 1500 },
    { itemId: 'shirt', variantId: 'red', quantity: 1 },
  )
  // The 5 pieces in main were given no cost, and they don't pull the average down: it becomes the
  // 1500 of the delivery.
  expect(run(stockedShop({}, { costing: 'average' } as State['settings']), receive).stockCosts).toMatchObject({
    A: { main: { _: 1500 } },
  })
  expect(run(stockedShop(), receive)).not.toHaveProperty('stockCosts')
})

/**
 * Names no origin, so the goods leave from the default store, main.
 */
const shipment = (overrides: object = {}) =>
  save({ type: 'transfer_shipment', toStoreId: 'annex', lines: [{ itemId: 'A', quantity: 3 }], ...overrides })

test('the goods of a sent shipment can’t be changed, and arrive at the cost that they had when they left', () => {
  const start = { ...stockedShop(), stockCosts: { A: { main: { _: 1000 } } } }
  const sent = run(start, shipment({ status: 'sent' }))
  expect([stockAt(sent, 'main'), stockAt(sent, 'annex')]).toEqual([2, 0])
  // Raises the average at the origin after the goods left, so that a cost of 1000 later on must be
  // the one recorded at departure.
  const dearer = { ...sent, stockCosts: { A: { main: { _: 1500 } } } }
  for (const [change, code] of [
    [{ status: 'sent' }, 'SHIPMENT_ALREADY_SENT'],
    [{ status: 'received', lines: [{ itemId: 'A', quantity: 2 }] }, 'SHIPMENT_FROZEN'],
    [{ status: 'received', toStoreId: 'depot' }, 'SHIPMENT_FROZEN'],
  ] as const) {
    expect(refusal(() => run(dearer, save(change))).split(':')[0]).toBe(code)
  }

  // Receiving must work although the annex was closed and A is no longer tracked while the goods
  // were under way.
  const closed = { ...dearer, stores: dearer.stores.map((store) => ({ ...store, active: store.id === 'main' })) }
  const uncounted = { ...closed, items: closed.items.map((row) => ({ ...row, trackStock: false })) }
  const received = run(uncounted, save({ status: 'received' }))
  expect([stockAt(received, 'main'), stockAt(received, 'annex')]).toEqual([2, 3])
  // 3 pieces at 1000 each, not at the 1500 that main has by now.
  expect(received.stockMovements.at(-1)).toMatchObject({ type: 'transfer_received', unitCost: 1000, value: 3000 })
  expect(received.items[0]?.trackStock).toBe(false)

  const cancelled = run(dearer, save({ status: 'cancelled' }))
  expect([stockAt(cancelled, 'main'), stockAt(cancelled, 'annex')]).toEqual([5, 0])
  // 2 at 1500 and 3 at 1000.
  expect(cancelled.stockCosts).toEqual({ A: { main: { _: 1200 } } })
  // `shipped` stays true after the goods are back. `stockApplied` is false, so it is the status
  // `cancelled` that makes this record final.
  expect(storedDocument(cancelled)).toMatchObject({ shipped: true, receivedAt: null, stockApplied: false })
})

test('a shipment saved as received at once moves its goods to the other store', () => {
  // One command does both steps: 3 leave main and 3 reach the annex.
  const received = run(stockedShop(), shipment({ status: 'received' }))
  expect([stockAt(received, 'main'), stockAt(received, 'annex')]).toEqual([2, 3])
  // Goods that never left have nothing to bring back, so cancelling a draft writes no movement.
  expect(run(stockedShop(), shipment(), save({ status: 'cancelled' })).stockMovements).toEqual([])
  expect(refusal(() => run(stockedShop(), shipment({ toStoreId: 'main', status: 'sent' })))).toMatch(
    /^INVALID_TRANSFER/,
  )
  // `storeId` and `fromStoreId` both stand for the origin of a shipment and have to agree.
  expect(refusal(() => run(stockedShop(), shipment({ storeId: 'main', fromStoreId: 'depot' })))).toMatch(
    /^SHIPMENT_STORE_MISMATCH/,
  )
})

test('a shipment can be received or cancelled if its item got variants on the way', () => {
  // All 3 pieces leave, so A has no stock in main when it gets its variants. The stored line still
  // names no variant.
  const sent = run(stockedShop({ stockByStore: { main: 3 } }), shipment({ status: 'sent' }))
  const sized = run(sent, command('entity.upsert', { id: 'A', variants }, { entity: 'items' }))
  expect(stockAt(run(sized, save({ status: 'received' })), 'annex')).toBe(3)
  expect(stockAt(run(sized, save({ status: 'cancelled' })), 'main')).toBe(3)
})

test('a shipped variant keeps the average cost of its pooled stock', () => {
  const state = stockedShop({ variants, stockByStore: { main: 5, annex: 0 } })
  const line = { itemId: 'A', variantId: 'red', quantity: 1 }
  // Red has no average of its own, so the pooled 900 is recorded under its line key.
  const sent = run({ ...state, stockCosts: { A: { main: { _: 900 } } } }, shipment({ status: 'sent', lines: [line] }))
  expect((storedDocument(sent) as Shipment).shippedCosts).toEqual({ 'A:red': 900 })
})

test('saving a draft keeps the lines that a colleague changed or added while it was open', () => {
  const lines = [{ itemId: 'A', quantity: 1 }]
  const draft = run(stockedShop(), save({ type: 'reception', status: 'draft', lines }))
  const completed = [
    { itemId: 'A', quantity: 24 },
    { itemId: 'rice', quantity: 2 },
  ]
  // `known` holds the lines as the form loaded them. A is still 1 there and in the form, so the 24
  // of the colleague stays. The shirt is new in the form, and rice is missing from `known`, so it
  // wasn't deleted by this user.
  const edited = {
    note: 'Dented',
    lines: [...lines, { itemId: 'shirt', variantId: 'red', quantity: 3 }],
    known: { lines },
  }
  const saved = run(draft, save({ lines: completed }, 'document.update'), save(edited, 'document.update'))
  const quantities = (storedDocument(saved) as Shipment).lines.map(({ itemId, quantity }) => [itemId, quantity])
  expect(quantities).toEqual([
    ['A', 24],
    ['shirt', 3],
    ['rice', 2],
  ])
})
