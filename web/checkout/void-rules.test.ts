/*
 * Checks `canRepay` on sales that the shop's own commands have recorded, so the payment rows have
 * the shape that the rules meet in use. Each case pays one coffee in another way and states
 * whether the method may still be changed.
 */
import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createVoidRules } from './void-rules.ts'

const cash = (amount: number) => ({ methodId: 'cash', amount })
const byDeposit = (amount: number) => ({ methodId: 'value:deposit', depositId: 'd', amount })
const onTab = (amount: number) => ({ methodId: 'tab', amount })

test.each([
  ['cash can be corrected', [cash(25_000)], true],
  ['a deposit can be corrected', [byDeposit(25_000)], true],
  ['a deposit and cash can’t be corrected', [byDeposit(10_000), cash(15_000)], false],
  ['a tab can be corrected', [onTab(25_000)], true],
  ['a tab and cash can’t be corrected', [onTab(10_000), cash(15_000)], false],
])('the payment method of a sale paid with %s', (_paid, payments, correctable) => {
  const { paymentMethods } = shop()
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true } as const
  // The deposit is taken first, in each case, since a payment by deposit refers to its id `d`. Its
  // 25,000 covers the largest such payment.
  const sold = run(
    shop({ customers: [{ id: 'sari', name: 'Sari' }], paymentMethods: [...paymentMethods, tab] }),
    command('deposit.take', { id: 'd', customerId: 'sari', amount: 25_000, payments: [cash(25_000)] }),
    command('sale.complete', { id: 's', customerId: 'sari', lines: [{ itemId: 'coffee', quantity: 1 }], payments }),
  )
  const rules = createVoidRules({ state: sold, role: () => 'owner', can: () => true, now: () => NOON })
  const [sale] = sold.sales
  // Without a recorded sale this compares `undefined`, which fails for both expected values.
  expect(sale && rules.canRepay(sale)).toBe(correctable)
})
