import type { ReceiptRow } from './receipt-rows.ts'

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
