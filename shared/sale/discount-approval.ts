import { discountLimit, tryMeasure } from '../access/ceilings.ts'
import { sum } from '../core/money.ts'
import { findById, objectsIn } from '../core/validate.ts'
import type { ApprovedNeed } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { computeBasket } from './basket.ts'
import type { DiscountDetail, PricedBasket } from './rows.ts'

/**
 * The discounts that need a manager's approval. They are computed from the command's lines, and not taken from what it
 * claims.
 */

const percentOf = (amount: number, base: number) => Math.round((amount / base) * 10_000) / 100
const isStaffDiscount = (detail: DiscountDetail | null): detail is DiscountDetail =>
  Boolean(detail?.amount) && !detail?.redeem

/**
 * Discounts that somebody chose or typed, each with its percentage of the price. Comps don't count, nor does the part
 * that loyalty points pay.
 */
function staffDiscounts(basket: PricedBasket, pointsValue: number) {
  const net = sum(basket.lines, (line) => line.subtotal - line.discount)
  const discounts = [
    ...basket.lines.map((line) => [line.discountDetail, line.subtotal, 0] as const),
    [basket.ticketDiscountDetail, net, basket.redeemedPoints * pointsValue] as const,
  ]
  return discounts.flatMap(([detail, worth, points]) => {
    if (!isStaffDiscount(detail) || detail.comp || worth <= 0) return []
    const amount = Math.max(0, detail.amount - points)
    return { amount, percent: percentOf(amount, worth) }
  })
}

/** The approvals that the discounts of a sale need. None if it can't be priced: it is refused anyway. */
export function discountNeeds(state: State, { role, base, data, at }: Parameters<ApprovalRule>[1]): ApprovedNeed[] {
  const lines = objectsIn(data.lines)
  if (!data.discount && !lines.some((line) => line.discount)) return []
  const basket = tryMeasure(() => computeBasket(state, data, { value: true, at }))
  if (!basket) return []

  const details = [...basket.lines.map((line) => line.discountDetail), basket.ticketDiscountDetail].filter(
    isStaffDiscount,
  )
  const needs: ApprovedNeed[] = []
  const comp = sum(details, (detail) => (detail.comp ? detail.amount : 0))
  if (comp) needs.push({ action: 'comp', amount: comp })
  const limit = discountLimit(state, role, basket.storeId)
  const overLimit = staffDiscounts(basket, state.settings.pointsValue ?? 0).filter(
    ({ percent }) => percent > (limit ?? 100),
  )
  if (limit !== null && overLimit.length) {
    const percent = Math.max(...overLimit.map((row) => row.percent))
    needs.push({ action: 'discount', percent, limit, amount: sum(overLimit, ({ amount }) => amount) })
  }
  if (base === 'cashier' || base === 'waiter') {
    const restricted = details.filter((detail) => findById(state.discounts, detail.id)?.restricted === true)
    const discountIds = [...new Set(restricted.map((detail) => detail.id))]
    const amount = sum(restricted, (detail) => detail.amount)
    if (discountIds.length) needs.push({ action: 'restricted', discountIds, amount })
  }
  return needs
}
