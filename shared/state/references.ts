import type { ReceiptRow } from '../receipts/rows.ts'
import type { MenuPick } from '../sale/rows.ts'
import type { State } from './model.ts'

/** References on receipts and tickets. Functions that end in `In` are index keys, by which old receipts are found. */

export const itemPartKey = (itemId: string, variantId: string): string => `${itemId} ${variantId}`

/** Ingredients that recipes used up, with a further key for each variant. */
export function ingredientsIn({ lines }: ReceiptRow): readonly string[] {
  const components = lines.flatMap((line) => line.stockComponents ?? [])
  return [
    ...new Set(
      components.flatMap(({ itemId, variantId }) => [itemId, ...(variantId ? [itemPartKey(itemId, variantId)] : [])]),
    ),
  ]
}

/** Keys of the units in which goods were sold. */
export const unitsIn = ({ lines }: ReceiptRow): readonly string[] =>
  lines.flatMap(({ itemId, unitId }) => (unitId ? [itemPartKey(itemId, unitId)] : []))

/** The store of a receipt, as an index key. */
export const storeIn = ({ storeId }: ReceiptRow): readonly string[] => [storeId]

/** The order type of a receipt, if any, as an index key. */
export const orderTypeIn = ({ orderTypeId }: ReceiptRow): readonly string[] => (orderTypeId ? [orderTypeId] : [])

/** Matches all variants unless one is named. */
const matchesItem = (itemId: string, variantId?: string) => (line: Pick<MenuPick, 'itemId' | 'variantId'>) =>
  line.itemId === itemId && (variantId === undefined || line.variantId === variantId)

/** Also finds choices in set menus. */
export function isOnTicket({ tickets }: State, itemId: string, variantId?: string): boolean {
  const matches = matchesItem(itemId, variantId)
  return tickets.some(({ lines }) => lines.some((line) => matches(line) || line.choices?.some(matches)))
}

/** True if an open order for another day contains the item. */
export const isPromised = ({ engagements }: Pick<State, 'engagements'>, itemId: string, variantId?: string): boolean =>
  engagements?.some(({ lines }) => lines.some(matchesItem(itemId, variantId))) ?? false
