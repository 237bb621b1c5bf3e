/*
 * Keeps the units with serial numbers in `state.serials`, where each row has its item, a status, a
 * shop and a history of events. Numbers from a document are parsed first and then added as units
 * in stock; the lookups and the summary read the same list. Counts in `state.history.serials` also
 * mark an item as tracked, and the summary starts from them.
 */
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { assertEach, assertString } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { SerialEvent, SerialStatus, SerialSummary, SerialUnit } from './document-rows.ts'

/** Goods with a serial number for each unit, so that no unit is sold twice. */

/** @public */
export const SERIAL_STATUSES: readonly SerialStatus[] = ['in_stock', 'sold', 'returned']
export const MAX_SERIAL = 60

export function serialRows(state: State): readonly SerialUnit[] {
  return state.serials ?? []
}

/**
 * Compares the text exactly, so a number must be trimmed as in `parseSerials` to be found.
 */
export function findSerial(state: State, itemId: string, serial: string): SerialUnit | null {
  return rowsWith(state.serials, 'itemId', itemId).find((row) => row.serial === serial) ?? null
}

/** True if the item has had a unit with a serial number: then all further units need one. */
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
  // A null variant matches only units without one, not those of every variant.
  return rowsWith(state.serials, 'itemId', itemId).filter(
    (row) => row.status === 'in_stock' && row.storeId === storeId && row.variantId === variantId,
  )
}

/** Trims the numbers, and refuses duplicates. */
export function parseSerials(value: unknown, path: string, min = 0): string[] {
  const texts = assertEach(value, path, { min }, (entry, entryPath) => {
    // Checked again after trimming: three spaces pass the first check but are empty after it, and
    // the limit of 60 applies to the trimmed text.
    const text = assertString(entry, entryPath, { min: 1 }).trim()
    return assertString(text, entryPath, { min: 1, max: MAX_SERIAL })
  })
  if (new Set(texts).size < texts.length) fail('SERIAL_DUPLICATE', `${path}: a serial number is listed twice`)
  return texts
}

/**
 * Parses the serial numbers of a document line: one for each unit. Only an item that isn't tracked by them may have
 * none.
 */
export function lineSerials(state: State, item: Item, value: unknown, quantity: number, path: string): string[] {
  // A quantity such as 2.5 counts as 0 units: it needs no numbers, and a list with some is
  // refused.
  const units = Number.isInteger(quantity) ? quantity : 0
  if (value == null) {
    if (units > 0 && serialTracked(state, item.id)) {
      fail('SERIALS_REQUIRED', `${path}: "${item.name}" is tracked by serial number, list one per unit`)
    }
    return []
  }
  const serials = parseSerials(value, `${path}.serials`)
  // An empty list isn't the same as none: for 3 units it is refused here, even if the item isn't
  // tracked.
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

/** Adds units with serial numbers to the stock. */
export function serialsIn(state: State, { item, variantId, storeId, serials, ref, kind, at }: SerialEntry): void {
  if (!serials.length) return
  state.serials ??= []
  // Holds sold and returned units too, so their numbers stay taken. The set isn't updated in the
  // loop, so `serials` must be free of duplicates, as `parseSerials` ensures.
  const existing = new Set(rowsWith(state.serials, 'itemId', item.id).map((row) => row.serial))
  for (const serial of serials) {
    if (existing.has(serial)) fail('SERIAL_DUPLICATE', `"${serial}" of "${item.name}" is already recorded`)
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

/** Counts the units by item, shop and status. */
export function serialSummary(state: State, storeId: string | null = null): SerialSummary[] {
  const groups = new Map<string, SerialSummary>()
  const groupKey = (row: Pick<SerialSummary, 'itemId' | 'variantId' | 'storeId'>) =>
    JSON.stringify([row.itemId, row.variantId, row.storeId])
  for (const row of state.history?.serials ?? []) {
    // Copied, because the loop below raises the counts and would otherwise change the state. A
    // past count of 3 sold and one sold unit give 4.
    if (storeId === null || row.storeId === storeId) groups.set(groupKey(row), { ...row, serials: [] })
  }
  for (const row of serialRows(state)) {
    if (storeId !== null && row.storeId !== storeId) continue
    const { itemId, variantId } = row
    const key = groupKey(row)
    const emptyGroup = { itemId, variantId, storeId: row.storeId, in_stock: 0, sold: 0, returned: 0, serials: [] }
    const group = groups.get(key) ?? emptyGroup
    groups.set(key, group)
    // Each status is also the name of a count in the group.
    group[row.status] += 1
    if (row.status === 'in_stock') group.serials.push(row.serial)
  }
  return [...groups.values()]
}
