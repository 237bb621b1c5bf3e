import { describe, expect, it, test } from 'vitest'
import { common } from '../core/common-texts.ts'
import type { Text } from '../core/texts.ts'
import type { PlainObject } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, openShift, refusal, run, shop } from '../testing/shop.ts'
import { salesBreakdown } from './breakdown.ts'
import { type ConsolidatedDigest, computeDigest, type Digest } from './digest.ts'
import { type DigestTranslate, digestFormatter } from './digest-format.ts'
import { digestDue } from './digest-schedule.ts'
import { digestText } from './digest-text.ts'
import { digestTexts } from './digest-texts.ts'
import { shiftReport } from './shift.ts'

const DAY = '2026-03-02'
const END = Date.parse('2026-03-02T16:00:00.000Z')
const agoDays = (days: number, more = 0) => new Date(END - days * 86_400_000 + more).toISOString()

/** The English texts, filled in as the dictionaries do. */
const translate: DigestTranslate = (_language, key, params = {}) => {
  const text: Text = ({ ...common, ...digestTexts } as Record<string, { en: Text }>)[key]?.en ?? key
  const form = typeof text === 'string' ? text : (params.count === 1 && text.one) || text.other
  return form.replace(/\{(\w+)\}/g, (_all, name) => String(params[name] ?? ''))
}
const fmt = digestFormatter('en', translate, 'en-ID')

const digestOf = (state: State, options: object = {}) =>
  computeDigest(state, { storeId: 'main', day: DAY, ...options }) as Digest
const textOf = (state: State, options?: object) => digestText(digestOf(state, options), fmt)

const sell = (id: string, at = '2026-03-02T04:00:00.000Z', overrides: object = {}) =>
  command(
    'sale.complete',
    { id, lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId: 'cash', amount: 25_000 }], ...overrides },
    { at },
  )

describe('the daily summary', () => {
  it('of a day without sales names the last shift, and says that there is nothing to check', () => {
    const state = shop({ shifts: [openShift('s', { openedAt: agoDays(2), closedAt: agoDays(2), status: 'closed' })] })
    expect(textOf(state).split('\n')).toEqual([
      '*Daily summary — Main store*',
      'Monday, 2 March 2026',
      '',
      '*No sales*',
      expect.stringContaining('Last session: Ana'),
      '',
      'Nothing to check.',
      '',
      '— Tobrena POS',
    ])
  })

  it('is refused for an unknown store or an invalid date', () => {
    expect(refusal(() => digestOf(shop(), { storeId: 'gone' }))).toContain('UNKNOWN_STORE')
    expect(refusal(() => digestOf(shop(), { day: '2026-02-30' }))).toContain('INVALID_FILTER')
  })
})

it('the daily summary lists orders due tomorrow, overdue orders and old deposits', () => {
  const order = (id: string, dueAt: string, more: object = {}) =>
    ({
      id,
      kind: 'order',
      status: 'to_make',
      storeId: 'main',
      customerName: id,
      dueAt,
      total: 90_000,
      lines: [],
      log: [],
      ...more,
    }) as never
  const deposit = {
    id: 'd',
    type: 'DEPOSIT',
    customerId: 'budi',
    customerName: 'Budi',
    storeId: 'main',
    amount: 40_000,
  }
  const state = {
    ...shop({
      engagements: [
        order('Late', agoDays(0, -3_600_000)),
        order('Rina', agoDays(-1, -3_600_000)),
        order('Later', agoDays(-2)),
        order('Elsewhere', agoDays(-1, -3_600_000), { storeId: 'annex' }),
      ],
    }),
    valueReceipts: [{ ...deposit, payments: [], at: agoDays(31) }],
  } as unknown as State
  expect(textOf(state).replaceAll('\u00a0', ' ')).toContain(`*Orders to pick up tomorrow*
- Rina · 03 Mar, 23.00 · Rp 90.000

*Overdue orders not picked up*
- Late · 02 Mar, 23.00 · Rp 90.000

*Deposits held for more than 30 days*
- Budi: Rp 40.000 for 31 days`)
  // Whoever reads it in the morning after is told of that very day.
  const morning = { ...fmt, isToday: (day: string) => day === '2026-03-03' }
  expect(digestText(digestOf(state), morning)).toContain('*Orders to pick up today*')
})

it('the daily summary subtracts money returned to guests, and asks for no note about it', () => {
  const at = '2026-03-02T04:00:00.000Z'
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const came = [
    { methodId: 'edc-bca', amount: 90_000 },
    { methodId: 'cash', amount: -15_000 },
  ]
  const refused = { moneyId: 'refused', came }
  const state = run(
    shop(),
    command('ticket.save', { id: 't', lines }, { at }),
    command('ticket.pay', { ticketId: 't', methodId: 'qris', amount: 50_000, verified: true }, { at }),
    sell('a', at, {
      ticketId: 't',
      payments: [],
      expectedPaid: 50_000,
      givesBack: { reasonId: 'void-long-wait', reason: 'Menunggu terlalu lama' },
    }),
    command('shift.open', { id: 'till' }, { at }),
    command('cash.move', { shiftId: 'till', type: 'out', amount: 75_000, reason: 'Refused sale', ...refused }, { at }),
  )
  const text = textOf(state).replaceAll('\u00a0', ' ')
  expect(text).toContain('*Payments*\n- QRIS: Rp 25.000\n')
  expect(text).not.toContain('to justify')
})

it('the daily summary compares sales with the same weekday in the weeks since the first sale', () => {
  const state = run(shop(), sell('a', agoDays(15, 1)), sell('b', agoDays(8)), sell('c', agoDays(8)), sell('d'))
  // The first sale was 15 days before: 7 and 14 days back count, the second without a sale.
  const { compare, sales } = digestOf(state)
  expect(sales).toMatchObject({ net: 25_000, receipts: 1 })
  expect(compare).toEqual({
    lastWeek: { day: '2026-02-23', net: 50_000, receipts: 2 },
    average: { net: 37_500, receipts: 1.5, days: 2 },
  })
})

describe('unpaid tabs in the daily summary', () => {
  const tab = (id: string, at: string, storeId = 'main', dueAt?: string) =>
    ({
      id,
      type: 'SALE',
      storeId,
      at,
      customerId: 'budi',
      total: 50_000,
      lines: [],
      payments: [{ methodId: 'tab', name: 'Tab', type: 'account', amount: 50_000, dueAt }],
    }) as unknown as ReceiptRow
  const owing = (sales: ReceiptRow[], more: object = {}) =>
    ({
      ...shop({
        sales,
        stores: [
          { id: 'main', name: 'Main' },
          { id: 'annex', name: 'Annex' },
        ],
      }),
      ...more,
    }) as State
  const settled = (amount: number) => ({ id: 'paid', customerId: 'budi', amount, at: agoDays(1) })

  test.each<[what: string, state: State, balances: number[]]>([
    ['are listed after seven whole days', owing([tab('one', agoDays(7))]), [50_000]],
    ['aren’t listed a millisecond before seven days', owing([tab('one', agoDays(7, 1))]), []],
    ['aren’t listed if they are due in a week', owing([tab('one', agoDays(7), 'main', agoDays(-7))]), []],
    ['aren’t listed if the customer owes only another store', owing([tab('one', agoDays(9), 'annex')]), []],
    [
      'include other stores if the customer owes this one too',
      owing([tab('one', agoDays(9), 'annex'), tab('two', agoDays(1))]),
      [100_000],
    ],
    [
      'aren’t listed after a settlement at the till',
      owing([tab('one', agoDays(9))], { accountPayments: [settled(50_000)] }),
      [],
    ],
    [
      'aren’t listed after a settlement on the account sheet',
      owing([tab('one', agoDays(9))], { valueReceipts: [{ ...settled(50_000), type: 'SETTLEMENT' }] }),
      [],
    ],
    [
      'are reduced only once by a settlement that is stored twice',
      owing([tab('one', agoDays(9)), tab('two', agoDays(8))], {
        accountPayments: [settled(50_000)],
        valueReceipts: [{ ...settled(50_000), type: 'SETTLEMENT' }],
      }),
      [50_000],
    ],
    [
      'aren’t listed after they were written off',
      owing([tab('one', agoDays(9))], {
        valueEntries: [
          { id: 'w', accountId: 'cust:budi', bucket: 'receivable', kind: 'writeoff', amount: -50_000, at: agoDays(1) },
        ],
      }),
      [],
    ],
  ])('%s', (_what, state, balances) => {
    expect(digestOf(state).accounts.map((row) => row.balance)).toEqual(balances)
  })
})

it('the daily summary lists overdue agencies, and guests who left without paying', () => {
  const open = (id: string, data: object) =>
    command('account.open', { id, label: id.replace('-', ' '), ...data }, { at: agoDays(40) })
  const charge = (accountId: string, days: number, storeId = 'main') =>
    command(
      'account.post',
      { accountId, amount: 50_000, reference: accountId, storeId },
      { at: agoDays(days), deviceId: accountId },
    )
  const stay = { kind: 'folio', from: agoDays(5), to: agoDays(1) }
  const state = run(
    shop({ stores: ['main', 'annex'].map((id) => ({ id, name: id })) }),
    open('Bali-Tours', { kind: 'agent', termsDays: 7 }),
    open('Patient', { kind: 'company', termsDays: 30 }),
    open('Elsewhere', { kind: 'agent', termsDays: 7, storeIds: ['annex'] }),
    open('Villa-3', stay),
    open('Villa-4', stay),
    open('Villa-5', { ...stay, to: agoDays(-1) }),
    charge('Elsewhere', 20, 'annex'),
    ...['Bali-Tours', 'Patient'].map((id) => charge(id, 20)),
    ...['Villa-3', 'Villa-5'].map((id) => charge(id, 0.5)),
  )
  const { overdue, departures } = digestOf(state)
  expect(overdue).toMatchObject([{ label: 'Bali Tours', kind: 'agent', amount: 50_000, over90: 0 }])
  expect(departures).toMatchObject([{ label: 'Villa 3', balance: 50_000, held: 0 }])
  expect(textOf(state)).toContain('- Bali Tours: Rp 50.000 overdue')
  expect(textOf(state)).toContain('- Villa 3: Rp 50.000 to settle')
})

describe('employees in the daily summary', () => {
  const table = (...lines: object[]) => ({ id: 't', name: 'T1', lines, voidReason: { reason: 'Mistake' } })
  const [coffee, tea] = [
    { id: '1', itemId: 'coffee', quantity: 1 },
    { id: '2', itemId: 'tea', quantity: 1 },
  ]
  const staff = [
    ...shop().staff,
    { id: 'mia', name: 'Mia', role: 'manager' },
    { id: 'budi', name: 'Budi', role: 'cashier' },
    { id: 'wati', name: 'Wati', role: 'waiter' },
  ]
  const start = run(
    shop({ staff, shifts: [openShift('s', { startingCash: 100_000 })] }),
    sell('a'),
    command('ticket.save', table(coffee, tea)),
    command('kitchen.send', { ticketId: 't', stationId: 'bar' }),
    command('ticket.save', { id: 'u', lines: [tea] }),
    command('ticket.pay', { id: 'share', ticketId: 'u', methodId: 'cash', amount: 5_000 }),
  )
  const compedCoffee = { ...coffee, discount: { comp: true, name: 'Friend' } }
  const voidedSale = { saleId: 'a', lines: [{ lineId: 1, quantity: 1 }], void: true, reason: 'Mistake' }
  const repaid = { saleId: 'a', payments: [{ methodId: 'qris', amount: 25_000, verified: true }], reason: 'Typo' }
  const out = { shiftId: 's', type: 'out', amount: 9_000 }
  const at = `${DAY}T05:00:00.000Z`

  test.each<[type: string, data: PlainObject, doer: string, approver: string | null, told: string]>([
    ['ticket.save', table(coffee), 'wati', 'mia', 'Rp 15.000 — Wati (authorised by Mia) · Ana’s shift'],
    [
      'ticket.delete',
      { id: 't', voidReason: { reason: 'Mistake' } },
      'deployment-owner',
      null,
      'Owner (access key) · Ana’s shift',
    ],
    ['sale.refund', voidedSale, 'mia', null, 'Rp 25.000 — Mia · Ana’s shift'],
    ['sale.refund', voidedSale, 'budi', 'mia', 'Rp 25.000 — Budi (authorised by Mia) · Ana’s shift'],
    ['sale.complete', { lines: [compedCoffee], payments: [] }, 'ana', 'mia', 'Rp 25.000 — Ana (authorised by Mia)'],
    ['sale.complete', { lines: [compedCoffee], payments: [] }, 'owner', 'owner', 'Rp 25.000 — Owner · Ana’s shift'],
    ['cash.move', out, 'budi', 'mia', 'Rp 9.000 · Budi · no reason'],
    ['sale.repay', repaid, 'mia', null, '(Rp 25.000) — Mia · Typo'],
    ['shift.close', { id: 's', actualCash: 0 }, 'mia', 'owner', 'Ana, closed 02 Mar, 13.00:'],
  ])(
    'are named if they acted, approved or own the shift: $0 by $2, approved by $3',
    (type, data, doer, approver, told) => {
      const approval = approver && { approval: { staffId: approver, actions: ['permission' as const] } }
      const state = run(start, command(type, data, { actor: doer, deviceId: 'phone', at, ...approval }))
      expect(textOf(state).split('\n')).toContainEqual(expect.stringContaining(told))
      const { approvals } = shiftReport(state, 's')
      expect(approvals.rows.map((row) => row.approverId)).toEqual(approver ? [approver] : [])
    },
  )

  const by = { ana: 'Ana (authorised by Mia)', budi: 'Budi (authorised by Mia)' }
  test.each<[what: string, coffees: number, teas: number, more: PlainObject[], told: Array<keyof typeof by>]>([
    ['added a note', 2, 1, [], ['ana']],
    ['removed the tea', 2, 0, [], ['ana']],
    ['reduced the coffees to one', 1, 1, [], ['ana']],
    ['gave away a tea too', 2, 1, [{ itemId: 'tea', quantity: 1, discount: compedCoffee.discount }], ['ana', 'budi']],
  ])('still include Ana for the free coffees of her order after Budi %s', (_what, coffees, teas, more, told) => {
    const settings = { ...start.settings, orders: { enabled: true } } as State['settings']
    const [customers, approval] = [[{ id: 'sari', name: 'Sari' }], { staffId: 'mia', actions: ['comp' as const] }]
    const dishes = [
      { itemId: 'coffee', quantity: 2 },
      { itemId: 'tea', quantity: 1 },
    ]
    const order = { id: 'o', kind: 'order', customerId: 'sari', dueAt: at }
    const lines = dishes.map((dish) => (dish.itemId === 'coffee' ? { ...dish, discount: compedCoffee.discount } : dish))
    const previousCopy = { dueAt: at, lines: dishes.map((dish, index) => ({ ...dish, id: index + 1 })) }
    const remaining = previousCopy.lines.map((dish) => ({
      ...dish,
      quantity: dish.itemId === 'coffee' ? coffees : teas,
    }))
    const next = {
      lines: [...remaining.filter(({ quantity }) => quantity), ...more],
      note: 'Back door',
      changedFrom: previousCopy,
    }
    const state = run(
      // Where nobody opens shifts, nobody keeps one either.
      { ...start, settings, customers, shifts: [] },
      command('engagement.save', { ...order, lines }, { actor: 'ana', at: agoDays(2), approval }),
      command('engagement.save', { ...order, ...next }, { actor: 'budi', at: agoDays(1), approval }),
    )
    const fetched = state.engagements?.[0]?.lines.map(({ id, itemId, quantity }) => {
      return { itemId, quantity, engagementLineId: id }
    })
    const payments = teas ? [{ methodId: 'cash', amount: 15_000 }] : []
    const sale = { customerId: 'sari', engagementId: 'o', lines: fetched ?? [], payments }
    const sold = run(state, command('sale.complete', sale, { actor: 'budi', at }))
    for (const id of told) expect(textOf(sold)).toContain(`— ${by[id]}\n`)
  })

  it('are the ones who refunded or voided a sale, also in the sales breakdown', () => {
    const less = {
      lines: [{ ...tea, discount: { type: 'fixed', value: 1_000, name: 'Friend' } }],
      payments: [{ methodId: 'cash', amount: 14_000 }],
    }
    const by = { actor: 'mia', at }
    const state = run(
      start,
      command('sale.complete', less, by),
      command('sale.refund', { ...voidedSale, void: false }, by),
    )
    const { discounts, refunds } = salesBreakdown(state)
    expect([...discounts, ...refunds].map((row) => row.staffId)).toEqual(['ana', 'mia'])
    const { controls, week } = digestOf(run(start, command('sale.refund', voidedSale, by)))
    expect(controls).toMatchObject([{ staff: { id: 'ana' }, by: { id: 'mia' } }])
    expect(week.rows).toMatchObject([{ staff: { id: 'mia' }, voids: 1, voidAmount: 25_000 }])
  })
})

it('the daily summary lists cash outs without a note or a photo', () => {
  const move = (id: string, note: string) => ({
    id,
    shiftId: 's',
    storeId: 'main',
    type: 'out' as const,
    amount: 5_000,
    note,
    actor: 'ana',
    deviceId: 't',
    at: `${DAY}T04:00:00.000Z`,
    reasonId: 'cash_out-ice',
    photos: id === 'bare' ? [] : ['photo'],
  })
  const cashMovements = [move('fine', 'For the bar'), move('blank', '  '), move('bare', 'Ice')]
  const rows = digestOf(shop({ cashMovements })).cashOuts
  expect(rows.map(({ id, missingNote, missingPhoto }) => [id, missingNote, missingPhoto])).toEqual([
    ['blank', true, false],
    ['bare', false, true],
  ])
  expect(rows[0]).toMatchObject({ reasonKey: 'cash_out.ice' })
})

it('the daily summary doesn’t print the id of an employee who was deleted', () => {
  const shifts = [openShift('s', { staffId: 'gone', openedAt: agoDays(1) })]
  expect(textOf(shop({ shifts }))).toContain('- Somebody else, open since')
})

it('long lists in the daily summary are cut, and end with the number of rows left out', () => {
  const digest = digestOf(shop())
  const controls = Array.from({ length: 12 }, (_, index) => ({
    type: 'void' as const,
    reason: `Reason ${index}`,
    staff: { id: 'ana', name: 'Ana', ownerKey: false },
    by: null,
    count: 1,
    amount: 1_000,
  }))
  const lowStock = Array.from({ length: 8 }, (_, index) => ({
    itemId: `i${index}`,
    name: `Item ${index}`,
    quantity: 1,
  }))
  const lines = digestText({ ...digest, controls, lowStock }, fmt).split('\n')
  expect(lines).toContain('- and 2 more (Rp 2.000)')
  expect(lines).toContain('- and 3 more')
  expect(lines).not.toContain('Nothing to check.')
})

it('the daily summary names deposits and prepaid balances in the reader’s language', () => {
  const deposit = { name: 'Stored in another language', type: 'deposit', amount: 5_000 }
  const payments = [deposit, { ...deposit, type: 'prepaid' }, { ...deposit, name: 'BCA', type: 'card' }]
  const lines = digestText({ ...digestOf(run(shop(), sell('a'))), payments }, fmt).split('\n')
  expect(lines).toEqual(
    expect.arrayContaining(['- Deposit: Rp 5.000', '- Prepaid balance: Rp 5.000', '- BCA: Rp 5.000']),
  )
})

it('the daily summary shows differences with a sign, and no percentage of zero', () => {
  expect([fmt.percent(120_000, 100_000), fmt.percent(80_000, 100_000), fmt.percent(5, 0)]).toEqual([
    '+20 %',
    '−20 %',
    '—',
  ])
  expect([fmt.signed(5_000), fmt.signed(-5_000), fmt.signed(0)]).toEqual(['+Rp 5.000', '−Rp 5.000', 'Rp 0'])
})

it('the daily summary of all stores adds up the active ones', () => {
  const stores = [
    { id: 'main', name: 'Main' },
    { id: 'annex', name: 'Annex' },
    { id: 'closed', name: 'Closed', active: false },
  ]
  const state = run(shop({ stores }), sell('a'), sell('b', undefined, { storeId: 'annex' }))
  const digest = computeDigest(state, { storeId: 'all', day: DAY }) as ConsolidatedDigest
  expect(digest.stores.map((row) => row.storeId)).toEqual(['main', 'annex'])
  expect(digest.sales).toMatchObject({ net: 50_000, receipts: 2, average: 25_000 })
  expect(digestText(digest, fmt).match(/Tobrena POS/g)).toHaveLength(2)
})

test.each([
  ['2026-05-01T22:59:00.000Z', { dayStartsAt: '04:00' }, null],
  ['2026-05-01T23:00:00.000Z', { dayStartsAt: '04:00' }, '2026-05-01'],
  ['2026-05-02T15:00:00.000Z', { dayStartsAt: '04:00' }, '2026-05-01'],
  ['2026-05-01T23:00:00.000Z', { dayStartsAt: '08:00' }, '2026-04-30'],
  ['2026-05-01T23:00:00.000Z', { digestRecipients: [] }, null],
  ['2026-05-01T23:00:00.000Z', { digestEnabled: false }, null],
])('at %s a store with %o is due the summary of %s', (now, more, due) => {
  const store = { id: 'main', name: 'Main', digestEnabled: true, digestRecipients: ['a@b.id'], ...more }
  expect(digestDue(shop(), store, Date.parse(now))).toBe(due)
})
