import { clone } from './json.ts'
import { listWithPast, type PastRows, type Places, partsOf, type Reading } from './long-list.ts'

/** Finding rows by what is read of them, in a list of years, without reading the list each time. */

interface Index {
  /**
   * Where the rows with each value stand, as a plain number where there is one row. Copies of one list share this map, and each
   * may have grown in its own way.
   */
  places: Map<unknown, number | number[]>
  /** How many rows the index has, and the last of them: a list that changed before that place is read anew. */
  length: number
  last: object | undefined
}

type Rows = readonly object[]
type MemberOf<T> = T extends object ? keyof T & string : never
/** What a row names, each once. */
export type Names<T> = (row: T) => readonly string[]

/** The indexes of each list, by what they read. */
const indexes = new WeakMap<Rows, Map<Reading, Index>>()

function valueIn(row: object | undefined, reading: Reading): unknown {
  if (!row) return undefined
  return typeof reading === 'string' ? (row as Record<string, unknown>)[reading] : reading(row as never)
}

function addPlace({ places }: Index, value: unknown, place: number): void {
  const known = places.get(value)
  if (known === undefined) places.set(value, place)
  else if (typeof known === 'number') {
    if (known !== place) places.set(value, known < place ? [known, place] : [place, known])
  } else if ((known.at(-1) ?? 0) < place) known.push(place)
  else if (!known.includes(place)) {
    // Another copy has grown beyond this place.
    known.push(place)
    known.sort((a, b) => a - b)
  }
}

const NOWHERE: Places = []
const listed = (known: number | Places = NOWHERE): Places => (typeof known === 'number' ? [known] : known)

function indexOf(rows: Rows, reading: Reading): Index {
  const readings = indexes.get(rows) ?? new Map<Reading, Index>()
  const known = readings.get(reading)
  const grown = known && known.length <= rows.length && rows[known.length - 1] === known.last
  if (grown && known.length === rows.length) return known
  const index: Index = { places: grown ? known.places : new Map(), length: rows.length, last: rows.at(-1) }
  for (let place = grown ? known.length : 0; place < rows.length; place++) {
    const value = valueIn(rows[place], reading)
    if (Array.isArray(value)) for (const name of value) addPlace(index, name, place)
    else if (value !== undefined && value !== null) addPlace(index, value, place)
  }
  indexes.set(rows, readings.set(reading, index))
  return index
}

/** Where rows with a value stand: each of them still has to be looked at. */
function placesOf(rows: Rows, reading: Reading, value: unknown): Places {
  const parts = partsOf(rows)
  if (!parts) return listed(indexOf(rows, reading).places.get(value))
  const { past, recent } = parts
  return [...past.find(reading, value), ...placesOf(recent, reading, value).map((place) => past.length + place)]
}

/** Places that a copy has ready, so that the stock movements of a long receipt do not move the whole list again. */
const ROOM = 64

/** A copy of a list that only grows: it goes on with what is known of the original. */
export function copyRows<T extends object>(rows: readonly T[]): T[] {
  const parts = partsOf(rows)
  if (parts) {
    const recent = copyRows(parts.recent as T[])
    return listWithPast(parts.past, () => recent)
  }
  const copy = rows.concat(rows.slice(0, ROOM))
  copy.length = rows.length
  const readings = indexes.get(rows)
  if (readings) indexes.set(copy, new Map(readings))
  return copy
}

/** Indexes rows by these members before the list is copied: copies share the index, and would else each be read anew. */
export function indexBy<T extends object>(rows: readonly T[], ...members: readonly MemberOf<T>[]): void {
  if (!partsOf(rows)) for (const member of members) indexOf(rows, member)
}

/** Finds rows by the index of another list, which has the same ids in the same places. */
export function foundLike<T extends object>(other: Rows, rows: T[]): T[] {
  const index = indexOf(other, 'id')
  indexes.set(rows, new Map([['id', { ...index, last: rows[index.length - 1] }]]))
  return rows
}

/** Takes back what was added to a list since it had so many rows; what it is found by stays as it was. */
export function shrinkRows(rows: object[], length: number): void {
  const parts = partsOf(rows)
  if (parts) shrinkRows(parts.recent, length - parts.past.length)
  if (parts || rows.length <= length) return
  rows.length = length
  const readings = indexes.get(rows) ?? new Map<Reading, Index>()
  for (const [reading, index] of readings) {
    if (index.length > length) readings.set(reading, { ...index, length, last: rows.at(-1) })
  }
}

const STALE = 'The row to change is not in its list: look it up again'

/**
 * The row to write to: a copy in the place of the one that earlier states still hold. One that was edited since it was
 * looked up is no longer there, and what is written to it would be lost.
 */
export function editRow<T extends object>(rows: Array<Readonly<T>>, row: Readonly<T>): T {
  const place = rows.indexOf(row)
  if (place < 0) throw new Error(STALE)
  const copy = clone(row) as T
  rows[place] = copy
  return copy
}

/** Puts a row in the place of another with the same id, and notes what it is found by. */
export function replaceRow<T extends { id: string }>(rows: T[], row: T, next: T): void {
  const parts = partsOf(rows)
  if (parts) {
    const place = placeOf(rows, row.id)
    if (place === undefined || place >= parts.past.length) replaceRow(parts.recent as T[], row, next)
    else rows[place] = next
    return
  }
  const place = listed(indexOf(rows, 'id').places.get(row.id)).find((other) => rows[other] === row)
  if (place === undefined) throw new Error(STALE)
  rows[place] = next
  const readings = indexes.get(rows) ?? new Map<Reading, Index>()
  for (const [reading, index] of readings) {
    if (place >= index.length) continue
    const value = valueIn(rows[place], reading)
    for (const name of Array.isArray(value) ? value : [value]) if (name != null) addPlace(index, name, place)
    // Other copies of the list go on with the index as it was.
    readings.set(reading, { ...index, last: rows[index.length - 1] })
  }
}

/** The rows whose member holds a value, in their order. It pays on lists whose rows stay as they were written. */
export function rowsWith<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  value: string | true,
): T[] {
  if (!rows) return []
  const found: T[] = []
  for (const place of placesOf(rows, member, value)) {
    const row = rows[place]
    if (row && row[member as keyof T] === value) found.push(row)
  }
  return found
}

/** Where the old rows since a day stand, as they were last asked for: a report asks the same for each item. */
const askedSince = new WeakMap<PastRows, { asked: string; places: ReadonlySet<number> }>()

function placesSince(past: PastRows, time: string, day: string): ReadonlySet<number> {
  const asked = `${time} ${day}`
  const known = askedSince.get(past)
  if (known?.asked === asked) return known.places
  const places = new Set(past.between(time, day, '~'))
  askedSince.set(past, { asked, places })
  return places
}

/** The rows whose member holds a value, and that are no older than an instant. */
export function rowsWithSince<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  value: string,
  [time, from]: readonly [member: MemberOf<T>, from: string],
): T[] {
  const isWanted = (row: T) => row[member as keyof T] === value && String(row[time as keyof T]) >= from
  const parts = rows && partsOf(rows)
  if (!parts) return rowsWith(rows, member, value).filter(isWanted)
  const { past, recent } = parts
  const near = placesSince(past, time, from.slice(0, 10))
  const before = near.size ? past.find(member, value).filter((place) => near.has(place)) : []
  const found = before.map((place) => past.at(place) as T).filter(isWanted)
  return found.concat(rowsWithSince(recent as T[], member, value, [time, from]))
}

/** The rows with a value, the newest first, for whoever needs the last few of years. */
export function* newestWith<T extends object>(
  rows: readonly T[],
  reading: MemberOf<T> | ((row: T) => string | null),
  value: string,
): Generator<T> {
  const places = placesOf(rows, reading, value)
  for (let at = places.length - 1; at >= 0; at--) {
    const row = rows[places[at] as number]
    if (row && valueIn(row, reading) === value) yield row
  }
}

/** The first row that names a value, of years of them that do. */
export function firstNaming<T extends object>(
  rows: readonly T[] | undefined,
  names: Names<T>,
  value: string,
  accepts: (row: T) => boolean = () => true,
): T | undefined {
  if (!rows) return undefined
  for (const place of placesOf(rows, names, value)) {
    const row = rows[place]
    if (row && names(row).includes(value) && accepts(row)) return row
  }
  return undefined
}

/** The rows that name a value among others, in their order. */
export function rowsNaming<T extends object>(rows: readonly T[] | undefined, names: Names<T>, value: string): T[] {
  if (!rows) return []
  const found = placesOf(rows, names, value).map((place) => rows[place])
  return found.filter((row): row is T => row !== undefined && names(row).includes(value))
}

const placeOf = (rows: ReadonlyArray<{ id: string }>, id: string): number | undefined =>
  placesOf(rows, 'id', id).find((place) => rows[place]?.id === id)

/** `findById` for long lists, and for those that a screen asks hundreds of times in one render. */
export function rowById<T extends { id: string }>(rows: readonly T[] | undefined, id: unknown): T | undefined {
  if (!rows || typeof id !== 'string') return undefined
  const place = placeOf(rows, id)
  return place === undefined ? undefined : rows[place]
}

/** Some rows of a list in the order in which they stand there, each once. */
export function inOrder<T extends { id: string }>(rows: readonly T[], found: Iterable<T>): T[] {
  const each = new Map(Array.from(found, (row) => [row.id, row]))
  const placed = [...each.values()].map((row) => [placeOf(rows, row.id) ?? 0, row] as const)
  return placed.sort(([one], [other]) => one - other).map(([, row]) => row)
}

/** Where the rows stand of which a reading gives one of the values asked for, in their order. */
export function placesWhere<T extends object, Value>(
  rows: readonly T[],
  reading: (row: T) => Value | null,
  accepts: (value: Value) => boolean,
): number[] {
  const found: number[] = []
  const parts = partsOf(rows)
  if (parts) {
    const { past, recent } = parts
    for (const [value, places] of past.values(reading)) {
      if (accepts(value as Value)) for (const place of places) found.push(place)
    }
    found.sort((a, b) => a - b)
    for (const place of placesWhere(recent as T[], reading, accepts)) found.push(past.length + place)
    return found
  }
  for (const [value, places] of indexOf(rows, reading).places) {
    if (!accepts(value as Value)) continue
    for (const place of listed(places)) if (valueIn(rows[place], reading) === value) found.push(place)
  }
  return found.sort((a, b) => a - b)
}

export function rowsWhere<T extends object, Value>(
  rows: readonly T[] | undefined,
  reading: (row: T) => Value | null,
  accepts: (value: Value) => boolean,
): T[] {
  return rows ? placesWhere(rows, reading, accepts).map((place) => rows[place] as T) : []
}

/** What a reading gives of any row, without going through the rows of years. */
export function valuesOf<T extends object, Value>(
  rows: readonly T[] | undefined,
  reading: (row: T) => Value | null,
): Set<Value> {
  const parts = rows && partsOf(rows)
  if (!parts) return new Set(rowsWhere(rows, reading, () => true).map((row) => reading(row) as Value))
  const found = valuesOf(parts.recent as T[], reading)
  for (const [value, places] of parts.past.values(reading)) if (places.length) found.add(value as Value)
  return found
}

/** Every day that a row may be of, by the member that holds its time. */
const dayReadings = new Map<string, (row: object) => string>()

function dayOf(member: string): (row: object) => string {
  const known =
    dayReadings.get(member) ?? ((row) => String((row as Record<string, unknown>)[member] ?? '').slice(0, 10))
  dayReadings.set(member, known)
  return known
}

/** Rows whose time lies between two instants, the last one not included. */
export function rowsBetween<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  from: string,
  to = '~',
): T[] {
  if (!rows) return []
  const parts = partsOf(rows)
  const [first, last] = [from.slice(0, 10), to.slice(0, 10)]
  const near = parts
    ? [
        ...parts.past.between(member, first, last).map((place) => parts.past.at(place) as T),
        ...rowsBetween(parts.recent as T[], member, from, to),
      ]
    : rowsWhere(rows, dayOf(member), (day) => day >= first && day <= last)
  return near.filter((row) => String(row[member]) >= from && String(row[member]) < to)
}
