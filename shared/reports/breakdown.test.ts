/*
 * Builds small shops, runs commands such as sales, refunds and cash outs on them, and compares
 * sections of the resulting sales breakdown with figures worked out by hand. Most cases pass the
 * state from run straight to salesBreakdown. Two cases first rewrite stored rows, to get fields
 * that the commands here don't set or rows in an older form. Amounts follow from the prices of the
 * shop helper, 25,000 for a coffee and 15,000 for a tea, unless a case brings its own items. The
 * last case calls approvalRowText directly, without any state.
 */
import { describe, expect, it } from 'vitest'
import { MAX_MONEY } from '../core/validate.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, run, shop } from '../testing/shop.ts'
import { approvalRowText } from './approvals.ts'
import { salesBreakdown } from './breakdown.ts'

/**
 * An amount of 0 gives an empty list of payments rather than a payment of 0, which is how a
 * receipt that is wholly on the house gets completed. Without `at`, the command keeps the default
 * time of the helper.
 */
const sell = (id: string, lines: BasketLine[], amount: number, overrides: Partial<SalePayload> = {}, at?: string) =>
  command(
    'sale.complete',
    { id, lines, payments: amount ? [{ methodId: 'cash', amount }] : [], ...overrides },
    at ? { at } : {},
  )

const coffee = { itemId: 'coffee', quantity: 1 }
const tea = { itemId: 'tea', quantity: 1 }
const onTheHouse = { type: 'percent' as const, value: 100, name: 'Regular guest', comp: true }

describe('discounts', () => {
  const promotions = [{ id: 'happy', name: 'Happy hour', type: 'fixed' as const, value: 5_000, itemIds: ['coffee'] }]

  it('are listed by kind and reason, with a total that excludes dishes on the house', () => {
    // The first receipt has three kinds of discount, each taken from what the one before left.
    // Coffee drops from 25,000 to 20,000 by the promotion and tea from 15,000 to 13,000 by its
    // line discount. The member's 10 percent then applies to 33,000, which gives 3,300.
    const dented = { ...tea, discount: { type: 'fixed' as const, value: 2_000, name: 'Dented' } }
    const member = { type: 'percent' as const, value: 10, name: 'Member' }
    const state = run(
      shop({ promotions }),
      sell('one', [coffee, dented], 50_000, { discount: member }),
      sell('two', [{ ...tea, discount: onTheHouse }, tea], 15_000),
    )
    const { discounts, totals, employees, voids } = salesBreakdown(state)
    expect(discounts.map(({ kind, reason, count, amount }) => [kind, reason, count, amount])).toEqual([
      ['comp', 'Regular guest', 1, 15_000],
      ['promotion', 'Happy hour', 1, 5_000],
      ['ticket', 'Member', 1, 3_300],
      ['line', 'Dented', 1, 2_000],
    ])
    // 5,000 + 3,300 + 2,000 makes 10,300 for the shop and for the employee alike. The free tea of
    // 15,000 appears in the comps instead.
    expect([totals.discounts, totals.comps, employees[0]?.discounts]).toEqual([10_300, 15_000, 10_300])
    expect(voids.totals).toMatchObject({ comps: 1, compAmount: 15_000, voids: 0 })
  })

  it('that make a whole receipt free count once for their reason', () => {
    // The discount is on the receipt, not on its lines, so both lines have to find their reason
    // there.
    const { voids } = salesBreakdown(run(shop(), sell('one', [coffee, tea], 0, { discount: onTheHouse })))
    expect(voids.rows.map((row) => [row.kind, row.amount])).toEqual([
      ['comp', 25_000],
      ['comp', 15_000],
    ])
    // Two rows but one event: the amounts add up to 40,000, while the count stays at 1 because
    // both lines belong to the same receipt.
    expect(voids.byReason).toMatchObject([{ type: 'comp', reason: 'Regular guest', count: 1, amount: 40_000 }])
  })
})

it('the sales breakdown can be read despite far too high prices and costs', () => {
  const write = (data: object) => command('entity.upsert', { id: 'coffee', ...data }, { entity: 'items' })
  const many = { itemId: 'coffee', quantity: 1_000 }
  // The ticket is deleted while a coffee costs MAX_MONEY, so its thousand coffees are worth far
  // more than a single amount may hold. The price then drops to 1 before the sales, and each sale
  // comes to 100 lines of 1,000 coffees, or 100,000.
  const state = run(
    shop(),
    command('ticket.save', { id: 't', name: 'T', lines: [many] }),
    write({ price: MAX_MONEY, cost: MAX_MONEY }),
    command('ticket.delete', { id: 't', voidReason: { reason: 'Left' } }),
    write({ price: 1 }),
    ...Array.from({ length: 10 }, (_, sale) => sell(`s${sale}`, Array(100).fill(many), 100_000)),
  )
  const { voids, employees } = salesBreakdown(state)
  // The void amount stops at MAX_MONEY instead of growing past it. The ten sales still add up
  // exactly, to 1,000,000.
  expect([voids.totals.voidAmount, employees[0]?.sales]).toEqual([MAX_MONEY, 1_000_000])
})

it('sales and refunds of a set menu count in the categories of its dishes', () => {
  const choices = (itemId: string) => [{ itemId, supplement: 0, isDefault: true as const }]
  // Every step has a single default choice, so the sale below needn't say which dishes were
  // picked.
  const steps = ['rice', 'juice'].map((id) => ({ id, name: id, min: 1, max: 1, choices: choices(id) }))
  const state = shop({
    categories: ['food', 'drinks', 'menus'].map((id) => ({ id, name: id })),
    items: [
      item('rice', 40_000, { categoryId: 'food' }),
      item('juice', 10_000, { categoryId: 'drinks' }),
      item('lunch', 45_000, { categoryId: 'menus', menu: { allocation: 'list', steps } }),
    ],
  })
  // The menu price of 45,000 is split by the list prices of the dishes, 40,000 to 10,000. That
  // gives rice 36,000 and juice 9,000 per menu, and twice that for the two menus sold.
  const sold = run(state, sell('one', [{ itemId: 'lunch', quantity: 2 }], 90_000))
  const refund = { saleId: 'one', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
  // Refunding one of the two menus takes back one share of each dish, so food keeps 72,000 -
  // 36,000 = 36,000. The category of the menu itself gets no row, or the same money would count
  // twice.
  const { categories, menus } = salesBreakdown(run(sold, command('sale.refund', refund)))
  expect(
    categories.map(({ categoryId, quantity, sales, refunds, viaMenu }) => [
      categoryId,
      quantity,
      sales,
      refunds,
      viaMenu,
    ]),
  ).toEqual([
    ['food', 1, 72_000, 36_000, 36_000],
    ['drinks', 1, 18_000, 9_000, 9_000],
  ])
  expect(menus?.rows).toMatchObject([{ itemId: 'lunch', quantity: 1, sales: 90_000, refunds: 45_000, net: 45_000 }])
  // The sale's dishes come first with positive amounts, then the same dishes of the refund with
  // negative ones. Together they make the net of 45,000 above.
  expect(menus?.lines.map((row) => row.net)).toEqual([72_000, 18_000, -36_000, -9_000])
})

it('sales count in the service and hour of the store’s local time, also after midnight', () => {
  // The night service ends on the next calendar day, so its end is a smaller time than its start.
  const services = [
    { id: 'lunch', name: 'Lunch', from: '11:00', to: '15:00' },
    { id: 'night', name: 'Night', from: '22:00', to: '02:00' },
  ]
  // Local time is eight hours ahead of these stamps: the sales fall at 11:00, at 15:00 and at
  // 01:30 on the next date. As the day starts at 04:00, the last one still belongs to 2 March.
  const state = run(
    shop({ stores: [{ id: 'main', name: 'Bar', dayStartsAt: '04:00', services }] }),
    sell('lunch', [coffee], 25_000, {}, '2026-03-02T03:00:00.000Z'),
    sell('after', [coffee], 25_000, {}, '2026-03-02T07:00:00.000Z'),
    sell('night', [coffee], 25_000, {}, '2026-03-02T17:30:00.000Z'),
  )
  const { hours, services: rows } = salesBreakdown(state, { from: '2026-03-02', to: '2026-03-02' })
  // A start time is part of its service but an end time isn't. The sale at exactly 15:00 is
  // therefore in no service and gets an empty id.
  expect(rows?.map((row) => [row.day, row.serviceId])).toEqual([
    ['2026-03-02', ''],
    ['2026-03-02', 'lunch'],
    ['2026-03-02', 'night'],
  ])
  // The breakdown has a row for all 24 hours. Returning an empty array from flatMap drops those
  // without sales.
  expect(hours.flatMap((row) => (row.transactions ? row.hour : []))).toEqual([1, 11, 15])
})

it('refunds count for the employee who took the order', () => {
  const sold = run(shop(), sell('one', [coffee, tea], 40_000))
  // Sets the order taker directly on the stored rows, as a copy, so `sold` itself stays without
  // one for the last check.
  const sales = sold.sales.map((row) => ({ ...row, openedBy: 'ana' })) as State['sales']
  const refund = { saleId: 'one', lines: [{ lineId: 2, quantity: 1 }], reason: 'Cold' }
  const state = run({ ...sold, sales }, command('sale.refund', refund), sell('two', [tea], 15_000))
  // Ana has the sale of 40,000 and its refund of 15,000, which makes two receipts and a net of
  // 25,000. The second sale has no order taker and ends up in a row without a name.
  expect(salesBreakdown(state).takers?.map((row) => [row.name, row.receipts, row.net])).toEqual([
    ['Ana', 2, 25_000],
    [null, 1, 15_000],
  ])
  // If no sale knows who took its order, the key is missing altogether rather than an empty list.
  expect(salesBreakdown(sold)).not.toHaveProperty('takers')
})

it('cash outs with the same reason are added up, including old rows without `at`', () => {
  const out = (reason: string, amount: number) => command('cash.move', { shiftId: 's', type: 'out', amount, reason })
  const moved = run(shop({ shifts: [openShift('s')] }), out('Ice', 10_000), out('ice ', 5_000))
  const [first, second] = moved.cashMovements
  // Imitates an old row whose time is in `createdAt`. The `from` filter below must still find it,
  // or the count would be 1.
  const older = { ...second, at: undefined, createdAt: first?.at } as unknown as State['cashMovements'][number]
  const state = { ...moved, cashMovements: [first!, older] }
  // The reasons differ in case and in a trailing space, yet they form one group of 10,000 + 5,000.
  expect(salesBreakdown(state, { from: '2026-03-02' }).cashOut).toMatchObject({
    totals: { count: 2, amount: 15_000, photos: 0 },
    byCategory: [{ reason: 'Ice', count: 2, amount: 15_000 }],
  })
})

it('refunded goods that aren’t restocked count as a loss at their cost', () => {
  const items = [item('mug', 50_000, { cost: 20_000, trackStock: true, stockByStore: { main: 9 } })]
  // Both lines are refunded, but just the first says that its mug doesn't go back on the shelf. A
  // line without `restock` isn't a loss here.
  const lines = [
    { lineId: 1, quantity: 1, restock: false },
    { lineId: 2, quantity: 1 },
  ]
  const state = run(
    shop({ items }),
    sell(
      'one',
      [
        { itemId: 'mug', quantity: 2 },
        { itemId: 'mug', quantity: 1, note: 'gift' },
      ],
      150_000,
    ),
    command('sale.refund', { saleId: 'one', lines, reason: 'Broken' }),
  )
  // One mug is lost: 20,000 is its cost and 50,000 the price that was refunded.
  expect(salesBreakdown(state).losses).toMatchObject({
    totals: { count: 1, quantity: 1, cost: 20_000, amount: 50_000 },
    byReason: [{ reason: 'Broken', count: 1 }],
  })
})

describe('approvals', () => {
  const approval = {
    staffId: 'owner',
    actions: [{ action: 'discount' as const, percent: 35, limit: 20 }],
    offline: true,
  }

  it('show the reason of the approved action, and whether its requester approved it', () => {
    const discount = { type: 'percent' as const, value: 35, name: 'Regular' }
    const sale = { ...sell('one', [coffee], 20_000, { discount }), actor: 'ana', approval }
    const refund = { saleId: 'one', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
    const later = '2026-03-02T05:00:00.000Z'
    // The helper's default actor is the owner, who also gives the approval. The refund is thus the
    // one action that its requester approved, while Ana asked for the other two.
    const state = run(
      shop({ customers: [{ id: 'budi', name: 'Budi', active: true }] as State['customers'] }),
      sale,
      // Another customer has nothing to do with why its price was lower.
      {
        ...command('sale.setCustomer', { saleId: 'one', customerId: 'budi' }, { at: later, actor: 'ana' }),
        approval: { ...approval, actions: ['customer'] },
      },
      { ...command('sale.refund', refund), approval: { ...approval, actions: ['refund'] } },
    )
    const { approvals } = salesBreakdown(state)
    expect(approvals.totals).toEqual({ count: 3, offline: 3, self: 1 })
    // Filters the same state by a single day, to show that approvals follow the window of the
    // report.
    const countOn = (day: string) => salesBreakdown(state, { from: day, to: day }).approvals.totals.count
    expect([countOn('2026-03-01'), countOn('2026-03-02')]).toEqual([0, 3])
    // Sorting makes the check independent of the order in which the report lists the rows.
    expect(approvals.rows.map((row) => [row.reason, row.requesterName, row.self]).sort()).toEqual([
      ['', 'Ana', false],
      ['Cold', 'Owner', true],
      ['Regular', 'Ana', false],
    ])
  })

  it('of cash movements count in the shift of the drawer, even if another till recorded them', () => {
    const out = { id: 'back', shiftId: 's1', type: 'out', amount: 5_000, reason: 'Refused' }
    // The command comes from another till than the helper's default, while its payload names the
    // shift of the drawer.
    const moved = { ...command('cash.move', out, { deviceId: 'till-2' }), approval }
    const { approvals } = salesBreakdown(run(shop({ shifts: [openShift('s1')] }), moved))
    expect(approvals.rows).toMatchObject([{ shiftId: 's1', reason: 'Refused' }])
  })

  it('are written as one line with time, people, action and limit', () => {
    // Stands in for the translations by joining the key and the parameter values with slashes. The
    // expected text therefore also fixes the order in which parameters are passed.
    const t = (key: string, params: Record<string, string | number> = {}) => [key, ...Object.values(params)].join('/')
    const texts = { time: '14:05', requester: 'M1', approver: 'M2' }
    const row = { actions: approval.actions, offline: true, self: false }
    expect(approvalRowText(t, String, row, texts)).toBe(
      'approvals.row/14:05/M1/M2/approval.action.discount/35/20//approvals.flag.offline',
    )
  })
})
