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
import { faultNumber, LEAVE_OUT, OwnerError } from './file-fault.ts'

/** Where the shop's file stands, what belongs beside it, and who has it open. */

/** SQLite keeps the newest changes here, until the file is closed. */
export const logOf = (path: string): string => `${path}-wal`

/** A name that no other file has, for what somebody may still need. */
export const setAsideName = (path: string): string => `${path}.${new Date().toISOString().replaceAll(':', '-')}`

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

/** The file itself, whatever links lead to it: two servers that name it otherwise must meet. */
export function fileAt(path: string): string {
  if (existsSync(path)) return realpathSync(path)
  if (!lstatSync(path, { throwIfNoEntry: false })) return path
  throw new OwnerError(`${resolve(path)} leads to a file that isn't there. Is its disk connected?`)
}

// ---------- one server ----------

const BUSY = 5
class Taken extends OwnerError {}

/** One server at a time: the system lets go of the lock when its program ends, however it ends. */
export function lockOf(name: string): DatabaseSyncInstance {
  const path = fileAt(name)
  let lock: DatabaseSyncInstance | undefined
  try {
    mkdirSync(dirname(path), { recursive: true })
    lock = new DatabaseSync(`${path}-open`)
    lock.exec('begin exclusive')
    return lock
  } catch (error) {
    lock?.close()
    const { message } = error as Error
    if (faultNumber(error) === BUSY)
      throw new Taken(`Another shop server has ${resolve(path)} open: stop that one first.`)
    throw new OwnerError(`${resolve(path)} can't be opened: ${message}. Nothing was changed.`)
  }
}

/** Whether a server has the shop open. */
export function isServed(path: string): boolean {
  try {
    lockOf(path).close()
    return false
  } catch (error) {
    if (error instanceof Taken) return true
    throw error
  }
}

// ---------- its log ----------

/** What the header of a database tells, by its place. */
const HEADER = { pageSize: 16, log: 18, pages: 28, mark: 60, bytes: 64 }
const [WITHOUT_LOG, WITH_LOG] = [1, 2]
const LARGEST_PAGE = 65_536

/** The mark of a file that holds all of the shop: whoever closes it sets it, and whoever opens it takes it away. */
export const CLOSED = 1

function headerOf(path: string): Buffer {
  const header = Buffer.alloc(HEADER.bytes)
  const file = openSync(path, 'r')
  readSync(file, header, 0, header.length, 0)
  closeSync(file)
  return header
}

/** What is missing of a shop's file, in words for its owner, and whether the shop can do without. */
function lackOf(path: string): { what: string; isLog?: true } | undefined {
  const [name, log] = [resolve(path), resolve(logOf(path))]
  if (!existsSync(path)) {
    const what = `${name} is missing, while ${log} has what the shop did last. Put that file back, or a copy of it; or remove ${log} to begin a new shop.`
    return { what }
  }
  const header = headerOf(path)
  const pageSize = header.readUInt16BE(HEADER.pageSize)
  const size = header.readUInt32BE(HEADER.pages) * (pageSize === 1 ? LARGEST_PAGE : pageSize)
  const hasLog = existsSync(logOf(path))
  const isWithout = !hasLog && header[HEADER.log] === WITH_LOG && header.readUInt32BE(HEADER.mark) !== CLOSED
  if (!size || (!hasLog && !isWithout && statSync(path).size < size)) {
    return { what: `${name} is not whole. Is it still being copied? Else put a copy of it in its place.` }
  }
  if (!isWithout) return undefined
  const what =
    `${name} lacks what the shop did last: that is in ${log}, which is not there. It was copied without it, or another ` +
    `server has it open. Put both files here; or go on with what this one has: npm start -- ${LEAVE_OUT}`
  return { what, isLog: true }
}

/**
 * Refuses a file that is only a part of the shop: it would open as an older one, or as a new one without anything. Somebody
 * may also have put a copy in the place of a shop that wasn't closed, whose newest changes would be written into the copy: a
 * file that was closed, or made as a copy, says that it has no log. Call it before this program opens the database: reading
 * the file besides would end the locks on it.
 */
export function checkLog(path: string, goOn = false): void {
  if (!existsSync(path) && !existsSync(logOf(path))) return
  const lock = lockOf(path)
  try {
    const lack = lackOf(path)
    if (lack && !(lack.isLog && goOn)) throw new OwnerError(`${lack.what} Nothing was changed.`)
    const isForeign = existsSync(logOf(path)) && headerOf(path)[HEADER.log] === WITHOUT_LOG
    if (isForeign) renameSync(logOf(path), logOf(setAsideName(path)))
  } finally {
    lock.close()
  }
}

// ---------- while it is open ----------

/** Whether a file that this program has open is still the one under its name. */
export function watch(path: string) {
  const file = openSync(path, 'r')
  const isNamed = () => {
    const [one, other] = [fstatSync(file), statSync(path, { throwIfNoEntry: false })]
    return one.ino === other?.ino && one.dev === other.dev
  }
  // Some network disks number a file otherwise each time.
  const canTell = isNamed()
  const log = Buffer.alloc(1)
  return {
    /** `moved`: the name leads elsewhere, or nowhere. `overwritten`: what was opened is gone. */
    place(): 'here' | 'moved' | 'overwritten' {
      if (canTell && !isNamed()) return 'moved'
      return readSync(file, log, 0, 1, HEADER.log) && log[0] === WITH_LOG ? 'here' : 'overwritten'
    },
    end: () => closeSync(file),
  }
}
