import { hasPhotos, type Photos, photoId, withReferences } from '../subjects/media.ts'
import { copiesOf } from './copies.ts'
import { type CountedTable, countedTables, currentTotal, hasCounts, storedCount, storedTotal } from './counts.ts'
import { DamagedRow, isDamage } from './file-fault.ts'
import { linesIn } from './journal-lines.ts'
import { closeFile, createList, type Database, openFile, sealedText, tableOfList } from './shop-file.ts'

/** A shop's file written anew, without what a disk damaged of the one before. */

/** Writes a table as each of its rows was noted a second time. It raises where that isn't all that the table held. */
function restore(from: Database, to: Database, { table, key }: CountedTable): void {
  const counted = storedCount(from, table)
  if (!(counted?.copied ?? hasCounts(from))) throw new DamagedRow(`${table} was noted only once`)
  // In the place of the one before: the order of facts tells which came first.
  const put = to.prepare(
    `insert into ${table} (${key}, row, sum) values (?, ?, ?) on conflict do update set row = excluded.row, sum = excluded.sum`,
  )
  const drop = to.prepare(`delete from ${table} where ${key} = ?`)
  for (const [, name, row] of copiesOf(from, table)) {
    if (row === null) drop.run(name)
    else put.run(name, ...sealedText(row))
  }
  // Where a disk lost the counts and no row, these are those that still stand there.
  const now = currentTotal(to, table)
  if (now !== (counted && storedTotal(counted)) && now !== currentTotal(from, table)) {
    throw new DamagedRow(`${table} is not what was noted`)
  }
}

/** What a disk may have damaged is written anew row by row: SQLite would copy the pages of an index as they are. */
function copyTable(to: Database, table: string, order = 'rowid'): void {
  to.exec(`insert into main.${table} select * from damaged.${table} order by ${order}`)
}

function copyLists(from: Database, to: Database, damaged: ReadonlySet<string>): void {
  const kept = countedTables(from).filter(({ table }) => table !== 'journal')
  const names = kept.flatMap(({ list }) => list ?? [])
  for (const name of names) createList(to, name)
  for (const each of kept) {
    if (damaged.has(each.table)) restore(from, to, each)
    else copyTable(to, each.table)
  }
  const oldOf = damaged.has('lists') ? undefined : from.prepare('select old from lists where name = ?')
  const add = to.prepare('insert into lists values (?, ?)')
  for (const name of names) add.run(name, storedCount(from, tableOfList(name))?.old ?? oldOf?.get(name)?.old ?? 0)
}

/** What is worked out from years of rows: without it, the first sale waits for that. */
function copyFindings(to: Database, damaged: ReadonlySet<string>): void {
  if (['file', 'readings', 'found'].some((table) => damaged.has(table))) return
  copyTable(to, 'figures')
  copyTable(to, 'readings')
  copyTable(to, 'found', 'reading, value, place')
}

/** Photos have the names that their bytes give them. What is lost of them the journal may have too. */
function copyPhotos(from: Database, photos: Photos): void {
  const next = from.prepare('select rowid place, * from photos where rowid > ? order by rowid')
  try {
    for (let row = next.get(-1); row; row = next.get(row.place)) {
      if (photoId(row.bytes) === row.id) photos.set(row.id, row)
    }
  } catch (error) {
    if (!isDamage(error)) throw error
  }
}

/**
 * Copies a shop as it stands into a new file, and gives the lines of its journal that are lost. It raises where rows are lost
 * that only the journal tells.
 */
export function copyShop(
  from: Database,
  path: string,
  damaged: ReadonlySet<string>,
  onRead: (share: number) => void,
): number[] {
  const db = openFile(path)
  try {
    db.prepare('attach ? as damaged').run(from.location())
    db.exec('begin')
    copyLists(from, db, damaged)
    copyFindings(db, damaged)
    const addPhoto = db.prepare('insert or ignore into photos values (?, ?, ?)')
    const photos: Photos = {
      has: () => false,
      get: () => undefined,
      set: (id, { type, bytes }) => addPhoto.run(id, type, bytes),
    }
    copyPhotos(from, photos)
    const addLine = db.prepare('insert into journal values (?, ?, ?)')
    const lost: number[] = []
    for (const { line, text } of linesIn(from, onRead)) {
      if (text === undefined) {
        lost.push(line)
        continue
      }
      addLine.run(line, ...sealedText(text))
      if (damaged.has('photos') && hasPhotos(text)) withReferences(photos, text)
    }
    db.exec('commit; detach damaged')
    return lost
  } finally {
    closeFile(db)
  }
}
