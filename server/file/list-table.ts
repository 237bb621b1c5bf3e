import { listWithPast, longListParts, recentRows } from '../../shared/core/long-list.ts'
import type { OpaqueRow } from '../../shared/state/model.ts'
import { addSums, assertCounted, countNewList, createListTriggers } from './counts.ts'
import type { Looked } from './looked-for.ts'
import { type OldRows, oldRows } from './old-rows.ts'
import { createList, type Database, type Sealed, sealed, tableOfList, textIn } from './shop-file.ts'

interface ListOptions {
  name: string
  /** How its old rows are looked for; without it, none grow old. */
  looked?: Looked | undefined
  inOne: (work: () => void) => void
}

/** It pays once this part of what is in memory is old: the next start reads all that is left. */
const WORTH_IT = 1 / 8

/** Rows that are read at once. */
const SOME = 500

/** How many of the first rows are older than a day. Where some came late, it may be a few more or less. */
function olderThan(rows: readonly OpaqueRow[], time: string, day: string): number {
  let [from, to] = [0, rows.length]
  while (from < to) {
    const middle = (from + to) >>> 1
    if (String(rows[middle]?.[time]) < day) from = middle + 1
    else to = middle
  }
  return from
}

/**
 * A list of the state in its table. The database knows how many of the first rows are old: those aren't read at a start.
 * Rows are replaced and never edited, so that the same object is what was written.
 */
export function listTable(db: Database, { name, looked, inOne }: ListOptions) {
  const table = tableOfList(name)
  createList(db, name)
  const known = db.prepare('select old from lists where name = ?').get(name) as { old: number } | undefined
  if (!known) {
    db.prepare('insert into lists (name) values (?)').run(name)
    countNewList(db, name)
  }

  /** From here on the database counts what changes in it: call `writing` before any of that. */
  function openToWrite() {
    createListTriggers(db, name)
    return {
      put: db.prepare(`replace into ${table} values (?, ?, ?)`),
      cut: db.prepare(`delete from ${table} where place >= ?`),
    }
  }
  let opened: ReturnType<typeof openToWrite> | undefined
  function writing() {
    opened ??= openToWrite()
    return opened
  }

  /** How many rows are old, and which of them changed since they were. */
  let length = known?.old ?? 0
  let changed: ReadonlyMap<number, object> = new Map()
  /** The others, as they were written. */
  let written: unknown[] = []

  let old: OldRows | undefined
  function rowsOf(how: Looked): OldRows {
    old ??= oldRows(db, { name, looked: how, length, inOne })
    return old
  }

  function read(): unknown[] {
    const next = db.prepare(`select row, sum from ${table} where place between ? and ? order by place`)
    next.setReturnArrays(true)
    const recent: object[] = []
    let sum = 0
    // Some at a time: the texts of all would fill the memory twice.
    let rows: readonly Sealed[]
    let from = length
    do {
      rows = next.all(from, from + SOME - 1)
      from += SOME
      for (const [row, rowSum] of rows) {
        recent.push(JSON.parse(textIn({ row, sum: rowSum }, table)))
        sum = addSums(sum, rowSum)
      }
    } while (rows.length)
    assertCounted(db, table, { rows: recent.length, sum }, length)
    written = recent.slice()
    return looked && length ? listWithPast(rowsOf(looked).first(length), () => recent) : recent
  }

  /** Writes the rows that others stand in the place of by now; part of a transaction. */
  function write(list: readonly unknown[]): void {
    const { past, recent = list } = longListParts(list) ?? {}
    if (past && looked) {
      for (const [place, row] of past.changed) {
        if (changed.get(place) === row) continue
        writing()
        rowsOf(looked).replace(place, row)
      }
      changed = past.changed
    }
    for (let place = 0; place < recent.length; place++) {
      if (written[place] === recent[place]) continue
      writing().put.run(length + place, ...sealed(recent[place]))
      written[place] = recent[place]
    }
    if (written.length === recent.length) return
    writing().cut.run(length + recent.length)
    written.length = recent.length
  }

  /** The same list, whose rows of before a day have left the memory; nothing where fewer than that are worth it. */
  function putAway(list: readonly unknown[], day: string, fewest: number): unknown[] | undefined {
    const recent = recentRows(list as readonly OpaqueRow[])
    const count = looked ? olderThan(recent, looked.at, day) : 0
    if (!looked || count < fewest || count < recent.length * WORTH_IT) return undefined
    const rows = rowsOf(looked)
    inOne(() => {
      writing()
      rows.add(recent.slice(0, count))
      db.prepare('update lists set old = ? where name = ?').run(length + count, name)
    })
    length += count
    changed = new Map()
    const later = recent.slice(count)
    written = later.slice()
    return listWithPast(rows.first(length), () => later)
  }

  return { read, write, putAway, renew: (): Iterable<void> => old?.renew() ?? [] }
}

export type ListTable = ReturnType<typeof listTable>
