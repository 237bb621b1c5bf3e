/*
 * Checks the monthly tax return, the VAT report, the exports and the list of missing receipt
 * numbers against small histories with known sums. `line`, `receipt` and `refund` build the rows,
 * `shop` turns them into a state, and the steps are run to their end at once. Most figures can be
 * worked out by hand from the amounts passed in; the test over several months compares the recaps
 * with sums taken straight from the receipts instead. Closures are passed in by hand, so each test
 * decides which months are closed and what they declared.
 */
import { describe, expect, it } from 'vitest'
import { runToEnd } from '../../core/incremental-sum.ts'
import { sum } from '../../core/money.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { State } from '../../state/model.ts'
import { busyMonth } from '../../testing/month.ts'
import { refusal, shop } from '../../testing/shop.ts'
import { fiscalCsvSteps, ppnCsv, ppnTable, sptpdRows, toCsv, transactionSteps } from './exports.ts'
import { receiptGaps } from './gaps.ts'
import { fiscalPeriod, monthRange } from './months.ts'
import { ppnSteps } from './ppn.ts'
import { type Closure, fiscalRecap } from './recap.ts'

/**
 * Amounts of one sold line. With a `rate` its tax is VAT at that rate; without one it is the
 * regional tax at 10%.
 */
interface Sold {
  net: number
  tax?: number
  service?: number
  rate?: number
  taxClass?: string
}

/**
 * The tax is given, not computed from the rate, and a tax of 0 leaves no tax detail at all. Only
 * the regional tax gets the kind `order`, which is what puts it into `pbjt` instead of `otherTax`.
 */
const line = ({ net, tax = 0, service = 0, rate = 0, taxClass = 'food_beverage' }: Sold, id = 1) => {
  const detail = { taxId: rate ? 'ppn' : 'pb1', name: 'Tax', rate: rate || 10, included: false, amount: tax }
  const taxDetails = tax ? [rate ? detail : { ...detail, kind: 'order' }] : []
  return {
    id,
    lineId: id,
    name: 'Dish',
    taxClass,
    taxable: net,
    tax,
    serviceCharge: service,
    taxDetails,
    total: net + tax + service,
  }
}

/**
 * Lines are numbered from 1, and `lineId` equals `id`, so the first line of a refund points to the
 * first line of its sale. `more` is spread last and can replace any default, such as the type or
 * the store.
 */
const receipt = (id: string, at: string, lines: Sold[], more: object = {}): ReceiptRow => {
  const rows = lines.map((sold, place) => line(sold, place + 1))
  const total = rows.reduce((whole, row) => whole + row.total, 0)
  const payments = [{ methodId: 'cash', amount: total }]
  return { id, type: 'SALE', storeId: 'main', at, lines: rows, total, payments, ...more } as unknown as ReceiptRow
}
const refund = (id: string, at: string, originalSaleId: string, lines: Sold[], more: object = {}) =>
  receipt(id, at, lines, { type: 'REFUND', originalSaleId, ...more })

/**
 * 00:30 on 1 February at UTC+8, but still 31 January in UTC.
 */
const HALF_PAST_MIDNIGHT = '2025-01-31T16:30:00.000Z'
/**
 * 04:00 UTC is noon at UTC+8, so the local date is the one asked for. The month is a single digit.
 */
const day = (month: number, date: number) => `2025-0${month}-${String(date).padStart(2, '0')}T04:00:00.000Z`
/**
 * Declares A1 but not A2, which makes A2 a late receipt of a closed month.
 */
const JANUARY = { month: '2025-01', saleIds: ['A1'], totals: { base: 200_000, pbjt: 20_000 } }

/** January is closed; a sale of it came late. */
const february = (): State =>
  shop({
    sales: [
      receipt('A1', day(1, 10), [{ net: 200_000, tax: 20_000 }]),
      receipt('A2', day(1, 25), [{ net: 100_000, tax: 10_000 }]),
      receipt('B1', day(2, 3), [{ net: 200_000, service: 10_000, tax: 21_000 }]),
      refund('B2', day(2, 10), 'B1', [{ net: 100_000, service: 5_000, tax: 10_500 }]),
      receipt('B3', day(2, 12), [{ net: 50_000, taxClass: 'exempt' }]),
      receipt('B4', day(2, 15), [{ net: 30_000 }]),
      refund('V4', day(2, 15), 'B4', [{ net: 30_000 }], { void: true }),
    ],
  })

describe('the monthly tax return', () => {
  // January is closed unless a test passes other closures.
  const recapOf = (state: State, month: string, closures: readonly Closure[] = [JANUARY]) =>
    fiscalRecap(state, { storeId: 'main', month, closures })

  it('includes sales that arrived late for a closed month', () => {
    // B1 has a base of 210,000 with its service charge, and B2 takes back 105,000. With the exempt
    // 50,000 of B3, February itself comes to 155,000. A2 adds 100,000, so 255,000 is declared,
    // 55,000 more than January.
    const recap = recapOf(february(), '2025-02')
    expect(recap.classes).toMatchObject([
      { taxClass: 'food_beverage', documents: 2, net: 100_000, service: 5_000, base: 105_000, pbjt: 10_500 },
      { taxClass: 'exempt', documents: 1, net: 50_000, base: 50_000, pbjt: 0, total: 50_000 },
    ])
    // B4 and its void V4 add nothing to the sums, but both stay in `saleIds`, so that closing the
    // month covers them.
    expect(recap).toMatchObject({
      sales: { count: 2, base: 260_000 },
      refunds: { count: 1, base: 105_000 },
      voids: { count: 1, total: 30_000 },
      totals: { base: 155_000, pbjt: 10_500, total: 165_500, nonTaxableBase: 50_000, taxableBase: 105_000 },
      regularisation: { months: ['2025-01'], documents: 1, totals: { base: 100_000, pbjt: 10_000 } },
      declared: { base: 255_000, pbjt: 20_500, total: 275_500, taxableBase: 205_000, nonTaxableBase: 50_000 },
      previous: { month: '2025-01', change: { base: 55_000, pbjt: 500 } },
      saleIds: ['A2', 'B1', 'B2', 'B3', 'B4', 'V4'],
    })
    // The form shows refunds as a negative amount, while the recap keeps them positive.
    expect(sptpdRows(recap).map((row) => row.value)).toEqual([
      105_000, 10_500, 50_000, 0, 5_000, 50_000, -105_000, 30_000, 100_000, 10_000, 255_000, 20_500, 55_000, 500,
    ])
  })

  it('puts each receipt into one month only', () => {
    const state = february()
    // While January is open, its late sale is its own; once February is closed too, it goes to March.
    expect(recapOf(state, '2025-01', []).saleIds).toEqual(['A1', 'A2'])
    expect(recapOf(state, '2025-02', []).saleIds).not.toContain('A2')
    // A2 is in neither list, so it moves on to March, the first open month.
    const closed = [JANUARY, { month: '2025-02', saleIds: ['B1', 'B2', 'B3', 'B4', 'V4'] }]
    expect(recapOf(state, '2025-03', closed)).toMatchObject({ saleIds: ['A2'], declared: { pbjt: 10_000 } })
    expect(recapOf(state, '2025-02', closed).saleIds).not.toContain('A2')
  })

  it('subtracts a voided sale only if a closed month declared it', () => {
    const sales = [receipt('S', day(1, 20), [{ net: 10_000, tax: 1_000 }])]
    const state = shop({
      sales: [...sales, refund('V', day(2, 3), 'S', [{ net: 10_000, tax: 1_000 }], { void: true })],
    })
    const declared = { month: '2025-01', saleIds: ['S'] }
    // January has already declared S, so February must take its 1,000 of tax back.
    expect(recapOf(state, '2025-02', [declared])).toMatchObject({ refunds: { count: 1 }, declared: { pbjt: -1_000 } })
    // With no closure S is simply left out of January, and V belongs to February.
    expect(recapOf(state, '2025-01', []).saleIds).toEqual([])
    // January was closed without S, so S arrives late in February, meets its void there and
    // cancels out.
    const undeclared = recapOf(state, '2025-02', [{ month: '2025-01', saleIds: [] }])
    expect(undeclared).toMatchObject({ saleIds: ['S', 'V'], voids: { count: 1 }, declared: { pbjt: 0 } })
  })

  it('adds up to the totals of all receipts over several months', () => {
    const state = busyMonth(3, 10)
    const recaps = ['main', 'annex'].flatMap((storeId) =>
      ['2026-02', '2026-03'].map((month) => fiscalRecap(state, { storeId, month })),
    )
    // A sale and its void drop out together; other refunds are subtracted.
    const voided = new Set(state.sales.flatMap((row) => (row.type === 'REFUND' && row.void ? row.originalSaleId : [])))
    const counted = state.sales.filter((row) => !voided.has(row.id) && !(row.type === 'REFUND' && row.void))
    const signed = (key: 'total' | 'tax' | 'serviceCharge') =>
      sum(counted, (row) => (row.type === 'SALE' ? row[key] : -row[key]))
    // Keeps the comparison from passing on a history that is nearly empty.
    expect(counted.length).toBeGreaterThan(50)
    expect([
      sum(recaps, ({ declared }) => declared.total),
      sum(recaps, ({ declared }) => declared.pbjt + declared.otherTax),
      sum(recaps, ({ declared }) => declared.service),
    ]).toEqual([signed('total'), signed('tax'), signed('serviceCharge')])
  })

  it('uses the time zone of the shop, and the tax base with which each sale was priced', () => {
    const sold = [{ net: 100_000, service: 5_000, tax: 10_000 }]
    // Only the sale carries `serviceInTaxBase: false`. The refund must take it from there: with
    // its own lines alone its base would be 105,000, and the two wouldn't cancel out to 0.
    const sales = [
      receipt('N', HALF_PAST_MIDNIGHT, sold, { serviceInTaxBase: false }),
      refund('R', day(2, 2), 'N', sold),
    ]
    const recap = recapOf(shop({ sales }), '2025-02', [])
    expect(recap).toMatchObject({ sales: { base: 100_000 }, refunds: { base: 100_000 }, declared: { base: 0 } })
    expect(monthRange('2025-01', 'Asia/Makassar')).toEqual({
      from: '2024-12-31T16:00:00.000Z',
      to: '2025-01-31T16:00:00.000Z',
    })
  })
})

describe('the monthly VAT report', () => {
  it('adds up sales by rate, and lists refunds separately', () => {
    // Two lines at one rate on one receipt count as one document, so with the refund there are 2.
    // The base is 150,000 - 50,000 = 100,000, and 11/12 of it rounds to 91,667.
    const sold = [
      { net: 100_000, tax: 12_000, rate: 12 },
      { net: 50_000, tax: 6_000, rate: 12 },
    ]
    const state = shop({
      settings: { plugins: { l10n_id: { enabled: true, config: { pkp: true } } } } as unknown as State['settings'],
      sales: [receipt('S', day(1, 5), sold), refund('R', day(1, 6), 'S', [{ net: 50_000, tax: 6_000, rate: 12 }])],
    })
    const recap = runToEnd(ppnSteps(state, { storeId: 'main', month: '2025-01' }))
    expect(recap && ppnTable(recap)).toMatchObject([{ rate: 12, documents: 2, dpp: 100_000, dppNilaiLain: 91_667 }])
    const file = recap ? ppnCsv(recap).split('\r\n') : []
    // The empty last piece comes from the line break that ends the file.
    expect(file.slice(-3)).toEqual([
      '12%,2,100000,91667,12000,1,-50000,-6000',
      'Total,2,100000,91667,12000,,,-6000',
      '',
    ])
    // This shop doesn't turn on `pkp`, so there is no report.
    expect(runToEnd(ppnSteps(february(), { storeId: 'main', month: '2025-01' }))).toBeNull()
  })
})

describe('fiscal exports', () => {
  it('list a sale and its void, without staff names if redacted', () => {
    // Both days are included, so equal dates cover one whole day.
    const scope = { storeId: 'main', from: '2025-02-15', to: '2025-02-15' }
    const rows = runToEnd(transactionSteps(february(), { ...scope, redact: true }))
    expect(rows).toMatchObject([
      { type: 'SALE', total: 30_000, voided: true, payments: 'cash:30000', operator: '' },
      { type: 'VOID', total: -30_000, originalNumber: 'B4', payments: 'cash:-30000' },
    ])
    // Header, two rows, and the empty piece after the last line break.
    expect(runToEnd(fiscalCsvSteps(rows)).split('\r\n')).toHaveLength(4)
    expect(toCsv(['a'], [['Warung, Ubud'], ['=1+1'], [-5000], [-5.5], [null]])).toBe(
      '\uFEFFa\r\n"Warung, Ubud"\r\n"=1+1"\r\n-5000\r\n"-5.5"\r\n\r\n',
    )
  })

  it('cover at most one year', () => {
    expect(fiscalPeriod({ month: '2024-02' })).toEqual({ from: '2024-02-01', to: '2024-02-29' })
    // 2024 is a leap year, so this is exactly 366 days; one day more is refused.
    expect(fiscalPeriod({ from: '2024-01-01', to: '2024-12-31' }).to).toBe('2024-12-31')
    expect(refusal(() => fiscalPeriod({ from: '2024-01-01', to: '2025-01-01' }))).toContain('FISCAL_EXPORT_RANGE')
    // 29 February 2025 fits the pattern but isn't a real date.
    expect(refusal(() => fiscalPeriod({ from: '2025-02-29', to: '2025-03-01' }))).toContain('INVALID_FILTER')
  })

  it('list missing receipt numbers, and which of them a refused sale explains', () => {
    const numbered = (number: string, storeId = 'main') => receipt(number, day(1, 5), [], { number, storeId })
    // T1-6 was sold where the till stood before, and T1-12 where it stands now.
    const elsewhere = ['T1-6', 'T1-12'].map((number) => numbered(number, 'beach'))
    // Zeros in front don't matter: T1-0002 is number 2. Of the missing 3, 4 and 6, the last was
    // sold at the other store, which leaves two gaps. T1-12 doesn't raise the highest number here,
    // as it belongs to that store too.
    const report = receiptGaps({
      sales: [...['T1-1', 'T1-0002', 'T1-7', 'T1-5'].map((number) => numbered(number)), ...elsewhere],
      rejections: [
        { number: 'T1-3', code: 'SHIFT_CLOSED', message: 'The shift is closed' },
        { number: 'T1-9', accepted: true },
      ],
      storeId: 'main',
    })
    expect(report).toMatchObject({ justified: 1, unexplained: 1, tills: [{ highest: 7, accepted: 4, gaps: 2 }] })
    expect(report.gaps).toMatchObject([
      { number: 'T1-3', code: 'SHIFT_CLOSED' },
      { number: 'T1-4', justified: false },
    ])
  })
})
