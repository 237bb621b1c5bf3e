import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readSync, renameSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { crc32 } from 'node:zlib'
import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import { DamagedRow, isDamage, OwnerError } from './file-fault.ts'

/** The database that a shop is in: its tables, what tells whether a disk changed a row, and who has it open. */

/** The file of the shop; what else its server writes stands beside it. */
export const FILE = process.env.SHOP_FILE ?? '.data/shop.db'

export type Database = DatabaseSyncInstance
export type Query = ReturnType<Database['prepare']>

/** A row as JSON. The sum tells whether it still reads as it was written: SQLite checks its own structure only. */
const ROW = 'row text, sum integer'

const TABLES = `
  pragma page_size = 8192; pragma journal_mode = wal; pragma synchronous = full;
  create table if not exists journal (line integer primary key, ${ROW});
  create table if not exists facts (subject text primary key, ${ROW});
  create table if not exists state (name text primary key, ${ROW});
  create table if not exists lists (name text primary key, old integer default 0);
  create table if not exists photos (id text primary key, type text, bytes blob);
  create table if not exists readings (key integer primary key, list text, name text, version text, unique (list, name));
  create table if not exists found (reading integer, value text, place integer, primary key (reading, value, place)) without rowid;
  create table if not exists asked (id integer primary key, till text, answer text, refused text)`

/** Each list of the state has a table of its own. */
export const tableOf = (list: string): string => `list_${list}`
export const createList = (db: Database, list: string): void =>
  db.exec(`create table if not exists ${tableOf(list)} (place integer primary key, ${ROW})`)

// ---------- rows ----------

export type Sealed = readonly [row: string, sum: number]

export const sealedText = (text: string): Sealed => [text, crc32(text)]
export const sealed = (value: unknown): Sealed => sealedText(JSON.stringify(value))

export const isWhole = ({ row, sum }: Record<string, unknown>): boolean => typeof row === 'string' && crc32(row) === sum

/** The text of a row as it was written. */
export function textIn(stored: Record<string, unknown> | undefined, table: string): string {
  if (stored && isWhole(stored)) return stored.row as string
  throw new DamagedRow(`a row of ${table} is not what was written`)
}

// ---------- files ----------

/** Makes the names in a folder safe from a power cut, where the system knows how. */
export function syncFolder(path: string): void {
  try {
    const folder = openSync(path, 'r')
    fsyncSync(folder)
    closeSync(folder)
  } catch {
    // Windows keeps them by itself.
  }
}

const BUSY = 5
class Taken extends OwnerError {}
/** How long another program may keep the file to itself. */
export const PATIENCE_MS = 5_000

function notOpened(path: string, error: unknown): OwnerError {
  const remedy = isDamage(error) ? ' Put a copy of it in its place.' : ''
  return new OwnerError(`${resolve(path)} can't be opened: ${(error as Error).message}. Nothing was changed.${remedy}`)
}

/** SQLite keeps the newest changes here, until the file is closed. */
export const logOf = (path: string): string => `${path}-wal`

/** A name that no other file has, for what somebody may still need. */
export const setAsideName = (path: string): string => `${path}.${new Date().toISOString().replaceAll(':', '-')}`

/** One server at a time: the system lets go of the lock when its program ends, however it ends. */
export function lockOf(path: string): Database {
  let lock: Database | undefined
  try {
    mkdirSync(dirname(path), { recursive: true })
    lock = new DatabaseSync(`${path}-open`)
    lock.exec('begin exclusive')
    return lock
  } catch (error) {
    lock?.close()
    if ((error as { errcode?: number }).errcode !== BUSY) throw notOpened(path, error)
    throw new Taken(`Another shop server has ${resolve(path)} open: stop that one first.`)
  }
}

/** What the header of a database says that has no log beside it. */
const [LOG_AT, WITHOUT_LOG] = [18, 1]

/**
 * Somebody put a copy in the place of a shop that wasn't closed: its newest changes would be written into the copy. A file
 * that was closed, or made as a copy, says that it has no log. Call it before this program opens the database: reading the
 * file besides would end the locks on it.
 */
export function leaveForeignLog(path: string): void {
  if (!existsSync(path) || !existsSync(logOf(path))) return
  const lock = lockOf(path)
  try {
    const header = Buffer.alloc(LOG_AT + 1)
    const file = openSync(path, 'r')
    readSync(file, header, 0, header.length, 0)
    closeSync(file)
    if (header[LOG_AT] === WITHOUT_LOG) renameSync(logOf(path), logOf(setAsideName(path)))
  } finally {
    lock.close()
  }
}

/** Whether a server has the shop open. */
export function isOpen(path: string): boolean {
  try {
    lockOf(path).close()
    return false
  } catch (error) {
    if (error instanceof Taken) return true
    throw error
  }
}

/** What it holds opens tills: nobody else on this machine reads it. */
export function createPrivate(path: string): void {
  if (!existsSync(path)) closeSync(openSync(path, 'a', 0o600))
}

export function openFile(path: string): Database {
  let db: Database | undefined
  try {
    createPrivate(path)
    db = new DatabaseSync(path, { timeout: PATIENCE_MS })
    db.exec(TABLES)
    return db
  } catch (error) {
    db?.close()
    throw notOpened(path, error)
  }
}

/** Leaves all of it in the one file. The library closes it for good only once no query of it is left in memory. */
export function closeFile(db: Database): void {
  try {
    db.exec('pragma journal_mode = delete')
  } catch {
    // Somebody else reads it, or the disk is full: the next start puts it in order.
  }
  db.close()
}
