import type { PastRows, Places } from '../../shared/core/long-list.ts'
import { type FoundRow, type OldList, rowFinder, valuesIn } from './row-finder.ts'
import { type Database, sealed, tableOfList, textIn } from './shop-file.ts'

/** The rows of a list that are months old: they stay in the database, and are read when somebody asks for them. */
export function oldRows(db: Database, list: Omit<OldList, 'read'>) {
  const table = tableOfList(list.name)
  const rowAt = db.prepare(`select row, sum from ${table} where place = ?`)
  const setRow = db.prepare(`update ${table} set row = ?, sum = ? where place = ?`)
  const read = (place: number): FoundRow => JSON.parse(textIn(rowAt.get(place), table))
  const finder = rowFinder(db, { ...list, read })
  let { length: total } = list

  /** Rules tell rows apart by being the same object: as long as anybody holds one, others get that one. */
  const shared = new Map<number, WeakRef<object>>()
  const gone = new FinalizationRegistry<number>((place) => {
    if (!shared.get(place)?.deref()) shared.delete(place)
  })
  function share(place: number, row: object): object {
    shared.set(place, new WeakRef(row))
    gone.register(row, place)
    return row
  }
  const at = (place: number): object => shared.get(place)?.deref() ?? share(place, read(place))

  /** The first rows, some of which are others since: whoever looks for a value gets those in any case. */
  function view(length: number, changed: ReadonlyMap<number, object>): PastRows {
    const withChanged = (places: Places): Places =>
      changed.size ? [...new Set([...places, ...changed.keys()])].sort((a, b) => a - b) : places
    return {
      length,
      changed,
      at: (place) => changed.get(place) ?? at(place),
      find: (reading, value) => withChanged(finder.withValue(reading, value, length)),
      *values(reading) {
        for (const [value, places] of finder.values(reading, length)) {
          yield [value, changed.size ? places.filter((place) => !changed.has(place)) : places]
        }
        for (const [place, row] of changed) {
          for (const value of valuesIn(row as FoundRow, reading)) yield [value, [place]]
        }
      },
      between(member, from, to) {
        if (member !== list.looked.at) return Array.from({ length }, (_, place) => place)
        return withChanged(finder.between(from, to, length))
      },
      with: (place, row) => view(length, new Map(changed).set(place, row)),
    }
  }

  return {
    /** The first so many rows, as rules see them. */
    first: (length: number) => view(length, new Map()),
    /** Takes the next rows in, which the database has already; part of a transaction. */
    add(rows: readonly object[]): void {
      finder.add(rows as FoundRow[])
      for (const row of rows) share(total++, row)
    },
    /** Writes another row in the place of one; part of a transaction. */
    replace(place: number, row: object): void {
      finder.replace(place, read(place), row as FoundRow)
      setRow.run(...sealed(row), place)
      share(place, row)
    },
    renew: finder.renew,
  }
}

export type OldRows = ReturnType<typeof oldRows>
