import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/**
 * All reports of a day call an item or a payment method by its current name, or by that of its last sale if it was
 * deleted. Only voids, comps and losses keep the name on the receipt: renaming an item must not make it look as if
 * another dish had been voided.
 */

interface Named {
  id: string
  name: string
}

export const currentName = (rows: readonly Named[] | undefined, id: string, soldName: string | undefined): string =>
  (rows && rowById(rows, id)?.name) || soldName || id

type Paid = Partial<PaymentRow> & Pick<PaymentRow, 'methodId'>

export const currentMethod = (rows: readonly Named[], { methodId, name, type }: Paid) => {
  return { methodId, name: currentName(rows, methodId, name), type: type || 'other' }
}

export type CurrentMethod = ReturnType<typeof currentMethod>

/** Renames the rows of a report, which are keyed by id. */
export function applyCurrentNames(rows: ReadonlyMap<string, { name: string }>, current: readonly Named[]): void {
  for (const { id, name } of current) {
    const row = rows.get(id)
    if (row && name) row.name = name
  }
}

interface Sold {
  itemId: string
  name?: string
  variantId?: string | null
  variantName?: string | null
}

export const dishNamesAtSale = ({ itemId, name, variantName }: Sold) => ({
  name: name || itemId,
  variantName: variantName || null,
})

export function currentDishNames(
  state: Pick<State, 'items'>,
  line: Sold,
): { name: string; variantName: string | null } {
  const item = rowById(state.items, line.itemId)
  return {
    name: item?.name || line.name || line.itemId,
    variantName: findById(item?.variants, line.variantId)?.name || line.variantName || null,
  }
}
