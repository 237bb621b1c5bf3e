import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { assertEach, assertString } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { SerialEvent, SerialStatus, SerialSummary, SerialUnit } from './document-rows.ts'

/** Goods of which each unit has a number of its own, so that no unit is ever in two hands. */

/** @public */
export const SERIAL_STATUSES: readonly SerialStatus[] = ['in_stock', 'sold', 'returned']
export const MAX_SERIAL = 60

export function serialRows(state: State): readonly SerialUnit[] {
  return state.serials ?? []
}

export function findSerial(state: State, itemId: string, serial: string): SerialUnit | null {
  return rowsWith(state.serials, 'itemId', itemId).find((row) => row.serial === serial) ?? null
}

/** From its first numbered unit on, an item is received by number only. */
export function serialTracked(state: State, itemId: string): boolean {
  if (rowsWith(state.serials, 'itemId', itemId).length) return true
  return state.history?.serials?.some((row) => row.itemId === itemId) ?? false
}

/** @public */
export function serialsInStock(
  state: State,
  itemId: string,
  storeId: string,
  variantId: string | null = null,
): SerialUnit[] {
  return rowsWith(state.serials, 'itemId', itemId).filter(
    (row) => row.status === 'in_stock' && row.storeId === storeId && row.variantId === variantId,
  )
}

/** The numbers of a list, trimmed, each once. */
export function serialTexts(value: unknown, path: string, min = 0): string[] {
  const texts = assertEach(value, path, { min }, (entry, at) => {
    const text = assertString(entry, at, { min: 1 }).trim()
    return assertString(text, at, { min: 1, max: MAX_SERIAL })
  })
  if (new Set(texts).size < texts.length) fail('SERIAL_DUPLICATE', `${path}: a serial number is listed twice`)
  return texts
}

/** The numbers of one document line: one for each unit, or none where an item has none. */
export function lineSerials(state: State, item: Item, value: unknown, quantity: number, path: string): string[] {
  const units = Number.isInteger(quantity) ? quantity : 0
  if (value == null) {
    if (units > 0 && serialTracked(state, item.id)) {
      fail('SERIALS_REQUIRED', `${path}: "${item.name}" is tracked by serial number, list one per unit`)
    }
    return []
  }
  const serials = serialTexts(value, `${path}.serials`)
  if (serials.length !== units) {
    fail('SERIAL_COUNT_MISMATCH', `${path}: ${serials.length} serial numbers for ${units} units`)
  }
  return serials
}

interface SerialEntry {
  item: Item
  variantId: string | null
  storeId: string
  serials: readonly string[]
  ref: string
  kind: SerialEvent['kind'] & ('received' | 'produced')
  at: string
}

/** Units that enter stock, each known from then on by its number. */
export function serialsIn(state: State, { item, variantId, storeId, serials, ref, kind, at }: SerialEntry): void {
  if (!serials.length) return
  state.serials ??= []
  const known = new Set(rowsWith(state.serials, 'itemId', item.id).map((row) => row.serial))
  for (const serial of serials) {
    if (known.has(serial)) fail('SERIAL_DUPLICATE', `"${serial}" of "${item.name}" is already recorded`)
    state.serials.push({
      id: `${item.id}:${serial}`,
      itemId: item.id,
      variantId,
      serial,
      storeId,
      status: 'in_stock',
      receivedBy: ref,
      saleId: null,
      refundId: null,
      events: [{ kind, ref, storeId, at }],
    })
  }
}

/** How many units of each item stand, were sold or were returned in each shop. */
export function serialSummary(state: State, storeId: string | null = null): SerialSummary[] {
  const groups = new Map<string, SerialSummary>()
  const keyOf = (row: Pick<SerialSummary, 'itemId' | 'variantId' | 'storeId'>) =>
    JSON.stringify([row.itemId, row.variantId, row.storeId])
  for (const row of state.history?.serials ?? []) {
    if (storeId === null || row.storeId === storeId) groups.set(keyOf(row), { ...row, serials: [] })
  }
  for (const row of serialRows(state)) {
    if (storeId !== null && row.storeId !== storeId) continue
    const { itemId, variantId } = row
    const key = keyOf(row)
    const fresh = { itemId, variantId, storeId: row.storeId, in_stock: 0, sold: 0, returned: 0, serials: [] }
    const group = groups.get(key) ?? fresh
    groups.set(key, group)
    group[row.status] += 1
    if (row.status === 'in_stock') group.serials.push(row.serial)
  }
  return [...groups.values()]
}
