import { photoId } from '../subjects/media.ts'
import { type Database, isWhole, tableOf } from './shop-file.ts'

/** What a disk has made of a shop's file since it was written. */
export interface Damage {
  table: string
  what: string
}

/** What old rows are found by is read from them again: no shop is lost with it. */
export const MADE_AGAIN: readonly string[] = ['readings', 'found']

/** Looking through one table in short steps, most of which find nothing. */
type Search = Generator<string | undefined>

const SOME = 500

/** Rows that are other texts than those that were written. */
function* changedRows(db: Database, table: string): Search {
  const after = db.prepare(`select rowid place, row, sum from ${table} where rowid > ? order by rowid limit ${SOME}`)
  for (let [last, isEnd] = [-1, false]; !isEnd; ) {
    const rows = after.all(last)
    for (const row of rows) if (!isWhole(row)) yield `row ${row.place} is not what was written`
    yield undefined
    isEnd = rows.length < SOME
    last = rows.at(-1)?.place
  }
}

function* changedPhotos(db: Database): Search {
  const bytesOf = db.prepare('select bytes from photos where id = ?')
  for (const { id } of db.prepare('select id from photos').all()) {
    yield photoId(bytesOf.get(id)?.bytes) === id ? undefined : `photo ${id} is not what was taken`
  }
}

/** Counting them reads them all. */
function* unreadable(db: Database): Search {
  const count = db.prepare('select count(value) from found where reading = ?')
  for (const { key } of db.prepare('select key from readings').all()) {
    count.get(key)
    yield undefined
  }
}

function searchesOf(db: Database): Array<readonly [table: string, search: Search]> {
  const lists = db.prepare('select name from lists').all()
  const tables = ['state', 'facts', 'journal', ...lists.map(({ name }) => tableOf(name))]
  return [
    ...tables.map((table) => [table, changedRows(db, table)] as const),
    ['photos', changedPhotos(db)],
    ['found', unreadable(db)],
  ]
}

/** Looks through the whole file. */
export function* damageIn(db: Database): Generator<Damage | undefined> {
  for (const [table, search] of searchesOf(db)) {
    try {
      for (const what of search) yield what ? { table, what: `${table}: ${what}` } : undefined
    } catch (error) {
      yield { table, what: `${table}: ${(error as Error).message}` }
    }
  }
}
