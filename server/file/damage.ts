import { photoId } from '../subjects/media.ts'
import { addRow, countedTables, hasCounts, NO_ROWS, SUM_SQL, storedTally } from './counts.ts'
import { DamagedRowError } from './file-errors.ts'
import { type Database, isIntact, listTableName, selectNames } from './shop-file.ts'

/** Damage by the disk, found in one table. */
export interface Damage {
  table: string
  what: string
}

/** Yields a description of damage, or undefined after a step without any, so that callers can pause. */
type Search = Generator<string | undefined>

const BATCH_ROWS = 500
const ROWS_MISSING = 'it lacks something that was written'

/** Reads a table step by step, so that the shop can write meanwhile. */
export function* readBatches(db: Database, table: string, columns = '', maxRows = BATCH_ROWS) {
  const selectAfter = db.prepare(
    `select rowid place${columns} from ${table} where rowid > ? order by rowid limit ${maxRows}`,
  )
  let last = -1
  for (let rows = selectAfter.all(last); rows.length; rows = selectAfter.all(last)) {
    const place = Number(rows.at(-1)?.place)
    // A page that the disk didn't renew may lead back to earlier rows, again and again.
    if (place <= last) throw new DamagedRowError('its rows are out of order')
    last = place
    yield rows
  }
}

/** Finds rows whose checksum is wrong, and missing rows. */
function* findChangedRows(db: Database, table: string): Search {
  const stored = storedTally(db, table)
  // Each row's own checksum is checked. The shop may write meanwhile, so only rows that hardly change are also compared
  // with the counts: the journal's, and old rows of lists.
  const isJournal = table === 'journal'
  const { old = 0, past = 0 } = stored ?? {}
  const last = isJournal ? db.prepare('select max(line) last from journal').get()?.last : old - 1
  const expected = isJournal ? stored : { rows: old, sum: past }
  let current = NO_ROWS
  for (const rows of readBatches(db, table, ', row, sum')) {
    for (const row of rows) {
      if (row.place <= last) current = addRow(current, row)
      if (!isIntact(row)) yield `row ${row.place} is not what was written`
    }
    yield undefined
  }
  const isSame = current.rows === expected?.rows && current.sum === expected.sum
  if (stored && !isSame && storedTally(db, table)?.past === past) yield ROWS_MISSING
}

/** Compares recent rows in a single query, since the shop changes them. */
function* findMissingRows(db: Database, table: string): Search {
  const stored = storedTally(db, table)
  if (!stored || table === 'journal') return
  const current = db.prepare(`select count(*) rows, ${SUM_SQL} sum from ${table} where rowid >= ?`).get(stored.old)
  if (current?.rows !== stored.rows - stored.old || current.sum !== stored.sum) yield ROWS_MISSING
}

function* findChangedPhotos(db: Database): Search {
  const selectBytes = db.prepare('select bytes from photos where id = ?')
  const ids = db.prepare('select id from photos').all()
  if (ids.length !== (storedTally(db, 'photos')?.rows ?? ids.length)) yield ROWS_MISSING
  for (const { id } of ids) {
    yield photoId(selectBytes.get(id)?.bytes) === id ? undefined : `photo ${id} is not what was taken`
  }
}

/** Counted in one step. */
const COUNTED_ROWS = 20_000

/** Counting reads every row, and so finds unreadable ones. */
function* findMissingReadings(db: Database): Search {
  const rowsAfter = 'from found where (reading, value, place) > (?, ?, ?)'
  const selectLast = db.prepare(
    `select reading, value, place ${rowsAfter} order by reading, value, place limit 1 offset ${COUNTED_ROWS - 1}`,
  )
  const stored = storedTally(db, 'found')
  let count = 0
  let last = { reading: -1, value: '', place: -1 }
  for (let next = last; next; next = selectLast.get(last.reading, last.value, last.place)) {
    if (next !== last) count += COUNTED_ROWS
    last = next
    yield undefined
  }
  count += db.prepare(`select count(value) rows ${rowsAfter}`).get(last.reading, last.value, last.place)?.rows
  if (stored && count !== stored.rows && stored.rows === storedTally(db, 'found')?.rows) yield ROWS_MISSING
}

/** Compares where the old rows of each list end, which every start relies on. */
function* findChangedLists(db: Database): Search {
  const lists = db.prepare('select name, old from lists').all()
  const isChanged = ({ name, old }: (typeof lists)[number]) =>
    old !== (storedTally(db, listTableName(name))?.old ?? old)
  if (lists.some(isChanged)) yield ROWS_MISSING
}

/** Damage in these tables would stop all writes, since triggers write to them. */
function* findUnreadableRows(db: Database, table: string): Search {
  const storedRows = storedTally(db, table)?.rows
  let count = 0
  for (const rows of readBatches(db, table)) {
    count += rows.length
    if (rows.length === BATCH_ROWS) yield undefined
  }
  if (count !== storedRows && storedRows === storedTally(db, table)?.rows) yield ROWS_MISSING
}

function* findUncountedTables(db: Database): Search {
  const counted = new Set(selectNames(db, 'tallies'))
  if (countedTables(db).some(({ table }) => !counted.has(table))) yield ROWS_MISSING
}

function* describeDamage(table: string, search: Search): Generator<Damage | undefined> {
  try {
    for (const what of search) yield what ? { table, what: `${table}: ${what}` } : undefined
  } catch (error) {
    yield { table, what: `${table}: ${(error as Error).message}` }
  }
}

/** Runs SQLite's own check of the file, or of one table with its index. */
function* checkIntegrity(db: Database, table = ''): Search {
  for (const row of db.prepare(`pragma integrity_check${table && `('${table}')`}`).all()) {
    const [what] = Object.values(row)
    if (what !== 'ok') yield String(what)
  }
}

/** Small tables that every start reads. Most have a text key, whose index may be damaged too. */
const START_TABLES = ['state', 'facts', 'lists', 'readings', 'figures']

/** Throws if the file can be read but not safely written. */
export function assertIntegrity(db: Database): void {
  for (const table of START_TABLES) for (const what of checkIntegrity(db, table)) throw new DamagedRowError(what)
}

/** Also checks the file's structure. That is a single long step, so no server may have the file open. */
export function* findAllDamage(db: Database): Generator<Damage | undefined> {
  yield* describeDamage('file', checkIntegrity(db))
  yield* findDamage(db)
}

export function* findDamage(db: Database): Generator<Damage | undefined> {
  if (hasCounts(db)) {
    yield* describeDamage('tallies', findUncountedTables(db))
    yield* describeDamage('copies', findUnreadableRows(db, 'copies'))
    yield* describeDamage('packs', findUnreadableRows(db, 'packs'))
  }
  yield* describeDamage('lists', findChangedLists(db))
  for (const { table } of countedTables(db)) {
    yield* describeDamage(table, findChangedRows(db, table))
    yield* describeDamage(table, findMissingRows(db, table))
  }
  yield* describeDamage('photos', findChangedPhotos(db))
  yield* describeDamage('found', findMissingReadings(db))
}
