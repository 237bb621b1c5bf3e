import { expect, test } from 'vitest'
import { runToEnd } from '../core/incremental-sum.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { demandOf, demandReport } from './demand.ts'
import type { StockDocument } from './document-rows.ts'
import { dormant } from './dormant.ts'
import { incomingOf, type Transfer } from './incoming.ts'
import { orderSuggestions } from './order-suggestions.ts'
import { withMovement } from './past-stock.ts'
import { replenishProposal } from './refill.ts'
import { latePurchases, replenishActive, replenishDigestSteps } from './replenish-digest.ts'
import type { PastSlot, StockMovement } from './rows.ts'

/** Noon of a Monday in Makassar. */
const AT = '2026-06-01T04:00:00.000Z'
const DAY = 86_400_000
const daysAgo = (days: number) => new Date(Date.parse(AT) - days * DAY).toISOString()

const tea = (overrides: Partial<Item> = {}) => item('tea', 3000, { trackStock: true, cost: 1000, ...overrides })

/** Movements of one slot, oldest first. Their balances follow from the quantities. */
function movementsOf(
  ...rows: ReadonlyArray<[days: number, quantity: number, more?: Partial<StockMovement>]>
): StockMovement[] {
  let after = 0
  return rows.map(([days, quantity, overrides], index) => {
    const before = after
    after += quantity
    const type = quantity < 0 ? 'sale' : 'purchase_receipt'
    return {
      id: `m${index}`,
      type,
      itemId: 'tea',
      itemName: 'tea',
      variantId: null,
      storeId: 'main',
      quantity,
      before,
      after,
      reason: '',
      refType: 'sale',
      refId: `s${index}`,
      actor: 'ana',
      deviceId: 'd',
      at: daysAgo(days),
      ...overrides,
    }
  })
}

function shopWith(movements: StockMovement[], overrides: Partial<State> = {}): State {
  const stock = movements.filter((row) => row.storeId === 'main').at(-1)?.after ?? 0
  return shop({
    stores: [
      { id: 'main', name: 'Main', replenishFrom: 'depot' },
      { id: 'depot', name: 'Depot', kind: 'warehouse' },
      { id: 'annex', name: 'Annex' },
    ],
    suppliers: [{ id: 'agung', name: 'Agung', leadTimeDays: 3 }],
    items: [tea({ supplierId: 'agung', stockByStore: { main: stock, depot: 100 } })],
    stockMovements: movements,
    ...overrides,
  })
}

const sale = (id: string, overrides: object) =>
  ({
    id,
    type: 'SALE',
    lines: [{ itemId: 'tea', variantId: null, quantity: 2 }],
    ...overrides,
  }) as unknown as ReceiptRow

test('the demand for an item leaves out days without stock, voided sales and goods on the house', () => {
  const movements = movementsOf([50, 20], [30, -4], [20, -6], [10, -10], [2, 30], [1, -2])
  const comp = { comp: true, amount: 1, type: 'percent', value: 100 }
  const state = shopWith(movements, {
    sales: [
      sale('s1', { ticketDiscountDetail: comp }),
      sale('s5', {}),
      { id: 'r', type: 'REFUND', void: true, originalSaleId: 's5', lines: [] } as unknown as ReceiptRow,
    ],
  })
  // Two of the four were on the house; out of stock from the tenth morning before to the second.
  expect(demandOf(state, { storeId: 'main', itemId: 'tea', at: AT })).toMatchObject({
    sold: 18,
    days: 42,
    stockoutDays: 8,
    usableDays: 34,
    velocity: 18 / 34,
    missed: 4.235,
    missedValue: 12_705,
    stock: 28,
    coverage: 28 / (18 / 34),
    insufficient: false,
    from: '2026-04-19T16:00:00.000Z',
  })
  expect(demandReport(state, { storeId: 'depot', at: AT })).toMatchObject({ warehouse: true, rows: [{ sold: 0 }] })
})

test('cancelled transfers are no demand for the goods of a warehouse', () => {
  const [storeId, status] = ['depot', 'cancelled']
  const movements = movementsOf(
    [50, 100, { storeId }],
    [20, -6, { storeId, type: 'staff_transfer_shipped' }],
    [1, -60, { storeId, type: 'staff_transfer_shipped' }],
    [1, -10, { storeId, type: 'transfer_shipped' }],
    [0, 70, { storeId, type: 'staff_transfer_cancelled' }],
  )
  const cancelled = { staffTransfers: [{ id: 't', status, shipDocId: 's2' }], documents: [{ id: 's3', status }] }
  const state = shopWith(movements, cancelled as unknown as Partial<State>)
  expect(demandOf(state, { storeId, itemId: 'tea', at: AT }).sold).toBe(6)
})

test('the demand for an item that was never in stock is marked as insufficient data', () => {
  const read = (more: Partial<Item>, at = AT) =>
    demandOf({ ...shopWith([]), items: [tea(more)] }, { storeId: 'main', itemId: 'tea', at })
  expect(read({})).toMatchObject({ stockoutDays: 42, usableDays: 0, velocity: 0, coverage: null, insufficient: true })
  expect(read({ stockByStore: { main: 3 }, createdAt: daysAgo(5) }).usableDays).toBe(5)
  for (const days of [13, 91, 42.5]) {
    expect(refusal(() => demandOf(shopWith([]), { storeId: 'main', itemId: 'tea', days, at: AT }))).toMatch(
      /^INVALID_FILTER/,
    )
  }
})

const order = (overrides: object) =>
  ({
    id: 'po',
    type: 'purchase_order',
    status: 'ordered',
    storeId: 'main',
    supplierId: 'agung',
    progress: {},
    lines: [{ itemId: 'tea', quantity: 3, unitFactor: 12 }],
    ...overrides,
  }) as unknown as StockDocument
const transfer = (
  id: string,
  status: Transfer['status'],
  quantity: number,
  days: number,
  origin?: string,
): Transfer => {
  const lines = [{ itemId: 'tea', quantity }]
  return {
    id,
    status,
    storeId: 'main',
    sourceStoreId: 'depot',
    createdAt: daysAgo(days),
    ...(origin && { origin }),
    requestedLines: lines,
    approvedLines: lines,
    shippedLines: status === 'shipped' ? lines : [],
  }
}
const transfers = (...rows: Transfer[]) => ({ staffTransfers: rows as unknown as State['staffTransfers'] })

test('incoming stock counts open purchase orders and shipped transfers, in base units', () => {
  const coming = (documents: StockDocument[], rows: Transfer[] = []) =>
    incomingOf(shopWith([], { documents, ...transfers(...rows) }), 'main', 'tea')
  expect(coming([order({ status: 'partial', progress: { 'tea:': { received: 1, damaged: 0 } } })])).toBe(24)
  expect(coming([order({ status: 'partial', progress: { 'tea:': { received: 4, damaged: 0 } } })])).toBe(0)
  expect(coming([order({ status: 'quote' }), order({ storeId: 'annex' }), order({ status: 'closed' })])).toBe(0)
  expect(coming([], [transfer('t1', 'shipped', 5, 1), transfer('t2', 'approved', 9, 1)])).toBe(5)
})

test('a replenishment by sales proposes what was sold since the last one, less later requests', () => {
  const movements = movementsOf([9, 50], [5, -3], [1, -4], [0, -2])
  const propose = (...rows: Transfer[]) =>
    replenishProposal(shopWith(movements, transfers(...rows)), { storeId: 'main', at: AT })
  expect(propose()).toMatchObject({ since: '2026-04-19T16:00:00.000Z', lines: [{ need: 9, quantity: 9, sold: 9 }] })
  const refills = [transfer('old', 'received', 9, 2, 'replenish'), transfer('void', 'cancelled', 9, 0.5, 'replenish')]
  expect(propose(...refills).lines).toMatchObject([{ quantity: 6 }])
  expect(propose(...refills, transfer('asked', 'requested', 5, 1)).lines).toMatchObject([{ quantity: 1 }])
})

const teaWithRule = (min: number | undefined, max: number, overrides: Partial<Item> = {}) =>
  tea({ reorder: { main: { ...(min !== undefined && { min }), max } }, ...overrides })

test.each<[string, Item, number, object]>([
  [
    'an item at its minimum is filled up',
    teaWithRule(5, 20, { stockByStore: { main: 2, depot: 99 } }),
    3,
    { lines: [{ quantity: 15 }] },
  ],
  [
    'an item above its minimum is left out',
    teaWithRule(5, 20, { stockByStore: { main: 3, depot: 99 } }),
    3,
    { lines: [], toOrder: [] },
  ],
  [
    'an item without a minimum is always filled up',
    teaWithRule(undefined, 20, { stockByStore: { main: 19, depot: 99 } }),
    0,
    { lines: [{ quantity: 1 }] },
  ],
  [
    'a source with too little leaves the rest to order',
    teaWithRule(undefined, 3, { stockByStore: { main: 0, depot: 1.7 } }),
    0,
    { lines: [{ need: 3, quantity: 1 }], toOrder: [{ quantity: 2 }] },
  ],
  [
    'a source with negative stock leaves all to order',
    teaWithRule(undefined, 3, { stockByStore: { main: 0, depot: -4 } }),
    0,
    { lines: [], toOrder: [{ quantity: 3 }] },
  ],
])('a replenishment to the maximum: %s', (_name, row, coming, expected) => {
  const state = shopWith([], { items: [row], ...transfers(...(coming ? [transfer('t', 'shipped', coming, 1)] : [])) })
  expect(replenishProposal(state, { storeId: 'main', method: 'max', at: AT })).toMatchObject(expected)
})

test('a replenishment doesn’t promise the same pooled stock to two variants', () => {
  const variants = ['red', 'blue'].map((id) => ({ id, name: id, price: 1 }))
  const stockByStore = { main: { red: 0, blue: 0 }, depot: 3 }
  const shirt = tea({ variants, stockByStore, reorder: { main: { red: { max: 3 }, blue: { max: 3 } } } })
  const proposal = replenishProposal(shopWith([], { items: [shirt] }), { storeId: 'main', method: 'max', at: AT })
  expect(proposal).toMatchObject({
    lines: [{ variantId: 'red', quantity: 3 }],
    toOrder: [{ variantId: 'blue', quantity: 3 }],
  })
})

test('a replenishment is refused without a source, from the same store and from a closed store', () => {
  const ask = (sourceId: string, from: Partial<State> = {}) =>
    refusal(() => replenishProposal(shopWith([], from), { storeId: 'main', sourceId, at: AT })).split(':')[0]
  expect([ask(''), ask('main'), ask('nowhere')]).toEqual([
    'REPLENISH_NO_SOURCE',
    'REPLENISH_SAME_STORE',
    'UNKNOWN_STORE',
  ])
  expect(ask('annex', { stores: ['main', 'annex'].map((id) => ({ id, name: id, active: id === 'main' })) })).toBe(
    'UNKNOWN_STORE',
  )
})

test('order suggestions cover the lead time and two weeks in whole packs, at the last cost', () => {
  const movements = movementsOf([50, 100, { unitCost: 1234.5 }], [20, -42], [10, -42])
  const suggest = (more: Partial<Item>) => {
    const state = shopWith(movements)
    return orderSuggestions(
      { ...state, items: state.items.map((row) => ({ ...row, ...more })) },
      { storeId: 'main', at: AT },
    )
  }
  // Two a day over 3 + 14 days are 34, of which 16 are there.
  expect(suggest({ packSize: 12 }).suppliers).toMatchObject([
    {
      supplierName: 'Agung',
      leadTimeDays: 3,
      total: 29_628,
      lines: [{ need: 18, quantity: 24, pack: 12, velocity: 2, unitCost: 1234.5, basis: 'velocity' }],
    },
  ])
  expect(suggest({ reorder: { main: { min: 16, max: 30 } } }).suppliers[0]?.lines).toMatchObject([
    { quantity: 14, basis: 'max' },
  ])
  expect(suggest({ reorder: { main: { min: 15, max: 30 } } }).suppliers).toEqual([])
  expect(suggest({ createdAt: daysAgo(3) }).insufficient).toMatchObject([{ itemId: 'tea', sold: 84, usableDays: 3 }])
})

test('order suggestions use the last price without freight, from stores whose prices the user may see', () => {
  const receive = (storeId: string, cost: number) =>
    command('document.save', {
      type: 'purchase_receipt',
      status: 'received',
      storeId,
      charges: [{ label: 'Boat', amount: 4000 }],
      lines: [{ itemId: 'tea', quantity: 2, unitFactor: 10, cost }],
    })
  const tins = tea({ stockByStore: {}, reorder: { main: { max: 90 } } })
  const state = run(shopWith([], { items: [tins] }), receive('main', 11_000), receive('depot', 12_000))
  const price = (pricesOf?: string[]) =>
    orderSuggestions(state, { storeId: 'main', at: AT, ...(pricesOf && { pricesOf }) }).suppliers[0]?.lines[0]?.unitCost
  expect([price(), price(['main'])]).toEqual([1200, 1100])
})

test('an item that is delivered and sold out every day doesn’t count as out of stock', () => {
  const daily = Array.from({ length: 42 }, (_, day) => movementsOf([42 - day, 20], [42 - day - 0.1, -20])).flat()
  const state = shopWith(daily)
  expect(demandOf(state, { storeId: 'main', itemId: 'tea', at: AT })).toMatchObject({ stockoutDays: 0, missed: 0 })
  expect(runToEnd(replenishDigestSteps(state, { storeId: 'main', day: '2026-05-20' })).stockouts).toBe(0)
})

test('the demand for a variant includes its sales from pooled stock', () => {
  const size = { variantId: null, pooledVariantId: 's' }
  const sales = Array.from({ length: 40 }, (_, day): [number, number, object] => [41 - day, -2, size])
  const shared = movementsOf([42, 100], ...sales)
  const counted = movementsOf([0.5, 20, { variantId: 's', type: 'inventory_count' }])
  const state = shopWith([...shared, ...counted], {
    items: [tea({ variants: [{ id: 's', name: 'S', price: 1 }], stockByStore: { main: { s: 20 } } })],
  })
  const demand = demandOf(state, { storeId: 'main', itemId: 'tea', variantId: 's', at: AT })
  expect(demand).toMatchObject({ sold: 80, stockoutDays: 0, insufficient: false })
})

test('dormant stock lists goods without a sale for 60 days, and the store that sells them best', () => {
  const elsewhere = (storeId: string, quantity: number) => ({ storeId, type: 'sale', quantity })
  const read = (days: number, more: Partial<Item> = {}) => {
    const movements = [
      ...movementsOf([90, 10], [days, -4]),
      ...movementsOf(
        [5, -5, elsewhere('depot', -5)],
        [4, -5, elsewhere('annex', -5)],
        [80, -9, elsewhere('annex', -9)],
      ),
    ]
    const state = shopWith(movements)
    return dormant({ ...state, items: [tea({ stockByStore: { main: 6 }, ...more })] }, { storeId: 'main', at: AT })
  }
  expect(read(60)).toMatchObject({
    total: 6000,
    rows: [
      {
        quantity: 6,
        priceValue: 18_000,
        lastSale: daysAgo(60),
        lastReceipt: daysAgo(90),
        bestStore: { storeId: 'annex', sold: 5 },
      },
    ],
  })
  expect(read(59.9).rows).toEqual([])
  expect(read(60, { stockByStore: { main: 0 } }).rows).toEqual([])
})

test('the last sale of an item is the latest by time, even if an older sale arrives after it', () => {
  const movements = movementsOf([90, 20], [40, -4], [60, -4])
  const state = shopWith(movements)
  expect(dormant(state, { storeId: 'main', days: 30, at: AT }).rows).toMatchObject([{ lastSale: daysAgo(40) }])
  const elsewhere = movementsOf([10, -1, { storeId: 'annex' }])
  const slots = [...movements, ...elsewhere].reduce<PastSlot[]>((known, row) => withMovement(state, known, row), [])
  expect(slots).toMatchObject([{ lastSale: daysAgo(40), lastReceipt: daysAgo(90) }, { lastSale: daysAgo(10) }])
})

test('the stock summary of a day counts late purchase orders and goods that are out of stock', () => {
  const late = order({ orderedAt: daysAgo(5.5) })
  const state = shopWith(movementsOf([50, 34], [20, -34]), {
    documents: [late, order({ id: 'due', orderedAt: daysAgo(3) })],
  })
  expect(latePurchases(state, { storeId: 'main', at: AT })).toMatchObject([
    { id: 'po', daysLate: 2, dueAt: daysAgo(2.5) },
  ])
  expect(runToEnd(replenishDigestSteps(state, { storeId: 'main', day: '2026-05-31' }))).toMatchObject({
    stockouts: 1,
    latePurchases: 1,
    missedUnits: 1.417,
    missedValue: 4251,
    items: [{ name: 'tea', missed: 1.417 }],
  })
  expect(replenishActive(shop(), 'main')).toBe(false)
  expect(replenishActive(state, 'main')).toBe(true)
})

const variants = ['s', 'max'].map((id) => ({ id, name: id, price: 1 }))
const setRules = (...rules: object[]) => command('stock.rules.set', { rules })

test('reorder rules are set and removed for each item and variant', () => {
  const state = shop({ items: [tea({ stockByStore: { main: 0 } }), tea({ id: 'shirt', variants })] })
  const withRules = run(
    state,
    setRules({ itemId: 'tea', min: 2, max: 5 }, { itemId: 'shirt', variantId: 'max', max: 3 }),
  )
  expect(withRules.items.map((row) => row.reorder)).toEqual([
    { main: { min: 2, max: 5 } },
    { main: { max: { max: 3 } } },
  ])
  const more = run(withRules, setRules({ itemId: 'shirt', variantId: 's', min: 1 }))
  expect(more.items[1]?.reorder).toEqual({ main: { max: { max: 3 }, s: { min: 1 } } })
  const none = run(withRules, setRules({ itemId: 'tea' }, { itemId: 'shirt', variantId: 'max' }))
  expect(none.items.some((row) => 'reorder' in row)).toBe(false)

  for (const [code, ...rules] of [
    ['INVALID_REORDER_RULE', { itemId: 'tea', max: 1 }, { itemId: 'shirt', variantId: 's', min: 5, max: 3 }],
    ['INVALID_REORDER_RULE', { itemId: 'tea', max: 2.5 }],
    ['VARIANT_REQUIRED', { itemId: 'shirt', max: 2 }],
    ['DUPLICATE', { itemId: 'tea', max: 2 }, { itemId: 'tea', min: 2 }],
  ] as const) {
    expect(refusal(() => run(state, setRules(...rules))).split(':')[0]).toBe(code)
  }
})
