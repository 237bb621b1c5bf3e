import { hasPhotos, photoId, withReferences } from '../subjects/media.ts'
import { copiesOf } from './copies.ts'
import { countedNow, countedThen, countOf, hasCounts, type Kept, keptTables } from './counts.ts'
import { DamagedRow } from './file-fault.ts'
import { linesIn } from './journal-lines.ts'
import { closeFile, createList, type Database, openFile, sealedText, tableOf } from './shop-file.ts'

/** A shop's file written anew, without what a disk damaged of the one before. */

/** Writes a table as each of its rows was noted a second time. It raises where that isn't all that the table held. */
function restore(from: Database, to: Database, { table, key }: Kept): void {
  const counted = countOf(from, table)
  if (!(counted?.copied ?? hasCounts(from))) throw new DamagedRow(`${table} was noted only once`)
  const put = to.prepare(`replace into ${table} (${key}, row, sum) values (?, ?, ?)`)
  const drop = to.prepare(`delete from ${table} where ${key} = ?`)
  for (const [, name, row] of copiesOf(from, table)) {
    if (row === null) drop.run(name)
    else put.run(name, ...sealedText(row))
  }
  // Where a disk lost the counts and no row, these are those that still stand there.
  const now = countedNow(to, table)
  if (now !== (counted && countedThen(counted)) && now !== countedNow(from, table)) {
    throw new DamagedRow(`${table} is not what was noted`)
  }
}

function copyPhotos(from: Database, add: (id: string, type: string, bytes: Uint8Array) => void): void {
  const photoOf = from.prepare('select type, bytes from photos where id = ?')
  for (const { id } of from.prepare('select id from photos').all()) {
    try {
      const { type, bytes } = photoOf.get(id) ?? {}
      if (photoId(bytes) === id) add(id, type, bytes)
    } catch {
      // The journal may have it too.
    }
  }
}

/**
 * Copies a shop as it stands into a new file, and gives the lines of its journal that are lost. It raises where
 * rows are lost that only the journal tells.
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
    const kept = keptTables(from).filter(({ table }) => table !== 'journal')
    const names = kept.flatMap(({ list }) => list ?? [])
    for (const name of names) createList(db, name)
    db.exec('begin')
    for (const each of kept) {
      // In their order: SQLite would copy a damaged index along with a whole table.
      const copy = `insert into main.${each.table} select * from damaged.${each.table} order by rowid`
      if (!damaged.has(each.table)) db.exec(copy)
      else restore(from, db, each)
    }
    const oldOf = damaged.has('lists') ? undefined : from.prepare('select old from lists where name = ?')
    const addName = db.prepare('insert into lists values (?, ?)')
    for (const name of names) addName.run(name, countOf(from, tableOf(name))?.old ?? oldOf?.get(name)?.old ?? 0)

    const addPhoto = db.prepare('insert or ignore into photos values (?, ?, ?)')
    const photos = {
      has: () => false,
      get: () => undefined,
      set: (id: string, { type, bytes }: { type: string; bytes: Uint8Array }) => void addPhoto.run(id, type, bytes),
    }
    copyPhotos(from, (id, type, bytes) => photos.set(id, { type, bytes }))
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
