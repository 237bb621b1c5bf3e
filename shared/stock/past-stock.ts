import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { roundUnitCost } from './average-cost.ts'
import { PURCHASE_TYPES } from './purchase-movements.ts'
import { RECEIPT_TYPES, SALE_TYPES } from './replenish.ts'
import type { CompedGoods, PastSlot, StockMovement } from './rows.ts'

/** Summaries of movements and receipts that a till no longer has, for restocking. */

export const isSale = (row: StockMovement) => row.quantity < 0 && SALE_TYPES.includes(row.type)
export const isGoodsReceipt = (row: StockMovement) => row.quantity > 0 && RECEIPT_TYPES.includes(row.type)

/** Price of one unit as the supplier charged it, without the freight that is part of its stock value. */
export function supplierPrice(state: State, { refId, itemId, variantId, unitCost = 0 }: StockMovement): number {
  const receipt = rowById(state.documents, refId)
  if (receipt?.type !== 'purchase_receipt') return unitCost
  const lines = receipt.lines.filter(
    (line) => line.itemId === itemId && line.cost && (variantId === null || line.variantId === variantId),
  )
  const units = sum(lines, (line) => line.baseQuantity)
  return units > 0 ? roundUnitCost(sum(lines, (line) => line.value) / units) : 0
}

export const laterTime = (a: string | undefined, b: string | undefined) => (a && b && a > b ? a : (b ?? a))

/** Returns the summaries of an item's slots, updated by a movement, which may arrive weeks after newer ones. */
export function withMovement(state: State, slots: readonly PastSlot[], row: StockMovement): PastSlot[] {
  const { storeId, at } = row
  const variantId = row.variantId ?? null
  const isSlot = (slot: PastSlot) => slot.storeId === storeId && slot.variantId === variantId
  const existing = slots.find(isSlot)
  const isLatest = (previous: string | undefined) => laterTime(previous, at) === at
  const price = PURCHASE_TYPES.includes(row.type) && isLatest(existing?.bought?.at) ? supplierPrice(state, row) : 0
  const changes = {
    ...(isSale(row) && isLatest(existing?.lastSale) && { lastSale: at }),
    ...(isGoodsReceipt(row) && isLatest(existing?.lastReceipt) && { lastReceipt: at }),
    ...(price > 0 && { bought: { at, price } }),
  }
  if (!Object.keys(changes).length) return [...slots]
  return [...slots.filter((slot) => !isSlot(slot)), { storeId, variantId, ...existing, ...changes }]
}

export function pastSlots({ history }: Pick<State, 'history'>, itemId: string): readonly PastSlot[] {
  return valueById(history?.stock, itemId) ?? []
}

/**
 * Last purchase price from before the movements that this device has. `stores` are those whose prices the reader may
 * see.
 */
export function pastPrice(
  state: State,
  itemId: string,
  variantId: string | null,
  stores: readonly string[] | null | undefined,
): number | undefined {
  const purchases = pastSlots(state, itemId).flatMap((slot) => {
    const isIncluded =
      (variantId === null || slot.variantId === variantId) && (!stores || stores.includes(slot.storeId))
    return isIncluded && slot.bought ? slot.bought : []
  })
  return purchases.toSorted((a, b) => (a.at < b.at ? -1 : 1)).at(-1)?.price
}

/** Goods of a sale that were given away. They don't count as demand. */
export function compedGoods(sale: ReceiptRow): CompedGoods[] {
  if (sale.type !== 'SALE') return []
  const isSaleComped = sale.ticketDiscountDetail?.comp === true
  return sale.lines.flatMap((line) => {
    if (!isSaleComped && !line.discountDetail?.comp) return []
    const parts = [...(line.stockComponents ?? []), ...(line.optionComponents ?? [])].map((part) => ({
      itemId: part.itemId,
      variantId: part.variantId ?? null,
      quantity: part.totalQuantity,
    }))
    const { itemId, variantId = null, baseQuantity, quantity } = line
    return line.stockComponents?.length ? parts : [{ itemId, variantId, quantity: baseQuantity ?? quantity }, ...parts]
  })
}

/** Quantity of a slot that a sale gave away, even if its receipt is no longer on this device. */
export function compedOn(
  state: State,
  saleId: string,
  { itemId, variantId }: Pick<StockMovement, 'itemId' | 'variantId'>,
): number {
  const sale = rowById(state.sales, saleId)
  const goods = sale ? compedGoods(sale) : (valueById(state.history?.comped, saleId) ?? [])
  const isSlot = (part: CompedGoods) => part.itemId === itemId && (variantId === null || part.variantId === variantId)
  return sum(goods.filter(isSlot), ({ quantity }) => quantity)
}
