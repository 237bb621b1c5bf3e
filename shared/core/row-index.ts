/** Finding a row by its id in a list of years, without reading the list each time. */

interface Index {
  places: Map<string, number>
  /** How many rows are in it, and the last of them: a list that changed before that place is read anew. */
  length: number
  last: object | undefined
}

type Rows = ReadonlyArray<{ id: string }>

const indexes = new WeakMap<Rows, Index>()

function indexOf(rows: Rows): Index {
  const known = indexes.get(rows)
  const grown = known && known.length <= rows.length && rows[known.length - 1] === known.last
  const places = grown ? known.places : new Map<string, number>()
  for (let place = grown ? known.length : 0; place < rows.length; place++) {
    const id = rows[place]?.id
    if (id !== undefined && rows[places.get(id) ?? -1]?.id !== id) places.set(id, place)
  }
  const index = { places, length: rows.length, last: rows.at(-1) }
  if (!grown || known.length < rows.length) indexes.set(rows, index)
  return index
}

/** Places that a copy has ready, so that adding a row does not move the whole list again. */
const ROOM = 8

/** A copy of a list that only grows: it goes on with what is known of the original. */
export function copyRows<T extends { id: string }>(rows: readonly T[]): T[] {
  const copy = rows.concat(rows.slice(0, ROOM))
  copy.length = rows.length
  const index = indexes.get(rows)
  if (index) indexes.set(copy, index)
  return copy
}

/** `findById` for long lists, and for those that a screen asks hundreds of times in one render. */
export function rowById<T extends { id: string }>(rows: readonly T[] | undefined, id: unknown): T | undefined {
  if (!rows || typeof id !== 'string') return undefined
  const place = indexOf(rows).places.get(id)
  if (place === undefined) return undefined
  const row = rows[place]
  // Copies of one list share an index, and each may have grown in its own way.
  return row?.id === id ? row : rows.find((other) => other.id === id)
}
