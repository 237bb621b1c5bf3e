import { existsSync, renameSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { FileReplacedError, WriteError } from './file-errors.ts'
import { acquireLock, realFilePath, timestampedPath, watchFile } from './file-place.ts'
import { closeDatabase, createPrivateFile, type Database, openDatabase } from './shop-file.ts'

/** Saves the open shop, whose file was replaced or removed. Returns a message for the owner. */
function saveMovedShop(db: Database, path: string): string {
  const savedPath = timestampedPath(path)
  createPrivateFile(savedPath)
  db.prepare('vacuum into ?').run(savedPath)
  if (existsSync(path)) {
    return `${resolve(path)} was replaced while the shop was open. The shop that it was until then is kept as ${resolve(savedPath)}.`
  }
  renameSync(savedPath, path)
  return `${resolve(path)} was taken away while the shop was open, and is there again.`
}

export function openLockedDatabase(name: string) {
  const path = realFilePath(name)
  const lock = acquireLock(path)
  let db: Database
  try {
    db = openDatabase(path)
  } catch (error) {
    lock.close()
    throw error
  }
  const fileWatch = watchFile(path)
  let failure: WriteError | undefined
  let isMarkedOpen = false
  let isSaved = false

  /** Throws if the file was replaced or removed, and saves the shop first if that is possible. */
  function assertInPlace(): void {
    const place = fileWatch.place()
    if (place === 'here') return
    if (place === 'overwritten') throw new FileReplacedError(resolve(path))
    const message = saveMovedShop(db, path)
    isSaved = true
    throw new Error(message)
  }

  let isReading = false
  function endReading(): void {
    // Nothing was written. After a damaged page was read, a commit would report it once more.
    if (isReading && db.isOpen && db.isTransaction) db.exec('rollback')
    isReading = false
  }

  /** Begins a transaction for all reads until the next turn: one for each takes five times as long as reading a row. */
  function startReading(): void {
    if (db.isTransaction) return
    db.exec('begin')
    isReading = true
    queueMicrotask(endReading)
  }

  function inTransaction(work: () => void): void {
    if (failure) throw failure
    endReading()
    const isNested = db.isTransaction
    try {
      if (!isNested) {
        assertInPlace()
        db.exec('begin immediate')
      }
      work()
      if (!isNested) db.exec('commit')
    } catch (error) {
      if (db.isOpen && db.isTransaction) db.exec('rollback')
      failure = error instanceof WriteError ? error : new WriteError(error)
      throw failure
    }
  }

  function checkpoint(): void {
    if (failure || fileWatch.place() !== 'here') return
    endReading()
    try {
      // Marks the file as open: without its log it is incomplete.
      if (!isMarkedOpen && db.prepare('pragma user_version').get()?.user_version) db.exec('pragma user_version = 0')
      isMarkedOpen = true
      db.exec('pragma wal_checkpoint(passive)')
    } catch {
      // The disk is full. The log stays.
    }
  }
  checkpoint()

  return {
    db,
    /**
     * Runs `work` in a transaction. After a failure all writes are refused until the file is opened again: the rows of
     * the failed one already count as written in memory, and would be left out.
     */
    inTransaction,
    startReading,
    /** Moves the log's changes into the file, so that a copy of the file alone lacks only later ones. */
    checkpoint,
    close() {
      if (!db.isOpen) return
      endReading()
      const place = fileWatch.place()
      // Doesn't touch the new content. The lock is released when the program ends.
      if (place === 'overwritten') return
      // If the folder is gone too, there is no place to save the shop.
      if (place === 'moved' && !isSaved && existsSync(dirname(path))) saveMovedShop(db, path)
      closeDatabase(db)
      fileWatch.close()
      lock.close()
    },
  }
}

/** The database of a running server, which is locked for other servers. */
export type LockedDatabase = ReturnType<typeof openLockedDatabase>
