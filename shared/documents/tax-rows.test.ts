/*
 * Checks which charges get their own row, which are summed up, and how each is labelled. The
 * fixtures build tax details for sale lines, `receiptTaxRows` turns them into rows, and `labels`
 * writes each as "label = amount", so order, wording and sums are compared together.
 */
import { expect, test } from 'vitest'
import type { TaxDetail } from '../sale/rows.ts'
import { shop } from '../testing/shop.ts'
import { receiptTaxRows, type TaxedReceipt, taxRowLabel } from './tax-rows.ts'
import { totalLabel } from './text.ts'
import type { PaperWords } from './words.ts'

const pb1 = (amount: number, included = false): TaxDetail => ({
  taxId: 'pb1',
  name: 'PB1',
  rate: 10,
  included,
  kind: 'pb1',
  amount,
})
const vat = (amount: number, included = true): TaxDetail => ({ taxId: 'vat', name: 'PPN', rate: 11, included, amount })
const luxury: TaxDetail = { taxId: 'luxury', name: 'PPnBM', rate: 20, included: false, amount: 700 }
/**
 * Only `vat` has a text of the shop. It ends in the rate, so these cases also show that 11% isn't
 * printed twice.
 */
const state = shop({ taxes: [{ id: 'vat', name: 'PPN', rate: 11, receiptLabel: 'VAT of the shop 11%' }] })

const t: PaperWords['t'] = (key, params) =>
  params ? `${key === 'charges.includedRate' ? 'Includes ' : ''}${params.name} ${params.rate}%` : key

const labels = (sale: TaxedReceipt) =>
  receiptTaxRows(state, sale).map((row) => `${taxRowLabel(row, { t })} = ${row.amount}`)

// In the first case, PB1 is 1,000 + 500 and the rest of the tax, 2,500 - 1,500, is one sum of
// 1,000. In the last, one included detail is enough to mark the whole PB1 row of 1,500 as
// included, and the sum of added taxes is listed even at 0. A service charge of 0 still gets a row
// if it has a rate.
test.each<[string, TaxedReceipt, string[]]>([
  [
    'service and PB1 on top of prices are listed one by one, and other taxes as one sum',
    {
      lines: [{ taxDetails: [pb1(1_000), vat(300, false)] }, { taxDetails: [pb1(500), luxury] }],
      tax: 2_500,
      serviceCharge: 750,
      serviceChargeRate: 5,
    },
    ['charges.service 5% = 750', 'PB1 10% = 1500', 'common.taxes = 1000'],
  ],
  [
    'a tax that prices include is not part of the added taxes',
    { lines: [{ taxDetails: [vat(300), luxury] }, { taxDetails: [vat(200)] }, { taxDetails: [vat(0)] }], tax: 1_200 },
    ['common.taxes = 700', 'Includes VAT of the shop 11% = 500'],
  ],
  [
    'each included charge is listed with the label of the shop, and its rate once',
    {
      lines: [{ taxDetails: [pb1(1_000, true), vat(300)] }, { taxDetails: [vat(200)] }],
      tax: 1_500,
      serviceCharge: 0,
      serviceChargeRate: 5,
      serviceChargeName: 'Layanan',
      pricesInclude: 'all',
    },
    ['Includes Layanan 5% = 0', 'Includes PB1 10% = 1000', 'Includes VAT of the shop 11% = 500'],
  ],
  [
    'a tax that only some prices include is listed as included',
    { lines: [{ taxDetails: [pb1(1_000)] }, { taxDetails: [pb1(500, true)] }], tax: 1_500 },
    ['Includes PB1 10% = 1500', 'common.taxes = 0'],
  ],
])('%s', (_rule, sale, expected) => {
  expect(labels(sale)).toEqual(expected)
})

test('bills and e-mails also print a rate once that stands in the name', () => {
  // The key isn't one of the fixed totals, so the label is built from the name and the rate.
  const row = { key: 'tax', amount: 500, name: 'PPN 11%', rate: 11 }
  const labels = [row, { ...row, included: true as const }].map((tax) => totalLabel(tax, { t, number: String }))
  expect(labels).toEqual(['PPN (11%)', 'Includes PPN 11%'])
})
