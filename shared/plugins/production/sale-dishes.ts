import type { SaleRow } from '../../receipts/rows.ts'
import type { BasketLine } from '../../sale/rows.ts'

/** Turns the lines of a receipt back into order lines. Set menus get the dishes that the guest chose. */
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
        // Receipts store it for the whole line.
        quantity: part.quantity / quantity,
      })),
    }),
  }))
