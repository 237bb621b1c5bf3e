import { getOrCreate } from '../../shared/core/groups.ts'
import type { IndexKey, Places } from '../../shared/core/long-list.ts'
import type { Lookup } from './looked-for.ts'
import type { Database, Statement } from './shop-file.ts'

/**
 * An index of old rows by their values. The values come from the rules' own functions, and are computed when a row is
 * unloaded, or again if a function's version changes.
 */

export type IndexedRow = Record<string, unknown>

const DAY_KEY = 'day'
/** Members never change their meaning, so they need no version. */
const MEMBER_VERSION = 'member'
/** Stored until all old rows are indexed, so that a start after a power cut begins again. */
const UNFINISHED_VERSION = ''
const ROWS_PER_STEP = 200
const REMOVED_PER_STEP = 2_000

export function readValues(row: IndexedRow, key: IndexKey): string[] {
  const value = typeof key === 'string' ? row[key] : key(row as never)
  return [value].flat().flatMap((single) => (single == null ? [] : [String(single)]))
}

/** If more rows than this contain a text, searching the newest ones finds it soon. */
const MAX_CONTAINING = 20_000

export function readTime(row: IndexedRow, { at }: Lookup): string {
  const time = row[at]
  return typeof time === 'number' ? new Date(time).toISOString() : String(time ?? '')
}

const parsePlaces = (row: Record<string, unknown> | undefined): number[] => JSON.parse(String(row?.places))

export interface OldListOptions {
  name: string
  lookup: Lookup
  initialCount: number
  read: (place: number) => IndexedRow
  inTransaction: (work: () => void) => void
  startReading: () => void
}

export function createRowFinder(
  db: Database,
  { name: list, lookup, initialCount, read, inTransaction, startReading }: OldListOptions,
) {
  let rowCount = initialCount
  const names = new Map<IndexKey, string>([
    ...lookup.members.map((name) => [name, name] as const),
    ...Object.entries(lookup.functions).map(([name, [indexKey]]) => [indexKey, name] as const),
    [(row: IndexedRow) => readTime(row, lookup).slice(0, 10), DAY_KEY],
  ])
  const versionOf = (name: string) => String(lookup.functions[name]?.[1] ?? MEMBER_VERSION)

  const addPlace = db.prepare('insert or ignore into found values (?, ?, ?)')
  const removePlace = db.prepare('delete from found where reading = ? and value = ? and place = ?')
  // Places come as JSON, since an object for each of a million places takes a second.
  const selectPlaces = db.prepare(
    'select json_group_array(place) places from found where reading = ? and value = ? and place < ?',
  )
  const selectContaining = db.prepare(
    `select json_group_array(place) places from
     (select place from found where reading = ? and value like ? escape '\\' and place < ? limit ${MAX_CONTAINING + 1})`,
  )
  const selectValues = db.prepare(
    'select value, json_group_array(place) places from found where reading = ? and place < ? group by value',
  )
  // Skips from value to value. Plain SQL would read all their places.
  const selectDistinct = db.prepare(
    `with recursive distinctValues (value) as (
       select min(value) from found where reading = ?1
       union all select (select min(found.value) from found where reading = ?1 and found.value > distinctValues.value)
       from distinctValues where distinctValues.value is not null)
     select value from distinctValues where value is not null`,
  )
  const removeValues = db.prepare(
    `delete from found where (reading, value, place) in
     (select reading, value, place from found where reading = ? limit ${REMOVED_PER_STEP})`,
  )
  const selectDays = db.prepare(
    `select json_group_array(place) places from
     (select distinct place from found where reading = ? and value between ? and ? and place < ? order by place)`,
  )
  // Looks up each day's first place. The minimum of all places would read a million of them.
  const selectFirstSince = db.prepare(
    `with recursive days (day) as (
       select min(value) from found where reading = ?1 and value >= ?2
       union all select (select min(value) from found where reading = ?1 and value > day) from days where day is not null)
     select min((select min(place) from found where reading = ?1 and value = day)) place from days`,
  )
  const upsertKey = db.prepare(
    `insert into readings (list, name, version) values (?, ?, ?)
     on conflict do update set version = excluded.version returning key`,
  )

  /** Ids of the index keys by name. The file's tables call a key a reading. */
  const storedKeyIds = new Map<string, number>()
  const outdated = new Map<IndexKey, string>(names)
  for (const { key, name, version } of db.prepare('select key, name, version from readings where list = ?').all(list)) {
    storedKeyIds.set(name, key)
    for (const [indexKey, indexedName] of names)
      if (indexedName === name && version === versionOf(name)) outdated.delete(indexKey)
  }

  /** The next old row to read for the outdated keys. */
  let nextPlace = 0

  /** Removes some of what the outdated keys found before. Returns false if nothing was left. */
  function removeOutdated(): boolean {
    let removedCount = 0
    inTransaction(() => {
      for (const name of outdated.values()) {
        const { key } = upsertKey.get(list, name, UNFINISHED_VERSION) as { key: number }
        storedKeyIds.set(name, key)
        removedCount ||= Number(removeValues.run(key).changes)
      }
    })
    return removedCount > 0
  }

  /** Takes the next step to index all old rows by the outdated keys. */
  function continueIndex(): void {
    if (nextPlace === 0 && removeOutdated()) return
    const found: Array<readonly [name: string, value: string, place: number]> = []
    const end = Math.min(nextPlace + ROWS_PER_STEP, rowCount)
    for (let place = nextPlace; place < end; place++) {
      const row = read(place)
      for (const [indexKey, name] of outdated)
        for (const value of readValues(row, indexKey)) found.push([name, value, place])
    }
    inTransaction(() => {
      for (const [name, value, place] of found) addPlace.run(storedKeyIds.get(name), value, place)
      if (end === rowCount) for (const name of outdated.values()) upsertKey.get(list, name, versionOf(name))
    })
    nextPlace = end
    if (end === rowCount) outdated.clear()
  }

  /** An index key's id in the table `found`. Brings the index up to date first, if it lacks this key. */
  function storedKeyId(name: string): number {
    while ([...outdated.values()].includes(name)) continueIndex()
    return storedKeyIds.get(name) as number
  }

  /** Results for reports, which ask for all values of a key repeatedly. */
  const cachedValues = new Map<string, { length: number; values: Map<unknown, number[]> }>()

  /** Reads the values that each report needs. In one go, a million places would stop all tills. */
  function* readReportValues(): Generator<void> {
    for (const indexKey of lookup.reported ?? []) {
      const name = names.get(indexKey) ?? ''
      const [keyId, length] = [storedKeyId(name), rowCount]
      const placesByValue = new Map<unknown, number[]>()
      for (const { value } of selectDistinct.all(keyId)) {
        placesByValue.set(value, parsePlaces(selectPlaces.get(keyId, value, length)))
        yield
      }
      if (length === rowCount) cachedValues.set(name, { length, values: placesByValue })
    }
  }

  /** Rows that leave memory every few days would otherwise make the next report read all values again. */
  function addToCache(rows: readonly IndexedRow[]): void {
    for (const [indexKey, name] of names) {
      const cached = cachedValues.get(name)
      if (cached?.length !== rowCount) continue
      for (const [index, row] of rows.entries())
        for (const value of readValues(row, indexKey))
          getOrCreate(cached.values, value, () => []).push(rowCount + index)
      cached.length += rows.length
    }
  }

  function values(indexKey: IndexKey, length: number): ReadonlyMap<unknown, Places> {
    const name = names.get(indexKey)
    const cached = name && cachedValues.get(name)
    if (cached && cached.length === length) return cached.values
    const placesByValue = new Map<unknown, number[]>()
    if (name) {
      for (const row of selectValues.all(storedKeyId(name), length)) placesByValue.set(row.value, parsePlaces(row))
      cachedValues.set(name, { length, values: placesByValue })
      return placesByValue
    }
    // Other keys have no index, so all rows are read.
    for (let place = 0; place < length; place++) {
      for (const value of readValues(read(place), indexKey)) {
        const places = placesByValue.get(value)
        if (places) places.push(place)
        else placesByValue.set(value, [place])
      }
    }
    return placesByValue
  }

  function updatePlaces(statement: Statement, place: number, row: IndexedRow): void {
    for (const [indexKey, name] of names) {
      const keyId = storedKeyIds.get(name)
      if (keyId === undefined) continue
      for (const value of readValues(row, indexKey)) statement.run(keyId, value, place)
    }
  }

  return {
    /** The rows among the first `length` that have a value. */
    withValue(indexKey: IndexKey, value: unknown, length: number): Places {
      const name = names.get(indexKey)
      if (!name) return values(indexKey, length).get(String(value)) ?? []
      startReading()
      return parsePlaces(selectPlaces.get(storedKeyId(name), String(value), length))
    },
    /** Null for more than `MAX_CONTAINING`. */
    containing(indexKey: IndexKey, text: string, length: number): Places | null {
      const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`
      const places = parsePlaces(selectContaining.get(storedKeyId(names.get(indexKey) ?? ''), pattern, length))
      return places.length > MAX_CONTAINING ? null : places
    },
    values,
    between: (from: string, to: string, length: number) =>
      parsePlaces(selectDays.get(storedKeyId(DAY_KEY), from, to, length)),
    /** The place of the first row since a day, or undefined if there is none. */
    firstSince: (day: string): number | undefined =>
      selectFirstSince.get(storedKeyId(DAY_KEY), day)?.place ?? undefined,
    /** Indexes the next unloaded rows. Must run in a transaction. */
    add(rows: readonly IndexedRow[]): void {
      for (const [index, row] of rows.entries()) updatePlaces(addPlace, rowCount + index, row)
      addToCache(rows)
      rowCount += rows.length
    },
    /** Must run in a transaction. */
    replace(place: number, before: IndexedRow, row: IndexedRow): void {
      cachedValues.clear()
      updatePlaces(removePlace, place, before)
      updatePlaces(addPlace, place, row)
    },
    *readAhead(): Generator<void> {
      while (outdated.size) {
        continueIndex()
        yield
      }
      yield* readReportValues()
    },
  }
}
