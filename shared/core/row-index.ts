import { clone } from './json.ts'
import { type IndexKey, listWithPast, longListParts, type PastRows, type Places } from './long-list.ts'

/** Indexes over lists that hold years of rows, so that a few rows are found without reading the whole list. */

interface Index {
  /**
   * Places of the rows by value, a plain number if there is one. Copies of a list share this map, and each may have
   * grown in its own way.
   */
  places: Map<unknown, number | number[]>
  /** Number of indexed rows, and the last one: if another row stands there, the list is indexed anew. */
  length: number
  last: object | undefined
}

type Rows = readonly object[]
type MemberOf<T> = T extends object ? keyof T & string : never
/** Returns the distinct ids that a row refers to, such as the accounts that a receipt charges. */
export type Names<T> = (row: T) => readonly string[]

/** Indexes of each list, by their key. */
const indexes = new WeakMap<Rows, Map<IndexKey, Index>>()
/** The growing list that each frozen copy was made of. */
const sources = new WeakMap<Rows, Rows>()

function valueIn(row: object | undefined, key: IndexKey): unknown {
  if (!row) return undefined
  return typeof key === 'string' ? (row as Record<string, unknown>)[key] : key(row as never)
}

function addPlace({ places }: Index, value: unknown, place: number): void {
  const stored = places.get(value)
  if (stored === undefined) places.set(value, place)
  else if (typeof stored === 'number') {
    if (stored !== place) places.set(value, stored < place ? [stored, place] : [place, stored])
  } else if ((stored.at(-1) ?? 0) < place) stored.push(place)
  else if (!stored.includes(place)) {
    // Another copy has grown beyond this place.
    stored.push(place)
    stored.sort((a, b) => a - b)
  }
}

const NOWHERE: Places = []
const toPlaces = (stored: number | Places = NOWHERE): Places => (typeof stored === 'number' ? [stored] : stored)

function indexFor(rows: Rows, key: IndexKey): Index {
  const indexesByKey = indexes.get(rows) ?? new Map<IndexKey, Index>()
  const previous = indexesByKey.get(key)
  const canContinue = previous && previous.length <= rows.length && rows[previous.length - 1] === previous.last
  if (canContinue && previous.length === rows.length) return previous
  const index: Index = { places: canContinue ? previous.places : new Map(), length: rows.length, last: rows.at(-1) }
  for (let place = canContinue ? previous.length : 0; place < rows.length; place++) {
    const value = valueIn(rows[place], key)
    if (Array.isArray(value)) for (const id of value) addPlace(index, id, place)
    else if (value !== undefined && value !== null) addPlace(index, value, place)
  }
  indexes.set(rows, indexesByKey.set(key, index))
  const source = sources.get(rows)
  const sourceIndexes = (source && indexes.get(source)) ?? new Map<IndexKey, Index>()
  if (source && !sourceIndexes.has(key)) indexes.set(source, sourceIndexes.set(key, index))
  return index
}

/** Candidates: the caller still has to check each row, which may have changed. */
function placesOf(rows: Rows, key: IndexKey, value: unknown): Places {
  const parts = longListParts(rows)
  if (!parts) return toPlaces(indexFor(rows, key).places.get(value))
  const { past, recent } = parts
  return [...past.find(key, value), ...placesOf(recent, key, value).map((place) => past.length + place)]
}

/** Spare capacity of a copy, so that adding the stock movements of a long receipt doesn't reallocate the list. */
const SPARE_PLACES = 64

/** Copies a list that only grows, together with its indexes. */
export function copyRows<T extends object>(rows: readonly T[]): T[] {
  const parts = longListParts(rows)
  if (parts) {
    const recent = copyRows(parts.recent as T[])
    return listWithPast(parts.past, () => recent)
  }
  const copy = rows.concat(rows.slice(0, SPARE_PLACES))
  copy.length = rows.length
  const indexesByKey = indexes.get(rows)
  if (indexesByKey) indexes.set(copy, new Map(indexesByKey))
  return copy
}

/**
 * Copies a list that only grows, as it is now. Indexes that are built for the copy also serve later ones: each report
 * makes a copy.
 */
export function freezeRows<T extends object>(rows: readonly T[]): T[] {
  const copy = copyRows(rows)
  sources.set(longListParts(copy)?.recent ?? copy, longListParts(rows)?.recent ?? rows)
  return copy
}

/** Builds indexes before the list is copied: copies share them, and would otherwise each build their own. */
export function indexBy<T extends object>(rows: readonly T[], ...members: readonly MemberOf<T>[]): void {
  if (!longListParts(rows)) for (const member of members) indexFor(rows, member)
}

/** Reuses the id index of another list that has the same ids in the same places. */
export function shareIdIndex<T extends object>(indexed: Rows, rows: T[]): T[] {
  const index = indexFor(indexed, 'id')
  indexes.set(rows, new Map([['id', { ...index, last: rows[index.length - 1] }]]))
  return rows
}

/** Cuts a list back to an earlier length and keeps its indexes. */
export function shrinkRows(rows: object[], length: number): void {
  const parts = longListParts(rows)
  if (parts) shrinkRows(parts.recent, length - parts.past.length)
  if (parts || rows.length <= length) return
  rows.length = length
  const indexesByKey = indexes.get(rows) ?? new Map<IndexKey, Index>()
  for (const [key, index] of indexesByKey) {
    if (index.length > length) indexesByKey.set(key, { ...index, length, last: rows.at(-1) })
  }
}

const STALE_ROW = 'The row to change is not in its list: look it up again'

/**
 * Returns a writable copy in the place of `row`, which earlier states still hold. Throws if the row was edited since it
 * was looked up: changes to it would be lost.
 */
export function editRow<T extends object>(rows: Array<Readonly<T>>, row: Readonly<T>): T {
  const place = rows.indexOf(row)
  if (place < 0) throw new Error(STALE_ROW)
  const copy = clone(row) as T
  rows[place] = copy
  return copy
}

/** Replaces a row by another with the same id and updates the indexes. */
export function replaceRow<T extends { id: string }>(rows: T[], row: T, next: T): void {
  const parts = longListParts(rows)
  if (parts) {
    const place = placeOf(rows, row.id)
    if (place === undefined || place >= parts.past.length) replaceRow(parts.recent as T[], row, next)
    else rows[place] = next
    return
  }
  const place = toPlaces(indexFor(rows, 'id').places.get(row.id)).find((candidate) => rows[candidate] === row)
  if (place === undefined) throw new Error(STALE_ROW)
  rows[place] = next
  const indexesByKey = indexes.get(rows) ?? new Map<IndexKey, Index>()
  for (const [key, index] of indexesByKey) {
    if (place >= index.length) continue
    const value = valueIn(rows[place], key)
    for (const single of Array.isArray(value) ? value : [value]) if (single != null) addPlace(index, single, place)
    // Copies of the list keep the index as it was.
    indexesByKey.set(key, { ...index, last: rows[index.length - 1] })
  }
}

/** Rows whose member equals a value, in list order. Meant for lists whose rows are seldom edited. */
export function rowsWith<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  value: string | true,
): T[] {
  if (!rows) return []
  const matches: T[] = []
  for (const place of placesOf(rows, member, value)) {
    const row = rows[place]
    if (row && row[member as keyof T] === value) matches.push(row)
  }
  return matches
}

/** Last answer by list: a report asks the same for each item. */
const lastFirstPlace = new WeakMap<PastRows, { asked: string; place: number }>()

/** Rows that came late stand after it, and no row before it is as new. */
function firstPlaceSince(past: PastRows, timeMember: string, from: string): number {
  if (!from) return 0
  const asked = `${timeMember} ${from.slice(0, 10)}`
  const previous = lastFirstPlace.get(past)
  if (previous?.asked === asked) return previous.place
  const place = past.firstSince(timeMember, from.slice(0, 10))
  lastFirstPlace.set(past, { asked, place })
  return place
}

/**
 * Rows no older than `from`, in list order. Each old row is read when it is reached. For years of rows, since
 * `eachBetween` first looks up the places of all of them.
 */
export function* eachSince<T extends object>(rows: readonly T[], member: MemberOf<T>, from: string): Generator<T> {
  const { past, recent = rows } = longListParts(rows) ?? {}
  const isSince = (row: T) => String(row[member]) >= from
  for (let place = past ? firstPlaceSince(past, member, from) : 0; place < (past?.length ?? 0); place++) {
    const row = past?.at(place) as T
    if (isSince(row)) yield row
  }
  for (const row of recent as readonly T[]) if (isSince(row)) yield row
}

/** Like `rowsWith`, for rows no older than `from`. Each old row is read when it is reached. */
export function* eachWithSince<T extends object>(
  rows: readonly T[],
  member: MemberOf<T>,
  value: string,
  [timeMember, from]: readonly [member: MemberOf<T>, from: string],
): Generator<T> {
  const { past, recent = rows } = longListParts(rows) ?? {}
  const isSince = (row: T) => String(row[timeMember]) >= from
  const firstPlace = past ? firstPlaceSince(past, timeMember, from) : 0
  for (const place of past?.find(member, value) ?? []) {
    if (place < firstPlace) continue
    const row = past?.at(place) as T
    if (row[member] === value && isSince(row)) yield row
  }
  yield* rowsWith(recent as T[], member, value).filter(isSince)
}

/** The same rows, all at once. */
export const rowsWithSince = <T extends object>(...search: Parameters<typeof eachWithSince<T>>): T[] => [
  ...eachWithSince(...search),
]

/** Rows with a value, newest first, for callers that stop after a few. */
export function* newestWith<T extends object>(
  rows: readonly T[],
  key: MemberOf<T> | ((row: T) => string | null),
  value: string,
): Generator<T> {
  const places = placesOf(rows, key, value)
  for (let index = places.length - 1; index >= 0; index--) {
    const row = rows[places[index] as number]
    if (row && valueIn(row, key) === value) yield row
  }
}

/** First accepted row that refers to this id. */
export function firstNaming<T extends object>(
  rows: readonly T[] | undefined,
  idsOf: Names<T>,
  id: string,
  accepts: (row: T) => boolean = () => true,
): T | undefined {
  if (!rows) return undefined
  for (const place of placesOf(rows, idsOf, id)) {
    const row = rows[place]
    if (row && idsOf(row).includes(id) && accepts(row)) return row
  }
  return undefined
}

/** Rows that refer to this id, in list order. */
export function rowsNaming<T extends object>(rows: readonly T[] | undefined, idsOf: Names<T>, id: string): T[] {
  if (!rows) return []
  const candidates = placesOf(rows, idsOf, id).map((place) => rows[place])
  return candidates.filter((row): row is T => row !== undefined && idsOf(row).includes(id))
}

function placeOf(rows: ReadonlyArray<{ id: string }>, id: string): number | undefined {
  const isWanted = (place: number) => rows[place]?.id === id
  const parts = longListParts(rows)
  if (!parts) return placesOf(rows, 'id', id).find(isWanted)
  const { past, recent } = parts
  const recentPlace = placeOf(recent as Array<{ id: string }>, id)
  // Old rows come last, since each search among them is a query.
  return recentPlace === undefined ? past.find('id', id).find(isWanted) : past.length + recentPlace
}

/** Indexed `findById`, for long lists and for lookups that one render repeats hundreds of times. */
export function rowById<T extends { id: string }>(rows: readonly T[] | undefined, id: unknown): T | undefined {
  if (!rows || typeof id !== 'string') return undefined
  const place = placeOf(rows, id)
  return place === undefined ? undefined : rows[place]
}

/** Sorts some rows of a list by their place in it, without duplicates. */
export function inListOrder<T extends { id: string }>(rows: readonly T[], selected: Iterable<T>): T[] {
  const selectedById = new Map(Array.from(selected, (row) => [row.id, row]))
  const placed = [...selectedById.values()].map((row) => [placeOf(rows, row.id) ?? 0, row] as const)
  return placed.sort(([a], [b]) => a - b).map(([, row]) => row)
}

/** Places of the rows whose value is accepted, ascending. */
export function placesWhere<T extends object, Value>(
  rows: readonly T[],
  key: (row: T) => Value | null,
  accepts: (value: Value) => boolean,
): number[] {
  const matches: number[] = []
  const parts = longListParts(rows)
  if (parts) {
    const { past, recent } = parts
    for (const [value, places] of past.values(key)) {
      if (accepts(value as Value)) for (const place of places) matches.push(place)
    }
    matches.sort((a, b) => a - b)
    for (const place of placesWhere(recent as T[], key, accepts)) matches.push(past.length + place)
    return matches
  }
  for (const [value, places] of indexFor(rows, key).places) {
    if (!accepts(value as Value)) continue
    for (const place of toPlaces(places)) if (valueIn(rows[place], key) === value) matches.push(place)
  }
  return matches.sort((a, b) => a - b)
}

/** Each old row is read when it is reached. */
export function* eachWhere<T extends object, Value>(
  rows: readonly T[],
  key: (row: T) => Value | null,
  accepts: (value: Value) => boolean,
): Generator<T> {
  for (const place of placesWhere(rows, key, accepts)) yield rows[place] as T
}

export function rowsWhere<T extends object, Value>(
  rows: readonly T[] | undefined,
  key: (row: T) => Value | null,
  accepts: (value: Value) => boolean,
): T[] {
  return rows ? placesWhere(rows, key, accepts).map((place) => rows[place] as T) : []
}

/** Answered from the index, without reading old rows. */
export function valuesOf<T extends object, Value>(
  rows: readonly T[] | undefined,
  key: (row: T) => Value | null,
): Set<Value> {
  const parts = rows && longListParts(rows)
  if (!parts) return new Set(rowsWhere(rows, key, () => true).map((row) => key(row) as Value))
  const values = valuesOf(parts.recent as T[], key)
  for (const [value, places] of parts.past.values(key)) if (places.length) values.add(value as Value)
  return values
}

/** Index keys must be constants: one function per member that holds a time. */
const dayKeys = new Map<string, (row: object) => string>()

function dayKey(member: string): (row: object) => string {
  const key = dayKeys.get(member) ?? ((row) => String((row as Record<string, unknown>)[member] ?? '').slice(0, 10))
  dayKeys.set(member, key)
  return key
}

/**
 * Rows from `from` up to `to`, which is excluded. Each old row is read when it is reached, so that years of them are
 * never in memory at once.
 */
export function* eachBetween<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  from: string,
  to = '~',
): Generator<T> {
  if (!rows) return
  const { past, recent = rows } = longListParts(rows) ?? {}
  const [first, last] = [from.slice(0, 10), to.slice(0, 10)]
  const isBetween = (row: T) => String(row[member]) >= from && String(row[member]) < to
  for (const place of past?.between(member, first, last) ?? []) {
    const row = past?.at(place) as T
    if (isBetween(row)) yield row
  }
  for (const row of rowsWhere(recent as T[], dayKey(member), (day) => day >= first && day <= last))
    if (isBetween(row)) yield row
}

/** Rows from `from` up to `to`, which is excluded. */
export function rowsBetween<T extends object>(
  rows: readonly T[] | undefined,
  member: MemberOf<T>,
  from: string,
  to?: string,
): T[] {
  return [...eachBetween(rows, member, from, to)]
}
