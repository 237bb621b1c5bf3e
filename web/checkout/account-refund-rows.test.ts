/*
 * Sells one coffee, half on an account and half in cash, plans its full refund and looks for the
 * line that names who had paid for the account. The cases differ in whose account it is and
 * whether it was settled before the refund; the sale belongs to budi each time.
 */
import { expect, test } from 'vitest'
import { AS_PAID, planRefund } from '../../shared/checkout/way-back.ts'
import { effectiveSale } from '../../shared/receipts/records.ts'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { t } from '../i18n.ts'
import { accountRefundRows } from './account-refund-rows.ts'

const half = { methodId: 'tab', amount: 12_500 }
const tab = { id: 'tab', name: 'Tab', type: 'account', active: true } as const
const start = shop({ customers: [{ id: 'budi', name: 'Budi' }] })
const house = run(
  { ...start, paymentMethods: [...start.paymentMethods, tab] },
  command('account.open', { id: 'agency', kind: 'agent', label: 'Bali Tours' }),
)

test.each([
  ['names the agency that paid for half of the sale', 'agency', true, 'Bali Tours'],
  ['names nobody while the agency still owes its half', 'agency', false, ''],
  ['names nobody if the customer paid their own account', 'cust:budi', true, ''],
])('a cash refund %s', (_case, accountId, isPaid, name) => {
  const payments = [
    { ...half, accountId },
    { methodId: 'cash', amount: 12_500 },
  ]
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const sold = run(house, command('sale.complete', { id: 's1', customerId: 'budi', lines, payments }))
  // Settles exactly the account's half, so that it owes nothing for this sale any more.
  const cash = { accountId, amount: 12_500, payments: [{ methodId: 'cash', amount: 12_500 }] }
  const state = isPaid ? run(sold, command('account.settle', cash)) : sold
  const [row] = state.sales
  if (row?.type !== 'SALE') throw new Error('Nothing was sold')
  const sale = effectiveSale(state, row)
  const back = planRefund(state, sale, { lines: [{ lineId: 1, quantity: 1 }], way: AS_PAID, at: NOON })
  const markup = accountRefundRows({ state, money: String, now: () => NOON }, sale, back).text
  // The amount is 12500 and not 25000, as the half paid in cash at the sale is no part of this
  // line. An empty name means that the line must be absent.
  expect(markup.includes(t('refund.paidBy', { name: 'Bali Tours', amount: '12500' }))).toBe(name !== '')
})
