import { allocate, sum } from '../core/money.ts'
import type { EffectiveSale, RefundLine } from '../receipts/rows.ts'

/** Of a bill that its guests divided by dishes, a dish that comes back is the money of whoever paid it. */

type Dish = Pick<RefundLine, 'lineId' | 'total'>

/** How much of these lines each payment had paid, as far as something of it is left; nothing where nobody named a dish. */
export function paidForDishes(sale: EffectiveSale, dishes: readonly Dish[], left: readonly number[]): number[] {
  const shares = sale.payments.map((row) => row.part?.lineShares ?? [])
  const back = left.map(() => 0)
  if (shares.every((named) => !named.length)) return back
  const roomOf = (index: number) => Math.max(0, (left[index] ?? 0) - (back[index] ?? 0))
  // Whoever named none paid what the others left.
  const others = left.map((_room, index) => (shares[index]?.length ? 0 : roomOf(index)))
  for (const { lineId, total } of dishes) {
    const own = shares.map((named) => sum(named, (share) => (share.lineId === lineId ? share.quantity : 0)))
    const quantity = sale.lines.find(({ id }) => id === lineId)?.quantity ?? 0
    const unnamed = Math.max(0, quantity - sum(own))
    const weights = own.map((paid, index) => paid + (unnamed * (others[index] ?? 0)) / (sum(others) || 1))
    if (!sum(weights)) continue
    const wanted = allocate(total, weights)
    for (const index of left.keys()) back[index] = (back[index] ?? 0) + Math.min(wanted[index] ?? 0, roomOf(index))
  }
  return back
}
