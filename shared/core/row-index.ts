import { findById } from './validate.ts'

const places = new WeakMap<readonly object[], Map<string, number>>()

function placesOf(rows: ReadonlyArray<{ id: string }>): Map<string, number> {
  const known = places.get(rows)
  if (known) return known
  const index = new Map<string, number>()
  for (const [place, { id }] of rows.entries()) if (!index.has(id)) index.set(id, place)
  places.set(rows, index)
  return index
}

/**
 * `findById` for long lists that a screen asks hundreds of times in one render. The list may have changed in place
 * since it was indexed, so a place only counts while its row still has the id.
 */
export function rowById<T extends { id: string }>(rows: readonly T[] | undefined, id: string): T | undefined {
  if (!rows) return undefined
  const row = rows[placesOf(rows).get(id) ?? -1]
  return row?.id === id ? row : findById(rows, id)
}
