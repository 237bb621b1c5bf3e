import {
  closeSync,
  existsSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readSync,
  realpathSync,
  renameSync,
  statSync,
} from 'node:fs'
import { dirname, resolve } from 'node:path'
import { DatabaseSync, type DatabaseSyncInstance } from '@photostructure/sqlite'
import { LEAVE_OUT_FLAG, OwnerError, sqliteCode } from './file-errors.ts'

/** The location of the shop's file, the files beside it, and its lock. */

/** SQLite's write-ahead log, which has the latest changes until the database is closed. */
export const walPath = (path: string): string => `${path}-wal`

/** An unused name, to keep a file that is replaced. */
export const timestampedPath = (path: string): string => `${path}.${new Date().toISOString().replaceAll(':', '-')}`

/** Makes new and renamed files survive a power cut. */
export function syncFolder(path: string): void {
  try {
    const folder = openSync(path, 'r')
    fsyncSync(folder)
    closeSync(folder)
  } catch {
    // Windows can't sync folders, and doesn't need to.
  }
}

/** Resolves links, so that two servers that use different names for one file share its lock. */
export function realFilePath(path: string): string {
  if (existsSync(path)) return realpathSync(path)
  if (!lstatSync(path, { throwIfNoEntry: false })) return path
  throw new OwnerError(`${resolve(path)} leads to a file that isn't there. Is its disk connected?`)
}

// ---------- lock ----------

const SQLITE_BUSY = 5
class AlreadyOpenError extends OwnerError {}

/** Allows one server per file. The system releases the lock when the program ends, even after a crash. */
export function acquireLock(name: string): DatabaseSyncInstance {
  const path = realFilePath(name)
  let lock: DatabaseSyncInstance | undefined
  try {
    mkdirSync(dirname(path), { recursive: true })
    lock = new DatabaseSync(`${path}-open`)
    lock.exec('begin exclusive')
    return lock
  } catch (error) {
    lock?.close()
    const { message } = error as Error
    if (sqliteCode(error) === SQLITE_BUSY)
      throw new AlreadyOpenError(`Another shop server has ${resolve(path)} open: stop that one first.`)
    throw new OwnerError(`${resolve(path)} can't be opened: ${message}. Nothing was changed.`)
  }
}

export function isShopOpen(path: string): boolean {
  try {
    acquireLock(path).close()
    return false
  } catch (error) {
    if (error instanceof AlreadyOpenError) return true
    throw error
  }
}

// ---------- log ----------

/** Byte offsets in the header of an SQLite file. `bytes` is the length that is read of it. */
const HEADER = { pageSize: 16, log: 18, pages: 28, mark: 60, bytes: 64 }
const [ROLLBACK_MODE, WAL_MODE] = [1, 2]
const MAX_PAGE_SIZE = 65_536

/** Marks a closed file, which needs no log. Removed while the file is open. */
export const CLOSED_MARK = 1

function readHeader(path: string): Buffer {
  const header = Buffer.alloc(HEADER.bytes)
  const file = openSync(path, 'r')
  readSync(file, header, 0, header.length, 0)
  closeSync(file)
  return header
}

/** Returns a message for the owner, and whether only the log is missing. Undefined if nothing is. */
function findMissingPart(path: string): { what: string; isLog?: true } | undefined {
  const [name, walFile] = [resolve(path), resolve(walPath(path))]
  if (!existsSync(path)) {
    const what = `${name} is missing, while ${walFile} has what the shop did last. Put that file back, or a copy of it; or remove ${walFile} to begin a new shop.`
    return { what }
  }
  const header = readHeader(path)
  const pageSize = header.readUInt16BE(HEADER.pageSize)
  const size = header.readUInt32BE(HEADER.pages) * (pageSize === 1 ? MAX_PAGE_SIZE : pageSize)
  const hasLog = existsSync(walPath(path))
  const isLogMissing = !hasLog && header[HEADER.log] === WAL_MODE && header.readUInt32BE(HEADER.mark) !== CLOSED_MARK
  if (!size || (!hasLog && !isLogMissing && statSync(path).size < size)) {
    return { what: `${name} is not whole. Is it still being copied? Else put a copy of it in its place.` }
  }
  if (!isLogMissing) return undefined
  const what =
    `${name} lacks what the shop did last: that is in ${walFile}, which is not there. It was copied without it, or another ` +
    `server has it open. Put both files here; or go on with what this one has: npm start -- ${LEAVE_OUT_FLAG}`
  return { what, isLog: true }
}

/**
 * Refuses an incomplete file, which would open as an older or an empty shop. Also sets aside a log that belongs to
 * another file, for example if a backup was put in place of a shop that had crashed: its latest changes would be
 * written into the backup. Must run before the database is opened, since reading the file releases SQLite's locks on
 * it.
 */
export function assertComplete(path: string, allowMissingLog = false): void {
  if (!existsSync(path) && !existsSync(walPath(path))) return
  const lock = acquireLock(path)
  try {
    const missing = findMissingPart(path)
    if (missing && !(missing.isLog && allowMissingLog)) throw new OwnerError(`${missing.what} Nothing was changed.`)
    const isForeign = existsSync(walPath(path)) && readHeader(path)[HEADER.log] === ROLLBACK_MODE
    if (isForeign) renameSync(walPath(path), walPath(timestampedPath(path)))
  } finally {
    lock.close()
  }
}

// ---------- watching ----------

/** Tells whether an open file is still the one under its name. */
export function watchFile(path: string) {
  const file = openSync(path, 'r')
  const isInPlace = () => {
    const [opened, named] = [fstatSync(file), statSync(path, { throwIfNoEntry: false })]
    return opened.ino === named?.ino && opened.dev === named.dev
  }
  // Some network disks report another inode each time.
  const hasStableIds = isInPlace()
  const logMode = Buffer.alloc(1)
  return {
    /** `moved`: the name has another file, or none. `overwritten`: the content was replaced. */
    place(): 'here' | 'moved' | 'overwritten' {
      if (hasStableIds && !isInPlace()) return 'moved'
      return readSync(file, logMode, 0, 1, HEADER.log) && logMode[0] === WAL_MODE ? 'here' : 'overwritten'
    },
    close: () => closeSync(file),
  }
}
