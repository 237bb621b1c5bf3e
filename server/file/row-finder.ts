import type { Places, Reading } from '../../shared/core/long-list.ts'
import type { Looked } from './looked-for.ts'
import type { Database, PreparedQuery } from './shop-file.ts'

/**
 * Where the old rows of a list stand that hold a value: whoever looks for a few reads no others. The rules' own functions
 * tell what a row holds, as it leaves the memory, and again once they find something else.
 */

export type FoundRow = Record<string, unknown>

/** The day of each row is read like anything else of it. */
const DAY = 'day'
/** Members mean the same in each version of the program. */
const MEMBER = 'member'

export function valuesIn(row: FoundRow, reading: Reading): string[] {
  const value = typeof reading === 'string' ? row[reading] : reading(row as never)
  return [value].flat().flatMap((one) => (one == null ? [] : [String(one)]))
}

export interface OldList {
  name: string
  looked: Looked
  /** How many of its rows are old. */
  length: number
  /** Reads the row in a place. */
  read: (place: number) => FoundRow
  inOne: (work: () => void) => void
}

export function rowFinder(db: Database, { name: list, looked, length: known, read, inOne }: OldList) {
  let total = known
  const names = new Map<Reading, string>([
    ...looked.members.map((name) => [name, name] as const),
    ...Object.entries(looked.readings).map(([name, [reading]]) => [reading, name] as const),
    [(row: FoundRow) => String(row[looked.at] ?? '').slice(0, 10), DAY],
  ])
  const versionOf = (name: string) => String(looked.readings[name]?.[1] ?? MEMBER)

  const note = db.prepare('insert or ignore into found values (?, ?, ?)')
  const remove = db.prepare('delete from found where reading = ? and value = ? and place = ?')
  const placesOf = db.prepare('select place from found where reading = ? and value = ? and place < ?')
  const allOf = db.prepare('select value, place from found where reading = ? and place < ?')
  const ofDays = db.prepare(
    'select distinct place from found where reading = ? and value between ? and ? and place < ? order by place',
  )
  const told = db.prepare(
    `insert into readings (list, name, version) values (?, ?, ?)
     on conflict do update set version = excluded.version returning key`,
  )

  /** The numbers that stand for the readings, in the table of what was found. */
  const keys = new Map<string, number>()
  const due = new Map<Reading, string>(names)
  for (const { key, name, version } of db.prepare('select key, name, version from readings where list = ?').all(list)) {
    keys.set(name, key)
    for (const [reading, known] of names) if (known === name && version === versionOf(name)) due.delete(reading)
  }

  /** Reads years of rows for what nobody has read yet, or other functions have, some at a time. */
  function* renew(): Generator<void> {
    const asked = [...due]
    if (!asked.length) return
    const found: Array<readonly [name: string, value: string, place: number]> = []
    for (let place = 0; place < total; place++) {
      const row = read(place)
      for (const [reading, name] of asked) for (const value of valuesIn(row, reading)) found.push([name, value, place])
      yield
    }
    // Somebody who couldn't wait may have done it meanwhile.
    if (!asked.every(([reading]) => due.has(reading))) return
    inOne(() => {
      for (const [, name] of asked) {
        const { key } = told.get(list, name, versionOf(name)) as { key: number }
        db.prepare('delete from found where reading = ?').run(key)
        keys.set(name, key)
      }
      for (const [name, value, place] of found) note.run(keys.get(name), value, place)
    })
    due.clear()
  }

  function keyOf(name: string): number {
    if (due.size) for (const _step of renew());
    return keys.get(name) as number
  }

  /** What reports ask for again and again: each value that so many first rows hold, with those rows. */
  const asked = new Map<string, { length: number; values: ReadonlyMap<unknown, Places> }>()

  function values(reading: Reading, length: number): ReadonlyMap<unknown, Places> {
    const name = names.get(reading)
    const known = name && asked.get(name)
    if (known && known.length === length) return known.values
    const found = new Map<unknown, number[]>()
    const add = (value: unknown, place: number) => {
      const places = found.get(value)
      if (places) places.push(place)
      else found.set(value, [place])
    }
    if (name) {
      for (const { value, place } of allOf.all(keyOf(name), length)) add(value, place)
      asked.set(name, { length, values: found })
    } else {
      // Whoever asks for something else reads them all.
      for (let place = 0; place < length; place++) for (const value of valuesIn(read(place), reading)) add(value, place)
    }
    return found
  }

  const placesIn = (rows: unknown[]): Places => (rows as Array<{ place: number }>).map(({ place }) => place)

  function change(query: PreparedQuery, place: number, row: FoundRow): void {
    for (const [reading, name] of names) {
      for (const value of valuesIn(row, reading)) query.run(keyOf(name), value, place)
    }
  }

  return {
    /** Of so many first rows those that hold a value. */
    withValue(reading: Reading, value: unknown, length: number): Places {
      const name = names.get(reading)
      if (!name) return values(reading, length).get(String(value)) ?? []
      return placesIn(placesOf.all(keyOf(name), String(value), length))
    },
    values,
    between: (from: string, to: string, length: number) => placesIn(ofDays.all(keyOf(DAY), from, to, length)),
    /** Notes what the next rows hold that grew old; part of a transaction. */
    add(rows: readonly FoundRow[]): void {
      for (const [index, row] of rows.entries()) change(note, total + index, row)
      total += rows.length
    },
    /** The same for a row that is another now. */
    replace(place: number, before: FoundRow, row: FoundRow): void {
      asked.clear()
      change(remove, place, before)
      change(note, place, row)
    },
    renew,
  }
}
