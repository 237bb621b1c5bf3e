import { isEqualJson } from '../core/json.ts'
import { finiteOr0 } from '../core/validate.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { AvailabilityRow, State } from '../state/model.ts'

/** What a pause or a count rules: an item in a store, or one of its variants. */
export interface Target {
  storeId: string
  itemId: string
  variantId: string | null
}

/** A removed count leaves its stamp, so that an older count arriving later does not bring it back. */
export interface CountedRow extends AvailabilityRow {
  portionsRemoved?: { at: string; by: string }
  /** What stood on the tables when its pause began. */
  ordered?: number
}

/** A name for people and logs. Ids may hold colons, so rows are found by their own fields and never by this. */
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

/** The rows that rule a unit sold: the item's own, then its variant's. */
export function rulingRows(state: State, storeId: string, itemId: string, variantId: string | null): CountedRow[] {
  if (!state.availability?.length) return []
  const ids = variantId === null ? [null] : [null, variantId]
  return ids.flatMap((id) => availabilityRow(state, storeId, itemId, id) ?? [])
}

export interface Unit {
  itemId: string
  variantId: string | null
  quantity: number
}

type SoldLine = Pick<SaleLine, 'itemId' | 'variantId' | 'quantity' | 'baseQuantity' | 'menu'>

/** What sale lines took, in base units: each item, and each item picked in a set menu. */
export function receiptUnits(lines: readonly SoldLine[]): Unit[] {
  return lines
    .flatMap((line) => [{ ...line, quantity: line.baseQuantity ?? line.quantity }, ...(line.menu?.parts ?? [])])
    .filter((unit) => unit.itemId)
    .map(({ itemId, variantId, quantity }) => {
      return { itemId, variantId: variantId ?? null, quantity: finiteOr0(quantity) }
    })
}

/** How much of these units a row counts: an item's own row counts every variant. */
export function countedIn(row: Pick<Target, 'itemId' | 'variantId'>, units: readonly Unit[]): number {
  return units.reduce((total, unit) => {
    const counts = unit.itemId === row.itemId && (row.variantId === null || unit.variantId === row.variantId)
    return counts ? total + unit.quantity : total
  }, 0)
}

interface AvailabilityChange extends Target {
  id: string
  /** The row as it now stands; null when it was removed. */
  row: AvailabilityRow | null
}

/**
 * What differs between two states, for whoever passes changes on to other devices.
 * @public
 */
export function availabilityChanges(earlier: State, later: State): AvailabilityChange[] {
  const keyOf = ({ storeId, itemId, variantId }: Target) => [storeId, itemId, variantId ?? '*'].join(' ')
  const left = new Map((earlier.availability ?? []).map((row) => [keyOf(row), row]))
  const changes: AvailabilityChange[] = []
  const report = ({ id, storeId, itemId, variantId }: AvailabilityRow, row: AvailabilityRow | null) =>
    changes.push({ id, storeId, itemId, variantId, row })
  for (const row of later.availability ?? []) {
    const before = left.get(keyOf(row))
    left.delete(keyOf(row))
    if (!before || !isEqualJson(before, row)) report(row, row)
  }
  for (const row of left.values()) report(row, null)
  return changes
}
