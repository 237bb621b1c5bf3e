/*
 * Runs complete commands through a small shop and checks what refunds and voids leave behind. Each
 * test starts from `cafe` or `shop`, books a sale as `s1` with `sell`, and refunds it with `give`,
 * which targets that same id. Some tests edit the state by hand between the two, to imitate a
 * catalogue, customer or shift that changed after the sale. The results are read from the new
 * state: refund rows, stock, points, or the message of a refused command. Amounts are compared
 * exactly, because partial refunds must add up to the sale without a remainder.
 */
import { describe, expect, it } from 'vitest'
import { refundStatus } from '../receipts/refund-status.ts'
import type { RefundRow, SaleRow } from '../receipts/rows.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, openShift, refusal, run, shop } from '../testing/shop.ts'
import { refundPreview } from './refund-preview.ts'

/**
 * Far more than the dearest sale in these tests, which is 66,000, so payment is never the reason
 * for a refusal.
 */
const cash = (amount: number) => [{ methodId: 'cash', amount }]
/**
 * `data` is spread last and can replace the payments or add a customer, while `more` sets fields
 * of the command itself, such as `at`.
 */
const sell = (lines: BasketLine[], data = {}, more = {}) =>
  command('sale.complete', { id: 's1', lines, payments: cash(1_000_000), ...data }, more)
/**
 * Without an `id` in `data` the refund takes the id of its command, so several refunds in one run
 * need commands with different ids.
 */
const give = (lines: unknown[], data = {}, more = {}) =>
  command('sale.refund', { saleId: 's1', lines, reason: 'Cold', ...data }, more)
/**
 * Sale lines are numbered from 1 in the order of the basket.
 */
const line = (lineId: number, quantity = 1, more = {}) => ({ lineId, quantity, ...more })
/**
 * Sales and refunds share one array. The filter keeps their order, so `at(-1)` is the newest
 * refund.
 */
const refundsIn = (state: State) => state.sales.filter((row) => row.type === 'REFUND') as RefundRow[]
/**
 * Gives a number if the item has one pooled stock, or an object of counts if the store counts by
 * variant.
 */
const stockOf = (state: State, id: string) => state.items.find((row) => row.id === id)?.stockByStore?.main

const tracked = (id: string, quantity: number, more = {}) =>
  item(id, 1_000, { trackStock: true, stockByStore: { main: quantity }, ...more })

/**
 * Tests spread this row into copies with another id or status, so it stays unchanged itself.
 */
const shift = openShift('morning')

/** Coffee with service, tax and a recipe that no cup divides evenly. */
function cafe(more: Partial<State> = {}): State {
  // A key in `more` replaces the whole value: a test that passes `items` loses the coffee, beans
  // and mug, and one that passes `settings` loses the loyalty rate. Beans must stay second in the
  // list, since a test below reads `items[1]`.
  return shop({
    stores: [{ id: 'main', name: 'Main', serviceChargeRate: 5 }],
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' }],
    items: [
      item('coffee', 4_000, { taxIds: ['pb1'], components: [{ itemId: 'beans', quantity: 0.334 }] }),
      tracked('beans', 10, { cost: 100 }),
      tracked('mug', 10),
    ],
    customers: [{ id: 'budi', name: 'Budi', points: 0 }],
    settings: { ...shop().settings, loyaltyRate: 1 },
    ...more,
  })
}

/**
 * Both taxes have the id `tax`, so the same item can be sold under either one.
 */
const ppn = { id: 'tax', name: 'PPN', rate: 11, included: true }
const pb1 = { id: 'tax', name: 'PB1', rate: 10, kind: 'pb1' as const }
const inclusiveStore = { id: 'main', name: 'Main', serviceChargeRate: 5, pricesInclude: 'all' as const }

describe('refunding a sale', () => {
  it('in three steps adds up to the sale exactly', () => {
    // Three cups cost 12,000, and the discount leaves 10,000, which three refunds can't share
    // equally.
    const discount = { type: 'fixed' as const, value: 2_000, name: 'Regular' }
    const before = run(cafe(), sell([{ itemId: 'coffee', quantity: 3, discount }], { customerId: 'budi' }))
    const sale = before.sales[0] as SaleRow
    const after = run(before, give([line(1)]), give([line(1)]), give([line(1)]))
    const refunds = refundsIn(after)
    // The running shares of 10,000 are 3,333, 6,667 and 10,000 after rounding, and the steps
    // between them are these three figures. Rounding each third on its own would lose 1.
    expect(refunds.map((refund) => refund.taxable)).toEqual([3_333, 3_334, 3_333])
    // A figure that a refund row lacks counts as 0.
    const back = (figure: (refund: RefundRow) => number | undefined) =>
      refunds.reduce((total, refund) => total + (figure(refund) ?? 0), 0)
    expect({
      total: back((refund) => refund.total),
      subtotal: back((refund) => refund.subtotal),
      tax: back((refund) => refund.taxSummary[0]?.amount),
      serviceCharge: back((refund) => refund.serviceCharge),
      costTotal: back((refund) => refund.costTotal),
      loyaltyEarned: back((refund) => refund.loyaltyReversed),
    }).toEqual({
      total: sale.total,
      subtotal: sale.subtotal,
      tax: sale.tax,
      serviceCharge: sale.serviceCharge,
      costTotal: sale.costTotal,
      loyaltyEarned: sale.loyaltyEarned,
    })
    // The sale took 3 × 0.334 = 1.002 and left 8.998. `toBe` also fails on a tiny floating-point
    // remainder.
    expect(stockOf(after, 'beans')).toBe(10)
    // Points and spending are taken back, but the visit still counts.
    expect(after.customers[0]).toMatchObject({ points: 0, totalSpent: 0, visits: 1 })
    expect(refundStatus(after, 's1')).toMatchObject({ status: 'refunded', remainingTotal: 0 })
  })

  // In each row the two totals add up to the 66,000 that was paid, even where the halves differ by
  // 2.
  it.each([
    ['a tax', {}, [33_000, 33_000]],
    ['service and PB1', { taxes: [pb1], stores: [inclusiveStore] }, [33_000, 33_000]],
    ['a tax, at a third-party server,', { thirdParty: true as const }, [33_001, 32_999]],
  ])('divides a price that includes %s between two pieces', (_, more, totals) => {
    const before = shop({ taxes: [ppn], items: [item('soy', 33_000, { taxIds: ['tax'] })], ...more })
    const after = run(before, sell([{ itemId: 'soy', quantity: 2 }]), give([line(1)]), give([line(1)]))
    expect(refundsIn(after).map(({ total }) => total)).toEqual(totals)
  })

  it('stores only the fields that apply, in a fixed order', () => {
    const after = run(
      cafe(),
      sell([{ itemId: 'mug', quantity: 2, discount: { type: 'fixed', value: 500, name: 'Chipped' } }]),
      give([line(1, 1, { restock: false })], { id: 'r1', note: 'Broken' }),
    )
    const [refund] = refundsIn(after)
    // `toEqual` ignores the order of keys, so the names are joined to a string. Moving a spread in
    // `refundSale`, or adding a field that is always present, breaks this test.
    expect(Object.keys(refund ?? {}).join()).toBe(
      'id,type,originalSaleId,storeId,storeName,customerId,customerName,lines,itemCount,subtotal,lineDiscount,' +
        'ticketDiscount,discount,taxable,tax,taxExclusive,taxInclusive,taxSummary,serviceCharge,serviceChargeRate,' +
        'serviceChargeName,total,costTotal,payments,loyaltyReversed,redeemedPointsRestored,reason,note,shiftId,staffId,' +
        'actor,deviceId,at',
    )
    // One of two mugs takes half of the 500 discount: 1,000 - 250 = 750. Service of 5% is 37.5,
    // rounded to 38, which makes the total 788.
    expect(JSON.stringify(refund?.lines)).toBe(
      '[{"id":1,"lineId":1,"itemId":"mug","name":"mug","sku":"","categoryId":null,"variantId":null,"variantName":null,' +
        '"modifierIds":[],"soldByWeight":false,"quantity":1,"unitPrice":1000,"subtotal":1000,"discount":250,' +
        '"ticketDiscount":0,"taxable":750,"tax":0,"taxExclusive":0,"taxInclusive":0,"taxDetails":[],"serviceCharge":38,' +
        '"total":788,"costTotal":0,"restocked":false}]',
    )
    // The sale took 2 of 10, and a line with `restock: false` brings nothing back.
    expect(stockOf(after, 'mug')).toBe(8)
  })

  const sold = () =>
    run(
      cafe(),
      sell([
        { itemId: 'coffee', quantity: 2 },
        { itemId: 'mug', quantity: 1 },
        { itemId: 'mug', quantity: 1 },
      ]),
      give([line(1)], { id: 'r1' }),
    )

  // The last column needs only a part of the message. An index such as `data.lines[1]` is the
  // position in the request, not the line id on the sale.
  it.each([
    ['more than was sold', [line(2), line(1, 2)], {}, 'data.lines[1]: 2 + 1 already refunded exceeds the 2 sold'],
    ['half a cup', [line(1, 0.5)], {}, 'INVALID_QUANTITY'],
    ['the same line twice', [line(2), line(2)], {}, 'DUPLICATE_LINE: data.lines[1] targets line 2 twice'],
    ['an item without a line id if it was sold on two lines', [{ itemId: 'mug', quantity: 1 }], {}, 'AMBIGUOUS_LINE'],
    ['a line of another sale', [line(9)], {}, 'UNKNOWN_LINE: data.lines[0].lineId "9" is not on sale "s1"'],
    [
      'a line without lineId or itemId',
      [{ quantity: 1 }],
      {},
      'INVALID_REFUND_LINE: data.lines[0] needs lineId or itemId',
    ],
    ['the id of a refund', [line(1)], { saleId: 'r1' }, 'NOT_REFUNDABLE: data.saleId: "r1" is a refund, not a sale'],
    ['an id that is taken', [line(1)], { id: 's1' }, 'SALE_EXISTS'],
    ['a reason for voids', [line(1)], { reasonId: 'void-long-wait' }, 'INVALID_REASON'],
    ['a reason of over 120 characters', [line(1)], { reasonId: 'gone', reason: 'x'.repeat(121) }, 'INVALID_STRING'],
    ['a void after a refund', [line(1)], { void: true }, 'VOID_NOT_ALLOWED: this sale was already refunded in part'],
  ])('refuses %s', (_name, lines, data, detail) => {
    // The count of sales only gives `refusal` something to report if the command passes by
    // mistake.
    expect(refusal(() => run(sold(), give(lines, data)).sales.length)).toContain(detail)
  })

  it('never takes more points than the customer has left', () => {
    const state = run(cafe(), sell([{ itemId: 'coffee', quantity: 3 }], { customerId: 'budi' }))
    // The customer spent points after the sale, and the 50 left don't cover what it earned.
    const spent = { ...state, customers: [{ id: 'budi', name: 'Budi', points: 50 }] }
    expect(run(spent, give([line(1, 3)])).customers[0]?.points).toBe(0)
  })

  it('gives the same amounts as its preview', () => {
    const state = sold()
    const data = { saleId: 's1', lines: [line(1), line(2)] }
    const preview = refundPreview(state, data)
    // `sold` already holds the refund `r1`, so the one to compare is the last.
    const refund = refundsIn(run(state, give(data.lines))).at(-1)
    expect(preview).toMatchObject({ total: refund?.total, lines: refund?.lines, asPaid: refund?.payments })
  })
})

describe('restocking refunded goods', () => {
  it('returns ingredients whose stock is no longer tracked', () => {
    const state = run(cafe(), sell([{ itemId: 'coffee', quantity: 3 }]))
    // Tracking is switched off for every item after the sale has taken its beans. The refund must
    // count them once more and leave the switch off.
    const untracked = { ...state, items: state.items.map((row) => ({ ...row, trackStock: false })) }
    const after = run(untracked, give([line(1, 3)]))
    expect([stockOf(after, 'beans'), after.items[1]?.trackStock]).toEqual([10, false])
  })

  it('leaves out an ingredient that got variants after the sale', () => {
    const syrup = { id: 'syrup', name: 'Syrup', price: 0, ingredient: { itemId: 'syrup', quantity: 1 } }
    // No item here has a recipe, so `restock` drops a change that doesn't fit instead of passing
    // all of them to the ledger.
    const start = cafe({
      items: [tracked('syrup', 10), tracked('mug', 10), tracked('milk', 10, { modifierGroupIds: ['extras'] })],
      modifierGroups: [{ id: 'extras', name: 'Extras', options: [syrup] }] as unknown as State['modifierGroups'],
    })
    const state = run(
      start,
      sell([
        { itemId: 'milk', quantity: 1, modifierIds: ['syrup'] },
        { itemId: 'mug', quantity: 1 },
      ]),
    )
    expect(stockOf(state, 'syrup')).toBe(9)
    const variants = [{ id: 'vanilla', name: 'Vanilla', price: 1_000 }]
    // The sale took syrup without a variant, and the store now counts only vanilla. Nobody can
    // tell where the portion belongs, so vanilla stays at 4 while milk and mug return to 10.
    const changed = {
      ...state,
      items: state.items.map((row) =>
        row.id === 'syrup' ? { ...row, variants, stockByStore: { main: { vanilla: 4 } } } : row,
      ),
    }
    const after = run(changed, give([line(1), line(2)]))
    expect([stockOf(after, 'syrup'), stockOf(after, 'milk'), stockOf(after, 'mug')]).toEqual([{ vanilla: 4 }, 10, 10])
  })

  it('returns an item that got variants after the sale, unless each variant is counted', () => {
    const state = run(cafe({ items: [tracked('mug', 10)] }), sell([{ itemId: 'mug', quantity: 2 }]))
    const variants = [{ id: 'blue', name: 'Blue', price: 1_000 }]
    // Both cases add the same variant and differ only in the form of the stock: a number is one
    // pool that can take the 2 mugs back, an object of counts has no place for them.
    const since = (stock: Item['stockByStore']) => ({
      ...state,
      items: state.items.map((row) => ({ ...row, variants, stockByStore: stock }) as Item),
    })
    expect(stockOf(run(since({ main: 8 }), give([line(1, 2)])), 'mug')).toBe(10)
    expect(stockOf(run(since({ main: { blue: 8 } }), give([line(1, 2)])), 'mug')).toEqual({ blue: 8 })
  })

  it('returns a box as the pieces in it, at the cost of one piece when it was sold', () => {
    const units = [{ id: 'box', name: 'Box', factor: 12, sellable: true, price: 10_000 }]
    const start = cafe({
      items: [tracked('mug', 24, { cost: 500, units })],
      settings: { ...shop().settings, costing: 'average' },
    })
    // The correction comes between sale and refund, so a refund at the current cost would show 900
    // instead of 500.
    const correction = command('stock.cost.correct', { itemId: 'mug', unitCost: 900, reason: 'Invoice' })
    const after = run(start, sell([{ itemId: 'mug', quantity: 2, unitId: 'box' }]), correction, give([line(1)]))
    // Two boxes took all 24 pieces, and one box brings back 12.
    expect(stockOf(after, 'mug')).toBe(12)
    expect(after.stockMovements.at(-1)).toMatchObject({ type: 'refund', quantity: 12, unitCost: 500 })
  })
})

describe('voids', () => {
  // Without `shifts` in `more` the sale belongs to no shift, and its time decides whether it can
  // be voided.
  const taken = (more = {}, at = NOON) => run(cafe(more), sell([{ itemId: 'mug', quantity: 2 }], {}, { at }))
  // If the void passes, the shift id of the new row appears after `passed:`.
  const undo = (state: State, at = NOON, lines = [line(1, 2)]) =>
    refusal(() => run(state, give(lines, { void: true }, { at })).sales.at(-1)?.shiftId)

  it('are booked in the shift of their sale, and refused after it was closed', () => {
    const state = taken({ shifts: [shift] })
    // The evening shift is also open and comes first, so taking the first open shift would fail
    // this test.
    const shifts = [{ ...shift, id: 'evening' }, shift]
    expect(undo({ ...state, shifts })).toBe('passed: "morning"')
    expect(undo({ ...state, shifts: [{ ...shift, status: 'closed' }] })).toContain(
      'VOID_SHIFT_CLOSED: the shift of this sale is closed; refund it instead',
    )
  })

  it('are refused for a part of a sale', () => {
    expect(undo(taken(), NOON, [line(1)])).toContain('VOID_NOT_FULL')
  })

  // Makassar is 8 hours ahead of UTC: the sale is at 23:30 local time, the first void at 23:59 and
  // the second at 00:10 the next day.
  it.each([
    ['allowed on the same day', 'Asia/Makassar', '2026-03-02T15:59:00.000Z', 'passed: null'],
    ['refused after midnight', 'Asia/Makassar', '2026-03-02T16:10:00.000Z', 'VOID_SHIFT_CLOSED: only a sale of today'],
    ['refused in an unknown time zone', 'Asia/Atlantis', '2026-03-02T16:10:00.000Z', 'INVALID_TIMEZONE'],
  ])('of a sale without a shift are %s', (_name, timeZone, at, result) => {
    const settings = { ...shop().settings, timeZone }
    // The sale is made outside `refusal`, so it has to succeed even in the unknown time zone; only
    // the void may be refused.
    expect(undo(taken({ settings }, '2026-03-02T15:30:00.000Z'), at)).toContain(result)
  })
})
