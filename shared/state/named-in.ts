import type { ReceiptRow } from '../receipts/rows.ts'
import type { MenuPick } from '../sale/rows.ts'
import type { State } from './model.ts'

/** What receipts name, by which they are found among those of years. */

export const ofVariant = (itemId: string, variantId: string): string => `${itemId} ${variantId}`

/** The goods that its recipes took, and their variants. */
export function ingredientsIn({ lines }: ReceiptRow): readonly string[] {
  const parts = lines.flatMap((line) => line.stockComponents ?? [])
  return [
    ...new Set(
      parts.flatMap(({ itemId, variantId }) => [itemId, ...(variantId ? [ofVariant(itemId, variantId)] : [])]),
    ),
  ]
}

/** The units that it sold goods in. */
export const unitsIn = ({ lines }: ReceiptRow): readonly string[] =>
  lines.flatMap(({ itemId, unitId }) => (unitId ? [ofVariant(itemId, unitId)] : []))

export const storeIn = ({ storeId }: ReceiptRow): readonly string[] => [storeId]

export const orderTypeIn = ({ orderTypeId }: ReceiptRow): readonly string[] => (orderTypeId ? [orderTypeId] : [])

/** Whether guests of an open ticket have an item, or one variant of it, also as their choice in a set menu. */
export function isOnTicket({ tickets }: State, itemId: string, variantId?: string): boolean {
  const isIt = (dish: Pick<MenuPick, 'itemId' | 'variantId'>) =>
    dish.itemId === itemId && (variantId === undefined || dish.variantId === variantId)
  return tickets.some(({ lines }) => lines.some((line) => isIt(line) || line.choices?.some(isIt)))
}

/** Whether somebody ordered it for another day: it was promised, and mostly paid for. */
export const isPromised = ({ engagements }: Pick<State, 'engagements'>, itemId: string, variantId?: string): boolean =>
  engagements?.some(({ lines }) =>
    lines.some((line) => line.itemId === itemId && (variantId === undefined || line.variantId === variantId)),
  ) ?? false
