import { createContext, runInContext } from 'node:vm'
import type { PastRows, Places } from '../../shared/core/long-list.ts'
import { createRowFinder, type IndexedRow, type OldListOptions, readValues } from './row-finder.ts'
import { type Database, listTableName, toStoredText, verifiedText } from './shop-file.ts'

const emptyContext = createContext({}, { microtaskMode: 'afterEvaluate' })

/**
 * A weak reference keeps its row until the current job ends, so a job that goes through years of rows would hold all of
 * them. Node.js also releases them after running microtasks, here those of an empty script.
 */
const releaseRows = (): void => runInContext('', emptyContext)

const MAX_HELD_ROWS = 1_000

/** Old rows of a list, which stay in the database and are read when needed. */
export function createOldRows(db: Database, list: Omit<OldListOptions, 'read'>) {
  const table = listTableName(list.name)
  const selectRow = db.prepare(`select row, sum from ${table} where place = ?`)
  const updateRow = db.prepare(`update ${table} set row = ?, sum = ? where place = ?`)
  function readRow(place: number): IndexedRow {
    list.startReading()
    return JSON.parse(verifiedText(selectRow.get(place), table))
  }
  const finder = createRowFinder(db, { ...list, read: readRow })
  let { initialCount: rowCount } = list

  /** Rules compare rows by identity, so a row that is still in use is returned again. */
  const liveRows = new Map<number, WeakRef<object>>()
  let trackedCount = 0
  let uncheckedRows = liveRows.entries()
  /** Checks the next rows only. After a report on years of them, all at once would stop the tills for half a second. */
  function removeUnusedRows(): void {
    for (let count = 0; count < 2 * MAX_HELD_ROWS; count++) {
      const { value, done } = uncheckedRows.next()
      if (done) {
        uncheckedRows = liveRows.entries()
        return
      }
      const [place, row] = value
      if (!row.deref()) liveRows.delete(place)
    }
  }
  function trackLiveRow(place: number, row: object): object {
    liveRows.set(place, new WeakRef(row))
    trackedCount += 1
    if (trackedCount % MAX_HELD_ROWS === 0) {
      removeUnusedRows()
      releaseRows()
    }
    return row
  }
  const rowAt = (place: number): object => liveRows.get(place)?.deref() ?? trackLiveRow(place, readRow(place))

  /** The first `length` rows. Searches return changed rows in any case, and callers filter them. */
  function view(length: number, changed: ReadonlyMap<number, object>): PastRows {
    const withChanged = (places: Places): Places =>
      changed.size ? [...new Set([...places, ...changed.keys()])].sort((a, b) => a - b) : places
    return {
      length,
      changed,
      at: (place) => changed.get(place) ?? rowAt(place),
      find: (reading, value) => withChanged(finder.withValue(reading, value, length)),
      containing(reading, text) {
        const places = finder.containing(reading, text, length)
        return places && withChanged(places)
      },
      *values(reading) {
        for (const [value, places] of finder.values(reading, length)) {
          yield [value, changed.size ? places.filter((place) => !changed.has(place)) : places]
        }
        for (const [place, row] of changed) {
          for (const value of readValues(row as IndexedRow, reading)) yield [value, [place]]
        }
      },
      between(member, from, to) {
        if (member !== list.lookup.at) return Array.from({ length }, (_, place) => place)
        return withChanged(finder.between(from, to, length))
      },
      // Changed rows keep their time.
      firstSince: (member, day) => (member === list.lookup.at ? Math.min(finder.firstSince(day) ?? length, length) : 0),
      with: (place, row) => view(length, new Map(changed).set(place, row)),
    }
  }

  return {
    first: (length: number) => view(length, new Map()),
    /** Adds rows that the database already has. Must run in a transaction. */
    add(rows: readonly object[]): void {
      finder.add(rows as IndexedRow[])
      for (const row of rows) trackLiveRow(rowCount++, row)
    },
    /** Must run in a transaction. */
    replace(place: number, row: object): void {
      finder.replace(place, readRow(place), row as IndexedRow)
      updateRow.run(...toStoredText(row), place)
      trackLiveRow(place, row)
    },
    readAhead: finder.readAhead,
  }
}

export type OldRows = ReturnType<typeof createOldRows>
