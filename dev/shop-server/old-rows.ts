import type { DatabaseSyncInstance } from '@photostructure/sqlite'
import type { PastRows, Places, Reading } from '../../shared/core/long-list.ts'
import type { Looked } from './looked-for.ts'

/**
 * The rows of a list that are months old: they stay in the database and are read when somebody asks for them. What they are
 * found by stands beside them, as the functions of the rules gave it.
 */

type Row = Record<string, unknown>
type Value = readonly [reading: string, value: string]

/** The day of each row is a reading like the others. */
const DAY = 'day'

export const OLD_ROWS = `
  create table if not exists readings (key integer primary key, list text, name text, version text, unique (list, name));
  create table if not exists found (reading integer, value text, place integer, primary key (reading, value, place)) without rowid`

export interface OldRows {
  /** The first so many rows. */
  first(length: number): PastRows
  /** Notes what rows are found by that leave the memory; part of a transaction. */
  add(from: number, rows: readonly object[]): void
  /** Writes another row in the place of one; part of a transaction. */
  replace(place: number, row: object): void
  /** Reads years of rows where a function means something else by now, some at a time. */
  renew(length: number): Generator<void>
}

export function oldRows(
  db: DatabaseSyncInstance,
  list: string,
  { at: time, members, readings }: Looked,
  versions: ReadonlyMap<string, string>,
): OldRows {
  const named = new Map<Reading, string>([
    ...members.map((name) => [name, name] as const),
    ...Object.entries(readings).map(([name, reading]) => [reading, name] as const),
    [(row: Row) => String(row[time] ?? '').slice(0, 10), DAY],
  ])
  const rowAt = db.prepare(`select row from "${list}" where place = ?`)
  const setRow = db.prepare(`update "${list}" set row = ? where place = ?`)
  const note = db.prepare('insert or ignore into found values (?, ?, ?)')
  const forget = db.prepare('delete from found where reading = ? and value = ? and place = ?')
  const withValue = db.prepare('select place from found where reading = ? and value = ? and place < ?')
  const withAny = db.prepare('select value, place from found where reading = ? and place < ?')
  const ofDays = db.prepare(
    'select distinct place from found where reading = ? and value between ? and ? and place < ? order by place',
  )

  // ---------- rows ----------

  const shared = new Map<number, WeakRef<object>>()
  const gone = new FinalizationRegistry<number>((place) => {
    if (!shared.get(place)?.deref()) shared.delete(place)
  })
  /** Rules compare rows: as long as anybody holds one, others get the same. */
  function share<T extends object>(place: number, row: T): T {
    shared.set(place, new WeakRef(row))
    gone.register(row, place)
    return row
  }
  const read = (place: number): Row => JSON.parse((rowAt.get(place) as { row: string }).row)
  const at = (place: number): object => shared.get(place)?.deref() ?? share(place, read(place))

  // ---------- what they are found by ----------

  const keys = new Map<string, number>()
  /** Those that a new version of the program reads otherwise, or for the first time. */
  const due = new Map<string, Reading>()
  const versionOf = (name: string) => versions.get(name) ?? 'member'
  const known = db.prepare('select key, name, version from readings where list = ?').all(list)
  for (const [reading, name] of named) {
    const row = known.find((one) => one.name === name)
    if (row?.version !== versionOf(name)) due.set(name, reading)
    if (row) keys.set(name, row.key)
  }

  function valuesOf(row: Row, asked: Iterable<readonly [Reading, string]> = named): Value[] {
    return Array.from(asked).flatMap(([reading, name]) => {
      const value = typeof reading === 'string' ? row[reading] : reading(row as never)
      return [value].flat().flatMap((one) => (one == null ? [] : [[name, String(one)] as const]))
    })
  }
  const keyOf = (name: string) => keys.get(name) as number

  function* renew(length: number): Generator<void> {
    const asked = Array.from(due, ([name, reading]) => [reading, name] as const)
    if (!asked.length) return
    const found: Array<readonly [string, string, number]> = []
    for (let place = 0; place < length; place++) {
      for (const [name, value] of valuesOf(read(place), asked)) found.push([name, value, place])
      yield
    }
    // Somebody who couldn't wait may have done it meanwhile.
    if (!asked.every(([, name]) => due.has(name))) return
    db.exec('savepoint renewed')
    for (const [, name] of asked) {
      if (keys.has(name)) db.prepare('delete from found where reading = ?').run(keyOf(name))
      const told =
        'insert into readings (list, name, version) values (?, ?, ?) on conflict do update set version = excluded.version returning key'
      keys.set(name, (db.prepare(told).get(list, name, versionOf(name)) as { key: number }).key)
    }
    for (const [name, value, place] of found) note.run(keyOf(name), value, place)
    db.exec('release renewed')
    due.clear()
  }
  function keyFor(name: string, length: number): number {
    if (due.size) for (const _step of renew(length));
    return keyOf(name)
  }

  const placesIn = (rows: unknown[]): number[] => (rows as Array<{ place: number }>).map(({ place }) => place)

  /** What reports ask for again and again. */
  const told = new Map<string, { length: number; found: Map<unknown, number[]> }>()

  function all(reading: Reading, length: number): Map<unknown, number[]> {
    const name = named.get(reading)
    const known = told.get(name ?? '')
    if (known?.length === length) return known.found
    const found = new Map<unknown, number[]>()
    const add = (value: unknown, place: number) => {
      const places = found.get(value)
      if (places) places.push(place)
      else found.set(value, [place])
    }
    if (name) {
      for (const { value, place } of withAny.all(keyFor(name, length), length)) add(value, place)
      told.set(name, { length, found })
      return found
    }
    // Whoever asks for something else reads them all.
    for (let place = 0; place < length; place++) {
      for (const [, value] of valuesOf(read(place), [[reading, '']])) add(value, place)
    }
    return found
  }

  /** The first rows, with others in some places since. */
  function view(length: number, changed: ReadonlyMap<number, object>): PastRows {
    const also = (places: Places): Places =>
      changed.size ? [...new Set([...places, ...changed.keys()])].sort((one, other) => one - other) : places
    return {
      length,
      changed,
      at: (place) => changed.get(place) ?? at(place),
      find(reading, value) {
        const name = named.get(reading)
        if (!name) return also(all(reading, length).get(String(value)) ?? [])
        return also(placesIn(withValue.all(keyFor(name, length), String(value), length)))
      },
      *values(reading) {
        for (const [value, places] of all(reading, length)) {
          yield [value, changed.size ? places.filter((place) => !changed.has(place)) : places]
        }
        for (const [place, row] of changed) {
          for (const [, value] of valuesOf(row as Row, [[reading, '']])) yield [value, [place]]
        }
      },
      between(member, from, to) {
        if (member !== time) return Array.from({ length }, (_, place) => place)
        return also(placesIn(ofDays.all(keyFor(DAY, length), from, to, length)))
      },
      with: (place, row) => view(length, new Map(changed).set(place, row)),
    }
  }

  return {
    first: (length) => view(length, new Map()),
    add(from, rows) {
      keyFor(DAY, from)
      for (const [index, row] of rows.entries()) {
        for (const [name, value] of valuesOf(share(from + index, row) as Row))
          note.run(keyOf(name), value, from + index)
      }
    },
    replace(place, row) {
      keyFor(DAY, place)
      told.clear()
      for (const [name, value] of valuesOf(read(place))) forget.run(keyOf(name), value, place)
      for (const [name, value] of valuesOf(row as Row)) note.run(keyOf(name), value, place)
      setRow.run(JSON.stringify(row), place)
      share(place, row)
    },
    renew,
  }
}
