import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { roundUnitCost } from './average-cost.ts'
import { PURCHASE_TYPES } from './bought.ts'
import { RECEIPT_TYPES, SALE_TYPES } from './replenish.ts'
import type { CompedGoods, PastSlot, StockMovement } from './rows.ts'

/** What restocking reads of movements and receipts that a till no longer holds. */

export const isSale = (row: StockMovement) => row.quantity < 0 && SALE_TYPES.includes(row.type)
export const isReceipt = (row: StockMovement) => row.quantity > 0 && RECEIPT_TYPES.includes(row.type)

/** What the supplier charged for one unit; the freight that its stock bears too is not theirs to ask again. */
export function supplierPrice(state: State, { refId, itemId, variantId, unitCost = 0 }: StockMovement): number {
  const receipt = rowById(state.documents, refId)
  if (receipt?.type !== 'purchase_receipt') return unitCost
  const lines = receipt.lines.filter(
    (line) => line.itemId === itemId && line.cost && (variantId === null || line.variantId === variantId),
  )
  const units = sum(lines, (line) => line.baseQuantity)
  return units > 0 ? roundUnitCost(sum(lines, (line) => line.value) / units) : 0
}

/** The later of two times; either may not be known. */
export const latest = (a: string | undefined, b: string | undefined) => (a && b && a > b ? a : (b ?? a))

/** The slots of an item with what one more movement tells of them. It may arrive weeks after those that came later. */
export function withMovement(state: State, slots: readonly PastSlot[], row: StockMovement): PastSlot[] {
  const { storeId, at } = row
  const variantId = row.variantId ?? null
  const isSlot = (slot: PastSlot) => slot.storeId === storeId && slot.variantId === variantId
  const known = slots.find(isSlot)
  const isLast = (before: string | undefined) => latest(before, at) === at
  const price = PURCHASE_TYPES.includes(row.type) && isLast(known?.bought?.at) ? supplierPrice(state, row) : 0
  const told = {
    ...(isSale(row) && isLast(known?.lastSale) && { lastSale: at }),
    ...(isReceipt(row) && isLast(known?.lastReceipt) && { lastReceipt: at }),
    ...(price > 0 && { bought: { at, price } }),
  }
  if (!Object.keys(told).length) return [...slots]
  return [...slots.filter((slot) => !isSlot(slot)), { storeId, variantId, ...known, ...told }]
}

export function pastSlots({ history }: Pick<State, 'history'>, itemId: string): readonly PastSlot[] {
  return valueById(history?.stock, itemId) ?? []
}

/** What was last paid for a unit before the movements that are here, in the stores whose prices the reader may see. */
export function pastPrice(
  state: State,
  itemId: string,
  variantId: string | null,
  stores: readonly string[] | null | undefined,
): number | undefined {
  const known = pastSlots(state, itemId).flatMap((slot) => {
    const counts = (variantId === null || slot.variantId === variantId) && (!stores || stores.includes(slot.storeId))
    return counts && slot.bought ? slot.bought : []
  })
  return known.toSorted((a, b) => (a.at < b.at ? -1 : 1)).at(-1)?.price
}

/** Units of a sale that were given away: no customer asked for them at a price. */
export function compedGoods(sale: ReceiptRow): CompedGoods[] {
  if (sale.type !== 'SALE') return []
  const whole = sale.ticketDiscountDetail?.comp === true
  return sale.lines.flatMap((line) => {
    if (!whole && !line.discountDetail?.comp) return []
    const parts = [...(line.stockComponents ?? []), ...(line.optionComponents ?? [])].map((part) => ({
      itemId: part.itemId,
      variantId: part.variantId ?? null,
      quantity: part.totalQuantity,
    }))
    const { itemId, variantId = null, baseQuantity, quantity } = line
    return line.stockComponents?.length ? parts : [{ itemId, variantId, quantity: baseQuantity ?? quantity }, ...parts]
  })
}

/** How much of a slot a sale gave away, also where its receipt is no longer here. */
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
