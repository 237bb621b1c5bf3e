/*
 * Checks commissions from the rate calculation up to paid and voided statements. Small builders
 * make rules, receipt lines and sales, and `run` applies commands to a shop state, so most cases
 * go through the real command handlers. `marchCommissions` computes the period that the `validate`
 * builder also uses, which keeps the fingerprints of both in step. Refusals are matched on part of
 * their code or detail.
 */
import { expect, test } from 'vitest'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { State } from '../../state/model.ts'
import { command, refusal, run, shop } from '../../testing/shop.ts'
import { statementCsv } from './commission-statements.ts'
import { computeCommissions, ruleCommission } from './commissions.ts'

const DAY = '2026-03-02'
/**
 * `data` is spread last, so a test can override any default, including the type and the start day.
 */
const rule = (data: object) =>
  command('team.commission.rule', { name: 'Rule', type: 'percent', value: 5, effectiveFrom: DAY, ...data })
const line = (itemId: string, taxable: number, overrides: object = {}) => ({
  id: 1,
  itemId,
  quantity: 1,
  taxable,
  taxInclusive: 0,
  costTotal: 0,
  categoryId: null,
  ...overrides,
})
/**
 * Only the fields these tests need are filled in, hence the cast through `unknown`.
 */
const saleRow = (id: string, day: string, lines: object[], overrides: object = {}) =>
  ({
    id,
    type: 'SALE',
    storeId: 'main',
    staffId: 'ana',
    at: `${day}T04:00:00.000Z`,
    lines,
    payments: [],
    ...overrides,
  }) as unknown as ReceiptRow
const shopWithSales = (sales: ReceiptRow[], ...rules: object[]): State => run({ ...shop(), sales }, ...rules)
const marchCommissions = (state: State) => computeCommissions(state, 'main', '2026-03-01', '2026-03-31')

test('a higher commission rate applies above its tier, or to the whole amount if retroactive', () => {
  const rates = { type: 'percent', value: 5, tiers: [{ from: 1_000_000, value: 7 }] } as const
  const earned = (tierMode: 'progressive' | 'retroactive') =>
    [1_500_000, 1_000_000, 800_000, -200_000].map((base) =>
      ruleCommission({ ...rates, tiers: [...rates.tiers], tierMode }, base, 0),
    )
  // Progressive, 1,500,000 earns 5 % of the first 1,000,000 and 7 % of the other 500,000: 50,000 +
  // 35,000. A negative base earns a negative commission at the base rate.
  expect(earned('progressive')).toEqual([85_000, 50_000, 40_000, -10_000])
  // Retroactive, 7 % applies to the whole 1,500,000. At exactly 1,000,000 the tier is already
  // reached, which gives 70,000 instead of 50,000.
  expect(earned('retroactive')).toEqual([105_000, 70_000, 40_000, -10_000])
  // A fixed rule multiplies its amount by the quantity and ignores the base: 1,000 × 1.5.
  expect(ruleCommission({ type: 'fixed', value: 1_000, tiers: [], tierMode: 'progressive' }, 0, 1.5)).toBe(1_500)
})

test('a sale and its refund use the most specific commission rule on the day of the sale', () => {
  // The owner handles the refund on 11 March, yet it counts against ana, who made the sale, at the
  // 10 % of 2 March and not the 20 % in force by then.
  const refund = { id: 'r', type: 'REFUND', originalSaleId: 'a', staffId: 'owner' }
  // The quote and the kept deposit must not earn anything. That leaves four lines: two of sale a,
  // one of sale b and one of the refund.
  const sales = [
    saleRow('a', DAY, [line('coffee', 100_000), line('tea', 50_000, { id: 2 })]),
    saleRow('b', '2026-03-10', [line('coffee', 100_000, { taxInclusive: 10_000, costTotal: 40_000 })]),
    saleRow('r', '2026-03-11', [line('coffee', 20_000, { lineId: 1 })], refund),
    saleRow('odd', DAY, [line('coffee', 50_000)], { type: 'QUOTE' }),
    saleRow('kept', DAY, [line('value:deposit_kept', 70_000, { system: 'deposit_kept' })]),
  ]
  const state = shopWithSales(
    sales,
    rule({ id: 'all' }),
    rule({ id: 'coffee', itemIds: ['coffee'], value: 10 }),
    rule({ id: 'coffee', itemIds: ['coffee'], value: 20, basis: 'margin', effectiveFrom: '2026-03-05' }),
  )
  const { rows, total } = marchCommissions(state)
  // `sold` adds up the bases: 100,000 + 50,000 net, and for sale b a margin of 100,000 - 10,000
  // tax - 40,000 cost = 50,000.
  expect(rows).toMatchObject([{ staffId: 'ana', sold: 200_000, returns: -20_000, commission: 20_500, lines: 4 }])
  // Tea earns 5 % of 50,000. Coffee earns 10 % of 100,000 less 20,000 refunded, then 20 % of the
  // 50,000 margin.
  expect(rows[0]?.rules.map(({ versionId, commission }) => [versionId, commission])).toEqual([
    ['all@2026-03-02', 2_500],
    ['coffee@2026-03-02', 8_000],
    ['coffee@2026-03-05', 10_000],
  ])
  expect(total).toBe(20_500)
  // Switching the rule off from 3 March leaves the tea sold on 2 March its commission.
  const ended = run(state, rule({ id: 'all', active: false, effectiveFrom: '2026-03-03' }))
  expect(marchCommissions(ended).total).toBe(20_500)
})

test('commissions of the same data keep their fingerprint', () => {
  // A literal value also catches a change in how the fingerprint is made, which comparing two runs
  // of the same code would miss.
  expect(computeCommissions(shop(), 'main', '2025-01-01', '2025-01-31').fingerprint).toBe('4212241e1f05a64a')
})

test('invalid commission rules are refused', () => {
  // Each entry spoils one thing in an otherwise valid rule. 2026-02-30 has the right form but is
  // no real day, and the two equal tier starts show that the order must be strict.
  const refused: Array<[object, string]> = [
    [{ name: '  ' }, 'data.name is empty'],
    [{ value: 100.5 }, 'above 100 %'],
    [{ value: 1.125 }, 'more than 2 decimals'],
    [{ type: 'fixed', tiers: [{ from: 1, value: 1 }] }, 'percentage rule only'],
    [
      {
        tiers: [
          { from: 5, value: 1 },
          { from: 5, value: 2 },
        ],
      },
      'increasing amounts',
    ],
    [{ staffIds: ['ana', 'ana'] }, 'lists an id twice'],
    [{ staffIds: ['x'] }, 'unknown staff member x'],
    [{ storeIds: ['x'] }, 'UNKNOWN_STORE'],
    [{ effectiveFrom: '2026-02-30' }, 'YYYY-MM-DD'],
  ]
  for (const [data, detail] of refused) expect(refusal(() => run(shop(), rule({ id: 'a', ...data })))).toContain(detail)
  // Multiplied by 100, these rates give results such as 819.9999999999999, so a check that expects
  // a whole number there would refuse them.
  for (const value of [1.1, 2.3, 8.2]) expect(run(shop(), rule({ id: 'a', value })).commissionRules).toHaveLength(1)
})

/**
 * The fingerprint is that of March even if `data` changes the period, so such a test must expect a
 * refusal that comes before the fingerprint check.
 */
const validate = (state: State, data: object = {}) =>
  command('team.commission.validate', {
    id: 's',
    storeId: 'main',
    from: '2026-03-01',
    to: '2026-03-31',
    fingerprint: marchCommissions(state).fingerprint,
    ...data,
  })

test('a period has one validated commission statement, which can be voided until it is paid', () => {
  const before = shopWithSales([saleRow('a', DAY, [line('coffee', 100_000)])], rule({ id: 'all' }))
  // The owner sold nothing, so this also covers the row added for an adjustment alone.
  const adjustments = [{ staffId: 'owner', amount: -2_000, reason: 'Advance' }]
  const state = run(before, validate(before, { adjustments }))
  expect(state.commissionStatements).toMatchObject([
    {
      commission: 5_000,
      total: 3_000,
      rows: [
        { staffId: 'ana', total: 5_000 },
        { staffId: 'owner', total: -2_000 },
      ],
    },
  ])
  const [statement] = state.commissionStatements ?? []
  // Index 2 is the owner's line, after the headings and ana. The name needs both escaping and
  // quotes, while -2000 stays bare.
  expect(statement && statementCsv(statement, (id) => `=${id}; x`).split('\n')[2]).toBe(
    `s,main,2026-03-01,2026-03-31,validated,owner,"'=owner; x",0,0,0,-2000,Advance,-2000`,
  )
  // The day's rule holds in all stores: it can't be narrowed away from the one that was paid on it.
  const stores = [...state.stores, { id: 'ubud', name: 'Ubud' }] as State['stores']
  const narrowed = () => run({ ...state, stores }, rule({ id: 'all', storeIds: ['ubud'] }))
  expect(refusal(narrowed)).toContain('TEAM_COMMISSION_OVERLAP')
  // A new id, so that the refusal comes from the period and not from a duplicate id.
  expect(refusal(() => run(state, validate(state, { id: 't' })))).toContain('TEAM_COMMISSION_OVERLAP')
  expect(refusal(() => run(before, validate(before, { fingerprint: 'old' })))).toContain('TEAM_COMMISSION_STALE')
  expect(refusal(() => run(before, validate(before, { to: '2026-06-02' })))).toContain('at most 93 days')

  const end = (type: string, data: object = {}) => command(`team.commission.${type}`, { id: 's', ...data })
  const paid = run(state, end('pay', { reference: 'BCA' }))
  // The reason is too short as well; the expected code shows that the status is checked first.
  expect(refusal(() => run(paid, end('void', { reason: 'x' })))).toContain('TEAM_COMMISSION_PAID')
  expect(refusal(() => run(state, end('void', { reason: ' ab ' })))).toContain('INVALID_REASON')
  const voided = run(state, end('void', { reason: 'Wrong month' }))
  // Voiding frees the period for a new statement, and the voided one stays on record, which makes
  // two.
  expect(run(voided, validate(voided, { id: 't' })).commissionStatements).toHaveLength(2)
})
