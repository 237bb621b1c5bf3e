import { allocate, roundMoney } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { RefundLine } from '../receipts/rows.ts'
import type { MenuPart, SaleLine } from '../sale/rows.ts'

/** A dish of a sold set menu as reports count it: in its own category, with its share of the line's amounts. */
export interface MenuPartShare extends Omit<MenuPart, 'modifierIds' | 'weight'> {
  menuItemId: string
  menuName: string
  total: number
  tax: number
  serviceCharge: number
  cost: number
}

/**
 * Splits the amounts of a line among the dishes of its set menu, by their value at the sale. Null if it isn't a set
 * menu. A refund line has no dishes: pass the line that was sold, too.
 */
export function menuPartShares(
  line: SaleLine | RefundLine,
  soldLine: SaleLine = line as SaleLine,
): MenuPartShare[] | null {
  const parts = soldLine.menu?.parts
  if (!parts?.length) return null
  const nets = parts.map((part) => Math.max(0, part.net || 0))
  const weights = nets.some(Boolean) ? nets : nets.map(() => 1)
  const allocateToParts = (amount: number | undefined) => allocate(roundMoney(amount ?? 0), weights)
  const totals = allocateToParts(line.total)
  const taxables = allocateToParts(line.taxable ?? line.total)
  const taxes = allocateToParts(line.tax)
  const serviceCharges = allocateToParts(line.serviceCharge)
  const costs = allocateToParts(line.costTotal)
  const ratio = soldLine.quantity ? line.quantity / soldLine.quantity : 1
  return parts.map((part, index) => ({
    menuItemId: soldLine.itemId,
    menuName: soldLine.name ?? soldLine.itemId,
    stepId: part.stepId,
    stepName: part.stepName ?? '',
    itemId: part.itemId,
    name: part.name ?? part.itemId,
    variantId: part.variantId ?? null,
    variantName: part.variantName ?? null,
    categoryId: part.categoryId ?? null,
    quantity: roundQuantity(part.quantity * ratio),
    supplement: part.supplement ?? 0,
    modifiers: part.modifiers ?? [],
    total: totals[index] ?? 0,
    net: taxables[index] ?? 0,
    tax: taxes[index] ?? 0,
    serviceCharge: serviceCharges[index] ?? 0,
    cost: costs[index] ?? 0,
  }))
}

/** Quantity of the dish in one set menu. */
export function partCount(part: Pick<MenuPart, 'quantity'>, line: Pick<SaleLine, 'quantity'>): number {
  return roundQuantity(line.quantity ? part.quantity / line.quantity : part.quantity) || 1
}
