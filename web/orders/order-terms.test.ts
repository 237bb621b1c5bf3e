/*
 * Checks the rounding of a proposed deposit.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { roundDeposit } from './order-terms.ts'

// With a step of 500, 133,403 goes up to 133,500. Rounding 444,675 would give 445,000, more than
// the total, so it stays.
test.each([
  ['in coins that there are', 500, 133_403, 444_675, 133_500],
  ['no more than the order costs', 500, 444_675, 444_675, 444_675],
  ['to the rupiah where the shop rounds nothing', 0, 133_403, 444_675, 133_403],
] as const)('the deposit for an order is proposed %s', (_, cashRounding, deposit, total, proposed) => {
  const { stores } = shop()
  expect(roundDeposit({ stores: stores.map((store) => ({ ...store, cashRounding })) }, 'main', deposit, total)).toBe(
    proposed,
  )
})
