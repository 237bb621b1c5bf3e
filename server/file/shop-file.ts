import { closeSync, existsSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { crc32 } from 'node:zlib'
import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import { DamagedRow, isDamage, OwnerError } from './file-fault.ts'
import { CLOSED, logOf, syncFolder } from './file-place.ts'

/** The database that a shop is in: its tables, and what tells whether a disk changed a row. */

/** The file of the shop; what else its server writes stands beside it. */
export const FILE = process.env.SHOP_FILE ?? '.data/shop.db'

export type Database = DatabaseSyncInstance
export type PreparedQuery = ReturnType<Database['prepare']>

/** A row as JSON. The sum tells whether it still reads as it was written: SQLite checks its own structure only. */
const ROW = 'row text, sum integer'

const TABLES = `
  pragma page_size = 8192; pragma journal_mode = wal; pragma synchronous = full;
  create table if not exists journal (line integer primary key, ${ROW});
  create table if not exists facts (subject text primary key, ${ROW});
  create table if not exists state (name text primary key, ${ROW});
  create table if not exists lists (name text primary key, old integer default 0);
  create table if not exists figures (id integer primary key, ${ROW});
  create table if not exists photos (id text primary key, type text, bytes blob);
  create table if not exists readings (key integer primary key, list text, name text, version text, unique (list, name));
  create table if not exists found (reading integer, value text, place integer, primary key (reading, value, place)) without rowid;
  create table if not exists asked (id integer primary key, till text, answer text, refused text)`

/**
 * How new a program must be to write the file, as a number that stands in it. It grows only with a change that an earlier
 * program couldn't read, or would harm: that one refuses the file then.
 */
export const FORM = 1
export const formOf = (db: Database): number => Number(db.prepare('pragma application_id').get()?.application_id)
export const setForm = (db: Database): void => db.exec(`pragma application_id = ${FORM}`)

/** Each list of the state has a table of its own. */
export const tableOfList = (list: string): string => `list_${list}`
export const createList = (db: Database, list: string): void =>
  db.exec(`create table if not exists ${tableOfList(list)} (place integer primary key, ${ROW})`)

export const namesIn = (db: Database, table: string): string[] =>
  db
    .prepare(`select name from ${table}`)
    .all()
    .map(({ name }) => String(name))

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

/** How long another program may keep the file to itself. */
export const PATIENCE_MS = 5_000
/** A window that was closed leaves a program a few seconds. */
const LAST_PATIENCE_MS = 1_000

function notOpened(path: string, error: unknown): OwnerError {
  const remedy = isDamage(error) ? ' Put a copy of it in its place.' : ''
  return new OwnerError(`${resolve(path)} can't be opened: ${(error as Error).message}. Nothing was changed.${remedy}`)
}

/** What it holds opens tills: nobody else on this machine reads it. */
export function createPrivate(path: string): void {
  if (!existsSync(path)) closeSync(openSync(path, 'a', 0o600))
}

/** A new file is there with its tables or not at all: one without them is what is left of a shop. */
function makeFile(path: string): void {
  const next = `${path}-new`
  for (const file of [next, logOf(next)]) rmSync(file, { force: true })
  createPrivate(next)
  const db = new DatabaseSync(next)
  try {
    db.exec(TABLES)
  } finally {
    closeFile(db)
  }
  renameSync(next, path)
  syncFolder(dirname(path))
}

export function openFile(path: string): Database {
  let db: Database | undefined
  try {
    if (!existsSync(path)) makeFile(path)
    db = new DatabaseSync(path, { timeout: PATIENCE_MS })
    if (formOf(db) > FORM) {
      throw new Error(
        'a newer version of this program has written it. Start that version; or put the copy that you made before it in its place',
      )
    }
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
    db.exec(`pragma busy_timeout = ${LAST_PATIENCE_MS}; pragma user_version = ${CLOSED}; pragma journal_mode = delete`)
  } catch {
    // Somebody else reads it, or the disk is full: the next start puts it in order.
  }
  db.close()
}
