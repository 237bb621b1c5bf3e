import { allocate, roundMoney } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { RefundLine } from '../receipts/rows.ts'
import type { MenuPart, SaleLine } from '../sale/rows.ts'

/** One pick of a sold menu as reports count it: in its own category, at its share of the line. */
export interface MenuPartShare extends Omit<MenuPart, 'modifierIds' | 'weight'> {
  menuItemId: string
  menuName: string
  total: number
  tax: number
  serviceCharge: number
  cost: number
}

/**
 * Spreads the figures of a line over the picks of its menu, by what each was worth at the sale. A refund line carries
 * no picks: it is spread over those of the line it gives back.
 */
export function menuPartShares(line: SaleLine | RefundLine, sold: SaleLine = line as SaleLine): MenuPartShare[] | null {
  const parts = sold.menu?.parts
  if (!parts?.length) return null
  const nets = parts.map((part) => Math.max(0, part.net || 0))
  const weights = nets.some(Boolean) ? nets : nets.map(() => 1)
  const spread = (amount: number | undefined) => allocate(roundMoney(amount ?? 0), weights)
  const totals = spread(line.total)
  const taxables = spread(line.taxable ?? line.total)
  const taxes = spread(line.tax)
  const serviceCharges = spread(line.serviceCharge)
  const costs = spread(line.costTotal)
  const ratio = sold.quantity ? line.quantity / sold.quantity : 1
  return parts.map((part, index) => ({
    menuItemId: sold.itemId,
    menuName: sold.name ?? sold.itemId,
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

/** How many of this pick one menu holds. */
export function partCount(part: Pick<MenuPart, 'quantity'>, line: Pick<SaleLine, 'quantity'>): number {
  return roundQuantity(line.quantity ? part.quantity / line.quantity : part.quantity) || 1
}
