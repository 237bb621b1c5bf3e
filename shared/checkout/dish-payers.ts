import { allocate, sum } from '../core/money.ts'
import type { EffectiveSale, RefundLine } from '../receipts/rows.ts'

/** If guests divided their bill by dishes, the refund of a dish goes to the guest who paid for it. */

type Dish = Pick<RefundLine, 'lineId' | 'total'>

/**
 * Returns how much of these dishes each payment paid, at most what can be refunded of it. All are 0 if no payment names
 * dishes.
 */
export function paidForDishes(sale: EffectiveSale, dishes: readonly Dish[], refundable: readonly number[]): number[] {
  const shares = sale.payments.map((row) => row.part?.lineShares ?? [])
  const paid = refundable.map(() => 0)
  if (shares.every((lineShares) => !lineShares.length)) return paid
  const refundableLeft = (index: number) => Math.max(0, (refundable[index] ?? 0) - (paid[index] ?? 0))
  // Payments without dishes paid for all that the others didn't name.
  const unnamedShares = refundable.map((_room, index) => (shares[index]?.length ? 0 : refundableLeft(index)))
  for (const { lineId, total } of dishes) {
    const quantities = shares.map((lineShares) =>
      sum(lineShares, (share) => (share.lineId === lineId ? share.quantity : 0)),
    )
    const quantity = sale.lines.find(({ id }) => id === lineId)?.quantity ?? 0
    const unnamedQuantity = Math.max(0, quantity - sum(quantities))
    const weights = quantities.map(
      (ownQuantity, index) => ownQuantity + (unnamedQuantity * (unnamedShares[index] ?? 0)) / (sum(unnamedShares) || 1),
    )
    if (!sum(weights)) continue
    const amounts = allocate(total, weights)
    for (const index of refundable.keys())
      paid[index] = (paid[index] ?? 0) + Math.min(amounts[index] ?? 0, refundableLeft(index))
  }
  return paid
}
