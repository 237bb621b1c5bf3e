import { closeSync, existsSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { crc32 } from 'node:zlib'
import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import { DamagedRowError, isDamageError, OwnerError } from './file-errors.ts'
import { CLOSED_MARK, syncFolder, walPath } from './file-place.ts'

/** The shop's database: its tables, and a checksum for each row. */

/** The server's other files stand beside it. */
export const SHOP_FILE = process.env.SHOP_FILE ?? '.data/shop.db'

export type Database = DatabaseSyncInstance
export type Statement = ReturnType<Database['prepare']>

/** A row as JSON with its checksum, since SQLite doesn't detect changed content. */
const ROW_COLUMNS = 'row text, sum integer'

const TABLES = `
  pragma page_size = 8192; pragma journal_mode = wal; pragma synchronous = full;
  create table if not exists journal (line integer primary key, ${ROW_COLUMNS});
  create table if not exists facts (subject text primary key, ${ROW_COLUMNS});
  create table if not exists state (name text primary key, ${ROW_COLUMNS});
  create table if not exists lists (name text primary key, old integer default 0);
  create table if not exists figures (id integer primary key, ${ROW_COLUMNS});
  create table if not exists photos (id text primary key, type text, bytes blob);
  create table if not exists readings (key integer primary key, list text, name text, version text, unique (list, name));
  create table if not exists found (reading integer, value text, place integer, primary key (reading, value, place)) without rowid;
  create table if not exists asked (id integer primary key, till text, answer text, refused text)`

/**
 * The version of the file's format. Raise it only for a change that an earlier program couldn't read or would damage:
 * that program then refuses the file.
 */
export const FILE_FORMAT = 2
export const readFileFormat = (db: Database): number =>
  Number(db.prepare('pragma application_id').get()?.application_id)
export const writeFileFormat = (db: Database): void => db.exec(`pragma application_id = ${FILE_FORMAT}`)

export const listTableName = (list: string): string => `list_${list}`
export const createListTable = (db: Database, list: string): void =>
  db.exec(`create table if not exists ${listTableName(list)} (place integer primary key, ${ROW_COLUMNS})`)

export const selectNames = (db: Database, table: string): string[] =>
  db
    .prepare(`select name from ${table}`)
    .all()
    .map(({ name }) => String(name))

// ---------- rows ----------

export type StoredText = readonly [row: string, sum: number]

export const withChecksum = (text: string): StoredText => [text, crc32(text)]
export const toStoredText = (value: unknown): StoredText => withChecksum(JSON.stringify(value))

export const isIntact = ({ row, sum }: Record<string, unknown>): boolean =>
  typeof row === 'string' && crc32(row) === sum

/** Throws if the row isn't what was written. */
export function verifiedText(stored: Record<string, unknown> | undefined, table: string): string {
  if (stored && isIntact(stored)) return stored.row as string
  throw new DamagedRowError(`a row of ${table} is not what was written`)
}

// ---------- files ----------

/** How long to wait while another program locks the file. */
export const BUSY_TIMEOUT_MS = 5_000
/** Shorter at exit, since the system ends a program a few seconds after its window is closed. */
const CLOSE_TIMEOUT_MS = 1_000

function openError(path: string, error: unknown): OwnerError {
  const remedy = isDamageError(error) ? ' Put a copy of it in its place.' : ''
  return new OwnerError(`${resolve(path)} can't be opened: ${(error as Error).message}. Nothing was changed.${remedy}`)
}

/** Creates a file that only its owner can read, since it holds keys. */
export function createPrivateFile(path: string): void {
  if (!existsSync(path)) closeSync(openSync(path, 'a', 0o600))
}

/** Creates the file with its tables or not at all. A file without them is a damaged shop. */
function createDatabase(path: string): void {
  const next = `${path}-new`
  for (const file of [next, walPath(next)]) rmSync(file, { force: true })
  createPrivateFile(next)
  const db = new DatabaseSync(next)
  try {
    db.exec(TABLES)
  } finally {
    closeDatabase(db)
  }
  renameSync(next, path)
  syncFolder(dirname(path))
}

export function openDatabase(path: string): Database {
  let db: Database | undefined
  try {
    if (!existsSync(path)) createDatabase(path)
    db = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })
    if (readFileFormat(db) > FILE_FORMAT) {
      throw new Error(
        'a newer version of this program has written it. Start that version; or put the copy that you made before it in its place',
      )
    }
    db.exec(TABLES)
    return db
  } catch (error) {
    db?.close()
    throw openError(path, error)
  }
}

/** Merges the log into the file. SQLite closes it only after all prepared statements are collected. */
export function closeDatabase(db: Database): void {
  try {
    db.exec(
      `pragma busy_timeout = ${CLOSE_TIMEOUT_MS}; pragma user_version = ${CLOSED_MARK}; pragma journal_mode = delete`,
    )
  } catch {
    // The file is in use or the disk is full. The next start merges the log.
  }
  db.close()
}
