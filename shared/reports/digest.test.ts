import { describe, expect, it, test } from 'vitest'
import type { Text } from '../core/texts.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { State } from '../state/model.ts'
import { command, openShift, refusal, run, shop } from '../testing/shop.ts'
import type { ConsolidatedDigest, Digest } from './digest.ts'
import { computeDigest } from './digest.ts'
import { type DigestTranslate, digestFormatter } from './digest-format.ts'
import { digestDue } from './digest-schedule.ts'
import { digestText } from './digest-text.ts'
import { digestTexts } from './digest-texts.ts'

const DAY = '2026-03-02'
const END = Date.parse('2026-03-02T16:00:00.000Z')
const agoDays = (days: number, more = 0) => new Date(END - days * 86_400_000 + more).toISOString()

/** The English texts, filled in as the dictionaries do. */
const translate: DigestTranslate = (_language, key, params = {}) => {
  const text: Text = (digestTexts as Record<string, { en: Text }>)[key]?.en ?? key
  const form = typeof text === 'string' ? text : (params.count === 1 && text.one) || text.other
  return form.replace(/\{(\w+)\}/g, (_all, name) => String(params[name] ?? ''))
}
const fmt = digestFormatter('en', translate, 'en-ID')

const digestOf = (state: State, more: object = {}) =>
  computeDigest(state, { storeId: 'main', day: DAY, ...more }) as Digest
const textOf = (state: State, more?: object) => digestText(digestOf(state, more), fmt)

const sell = (id: string, at = '2026-03-02T04:00:00.000Z', more: object = {}) =>
  command(
    'sale.complete',
    { id, lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId: 'cash', amount: 25_000 }], ...more },
    { at },
  )

describe('a quiet day', () => {
  it('names the last session, and that nothing needs a look', () => {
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

  it('refuses a store and a day that do not exist', () => {
    expect(refusal(() => digestOf(shop(), { storeId: 'gone' }))).toContain('UNKNOWN_STORE')
    expect(refusal(() => digestOf(shop(), { day: '2026-02-30' }))).toContain('INVALID_FILTER')
  })
})

it('says what is picked up tomorrow, what nobody came for, and whose money has been here for long', () => {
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
        order('Budi', agoDays(-3), {
          log: [{ status: 'changed', at: agoDays(0, -3_600_000), actor: 'ana', before: 90_000, total: 10_000 }],
        }),
      ],
    }),
    valueReceipts: [{ ...deposit, payments: [], at: agoDays(31) }],
  } as unknown as State
  expect(textOf(state).replaceAll('\u00a0', ' ')).toContain(`*Orders to pick up tomorrow*
- Rina · 03 Mar, 23.00 · Rp 90.000

*Overdue orders not picked up*
- Late · 02 Mar, 23.00 · Rp 90.000

*Orders made cheaper*
- Budi · Rp 90.000 → Rp 10.000 · Ana

*Deposits held for more than 30 days*
- Budi: Rp 40.000 for 31 days`)
  // Whoever reads it in the morning after is told of that very day.
  const morning = { ...fmt, isToday: (day: string) => day === '2026-03-03' }
  expect(digestText(digestOf(state), morning)).toContain('*Orders to pick up today*')
})

it('names who gave guests back what they had paid too much, and their payments as the receipt has them', () => {
  const at = '2026-03-02T04:00:00.000Z'
  const lines = [{ itemId: 'coffee', quantity: 2 }]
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
  )
  const text = textOf(state).replaceAll('\u00a0', ' ')
  expect(text).toContain('*Payments*\n- QRIS: Rp 25.000\n')
  expect(text).toContain('*Shares given back to guests*\n- Rp 25.000 — Owner · Waited too long')
})

it('compares with the same weekdays since the shop opened', () => {
  const state = run(shop(), sell('a', agoDays(15, 1)), sell('b', agoDays(8)), sell('c', agoDays(8)), sell('d'))
  // The first sale was 15 days before: 7 and 14 days back count, the second without a sale.
  const { compare, sales } = digestOf(state)
  expect(sales).toMatchObject({ net: 25_000, receipts: 1 })
  expect(compare).toEqual({
    lastWeek: { day: '2026-02-23', net: 50_000, receipts: 2 },
    average: { net: 37_500, receipts: 1.5, days: 2 },
  })
})

describe('unpaid tabs', () => {
  const tab = (id: string, at: string, storeId = 'main') =>
    ({
      id,
      type: 'SALE',
      storeId,
      at,
      customerId: 'budi',
      total: 50_000,
      lines: [],
      payments: [{ methodId: 'tab', name: 'Tab', type: 'account', amount: 50_000 }],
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
    ['seven whole days old', owing([tab('one', agoDays(7))]), [50_000]],
    ['a millisecond younger', owing([tab('one', agoDays(7, 1))]), []],
    ['of another shop', owing([tab('one', agoDays(9), 'annex')]), []],
    ['of both shops', owing([tab('one', agoDays(9), 'annex'), tab('two', agoDays(1))]), [100_000]],
    ['settled at the till', owing([tab('one', agoDays(9))], { accountPayments: [settled(50_000)] }), []],
    [
      'settled on the account sheet',
      owing([tab('one', agoDays(9))], { valueReceipts: [{ ...settled(50_000), type: 'SETTLEMENT' }] }),
      [],
    ],
    [
      'settled once, and copied since',
      owing([tab('one', agoDays(9)), tab('two', agoDays(8))], {
        accountPayments: [settled(50_000)],
        valueReceipts: [{ ...settled(50_000), type: 'SETTLEMENT' }],
      }),
      [50_000],
    ],
    [
      'written off',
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

it('names agencies that pay late, and guests who left without settling', () => {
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

it('a void by a manager is told of who held the shift', () => {
  const undo = { saleId: 'a', lines: [{ lineId: 1, quantity: 1 }], void: true, reason: 'Mistake' }
  const state = run(shop({ shifts: [openShift('s')] }), sell('a'), command('sale.refund', undo))
  const { controls, week } = digestOf(state)
  expect(controls).toMatchObject([
    { type: 'void', reason: 'Mistake', staff: { id: 'ana' }, by: { id: 'owner' }, count: 1, amount: 25_000 },
  ])
  expect(week.rows).toMatchObject([{ staff: { id: 'ana' }, voids: 1, voidAmount: 25_000 }])
  expect(textOf(state)).toContain('- Void · Mistake: 1 × Rp 25.000 — Ana (authorised by Owner)')
  const unnamed = { ...state, staff: state.staff.filter(({ id }) => id !== 'owner') }
  expect(textOf(unnamed)).toContain('(authorised by Owner (access key))')
})

it('a dish that a manager let a waiter take off a table is told of the waiter', () => {
  const at = `${DAY}T04:00:00.000Z`
  const gone = { itemId: 'coffee', variantId: null, name: 'Coffee', variantName: null, quantity: 1, amount: 25_000 }
  const sent = { kind: 'line' as const, ticketId: 't', ticketName: 'T1', lines: [gone], amount: 25_000, sent: true }
  const place = { storeId: 'main', shiftId: 's', actor: 'budi', deviceId: 'phone', at }
  const approval = { staffId: 'owner', actions: [], offline: false, at }
  const voids = [{ id: 'v', ...sent, ...place, reasonId: null, reason: 'Mistake', approval }]
  const { controls, week } = digestOf(shop({ shifts: [openShift('s')], voids }))
  expect(controls).toMatchObject([{ staff: { id: 'budi' }, by: { id: 'owner' } }])
  expect(week.rows).toMatchObject([{ staff: { id: 'budi' }, voids: 1 }])
})

it('names whoever said that a share of a table never came', () => {
  const by = { actor: 'ana', at: `${DAY}T04:00:00.000Z` }
  const share = { id: 'p1', ticketId: 't1', methodId: 'qris', amount: 20_000, verified: true }
  const state = run(
    shop(),
    command('ticket.save', { id: 't1', name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }, by),
    command('ticket.pay', share, by),
    command('ticket.unseePayment', { paymentId: 'p1', reason: 'It never came' }, by),
  )
  expect(textOf(state)).toMatch(/20.000 — Ana · It never came/)
})

it('cash that left the drawer needs a note and a photo', () => {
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

it('long lists are cut, and say what is left', () => {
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

it("names what customers had with the shop in the reader's language", () => {
  const deposit = { name: 'Stored in another language', type: 'deposit', amount: 5_000 }
  const payments = [deposit, { ...deposit, type: 'prepaid' }, { ...deposit, name: 'BCA', type: 'card' }]
  const lines = digestText({ ...digestOf(run(shop(), sell('a'))), payments }, fmt).split('\n')
  expect(lines).toEqual(
    expect.arrayContaining(['- Deposit: Rp 5.000', '- Prepaid balance: Rp 5.000', '- BCA: Rp 5.000']),
  )
})

it('writes differences with their sign, and no percentage of nothing', () => {
  expect([fmt.percent(120_000, 100_000), fmt.percent(80_000, 100_000), fmt.percent(5, 0)]).toEqual([
    '+20 %',
    '−20 %',
    '—',
  ])
  expect([fmt.signed(5_000), fmt.signed(-5_000), fmt.signed(0)]).toEqual(['+Rp 5.000', '−Rp 5.000', 'Rp 0'])
})

it('all shops together are the sum of each', () => {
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
