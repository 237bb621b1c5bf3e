import { fail } from '../core/errors.ts'
import { isEqualJson } from '../core/json.ts'
import { assertPlainObject, hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'

/**
 * Two people edit one item, each with the copy that their form was opened with. Its command says which rows that copy
 * had, so that those which somebody else added, changed or took away meanwhile stay so.
 */

/** The lists of a change as they were when its form was opened. */
export function knownRows(opened: object, changes: PlainObject): PlainObject {
  const lists = Object.keys(changes).filter((key) => Array.isArray(changes[key]))
  return Object.fromEntries(lists.map((key) => [key, (opened as PlainObject)[key] ?? []]))
}

/** An ingredient has no id of its own; what is no row is its own name. */
function nameOf(row: unknown): string {
  if (!isPlainObject(row)) return JSON.stringify(row)
  return row.id === undefined ? `${row.itemId} ${row.variantId ?? ''}` : `${row.id}`
}

const byName = (rows: readonly unknown[]) => new Map(rows.map((row) => [nameOf(row), row]))

/** What the form changed of a row, over what the row is now. */
function mergeRow(mine: unknown, known: unknown, stored: unknown): unknown {
  if (!isPlainObject(mine) || !isPlainObject(known) || !isPlainObject(stored)) return mine
  const merged: PlainObject = {}
  for (const key of new Set([...Object.keys(stored), ...Object.keys(mine)])) {
    const from = isEqualJson(mine[key], known[key]) ? stored : mine
    if (hasOwn(from, key)) merged[key] = from[key]
  }
  return merged
}

function mergeRows(mine: readonly unknown[], known: readonly unknown[], stored: readonly unknown[]): unknown[] {
  const [knew, now] = [byName(known), byName(stored)]
  const kept = mine.flatMap((row) => {
    const name = nameOf(row)
    if (!knew.has(name)) return [row]
    if (now.has(name)) return [mergeRow(row, knew.get(name), now.get(name))]
    return isEqualJson(row, knew.get(name)) ? [] : [row]
  })
  const own = byName(mine)
  return [...kept, ...stored.filter((row) => !knew.has(nameOf(row)) && !own.has(nameOf(row)))]
}

/** The change with what others did to its lists; refused where somebody deleted the row itself. */
export function withOthersRows(data: PlainObject, existing: PlainObject | undefined, path: string): PlainObject {
  const { known, ...changes } = data
  if (known === undefined) return data
  const lists = assertPlainObject(known, `${path}.known`)
  if (!existing) return fail('DELETED_MEANWHILE', `${path}.id was deleted while it was edited`)
  for (const [key, rows] of Object.entries(lists)) {
    const [mine, stored] = [changes[key], existing[key] ?? []]
    if (!Array.isArray(rows) || !Array.isArray(mine) || !Array.isArray(stored)) continue
    // An empty list often stands for all there are.
    const chooses = mine.length > 0 && stored.length > 0
    if (chooses || [...mine, ...stored].some(isPlainObject)) changes[key] = mergeRows(mine, rows, stored)
  }
  return changes
}
