/*
 * Runs valueBlock and valueBlockLines together, so an expected text covers both the choice of rows
 * and their wording. The table of cases reads its balances from one shared shop with three lots,
 * while the last test builds its own shop because it needs a refund in the state. The fake
 * translator prints keys and parameters instead of real texts, so a failing case shows which text
 * was chosen and with which values.
 */
import { expect, test } from 'vitest'
import type { PaymentRow, ValueLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import type { ValueReceipt } from '../value/rows.ts'
import type { ReceiptSource } from './source.ts'
import { valueBlock, valueBlockLines } from './value-block.ts'

const card = 'card:ref-8421'
const sold = (fields: Partial<ValueLine>) =>
  ({
    itemId: 'gift',
    name: 'Gift',
    valueType: 'giftcard',
    facial: 100_000,
    account: card,
    expiresAt: null,
    ...fields,
  }) as ValueLine
const paid = (fields: Partial<PaymentRow>): PaymentRow => ({
  methodId: 'value:prepaid',
  name: '',
  type: 'prepaid',
  amount: 30_000,
  ...fields,
})
const massage = { id: 2, name: 'Massage', quantity: 1, total: 0 }
const lot = (id: string, account: string, fields: object) => {
  return { id, type: 'VALUE_SALE', account, amount: 0, expiresAt: null, at: '2026-01-30T04:00:00Z', ...fields }
}
/**
 * The carry sets what is left: lot b has 10 - 4 = 6 uses, lot c has 1 - 1 = 0, and lot a keeps its
 * 70,000 in money.
 */
const shopWithLots = shop({
  valueReceipts: [
    lot('a', card, { amount: 70_000 }),
    lot('b', 'cust:budi', { units: 10 }),
    lot('c', card, { units: 1 }),
  ] as unknown as ValueReceipt[],
  history: { prepaidCarry: { b: { units: -4 }, c: { units: -1 } } },
})
const codes = new Map([['ref-8421', 'GIFT-1234-8421']])
/**
 * Gives the last part of the key and then the parameter values: receipt.value.units with count 10
 * and amount 100000 becomes "units 10 100000". The values follow the order in which the code lists
 * them, so reordering parameters there changes the expected texts.
 */
const t = (key: string, params = {}) => [key.split('.').at(-1), ...Object.values(params)].join(' ')

// The gift card shows 70,000 left, not 40,000, because the payment of 30,000 is only in the
// receipt and not in the shop's state. The balance of cust:budi shows 0, since its one lot holds
// uses and no money.
test.each<[string, object, Parameters<typeof valueBlock>[2], string[]]>([
  ['nothing for a sale without prepaid value', { payments: [paid({ type: 'cash' })] }, {}, []],
  ['the last digits of a sold gift card', { valueLines: [sold({})] }, {}, ['issued giftcard 100000', 'card 8421']],
  [
    'the full code of a sold gift card if the till knows it',
    { valueLines: [sold({})] },
    { codes },
    ['issued giftcard 100000', 'code GIFT-1234-8421'],
  ],
  [
    'the uses and expiry of a sold punch card',
    { valueLines: [sold({ valueType: 'units', units: 10, account: 'cust:budi', expiresAt: '2027-01-30T22:00:00Z' })] },
    {},
    ['issued units units 10 100000', 'expires 2027-01-31'],
  ],
  [
    'a card with a single use as a voucher',
    { valueLines: [sold({ valueType: 'units', units: 1 })] },
    {},
    ['issued voucher 100000', 'card 8421'],
  ],
  [
    'the rest of a gift card that paid',
    { payments: [paid({ account: card })] },
    { codes },
    ['paidCard 30000 70000 8421'],
  ],
  ['the rest of a balance that paid', { payments: [paid({ account: 'cust:budi' })] }, {}, ['paidBalance 30000 0']],
  [
    'the uses left on a punch card',
    { payments: [paid({ account: 'cust:budi', redeem: 2, lots: [{ lotId: 'b', amount: 0, units: 1 }] })] },
    {},
    ['punchLeft Massage 6'],
  ],
  [
    'a voucher that is used up',
    { payments: [paid({ account: card, redeem: 2, lots: [{ lotId: 'c', amount: 0, units: 1 }] })] },
    {},
    ['voucherLeft Massage 0'],
  ],
  [
    'only the card credit of a refund',
    {
      type: 'REFUND',
      valueLines: [sold({})],
      payments: [paid({ account: card, newLot: { lotId: 'n', amount: 30_000 } }), paid({ account: card })],
    },
    {},
    ['issued credit 30000', 'card 8421'],
  ],
])('a receipt shows %s', (_name, sale, options, expected) => {
  // The massage line has id 2, which is what redeem: 2 in the cases points to.
  const source = { lines: [massage], ...sale } as ReceiptSource
  expect(valueBlockLines(valueBlock(shopWithLots, source, options), { t, money: String })).toEqual(expected)
})

test('a refunded gift card is marked on its receipt, and its code is hidden', () => {
  const refund = { id: 'r', type: 'REFUND', originalSaleId: 's', payments: [], valueLines: [{ lineId: 1 }] }
  const state = shop({ sales: [refund] as unknown as State['sales'] })
  const sale = { id: 's', lines: [], valueLines: [sold({ id: 1 })] } as unknown as ReceiptSource
  // The codes are passed here, so the last digits in the result show that the refund hides the
  // full code.
  const texts = valueBlockLines(valueBlock(state, sale, { codes }), { t, money: String })
  expect(texts).toEqual(['issued giftcard 100000 · refunded', 'card 8421'])
})
