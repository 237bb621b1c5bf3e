import type { SaleRow } from '../../receipts/rows.ts'
import type { BasketLine } from '../../sale/rows.ts'

/** The lines of a receipt as a station reads an order; of a set menu, the dishes that its guest chose. */
export const saleDishes = (sale: SaleRow): BasketLine[] =>
  sale.lines.map(({ itemId, quantity, variantId, unitId, modifierIds, note, menu }) => ({
    itemId,
    quantity,
    variantId,
    ...(unitId && { unitId }),
    modifierIds,
    note,
    ...(menu && {
      choices: menu.parts.map((part) => ({
        stepId: part.stepId,
        itemId: part.itemId,
        variantId: part.variantId,
        modifierIds: part.modifierIds,
        // Frozen for the whole line.
        quantity: part.quantity / quantity,
      })),
    }),
  }))
