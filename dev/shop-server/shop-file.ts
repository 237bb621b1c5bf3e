import { existsSync, renameSync } from 'node:fs'
import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import { rowOf } from './journal.ts'
import { OLD_ROWS } from './old-rows.ts'
import type { JournalRow } from './records.ts'

/** The file that a shop is in: who has it open, and what people do about its faults. */

/** The file of the shop; what else its server writes stands beside it. */
export const FILE = process.env.SHOP_FILE ?? '.data/shop.db'

const BUSY = 5
const PATIENCE_MS = 5_000

const TABLES = `
  pragma page_size = 8192; pragma journal_mode = wal; pragma synchronous = full;
  create table if not exists journal (line integer primary key, row text);
  create table if not exists facts (subject text primary key, row text);
  create table if not exists state (name text primary key, value text);
  create table if not exists lists (name text primary key, old integer default 0);
  create table if not exists photos (id text primary key, type text, bytes blob);
  create table if not exists asked (id integer primary key, till text, answer text, refused text);
  ${OLD_ROWS}`

/** One server at a time: the system lets go of the lock when its program ends, however it ends. */
export function lockOf(path: string): DatabaseSyncInstance {
  const lock = new DatabaseSync(`${path}-open`)
  try {
    lock.exec('begin exclusive')
    return lock
  } catch (error) {
    lock.close()
    if ((error as { errcode?: number }).errcode !== BUSY) throw error
    throw new Error(`Another shop server uses ${path}. Stop it first`)
  }
}

export function openFile(path: string): DatabaseSyncInstance {
  const db = new DatabaseSync(path, { timeout: PATIENCE_MS })
  try {
    db.exec(TABLES)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Leaves all of it in the one file. The library closes it for good only once no query of it is left in memory. */
export function closeFile(db: DatabaseSyncInstance): void {
  try {
    db.exec('pragma journal_mode = delete')
  } catch {
    // Somebody else reads it, or the disk is full: the next start puts it in order.
  }
  db.close()
}

/** Asks the shop server that is open to shut a till out; nothing where none is. */
export async function askToShutOut(path: string, till: string): Promise<string | undefined> {
  if (!existsSync(path)) return undefined
  try {
    lockOf(path).close()
    return undefined
  } catch {
    // It is open.
  }
  const db = openFile(path)
  try {
    const { id } = db.prepare('insert into asked (till) values (?) returning id').get(till) as { id: number }
    for (const end = Date.now() + 2 * PATIENCE_MS; Date.now() < end; ) {
      await new Promise((resolve) => setTimeout(resolve, 100))
      const { answer, refused } = db.prepare('select answer, refused from asked where id = ?').get(id) ?? {}
      if (refused) throw new Error(refused)
      if (answer) return answer
    }
    throw new Error('The shop server that is open does not answer. Stop it, and repeat this')
  } finally {
    db.close()
  }
}

/** What can still be read of the journal in a file, which gets another name for good. */
export function* journalIn(path: string, kept: string): Generator<JournalRow> {
  lockOf(path).close()
  closeFile(openFile(path))
  // What a damaged file could not take in stays beside it.
  for (const end of ['', '-wal', '-shm']) if (existsSync(path + end)) renameSync(path + end, kept + end)
  const db = new DatabaseSync(kept)
  const [{ last }, row] = [
    db.prepare('select max(line) last from journal').get(),
    db.prepare('select row from journal where line = ?'),
  ]
  for (let line = 1; line <= last; line++) {
    let text = ''
    try {
      text = row.get(line)?.row ?? ''
    } catch {
      // Its page can't be read any more.
    }
    yield rowOf(text)
  }
  db.close()
}

/** What SQLite finds wrong in a file, table by table: it takes a second in a shop of some years. */
export function* damageIn(db: DatabaseSyncInstance): Generator<string[]> {
  for (const { name } of db.prepare("select name from sqlite_schema where type = 'table'").all()) {
    const rows = db.prepare(`pragma quick_check("${name}")`).all()
    yield rows.flatMap(({ quick_check: text }) => (text === 'ok' ? [] : [`${name}: ${text}`]))
  }
}

/** Whether the shop itself is damaged, and not only the journal that would make it anew. */
export function isDamaged(path: string): boolean {
  const db = openFile(path)
  try {
    return [...damageIn(db)].flat().some((text) => !text.startsWith('journal:'))
  } catch {
    return true
  } finally {
    closeFile(db)
  }
}
