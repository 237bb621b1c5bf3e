import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/**
 * One name on all reports of a day: today's. What is gone keeps the one that it was last sold by. Only what somebody took
 * off, gave away or lost keeps the name on its receipt: nobody makes it another dish afterwards.
 */

interface Named {
  id: string
  name: string
}

export const nameToday = (rows: readonly Named[] | undefined, id: string, sold: string | undefined): string =>
  (rows && rowById(rows, id)?.name) || sold || id

type Paid = Partial<PaymentRow> & Pick<PaymentRow, 'methodId'>

/** A payment method, with what it is called today. */
export const methodToday = (rows: readonly Named[], { methodId, name, type }: Paid) => {
  return { methodId, name: nameToday(rows, methodId, name), type: type || 'other' }
}

export type MethodToday = ReturnType<typeof methodToday>

/** The same at once for all rows of a report, by id, which bear the names that they were last sold by. */
export function takeTodaysNames(rows: ReadonlyMap<string, { name: string }>, known: readonly Named[]): void {
  for (const { id, name } of known) {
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

export const dishSold = ({ itemId, name, variantName }: Sold) => ({
  name: name || itemId,
  variantName: variantName || null,
})

export function dishToday(state: Pick<State, 'items'>, line: Sold): { name: string; variantName: string | null } {
  const item = rowById(state.items, line.itemId)
  return {
    name: item?.name || line.name || line.itemId,
    variantName: findById(item?.variants, line.variantId)?.name || line.variantName || null,
  }
}
