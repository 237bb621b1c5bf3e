import { photoId } from '../subjects/media.ts'
import { addRow, countedTables, hasCounts, NO_ROWS, SUM_SQL, storedCount } from './counts.ts'
import { DamagedRow } from './file-fault.ts'
import { type Database, isWhole, namesIn, tableOfList } from './shop-file.ts'

/** What a disk has made of a shop's file since it was written. */
export interface Damage {
  table: string
  what: string
}

/** Looking through one table in short steps, most of which find nothing. */
type Search = Generator<string | undefined>

const SOME = 500
const LACKS = 'it lacks something that was written'

/** The rows of a table, some at a time. */
function* rowsOf(db: Database, table: string, members = '') {
  const after = db.prepare(`select rowid place${members} from ${table} where rowid > ? order by rowid limit ${SOME}`)
  for (let rows = after.all(-1); rows.length; rows = after.all(rows.at(-1)?.place)) yield rows
}

/** Rows that are other texts than those that were written, and rows that are missing. */
function* changedRows(db: Database, table: string): Search {
  const before = storedCount(db, table)
  // While the shop goes on, its journal only grows, and its old rows hardly ever change.
  const isJournal = table === 'journal'
  const { old = 0, past = 0 } = before ?? {}
  const last = isJournal ? db.prepare('select max(line) last from journal').get()?.last : old - 1
  const expected = isJournal ? before : { rows: old, sum: past }
  let found = NO_ROWS
  for (const rows of rowsOf(db, table, ', row, sum')) {
    for (const row of rows) {
      if (row.place <= last) found = addRow(found, row)
      if (!isWhole(row)) yield `row ${row.place} is not what was written`
    }
    yield undefined
  }
  const isSame = found.rows === expected?.rows && found.sum === expected.sum
  if (before && !isSame && storedCount(db, table)?.past === past) yield LACKS
}

/** The other rows are counted at once, for the shop changes them. */
function* miscounted(db: Database, table: string): Search {
  const counted = storedCount(db, table)
  if (!counted || table === 'journal') return
  const found = db.prepare(`select count(*) rows, ${SUM_SQL} sum from ${table} where rowid >= ?`).get(counted.old)
  if (found?.rows !== counted.rows - counted.old || found.sum !== counted.sum) yield LACKS
}

function* changedPhotos(db: Database): Search {
  const bytesOf = db.prepare('select bytes from photos where id = ?')
  const ids = db.prepare('select id from photos').all()
  if (ids.length !== (storedCount(db, 'photos')?.rows ?? ids.length)) yield LACKS
  for (const { id } of ids) {
    yield photoId(bytesOf.get(id)?.bytes) === id ? undefined : `photo ${id} is not what was taken`
  }
}

/** Counting them reads them all. */
function* lostFindings(db: Database): Search {
  const count = db.prepare('select count(value) rows from found where reading = ?')
  const before = storedCount(db, 'found')
  let found = 0
  for (const { key } of db.prepare('select key from readings').all()) {
    found += count.get(key)?.rows
    yield undefined
  }
  if (before && found !== before.rows && before.rows === storedCount(db, 'found')?.rows) yield LACKS
}

/** What every start reads of each table. */
function* names(db: Database): Search {
  const lists = db.prepare('select name, old from lists').all()
  const isOther = ({ name, old }: (typeof lists)[number]) => old !== (storedCount(db, tableOfList(name))?.old ?? old)
  if (lists.some(isOther)) yield LACKS
}

/** A shop that can't note a row a second time can't write it at all. */
function* unreadable(db: Database, table: string): Search {
  const before = storedCount(db, table)?.rows
  let found = 0
  for (const rows of rowsOf(db, table)) {
    found += rows.length
    if (rows.length === SOME) yield undefined
  }
  if (found !== before && before === storedCount(db, table)?.rows) yield LACKS
}

function* missingCounts(db: Database): Search {
  const counted = new Set(namesIn(db, 'tallies'))
  if (countedTables(db).some(({ table }) => !counted.has(table))) yield LACKS
}

function* told(table: string, search: Search): Generator<Damage | undefined> {
  try {
    for (const what of search) yield what ? { table, what: `${table}: ${what}` } : undefined
  } catch (error) {
    yield { table, what: `${table}: ${(error as Error).message}` }
  }
}

/** What SQLite finds wrong in the structure of the file, or of one table and its index. */
function* unsound(db: Database, table = ''): Search {
  for (const row of db.prepare(`pragma integrity_check${table && `('${table}')`}`).all()) {
    const [what] = Object.values(row)
    if (what !== 'ok') yield String(what)
  }
}

/** Their rows are found by names, in an index that a disk may damage too. */
const NAMED = ['state', 'facts', 'lists', 'readings']

/** Refuses a file that could be read and not written. */
export function assertSound(db: Database): void {
  for (const table of NAMED) for (const what of unsound(db, table)) throw new DamagedRow(what)
}

/** The same, and its structure, while nobody else needs the file. */
export function* allDamageIn(db: Database): Generator<Damage | undefined> {
  yield* told('file', unsound(db))
  yield* damageIn(db)
}

/** Looks through the whole file. */
export function* damageIn(db: Database): Generator<Damage | undefined> {
  if (hasCounts(db)) {
    yield* told('tallies', missingCounts(db))
    yield* told('copies', unreadable(db, 'copies'))
    yield* told('packs', unreadable(db, 'packs'))
  }
  yield* told('lists', names(db))
  for (const { table } of countedTables(db)) {
    yield* told(table, changedRows(db, table))
    yield* told(table, miscounted(db, table))
  }
  yield* told('photos', changedPhotos(db))
  yield* told('found', lostFindings(db))
}
