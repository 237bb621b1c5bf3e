import { clone } from './json.ts'

/** Finding rows by what one of their members holds, in a list of years, without reading the list each time. */

interface Index {
  /** Where the rows with each value stand. Copies of one list share it, and each may have grown in its own way. */
  places: Map<unknown, number[]>
  /** How many rows are in it, and the last of them: a list that changed before that place is read anew. */
  length: number
  last: object | undefined
}

type Rows = readonly object[]
type MemberOf<T> = T extends object ? keyof T & string : never

/** The indexes of each list, by member. */
const indexes = new WeakMap<Rows, Map<string, Index>>()

const valueAt = (rows: Rows, place: number, member: string): unknown =>
  (rows[place] as Record<string, unknown> | undefined)?.[member]

function addPlace({ places }: Index, value: unknown, place: number): void {
  const known = places.get(value)
  if (!known) places.set(value, [place])
  else if ((known.at(-1) ?? 0) < place) known.push(place)
  else if (!known.includes(place)) {
    // Another copy has grown beyond this place.
    known.push(place)
    known.sort((one, other) => one - other)
  }
}

function indexOf(rows: Rows, member: string): Index {
  const members = indexes.get(rows) ?? new Map<string, Index>()
  const known = members.get(member)
  const grown = known && known.length <= rows.length && rows[known.length - 1] === known.last
  if (grown && known.length === rows.length) return known
  const index: Index = { places: grown ? known.places : new Map(), length: rows.length, last: rows.at(-1) }
  for (let place = grown ? known.length : 0; place < rows.length; place++) {
    const value = valueAt(rows, place, member)
    if (value !== undefined && value !== null) addPlace(index, value, place)
  }
  indexes.set(rows, members.set(member, index))
  return index
}

/** Places that a copy has ready, so that the stock movements of a long receipt do not move the whole list again. */
const ROOM = 64

/** A copy of a list that only grows: it goes on with what is known of the original. */
export function copyRows<T extends object>(rows: readonly T[]): T[] {
  const copy = rows.concat(rows.slice(0, ROOM))
  copy.length = rows.length
  const members = indexes.get(rows)
  if (members) indexes.set(copy, new Map(members))
  return copy
}

/** The row to write to: a copy in the place of the one that earlier states still hold. */
export function editRow<T extends object>(rows: Array<Readonly<T>>, row: Readonly<T>): T {
  const copy = clone(row) as T
  rows[rows.indexOf(row)] = copy
  return copy
}

/** The rows whose member holds a value, in their order. It pays on lists whose rows stay as they were written. */
export function rowsWith<T extends object>(rows: readonly T[] | undefined, member: MemberOf<T>, value: string): T[] {
  if (!rows) return []
  const places = indexOf(rows, member).places.get(value) ?? []
  return places.filter((place) => valueAt(rows, place, member) === value).map((place) => rows[place] as T)
}

/** `findById` for long lists, and for those that a screen asks hundreds of times in one render. */
export function rowById<T extends { id: string }>(rows: readonly T[] | undefined, id: unknown): T | undefined {
  if (!rows || typeof id !== 'string') return undefined
  const places = indexOf(rows, 'id').places.get(id)
  const place = places?.find((other) => rows[other]?.id === id)
  return place === undefined ? undefined : rows[place]
}
