/*
 * Runs order commands against a small bakery and checks the resulting state or the code of the
 * refusal. It follows an order from saving through deposits to pickup or cancellation, and covers
 * approvals, tickets and purchased goods on the way. The helpers build commands with fixed ids,
 * such as order o1 and customer rina, so later commands reach what earlier ones made. Several
 * tests run different commands from one saved state, which relies on run leaving its input as it
 * was.
 */
import { describe, expect, it, test } from 'vitest'
import { approvalNeeds } from '../access/approval-needs.ts'
import { approvalActionText } from '../access/approval-words.ts'
import { isCorrectable } from '../checkout/corrections.ts'
import { orderBlock } from '../documents/order-block.ts'
import { receiptRecord } from '../documents/record.ts'
import type { ReceiptRecord } from '../documents/source.ts'
import type { PaperWords } from '../documents/words.ts'
import { shiftReport } from '../reports/shift.ts'
import type { CancellationPolicy, OrderSettings } from '../schemas/features.ts'
import type { State } from '../state/model.ts'
import { command, item, NOON, openShift, refusal, run, shop } from '../testing/shop.ts'
import { engagementHeld, findEngagement } from '../value/orders.ts'
import { policyOutcome } from './policy.ts'
import { depositsHeldReport } from './reports.ts'
import type { Engagement } from './rows.ts'
import { DEFAULT_POLICY, policyDeposit } from './settings.ts'
import { autocancelCommand, unpaidEngagements } from './unpaid.ts'

const DUE = '2026-03-07T09:30:00.000Z'
/**
 * Asks for 20 percent ahead, so 20,000 for one cake, and keeps half of the deposit on a late
 * cancellation or a no-show. Tests that need the deposit to be compulsory add required themselves.
 */
const HALF: CancellationPolicy = {
  ...DEFAULT_POLICY,
  id: 'half',
  deposit: { type: 'percent', value: 20, min: 0 },
  afterWindow: { outcome: 'keep', percent: 50 },
  noShow: { outcome: 'keep', percent: 50 },
}

/**
 * The overrides replace whole settings: a test that passes policies loses HALF unless it lists it
 * again. Only the candle tracks stock, which decides what can be reserved below.
 */
function bakery(orders: Partial<OrderSettings> = {}): State {
  const settings = { orders: { enabled: true, layaway: true, policies: [HALF], ...orders } } as State['settings']
  return shop({
    settings,
    items: [item('cake', 100_000), item('candle', 5_000, { trackStock: true })],
    customers: [{ id: 'rina', name: 'Rina', active: true }] as State['customers'],
    paymentMethods: [{ id: 'cash', name: 'Cash', type: 'cash', active: true }] as State['paymentMethods'],
    suppliers: [{ id: 'wax', name: 'Wax', active: true }] as State['suppliers'],
    shifts: [openShift('one')],
  })
}

const CAKE = { itemId: 'cake', quantity: 1 }
/**
 * The overrides come last, so lines replaces the cake instead of adding to it. As the id stays o1,
 * a second save changes the same order.
 */
const save = (overrides: object = {}) =>
  command('engagement.save', {
    id: 'o1',
    kind: 'order',
    customerId: 'rina',
    dueAt: DUE,
    lines: [CAKE],
    ...overrides,
  })
const send = (type: string, overrides: object = {}, at = NOON) =>
  command(`engagement.${type}`, { id: 'o1', ...overrides }, { at })
/**
 * Also finds an order that has left state.engagements, as after a pickup or a cancellation. The
 * checks on closed orders depend on this.
 */
const order = (state: State) => findEngagement(state, 'o1') as Engagement
/**
 * A row put straight into the state, without a deposit command and its checks. It has no payments,
 * so only its amount counts.
 */
const deposit = (id: string, amount: number) => ({
  id,
  type: 'DEPOSIT',
  customerId: 'rina',
  customerName: 'Rina',
  storeId: 'main',
  storeName: 'Main',
  amount,
  payments: [],
  shiftId: 'one',
  at: NOON,
  engagementId: 'o1',
})
/** The state with one deposit of each amount for the order. */
const withDeposits = (state: State, ...amounts: number[]): State => ({
  ...state,
  valueReceipts: amounts.map((amount, index) => deposit(`d${index}`, amount)) as unknown as NonNullable<
    State['valueReceipts']
  >,
})
/**
 * Changes more than the price: the cake also leaves the menu, and the customers become inactive.
 */
const withCakePrice = (state: State, price: number): State => ({
  ...state,
  items: state.items.map((row) => (row.id === 'cake' ? { ...row, price, active: false } : row)),
  customers: state.customers.map((row) => ({ ...row, active: false })),
})
const pickup = (overrides: object = {}) =>
  command('sale.complete', {
    id: 's1',
    customerId: 'rina',
    engagementId: 'o1',
    lines: [{ ...CAKE, engagementLineId: 1 }],
    payments: [{ methodId: 'cash', amount: 100_000 }],
    ...overrides,
  })

test('an ordered item is sold at the agreed price, also if it left the menu since', () => {
  const later = withCakePrice(run(bakery(), save()), 150_000)
  const extra = { itemId: 'candle', quantity: 1 }
  // Stock tracking is switched off so that the extra candle doesn't depend on a stock level.
  const sold = run(
    { ...later, items: later.items.map((row) => ({ ...row, trackStock: false })) },
    pickup({
      lines: [{ ...CAKE, engagementLineId: 1 }, extra],
      payments: [{ methodId: 'cash', amount: 105_000 }],
    }),
  )
  // The agreed 100,000 for the cake plus 5,000 for the candle. At today's price of the cake it
  // would be 155,000.
  expect(sold.sales[0]).toMatchObject({ total: 105_000, engagementId: 'o1' })
  expect([sold.engagements, order(sold).status, order(sold).saleId]).toEqual([[], 'picked_up', 's1'])
  expect(refusal(() => run(sold, save()))).toContain('ENGAGEMENT_CLOSED')
  // A third-party server would refuse this sale after the guest has paid.
  expect(refusal(() => run({ ...later, thirdParty: true }, pickup()))).toContain('CUSTOMER_INACTIVE')
})

// Each row spoils one part of a valid pickup: the cake is missing, gets a discount or is handed
// over twice, the customer is left out, or the order id is unknown.
test.each<[string, object]>([
  ['ENGAGEMENT_LINES_LOCKED', { lines: [{ itemId: 'candle', quantity: 1 }] }],
  ['ENGAGEMENT_LINES_LOCKED', { lines: [{ ...CAKE, engagementLineId: 1, discount: { type: 'fixed', value: 1 } }] }],
  [
    'ENGAGEMENT_LINES_LOCKED',
    {
      lines: [
        { ...CAKE, engagementLineId: 1 },
        { ...CAKE, engagementLineId: 1 },
      ],
    },
  ],
  ['ENGAGEMENT_MISMATCH', { customerId: null }],
  ['UNKNOWN_ENGAGEMENT', { engagementId: 'o2' }],
])('handing over a changed order is refused with %s: %j', (code, data) => {
  const state = run(bakery(), save())
  expect(refusal(() => run(state, pickup(data)))).toContain(code)
})

test('open orders can be changed, marked and cancelled after the shop stopped taking orders', () => {
  // The order is saved first, and only then does the shop stop taking orders.
  const state = run(bakery(), save(), command('settings.update', { orders: { enabled: false } }))
  expect(order(run(state, save({ note: 'Blue' }), send('status', { status: 'ready' }))).status).toBe('ready')
  expect(run(state, send('cancel', { outcome: 'refund', reason: 'Ill' })).engagements).toEqual([])
  // Same settings, but a new id. The switch blocks new orders only.
  expect(refusal(() => run(state, save({ id: 'o2' })))).toContain('ORDERS_DISABLED')
})

describe('saving an order', () => {
  // The third entry changes the shop's settings. The due time equal to NOON shows that an order
  // has to be due later than the moment it is saved. The field toOrder is refused here on a plain
  // order, while the special orders further down use it.
  test.each<[string, object, Partial<OrderSettings>?]>([
    ['ORDERS_DISABLED', {}, { enabled: false }],
    ['ORDERS_DISABLED', { kind: 'layaway' }, { layaway: false }],
    ['CUSTOMER_REQUIRED', { customerId: null }],
    ['ENGAGEMENT_DUE_PAST', { dueAt: NOON }],
    ['UNKNOWN_POLICY', { policyId: 'none' }],
    ['DEPOSIT_REQUIRED', { policyId: 'half' }, { policies: [{ ...HALF, required: true }] }],
    ['UNKNOWN_FIELD', { lines: [{ ...CAKE, toOrder: 1 }] }],
  ])('is refused with %s: %j', (code, data, orders) => {
    expect(refusal(() => run(bakery(orders), save(data)))).toContain(code)
  })

  it('keeps agreed prices, and can’t change existing lines after a deposit', () => {
    const before = run(bakery(), save({ note: 'Bima, 7' }))
    // Doubles the prices after the order was saved, so a line priced anew can be told from one
    // that kept its price.
    const dearer = { ...before, items: before.items.map((row) => ({ ...row, price: row.price * 2 })) }
    // The cake names its stored line by id and so continues it. The candles have no id and become
    // a new line.
    const more = save({
      lines: [
        { id: 1, ...CAKE },
        { itemId: 'candle', quantity: 2 },
      ],
    })
    const grown = run(withDeposits(dearer, 30_000), more)
    // The cake stays at 100,000, and two candles at the doubled price of 10,000 add 20,000. The
    // note survives although this save sends none.
    expect(order(grown)).toMatchObject({
      total: 120_000,
      note: 'Bima, 7',
      lines: [{ id: 1 }, { id: 2, total: 20_000 }],
    })
    // The candles are gone, and the cake's quantity no longer equals the stored one. Either would
    // be refused while a deposit is held.
    const fewer = save({ lines: [{ id: 1, ...CAKE, quantity: 2 }] })
    expect(refusal(() => run(grown, fewer))).toContain('ENGAGEMENT_LINES_LOCKED')
    // Without a deposit the same save goes through, but the changed cake counts as a new line: it
    // gets id 2, and id 1 is not used again.
    expect(order(run(before, fewer)).lines).toMatchObject([{ id: 2, quantity: 2 }])
  })

  it('reserves tracked goods for a layaway, which is due after 30 days by default', () => {
    const candles = [CAKE, { itemId: 'candle', quantity: 2 }]
    // A dueAt of null asks for the default, 30 days after the order was saved.
    const { dueAt, reservations } = order(run(bakery(), save({ kind: 'layaway', dueAt: null, lines: candles })))
    expect(dueAt).toBe('2026-04-01T04:00:00.000Z')
    expect(reservations).toEqual([{ lineId: 2, itemId: 'candle', variantId: null, storeId: 'main', quantity: 2 }])
    // The same goods in a plain order reserve nothing.
    expect(order(run(bakery(), save({ lines: candles }))).reservations).toBeUndefined()
  })
})

// 30 percent of 125,000 is 37,500, which the minimum raises to 50,000. For an order of 40,000 the
// minimum would exceed the total, so the total is the limit. The fixed 50,000 is cut to 30,000 in
// the same way, and the type none ignores its minimum.
test.each([
  ['percent', 30, 50_000, 125_000, 50_000],
  ['percent', 30, 50_000, 40_000, 40_000],
  ['fixed', 50_000, 0, 30_000, 30_000],
  ['none', 0, 5_000, 150_000, 0],
] as const)('the deposit by %s %i, at least %i, for an order of %i is %i', (type, value, min, total, asked) => {
  expect(policyDeposit({ deposit: { type, value, min } }, total)).toBe(asked)
})

describe('cancelling an order', () => {
  // Half an hour before the order is due, so well past the deadline for cancelling but not yet a
  // no-show.
  const LATE = '2026-03-07T09:00:00.000Z'
  const ordered = run(bakery(), save({ policyId: 'half' }))
  // Two deposits, 70,000 together. The tests of this group share this state.
  const held = withDeposits(ordered, 20_000, 50_000)
  const cash = (amount: number) => ({ payments: [{ methodId: 'cash', amount }] })

  it('applies the terms before or after the deadline, or for a no-show', () => {
    // Calls the policy directly with a status set by hand, so no status command has to be accepted
    // first.
    const at = (time: string, status: Engagement['status'] = 'to_make') =>
      policyOutcome({ ...order(ordered), status }, time)
    // The deadline lies 24 hours before the due time, and that exact minute already counts as
    // after.
    expect([at('2026-03-06T09:29:00.000Z').phase, at('2026-03-06T09:30:00.000Z').phase]).toEqual(['before', 'after'])
    // NOON is days before the deadline, yet the status no_show decides the phase.
    expect(at(NOON, 'no_show')).toEqual({ phase: 'noShow', outcome: 'keep', percent: 50 })
  })

  it('records the kept part of the deposit as revenue, and the rest as store credit', () => {
    const next = run(held, send('cancel', { outcome: 'keep', reason: 'No-show' }, LATE))
    // Half of 70,000 is 35,000. It uses up the first deposit of 20,000 and takes the other 15,000
    // from the second.
    expect(next.sales[0]).toMatchObject({ total: 35_000, tax: 0, payments: [{ amount: 20_000 }, { amount: 15_000 }] })
    // The other half becomes credit. No shift is named, as no money leaves a drawer.
    expect(next.valueReceipts?.at(-1)).toMatchObject({ amount: 35_000, credit: 35_000, shiftId: null })
    expect(order(next).cancellation).toMatchObject({ outcome: 'keep', phase: 'after', kept: 35_000, returned: 35_000 })
    // Kept and returned parts add up to the 70,000, so nothing may remain held.
    expect(engagementHeld(next, 'o1')).toBe(0)
    // Its receipt speaks the reader's language, names the credit, and offers no way to pay that nobody chose.
    const id = next.sales[0]?.id ?? ''
    // These words return the key they are given, so the receipt can be checked without a
    // translation.
    const words = { t: String, money: String } as unknown as PaperWords
    const receipt = receiptRecord(next, id, words) as ReceiptRecord
    expect(receipt.lines.map(({ name }) => name)).toEqual(['receipt.depositKept'])
    expect(orderBlock(next, receipt)).toMatchObject({ credit: 35_000 })
    expect(orderBlock(next, receipt)).not.toHaveProperty('returned')
    expect(isCorrectable(next, id)).toBe(false)
    const { netSales, engagements } = shiftReport(next, 'one')
    // Nothing else was sold in the shift, so its net sales are just the kept part.
    expect(netSales).toBe(35_000)
    expect(engagements).toMatchObject({ received: { count: 2, amount: 70_000 }, kept: { count: 1, amount: 35_000 } })
  })

  // The third entry is the time of the command, NOON if absent. The terms forbid keeping before
  // the deadline and refunding after it. 60,000 is less than the 70,000 held, a refund of held
  // money needs payments, 70,001 is one more than there is, and a reason of blanks counts as none.
  test.each<[string, object, string?]>([
    ['POLICY_FORBIDS_KEEP', { outcome: 'keep' }],
    ['POLICY_FORBIDS_REFUND', { outcome: 'refund', ...cash(70_000) }, LATE],
    ['REFUND_PAYMENT_MISMATCH', { outcome: 'refund', ...cash(60_000) }],
    ['INVALID_TYPE', { outcome: 'refund' }],
    ['DEPOSIT_INSUFFICIENT', { outcome: 'keep', keepAmount: 70_001 }, LATE],
    ['INVALID_STRING', { outcome: 'credit', reason: '   ' }],
  ])('refuses a wrong outcome, payment or reason: %s', (code, data, at) => {
    expect(refusal(() => run(held, send('cancel', { reason: 'Sick', ...data }, at)))).toContain(code)
  })

  it('moves no money if no deposit was paid', () => {
    // A refund without payments is accepted here because nothing is held. The order is cancelled
    // without a sale or a value receipt.
    const next = run(ordered, send('cancel', { outcome: 'refund', reason: 'Sick' }))
    expect([next.sales, next.valueReceipts, order(next).status]).toEqual([[], undefined, 'cancelled'])
  })
})

test('only the server cancels an order without its deposit, and turns partial payments into credit', () => {
  const patient = bakery({ unpaidCancelHours: 24, policies: [{ ...HALF, required: true }] })
  // 10,000 is only half of the 20,000 that the policy asks for, so the order still counts as
  // unpaid.
  const waiting = withDeposits(run(patient, save({ policyId: 'half' })), 10_000)
  expect(order(waiting).depositDueAt).toBe('2026-03-03T04:00:00.000Z')
  // The time is exactly the deadline, 24 hours after the order was saved. The order is already
  // listed at that moment.
  const [late] = unpaidEngagements(waiting, '2026-03-03T04:00:00.000Z')
  const cancel = autocancelCommand(late as Engagement, '2026-03-03T04:00:00.000Z')
  expect(order(run(waiting, cancel)).cancellation).toMatchObject({ auto: 'unpaid', kept: 0, returned: 10_000 })
  // The same command is refused once it names the owner as its actor.
  expect(refusal(() => run(waiting, { ...cancel, actor: 'owner' }))).toContain('SERVER_COMMAND')
  // withDeposits replaces the earlier deposit, so 20,000 is held, not 30,000. That is the full
  // amount asked, and the command prepared earlier no longer applies.
  expect(refusal(() => run(withDeposits(waiting, 20_000), cancel))).toContain('ENGAGEMENT_NOT_OVERDUE')
})

test('the report of held deposits lists the oldest first, and marks overdue orders', () => {
  const state = withDeposits(run(bakery(), save()), 20_000, 30_000)
  // A deposit without an order, one day older than the others.
  const free = { ...deposit('free', 10_000), engagementId: undefined, at: '2026-03-01T04:00:00.000Z' }
  const all = { ...state, valueReceipts: [...(state.valueReceipts ?? []), free] } as State
  // The two deposits of o1 form one row of 50,000. The row of exactly 30 days isn't counted in
  // over30, only the one of 31 days.
  expect(depositsHeldReport(all, { at: '2026-04-01T04:00:00.000Z' })).toMatchObject({
    rows: [
      { engagementId: null, held: 10_000, ageDays: 31, overdue: false },
      { engagementId: 'o1', held: 50_000, ageDays: 30, overdue: true },
    ],
    total: 60_000,
    overdue: 1,
    over30: 1,
  })
})

test.each([
  ['items', 'cake'],
  ['customers', 'rina'],
])('deleting a row that an open order uses is refused: %s', (entity, id) => {
  const remove = command('entity.delete', { id }, { entity })
  expect(refusal(() => run(bakery(), save(), remove))).toContain('DELETE_BLOCKED: open orders')
})

test('an item on the house or a large discount in an order needs approval', () => {
  // Asks which approvals the data would need, without running the command.
  const needs = (discount: object) => {
    const { data } = save({ lines: [{ ...CAKE, discount }] })
    return approvalNeeds(bakery(), { role: 'cashier', type: 'engagement.save', data, at: NOON })
  }
  // A free item is reported as a comp with its full price, not as a discount of 100 percent.
  expect(needs({ type: 'percent', value: 100, comp: true, name: 'Friend' })).toEqual([
    { action: 'comp', amount: 100_000 },
  ])
  expect(needs({ type: 'percent', value: 90, name: 'Friend' })).toMatchObject([{ action: 'discount', percent: 90 }])
})

test('making an order cheaper needs approval after the order was ready', () => {
  const status = (status: string) => command('engagement.status', { id: 'o1', status })
  // The second order went back to to_make after it was ready. Having been ready once is what
  // counts, not the current status.
  const [first, made] = [run(bakery(), save()), run(bakery(), save(), status('ready'), status('to_make'))]
  const candle = save({ lines: [{ itemId: 'candle', quantity: 1 }] })
  const needs = (state: State, { data }: typeof candle) =>
    approvalNeeds(state, { role: 'cashier', type: 'engagement.save', data, at: NOON })
  // Neither case needs approval: the first order was never ready, and the note leaves the total of
  // the second as it was.
  expect([needs(first, candle), needs(made, save({ note: 'Pink' }))]).toEqual([[], []])
  const cheaper = needs(made, candle)
  // A candle for 5,000 replaces the cake for 100,000, so 95,000 is lost.
  expect(cheaper).toMatchObject([{ action: 'void', amount: 95_000 }])
  expect(cheaper.map((need) => approvalActionText(String, String, need))).toEqual(['approval.readyOrder'])
})

test('adding a note to an order needs no approval if a tax was switched off since', () => {
  const pb1 = (active: boolean) =>
    command('entity.upsert', { id: 'pb1', name: 'PB1', rate: 10, active }, { entity: 'taxes' })
  const taxed = command('entity.upsert', { id: 'cake', taxIds: ['pb1'] }, { entity: 'items' })
  // The cake with 10 percent tax, paid in full.
  const deposit = { id: 'd1', amount: 110_000, payments: [{ methodId: 'cash', amount: 110_000 }] }
  const ready = command('engagement.status', { id: 'o1', status: 'ready' })
  // The order of these commands matters: the tax is active when the order is saved and made ready,
  // and is switched off only afterwards.
  const state = run(bakery(), pb1(true), taxed, save({ deposit }), ready, pb1(false))
  const note = save({ lines: [{ ...CAKE, id: 1 }], note: 'Pink' })
  const { data } = note
  expect(approvalNeeds(state, { role: 'cashier', type: 'engagement.save', data, at: NOON })).toEqual([])
  const [order] = run(state, note).engagements ?? []
  // The total falls from 110,000 to 100,000 because the tax is worked out again, while the cake
  // keeps its price. This drop must not count as making the order cheaper.
  expect([order?.total, order?.note, order?.log.at(-1)?.status]).toEqual([100_000, 'Pink', 'changed'])
})

test('turning a ticket into an order closes it, except for lines that another till added since', () => {
  const [first, more] = [
    { ...CAKE, id: 'a' },
    { ...CAKE, id: 'b' },
  ]
  const ticket = (...lines: object[]) => command('ticket.save', { id: 't1', lines })
  const opened = run(bakery(), ticket(first))
  // ticketCopy holds the ticket as this till last knew it, with line a only. The cases below
  // differ in what happened to the ticket meanwhile.
  const order = save({ ticketId: 't1', ticketCopy: { lines: [first] } })
  const taken = run(opened, order)
  // The ticket matches the copy, so it closes. Its line moved to the order and isn't recorded as a
  // void.
  expect([taken.tickets, taken.engagements?.length, taken.voids]).toEqual([[], 1, []])
  expect(refusal(() => run(taken, ticket(first, more)))).toContain('TICKET_CLOSED')
  // Line b isn't in the copy, so it stays on the open ticket while line a goes to the order.
  expect(run(opened, ticket(first, more), order).tickets).toMatchObject([{ lines: [{ id: 'b' }] }])

  // Its till had not heard that the kitchen makes it already.
  const sent = command('kitchen.send', { ticketId: 't1', stationId: 'kitchen' })
  // Here line a itself stays on the ticket, because its sending to the kitchen isn't in the copy.
  expect(run(opened, sent, order).tickets).toMatchObject([{ lines: [{ id: 'a' }] }])

  const part = { id: 'p1', ticketId: 't1', methodId: 'cash', amount: 10_000 }
  // A part payment on the ticket stops the change into an order altogether.
  expect(refusal(() => run(opened, command('ticket.pay', part), order))).toContain('TICKET_HAS_PAYMENTS')
})

test('an order can’t be marked as a no-show before it is due', () => {
  const state = run(bakery(), save())
  expect(refusal(() => run(state, send('status', { status: 'no_show' })))).toContain('NO_SHOW_TOO_EARLY')
  // The exact due time is late enough.
  expect(order(run(state, send('status', { status: 'no_show' }, DUE))).status).toBe('no_show')
})

describe('goods purchased for orders', () => {
  // The extra members come last, which lets receive turn the same document into a receipt for the
  // purchase po.
  const buy = (id: string, quantity: number, more: object = {}) =>
    command('document.save', {
      id,
      type: 'purchase_order',
      storeId: 'main',
      supplierId: 'wax',
      status: 'ordered',
      lines: [{ itemId: 'candle', quantity, cost: 1 }],
      ...more,
    })
  const receive = (id: string, quantity: number) =>
    buy(id, quantity, { type: 'purchase_receipt', purchaseId: 'po', status: 'received' })
  // toOrder is the part of the quantity that has to be purchased. The rest is reserved from stock
  // at once.
  const wants = (id: string, quantity: number, toOrder: number) =>
    save({ id, kind: 'special_order', lines: [{ itemId: 'candle', quantity, toOrder, documentId: 'po' }] })

  it('are reserved for the oldest order first, which is ready once it is complete', () => {
    const waiting = run(bakery(), buy('po', 8), wants('o1', 5, 4), wants('o2', 4, 4))
    // Of the 5 candles 4 are to be purchased, so only 1 is reserved before the delivery.
    expect(order(waiting).reservations).toMatchObject([{ quantity: 1 }])
    // Of the 6 delivered candles, o1 takes the 4 it waits for and now has 5 reserved. The
    // remaining 2 go to o2, which still lacks 2 and so isn't ready.
    const [first, second] = run(waiting, receive('r1', 6)).engagements ?? []
    expect(first).toMatchObject({ status: 'ready', lines: [{ received: 4 }], reservations: [{ quantity: 5 }] })
    expect(second).toMatchObject({ status: 'to_make', lines: [{ received: 2 }], reservations: [{ quantity: 2 }] })
    expect(second?.log.map(({ status }) => status)).toEqual(['to_make', 'received'])
    // The second delivery brings the missing 2. It logs received first and then ready, as the
    // order is complete.
    const last = run(waiting, receive('r1', 6), receive('r2', 2)).engagements?.[1]
    expect(last?.log.map(({ status }) => status)).toEqual(['to_make', 'received', 'received', 'ready'])
  })

  it('are reserved after a manager approves the delivery that staff counted', () => {
    const photos = [`data:image/png;base64,${'A'.repeat(40)}`]
    const lines = [{ itemId: 'candle', quantity: 8 }]
    // The steps build on each other: the delivery names the expected one by its id, and the review
    // names the delivery. The goods are reserved once the review applies it.
    const state = run(
      ...([bakery(), buy('po', 8), wants('o1', 5, 4)] as const),
      command('staff.delivery.expect', { id: 'in', storeId: 'main', purchaseId: 'po' }),
      command('staff.delivery.submit', {
        id: 'd',
        storeId: 'main',
        source: 'expected',
        expectedId: 'in',
        lines,
        photos,
      }),
      command('staff.document.review', { id: 'd', decision: 'apply' }),
    )
    // 8 candles arrive, but the order takes only the 4 it lacked, which makes 5 with the one
    // reserved before.
    expect(order(state)).toMatchObject({ status: 'ready', reservations: [{ quantity: 5 }] })
  })
})
