/*
 * Covers a tip from payment to refund: taking it with a payment, sharing it among staff, giving it
 * back, and adding it after the sale. The first groups call the tip functions directly with small
 * hand-made rows, while later tips go through whole commands, so that shifts, permissions and time
 * limits take part. Both build on the state from cafe, which each test adapts by overriding
 * collections.
 */
import { describe, expect, test } from 'vitest'
import type { Shift } from '../cash/rows.ts'
import type { RefundRow, SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import type { Ticket } from '../tickets/rows.ts'
import { settleTip } from './payment-tips.ts'
import type { PaymentInput, PaymentRow, PricedBasket, SalePayload } from './rows.ts'
import { parseTipStaff, refundTip, saleTip, saleTipStaff, saleTipTotal, tipSuggestions } from './tips.ts'

const row = (methodId: string, amount: number, more: Partial<PaymentRow> = {}): PaymentRow => ({
  methodId,
  name: methodId,
  type: methodId,
  amount,
  ...more,
})

const shift = (id: string, status: Shift['status'], staffId = 'ana') =>
  ({ id, storeId: 'main', staffId, deviceId: 'till-1', status }) as Shift

const sold = (more: Partial<SaleRow> = {}) =>
  ({
    id: 's1',
    type: 'SALE',
    storeId: 'main',
    total: 100_000,
    payments: [row('card', 100_000)],
    shiftId: 'open',
    staffId: 'ana',
    at: '2026-03-02T04:00:00.000Z',
    ...more,
  }) as SaleRow

const refunded = (more: Partial<RefundRow>) =>
  ({ id: 'r1', type: 'REFUND', originalSaleId: 's1', payments: [], ...more }) as RefundRow

/**
 * The overrides replace whole collections, so a test that passes sales or shifts loses the default
 * ones.
 */
function cafe(more: Partial<State> = {}): State {
  const state = shop({
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    shifts: [shift('open', 'open'), shift('closed', 'closed')],
    sales: [sold()],
    ...more,
  })
  // Added after shop has built the state, which keeps the staff it already has. Only "cici" is
  // inactive, for the refusal of inactive recipients.
  for (const id of ['budi', 'cici']) state.staff.push({ id, name: id, role: 'cashier', active: id !== 'cici' })
  return state
}

describe('a tip with a payment', () => {
  // settleTip both returns the tip and writes it on the payment, so the helper reports the two
  // together.
  const settle = (payment: Partial<PaymentRow>, tip: unknown, { tips = true, store = 'main' } = {}) => {
    const settled = row('cash', 90_000, payment)
    const method = { type: settled.type, name: settled.name }
    const taken = settleTip(cafe(), settled, { tip } as PaymentInput, method, 'p', { storeId: store, tips })
    return { taken, tip: settled.tip }
  }

  test('is part of the cash handed over, or added to a card payment', () => {
    // 90,000 is due and 100,000 was handed over, which leaves exactly 10,000 for the tip. The
    // table below refuses 10,001.
    expect(settle({ tendered: 100_000 }, 10_000)).toEqual({ taken: 10_000, tip: 10_000 })
    expect(settle({ type: 'card' }, 5_000)).toEqual({ taken: 5_000, tip: 5_000 })
    // A tip of 0 passes even where tips are off, and leaves no tip on the payment.
    expect(settle({}, 0, { tips: false, store: 'none' })).toEqual({ taken: 0, tip: undefined })
  })

  test.each<[Partial<PaymentRow>, unknown, Parameters<typeof settle>[2], string]>([
    [
      { tendered: 100_000 },
      10_001,
      {},
      'TIP_INVALID: p.tip: a cash tip is part of the cash handed over (100000 for 90000 due)',
    ],
    [{}, 1.5, {}, 'TIP_INVALID: p.tip must be a whole amount ≥ 0'],
    [{}, 1, { tips: false }, 'TIP_INVALID: p.tip: a tip is taken with a sale or afterwards (sale.tip)'],
    [{}, 1, { store: 'none' }, 'TIP_INVALID: p.tip: tips are off in this store'],
    [{ type: 'account' }, 1, {}, 'TIP_ON_ACCOUNT: p.tip: a tip is never charged to an account'],
    [{ type: 'prepaid' }, 1, {}, 'TIP_INVALID: p.tip: a tip is paid in money, not with a deposit or prepaid value'],
  ])('is refused for the payment %j, tip %j and options %j', (payment, tip, options, message) => {
    expect(refusal(() => settle(payment, tip, options))).toBe(message)
  })
})

describe('the shares of a tip', () => {
  const split = (value: unknown) => parseTipStaff(cafe(), value, 10_000, 's', 'ana')
  // Builds shares for the owner, Ana and Budi in that order. An undefined amount leaves the key
  // out altogether, which asks for an equal split.
  const of = (...amounts: Array<number | undefined>) =>
    amounts.map((amount, index) => ({
      staffId: ['owner', 'ana', 'budi'][index],
      ...(amount !== undefined && { amount }),
    }))

  test('are equal unless amounts are given, and go to the default recipient if nobody is named', () => {
    // 10,000 doesn't divide by three, so one share takes the remaining unit and the sum stays
    // exact.
    expect(split(of(undefined, undefined, undefined)).map((share) => share.amount)).toEqual([3333, 3333, 3334])
    // A share of 0 is valid input but is left out of the result.
    expect(split(of(4000, 0, 6000)).map((share) => share.staffId)).toEqual(['owner', 'budi'])
    expect(split(null)).toEqual([{ staffId: 'ana', amount: 10_000 }])
    // Without a default recipient the tip stays unassigned instead of being refused.
    expect(parseTipStaff(cafe(), undefined, 10_000, 's', null)).toEqual([])
  })

  // Shares must add up to the 10,000 that split passes. Calling the builder twice names the owner
  // in both entries, which makes the duplicate.
  test.each<[unknown, string]>([
    [of(4000, 5999), 'TIP_SPLIT_MISMATCH: s: the shares make 9999, not the 10000 tip'],
    [of(4000, undefined), 'TIP_SPLIT_MISMATCH: s: give every amount or none'],
    [[...of(undefined), ...of(undefined)], 'TIP_SPLIT_MISMATCH: s[1].staffId: "owner" is named twice'],
    [[{ staffId: 'cici' }], 'TIP_STAFF_UNKNOWN: s[0].staffId references unknown or inactive staff "cici"'],
    [['ana'], 'TIP_STAFF_UNKNOWN: s[0] must be { staffId, amount? }'],
  ])('are refused for %j', (value, message) => {
    expect(refusal(() => split(value))).toBe(message)
  })

  test('go to the staff member who opened the ticket if nobody is named', () => {
    // Budi opened the ticket while the sale itself belongs to Ana, so the result shows which of
    // the two is used.
    const state = cafe({ tickets: [{ id: 't1', lines: [], createdBy: 'budi' } as Ticket] })
    const tip = (amount: number, payload: Partial<SalePayload>) =>
      saleTip(
        state,
        { total: 50_000 } as PricedBasket,
        [row('card', 1, { tip: amount })],
        payload as SalePayload,
        sold(),
      )
    // The limit is the receipt total, not the payment: the card row has an amount of 1, yet a tip
    // of 50,000 passes and 50,001 does not.
    expect(tip(50_000, { ticketId: 't1' })).toEqual({ tip: 50_000, tipStaff: [{ staffId: 'budi', amount: 50_000 }] })
    expect(tip(1, {}).tipStaff).toEqual([{ staffId: 'ana', amount: 1 }])
    expect(refusal(() => tip(50_001, {}))).toBe('TIP_TOO_HIGH: the 50001 tip is above the 50000 of the receipt')
    // Naming a share of a tip that doesn't exist is refused, not ignored.
    expect(refusal(() => tip(0, { tipStaff: [{ staffId: 'ana', amount: 1 }] }))).toContain('TIP_SPLIT_MISMATCH')
    expect(tip(0, {})).toEqual({})
  })
})

describe('the refund of a tip', () => {
  // The tip sits on two payments, with the larger part on the card.
  const tipped = sold({
    payments: [row('card', 60_000, { tip: 10_000 }), row('qris', 40_000, { tip: 3_000 })],
    tip: 13_000,
    tipStaff: [{ staffId: 'ana', amount: 13_000 }],
  })
  const giveBack = (rows: PaymentRow[], data: unknown, options = { voided: true, full: true }) =>
    refundTip(cafe({ sales: [tipped] }), tipped, rows, data, options)

  test('goes to the card that the tip came from, including the part paid by QRIS', () => {
    // There is no QRIS row to take its 3,000 back, so the card row must receive all 13,000. The
    // cash row comes first, which shows that order doesn't decide.
    const rows = [row('cash', 30_000), row('card', 60_000), row('account', 10_000)]
    // For a void the tip goes back even though the data declines it.
    expect(giveBack(rows, { refundTip: false })).toEqual({
      tip: 13_000,
      tipStaff: [{ staffId: 'ana', amount: 13_000 }],
    })
    // refundTip writes the tip on the refund rows it is given, so this check depends on the call
    // above.
    expect(rows.map((paid) => paid.tip)).toEqual([undefined, 13_000, undefined])
  })

  test('is paid only with a void, or on request with the last refund', () => {
    const partial = { voided: false, full: false }
    // A full refund that is not a void keeps the tip with the staff unless the request asks for
    // it.
    expect(giveBack([row('cash', 1)], {}, { voided: false, full: true })).toEqual({})
    expect(giveBack([row('cash', 1)], { refundTip: true }, { voided: false, full: true }).tip).toBe(13_000)
    expect(refusal(() => giveBack([], { refundTip: true }, partial))).toContain(
      'TIP_INVALID: data.refundTip: a partial',
    )
    expect(refusal(() => giveBack([], { refundTip: 1 }))).toBe('TIP_INVALID: data.refundTip must be true or false')
    // An account row can't take the tip back, and here it is the only one.
    expect(refusal(() => giveBack([row('account', 1)], {}))).toContain('TIP_ON_ACCOUNT: a tip goes back in money')
  })
})

describe('a tip after the sale', () => {
  const tip = (data: Record<string, unknown> = {}, more: Parameters<typeof command>[2] = {}) =>
    command(
      'sale.tip',
      { id: 'tip1', saleId: 's1', methodId: 'cash', amount: 10_000, ...data },
      { actor: 'ana', ...more },
    )

  test('belongs to the open shift of its sale, and leaves the sale unchanged', () => {
    // The first tip names nobody and falls to Ana, the second names Budi. The note is stored
    // without its outer spaces.
    const after = run(cafe(), tip({ note: ' Thanks ' }), tip({ id: 'tip2', staff: [{ staffId: 'budi' }] }))
    expect(after.tips?.[0]).toEqual({
      id: 'tip1',
      saleId: 's1',
      storeId: 'main',
      shiftId: 'open',
      methodId: 'cash',
      name: 'Cash',
      type: 'cash',
      amount: 10_000,
      staff: [{ staffId: 'ana', amount: 10_000 }],
      note: 'Thanks',
      actor: 'ana',
      deviceId: 'till-1',
      at: '2026-03-02T04:00:00.000Z',
    })
    const sale = after.sales[0] as SaleRow
    // Later tips live in their own collection, so the receipt must still equal the original row.
    // Totals and staff shares of a sale are therefore read from the state as well: two tips of
    // 10,000 make 20,000.
    expect(sale).toEqual(sold())
    expect(saleTipTotal(after, sale)).toBe(20_000)
    expect(saleTipStaff(after, sale).map((share) => share.staffId)).toEqual(['ana', 'budi'])
  })

  test('goes to the staff member who took the order', () => {
    // Ana completes the sale and records the tip, but Budi entered the order, so the tip must go
    // to him.
    const lines = [{ itemId: 'coffee', quantity: 1 }]
    const order = command('ticket.lines.add', { id: 't1', name: 'Table 1', lines }, { actor: 'budi' })
    const payments = [{ methodId: 'cash', amount: 25_000 }]
    const paid = command('sale.complete', { id: 's2', ticketId: 't1', lines, payments }, { actor: 'ana' })
    const after = run(cafe({ sales: [] }), order, paid, tip({ saleId: 's2' }))
    expect(after.tips?.[0]?.staff).toEqual([{ staffId: 'budi', amount: 10_000 }])
  })

  // Each row gives changes to the state, one command and a piece of the expected message. The tip
  // of 100,001 is one above the total of the sale. The shop's day ends at 16:00 UTC, so that time
  // already counts as another day. The last row acts as the owner, who may add a tip after the
  // shift was closed, so that the missing open shift is what stops it.
  test.each<[string, Partial<State>, ReturnType<typeof tip>, string]>([
    ['if its id exists already', { tips: [{ id: 'tip1' }] as State['tips'] & object }, tip(), 'TIP_EXISTS'],
    ['on an unknown sale', {}, tip({ saleId: 's9' }), 'UNKNOWN_SALE: data.saleId references unknown sale "s9"'],
    [
      'on an archived sale',
      { sales: [sold({ archived: true })] },
      tip(),
      'TIP_INVALID: a tip is added to a sale receipt',
    ],
    ['on a voided sale', { sales: [sold(), refunded({ void: true })] }, tip(), 'TIP_SALE_VOIDED'],
    [
      'in a store without tips',
      { stores: [{ id: 'main', name: 'Main' }] },
      tip(),
      'TIP_INVALID: tips are off in this store',
    ],
    ['by an unknown method', {}, tip({ methodId: 'gold' }), 'UNKNOWN_PAYMENT_METHOD'],
    ['with an amount of 0', {}, tip({ amount: 0 }), 'TIP_INVALID: data.amount must be above 0'],
    [
      'above the total of the sale',
      {},
      tip({ amount: 100_001 }),
      'TIP_TOO_HIGH: the tips of this sale would pass its 100000 total',
    ],
    ['for a shift other than that of its sale', {}, tip({ shiftId: 'closed' }), 'SHIFT_STORE_MISMATCH'],
    ['after the shift of its sale was closed', { sales: [sold({ shiftId: 'closed' })] }, tip(), 'TIP_WINDOW_CLOSED'],
    [
      'on another day',
      { sales: [sold({ shiftId: null })] },
      tip({}, { at: '2026-03-02T16:00:00.000Z' }),
      'TIP_WINDOW_CLOSED',
    ],
    [
      'in cash without an open shift',
      { sales: [sold({ shiftId: 'closed' })], shifts: [shift('closed', 'closed')] },
      tip({}, { actor: 'owner' }),
      'SHIFT_REQUIRED',
    ],
  ])('is refused %s', (_name, more, record, message) => {
    expect(refusal(() => run(cafe(more), record))).toContain(message)
  })

  test('can be added by a manager after the shift of its sale was closed', () => {
    const late = { sales: [sold({ shiftId: 'closed' })] }
    const owner = { actor: 'owner' }
    // The late tip counts in the shift that is open now, not in the closed one of its sale.
    expect(run(cafe(late), tip({}, owner)).tips?.[0]?.shiftId).toBe('open')
    const nobody = { ...late, shifts: [shift('closed', 'closed')] }
    const state = cafe(nobody)
    // Even with shifts required, a tip that doesn't go into the drawer is accepted without one and
    // keeps a null shift. The same tip in cash is refused in the table above.
    state.settings.requireShift = true
    expect(run(state, tip({ methodId: 'qris' }, owner)).tips?.[0]?.shiftId).toBeNull()
  })

  test('is accepted until midnight in the shop’s time zone', () => {
    // A sale without a shift has no closing to wait for, so the calendar day sets the limit. 15:59
    // UTC is the last minute of that day.
    const state = cafe({ sales: [sold({ shiftId: null })], shifts: [] })
    expect(run(state, tip({ methodId: 'qris' }, { at: '2026-03-02T15:59:00.000Z' })).tips).toHaveLength(1)
    // The day can't be determined in an unknown time zone, and the tip is refused instead of
    // accepted without a limit.
    const lost = { ...state, settings: { ...state.settings, timeZone: 'Mars/Olympus' } }
    expect(refusal(() => run(lost, tip({ methodId: 'qris' })))).toBe('INVALID_TIMEZONE: Unknown time zone Mars/Olympus')
  })
})

// With an empty list, tips round the total up: 87,500 becomes 90,000 or 100,000. A total that is
// already round still gets suggestions above 0. A given list is used instead, without its 0 and
// 2.5, and its amounts may exceed the total.
test.each<[number, number[], number[]]>([
  [87_500, [], [2_500, 12_500]],
  [100_000, [], [10_000, 50_000, 100_000]],
  [1, [0, 5000, 2.5, 10_000], [5000, 10_000]],
])('tips are suggested for a total of %i from the list %j', (total, list, amounts) => {
  expect(tipSuggestions(total, list)).toEqual(amounts)
})
