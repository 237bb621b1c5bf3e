import { hasPhotos, type Photos, photoId, withPhotoReferences } from '../subjects/media.ts'
import { readCopies } from './copies.ts'
import { type CountedTable, countedTables, currentTotal, hasCounts, storedTally, storedTotal } from './counts.ts'
import { readBatches } from './damage.ts'
import { DamagedRowError, isDamageError } from './file-errors.ts'
import { readLines } from './journal-lines.ts'
import {
  closeDatabase,
  createListTable,
  type Database,
  listTableName,
  openDatabase,
  withChecksum,
} from './shop-file.ts'

/** Writes a shop into a new file, leaving out what a disk damaged. */

/** Restores a table from the second copies of its rows. Throws if they aren't complete. */
function restoreTable(from: Database, to: Database, { table, key }: CountedTable): void {
  const expected = storedTally(from, table)
  if (!(expected?.copied ?? hasCounts(from))) throw new DamagedRowError(`${table} was noted only once`)
  // An upsert keeps the row's position: the order of facts tells which came first.
  const upsertRow = to.prepare(
    `insert into ${table} (${key}, row, sum) values (?, ?, ?) on conflict do update set row = excluded.row, sum = excluded.sum`,
  )
  const deleteRow = to.prepare(`delete from ${table} where ${key} = ?`)
  for (const [, rowKey, row] of readCopies(from, table)) {
    if (row === null) deleteRow.run(rowKey)
    else upsertRow.run(rowKey, ...withChecksum(row))
  }
  // If only the counts were damaged, the restored rows still match those in the old table.
  const restored = currentTotal(to, table)
  if (restored !== (expected && storedTotal(expected)) && restored !== currentTotal(from, table)) {
    throw new DamagedRowError(`${table} is not what was noted`)
  }
}

/** Copies row by row, since SQLite would copy damaged index pages as they are. */
function copyTable(to: Database, table: string, order = 'rowid'): void {
  to.exec(`insert into main.${table} select * from damaged.${table} order by ${order}`)
}

function copyLists(from: Database, to: Database, damagedTables: ReadonlySet<string>): void {
  const tables = countedTables(from).filter(({ table }) => table !== 'journal')
  const names = tables.flatMap(({ list }) => list ?? [])
  for (const name of names) createListTable(to, name)
  for (const counted of tables) {
    if (damagedTables.has(counted.table)) restoreTable(from, to, counted)
    else copyTable(to, counted.table)
  }
  const selectOld = damagedTables.has('lists') ? undefined : from.prepare('select old from lists where name = ?')
  const addList = to.prepare('insert into lists values (?, ?)')
  for (const name of names)
    addList.run(name, storedTally(from, listTableName(name))?.old ?? selectOld?.get(name)?.old ?? 0)
}

/** Copies the sums and indexes of old rows: without them, the first sale waits until they are rebuilt. */
function copyReadings(to: Database, damagedTables: ReadonlySet<string>): void {
  if (['file', 'readings', 'found'].some((table) => damagedTables.has(table))) return
  copyTable(to, 'figures')
  copyTable(to, 'readings')
  copyTable(to, 'found', 'reading, value, place')
}

/**
 * A photo's id is its hash, so changed ones are recognised and left out. Copying ends at the first unreadable page: the
 * journal may have the rest.
 */
function copyPhotos(from: Database, photos: Photos): void {
  try {
    // One at a time, since photos are large.
    for (const [row] of readBatches(from, 'photos', ', *', 1)) {
      if (photoId(row.bytes) === row.id) photos.set(row.id, row)
    }
  } catch (error) {
    if (!isDamageError(error)) throw error
  }
}

/**
 * Copies a shop into a new file. Returns the lost lines of its journal, and throws if rows are lost that only the
 * journal can restore.
 */
export function copyShop(
  from: Database,
  path: string,
  damagedTables: ReadonlySet<string>,
  onProgress: (fraction: number) => void,
): number[] {
  const db = openDatabase(path)
  try {
    db.prepare('attach ? as damaged').run(from.location())
    db.exec('begin')
    copyLists(from, db, damagedTables)
    copyReadings(db, damagedTables)
    const addPhoto = db.prepare('insert or ignore into photos values (?, ?, ?)')
    const photos: Photos = {
      has: () => false,
      get: () => undefined,
      set: (id, { type, bytes }) => addPhoto.run(id, type, bytes),
    }
    copyPhotos(from, photos)
    const addLine = db.prepare('insert into journal values (?, ?, ?)')
    const lostLines: number[] = []
    for (const { line, text } of readLines(from, onProgress)) {
      if (text === undefined) {
        lostLines.push(line)
        continue
      }
      addLine.run(line, ...withChecksum(text))
      if (damagedTables.has('photos') && hasPhotos(text)) withPhotoReferences(photos, text)
    }
    db.exec('commit; detach damaged')
    return lostLines
  } finally {
    closeDatabase(db)
  }
}
