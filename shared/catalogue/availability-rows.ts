import { isEqualJson } from '../core/json.ts'
import { finiteOr0 } from '../core/validate.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { AvailabilityRow, State } from '../state/model.ts'

/** The item in a store that is paused or counted, or one of its variants. */
export interface Target {
  storeId: string
  itemId: string
  variantId: string | null
}

/** Keeps the stamp of a removed count, so that an older count that arrives later doesn't restore it. */
export interface CountedRow extends AvailabilityRow {
  portionsRemoved?: { at: string; by: string }
  /** Quantity on open tickets when the pause began. */
  ordered?: number
}

/** For people and logs. Find rows by their fields instead: ids may contain colons, so this may be ambiguous. */
export function rowId(storeId: string, itemId: string, variantId: string | null = null): string {
  return `${storeId}:${itemId}:${variantId ?? '*'}`
}

export function availabilityRow(
  state: State,
  storeId: string,
  itemId: string,
  variantId: string | null = null,
): CountedRow | null {
  const isTarget = (row: AvailabilityRow) =>
    row.itemId === itemId && row.storeId === storeId && row.variantId === variantId
  return state.availability?.find(isTarget) ?? null
}

/** The item's own row, then that of the variant. Both limit the sale. */
export function availabilityRowsFor(
  state: State,
  storeId: string,
  itemId: string,
  variantId: string | null,
): CountedRow[] {
  if (!state.availability?.length) return []
  const ids = variantId === null ? [null] : [null, variantId]
  return ids.flatMap((id) => availabilityRow(state, storeId, itemId, id) ?? [])
}

export interface ItemQuantity {
  itemId: string
  variantId: string | null
  quantity: number
}

type SoldLine = Pick<SaleLine, 'itemId' | 'variantId' | 'quantity' | 'baseQuantity' | 'menu'>

/** Quantities of the items on sale lines, in base units. Includes both set menus and their dishes. */
export function soldQuantities(lines: readonly SoldLine[]): ItemQuantity[] {
  return lines
    .flatMap((line) => [{ ...line, quantity: line.baseQuantity ?? line.quantity }, ...(line.menu?.parts ?? [])])
    .filter((goods) => goods.itemId)
    .map(({ itemId, variantId, quantity }) => {
      return { itemId, variantId: variantId ?? null, quantity: finiteOr0(quantity) }
    })
}

/** Sums the quantities that a row counts: an item's own row counts all its variants. */
export function countedQuantity(
  row: Pick<Target, 'itemId' | 'variantId'>,
  quantities: readonly ItemQuantity[],
): number {
  return quantities.reduce((total, goods) => {
    const isCounted = goods.itemId === row.itemId && (row.variantId === null || goods.variantId === row.variantId)
    return isCounted ? total + goods.quantity : total
  }, 0)
}

interface AvailabilityChange extends Target {
  id: string
  /** Null if the row was removed. */
  row: AvailabilityRow | null
}

/** Compares two states, to pass changes on to other devices. @public */
export function availabilityChanges(earlier: State, later: State): AvailabilityChange[] {
  const rowKey = ({ storeId, itemId, variantId }: Target) => [storeId, itemId, variantId ?? '*'].join(' ')
  const remaining = new Map((earlier.availability ?? []).map((row) => [rowKey(row), row]))
  const changes: AvailabilityChange[] = []
  const addChange = ({ id, storeId, itemId, variantId }: AvailabilityRow, row: AvailabilityRow | null) =>
    changes.push({ id, storeId, itemId, variantId, row })
  for (const row of later.availability ?? []) {
    const previous = remaining.get(rowKey(row))
    remaining.delete(rowKey(row))
    if (!previous || !isEqualJson(previous, row)) addChange(row, row)
  }
  for (const row of remaining.values()) addChange(row, null)
  return changes
}
