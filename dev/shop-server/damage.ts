import { type Database, isWhole, tableOf } from './shop-file.ts'

/** What a disk has made of a shop's file since it was written. */
export interface Damage {
  table: string
  what: string
}

const SOME = 500

/** What old rows are found by is read from them again: no shop is lost with it. */
export const MADE_AGAIN: readonly string[] = ['readings', 'found']

/** Rows that are other texts than those that were written, some at a time. */
function* changedRows(db: Database, table: string): Generator<Damage | undefined> {
  const after = db.prepare(`select rowid place, row, sum from ${table} where rowid > ? order by rowid limit ${SOME}`)
  for (let last = -1; ; ) {
    const rows = after.all(last)
    for (const row of rows) if (!isWhole(row)) yield { table, what: `row ${row.place} of ${table} is another now` }
    yield undefined
    if (rows.length < SOME) return
    last = rows.at(-1).place
  }
}

function* damageOf(db: Database, table: string, hasSums: boolean): Generator<Damage | undefined> {
  try {
    for (const { quick_check: text } of db.prepare(`pragma quick_check("${table}")`).all()) {
      yield text === 'ok' ? undefined : { table, what: `${table}: ${text}` }
    }
    if (hasSums) yield* changedRows(db, table)
  } catch (error) {
    yield { table, what: `${table}: ${(error as Error).message}` }
  }
}

/** Looks through the whole file in short steps: nothing is found in most of them. */
export function* damageIn(db: Database): Generator<Damage | undefined> {
  try {
    const lists = db.prepare('select name from lists').all()
    const withSums = ['state', 'facts', 'journal', ...lists.map(({ name }) => tableOf(name))]
    for (const { name } of db.prepare("select name from sqlite_schema where type = 'table'").all()) {
      yield* damageOf(db, name, withSums.includes(name))
    }
  } catch (error) {
    yield { table: 'lists', what: (error as Error).message }
  }
}
