import { fail } from '../core/errors.ts'
import { isEqualJson } from '../core/json.ts'
import { assertPlainObject, hasOwn, isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'

/**
 * Merges lists that two people edit at the same time, such as the variants of an item. A command sends the lists as its
 * form was opened with (`known`), so that rows which others added, changed or removed meanwhile stay so. It also sends
 * the counters, to which only the difference is added.
 */

/** Numbers that sales change too. */
const COUNTERS: readonly string[] = ['points']

/** The changed lists and counters as they were when the form was opened: the `known` of a command. */
export function valuesBeforeEdit(opened: object, changes: PlainObject): PlainObject {
  const keys = Object.keys(changes).filter((key) => Array.isArray(changes[key]) || COUNTERS.includes(key))
  return Object.fromEntries(keys.map((key) => [key, (opened as PlainObject)[key] ?? []]))
}

/** Ingredients have no id, and are identified by item and variant. Plain values are their own key. */
function rowKey(row: unknown): string {
  if (!isPlainObject(row)) return JSON.stringify(row)
  return row.id === undefined ? `${row.itemId} ${row.variantId ?? ''}` : `${row.id}`
}

const rowsByKey = (rows: readonly unknown[]) => new Map(rows.map((row) => [rowKey(row), row]))

/** Applies the changes between `base` and `edited` to the stored row. */
function mergeRow(edited: unknown, base: unknown, stored: unknown): unknown {
  if (!isPlainObject(edited) || !isPlainObject(base) || !isPlainObject(stored)) return edited
  const merged: PlainObject = {}
  for (const key of new Set([...Object.keys(stored), ...Object.keys(edited)])) {
    const source = isEqualJson(edited[key], base[key]) ? stored : edited
    if (hasOwn(source, key)) merged[key] = source[key]
  }
  return merged
}

/** Rows that others removed stay out, unless they were edited here. Rows that others added are added at the end. */
function mergeRows(edited: readonly unknown[], base: readonly unknown[], stored: readonly unknown[]): unknown[] {
  const [baseByKey, storedByKey] = [rowsByKey(base), rowsByKey(stored)]
  const merged = edited.flatMap((row) => {
    const key = rowKey(row)
    if (!baseByKey.has(key)) return [row]
    if (storedByKey.has(key)) return [mergeRow(row, baseByKey.get(key), storedByKey.get(key))]
    return isEqualJson(row, baseByKey.get(key)) ? [] : [row]
  })
  const editedByKey = rowsByKey(edited)
  return [...merged, ...stored.filter((row) => !baseByKey.has(rowKey(row)) && !editedByKey.has(rowKey(row)))]
}

/**
 * Returns a change with its lists and counters merged with the stored ones, and without `known`. Refused if somebody has
 * deleted the row meanwhile. A change without `known` is returned as it is.
 */
export function mergeConcurrentEdits(data: PlainObject, existing: PlainObject | undefined, path: string): PlainObject {
  const { known: base, ...changes } = data
  if (base === undefined) return data
  const baseValues = assertPlainObject(base, `${path}.known`)
  if (!existing) return fail('DELETED_MEANWHILE', `${path}.id was deleted while it was edited`)
  for (const [key, baseValue] of Object.entries(baseValues)) {
    const [edited, stored] = [changes[key], existing[key] ?? []]
    // The stored number is no change: cashiers may send it, and two managers may type the same one.
    if (typeof edited === 'number' && typeof stored === 'number' && typeof baseValue === 'number' && edited !== stored)
      changes[key] = Math.max(0, roundQuantity(stored + edited - baseValue))
    if (!Array.isArray(baseValue) || !Array.isArray(edited) || !Array.isArray(stored)) continue
    // An empty list of ids often means "all": then the edited list replaces the stored one.
    const haveBothEntries = edited.length > 0 && stored.length > 0
    if (haveBothEntries || [...edited, ...stored].some(isPlainObject))
      changes[key] = mergeRows(edited, baseValue, stored)
  }
  return changes
}
