import { listWithPast, longListParts, type PastRows, recentRows } from '../../shared/core/long-list.ts'
import type { OpaqueRow } from '../../shared/state/model.ts'
import { addSums, assertCounted, countNewList, createListTriggers } from './counts.ts'
import type { Lookup } from './looked-for.ts'
import { createOldRows, type OldRows } from './old-rows.ts'
import { readTime } from './row-finder.ts'
import {
  createListTable,
  type Database,
  listTableName,
  type StoredText,
  toStoredText,
  verifiedText,
} from './shop-file.ts'

interface ListOptions {
  name: string
  /** How old rows are found. Without it, all rows stay in memory. */
  lookup?: Lookup | undefined
  inTransaction: (work: () => void) => void
  startReading: () => void
}

/** A function of its own: a closure in `unloadOldRows` would keep the rows that leave memory. */
const joinRows = (past: PastRows, recent: object[]): object[] => listWithPast(past, () => recent)

/** Unloads only if at least this share of the rows in memory is old. */
const MIN_OLD_SHARE = 1 / 8

const BATCH_ROWS = 500

/** A binary search, so the count may be off by a few if rows came late. */
function countOlder(rows: readonly OpaqueRow[], lookup: Lookup, day: string): number {
  let [low, high] = [0, rows.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if ((readTime(rows[middle] as OpaqueRow, lookup) || '~') < day) low = middle + 1
    else high = middle
  }
  return low
}

/**
 * Stores a list of the state in its table. Old rows stay there, and aren't read at a start. Rows must be replaced and
 * never edited, since unchanged ones are recognised by identity.
 */
export function openListTable(db: Database, { name, lookup, ...transactions }: ListOptions) {
  const table = listTableName(name)
  const stored = db.prepare('select old from lists where name = ?').get(name) as { old: number } | undefined
  if (!stored) {
    transactions.inTransaction(() => {
      createListTable(db, name)
      db.prepare('insert into lists (name) values (?)').run(name)
      countNewList(db, name)
    })
  }

  /** Creates the triggers that count changes. Call `startWriting` before any write. */
  function prepareWrites() {
    createListTriggers(db, name)
    return {
      put: db.prepare(`replace into ${table} values (?, ?, ?)`),
      cut: db.prepare(`delete from ${table} where place >= ?`),
    }
  }
  let writes: ReturnType<typeof prepareWrites> | undefined
  function startWriting() {
    writes ??= prepareWrites()
    return writes
  }

  /** The number of old rows, and those that changed since they were unloaded. */
  let oldCount = stored?.old ?? 0
  let changedOldRows: ReadonlyMap<number, object> = new Map()
  /** The recent rows, as they were last written. */
  let written: unknown[] = []

  let oldRows: OldRows | undefined
  function getOldRows(listLookup: Lookup): OldRows {
    oldRows ??= createOldRows(db, { name, lookup: listLookup, initialCount: oldCount, ...transactions })
    return oldRows
  }

  function read(): unknown[] {
    const selectRows = db.prepare(`select row, sum from ${table} where place between ? and ? order by place`)
    selectRows.setReturnArrays(true)
    const recent: object[] = []
    let sum = 0
    // In batches, since the JSON of all rows would double the memory used.
    let rows: readonly StoredText[]
    let from = oldCount
    do {
      rows = selectRows.all(from, from + BATCH_ROWS - 1)
      from += BATCH_ROWS
      for (const [row, rowSum] of rows) {
        recent.push(JSON.parse(verifiedText({ row, sum: rowSum }, table)))
        sum = addSums(sum, rowSum)
      }
    } while (rows.length)
    assertCounted(db, table, { rows: recent.length, sum }, oldCount)
    written = recent.slice()
    return lookup && oldCount ? joinRows(getOldRows(lookup).first(oldCount), recent) : recent
  }

  /** Writes changed rows. Must run in a transaction. */
  function write(list: readonly unknown[]): void {
    const { past, recent = list } = longListParts(list) ?? {}
    if (past && lookup) {
      for (const [place, row] of past.changed) {
        if (changedOldRows.get(place) === row) continue
        startWriting()
        getOldRows(lookup).replace(place, row)
      }
      changedOldRows = past.changed
    }
    for (let place = 0; place < recent.length; place++) {
      if (written[place] === recent[place]) continue
      startWriting().put.run(oldCount + place, ...toStoredText(recent[place]))
      written[place] = recent[place]
    }
    if (written.length === recent.length) return
    startWriting().cut.run(oldCount + recent.length)
    written.length = recent.length
  }

  /**
   * Moves rows from before `day` out of memory, and returns the new list. Returns undefined if too few are that old.
   */
  function unloadOldRows(list: readonly unknown[], day: string, minRows: number): unknown[] | undefined {
    const recent = recentRows(list as readonly OpaqueRow[])
    const count = lookup ? countOlder(recent, lookup, day) : 0
    if (!lookup || count < minRows || count < recent.length * MIN_OLD_SHARE) return undefined
    const rows = getOldRows(lookup)
    transactions.inTransaction(() => {
      startWriting()
      rows.add(recent.slice(0, count))
      db.prepare('update lists set old = ? where name = ?').run(oldCount + count, name)
    })
    oldCount += count
    changedOldRows = new Map()
    const remaining = recent.slice(count)
    written = remaining.slice()
    return joinRows(rows.first(oldCount), remaining)
  }

  return { read, write, unloadOldRows, updateIndex: (): Iterable<void> => oldRows?.readAhead() ?? [] }
}

export type ListTable = ReturnType<typeof openListTable>
