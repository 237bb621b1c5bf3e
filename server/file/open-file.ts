import { existsSync, renameSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { NotWritten, Replaced } from './file-fault.ts'
import { fileAt, lockOf, setAsideName, watch } from './file-place.ts'
import { closeFile, createPrivate, type Database, openFile } from './shop-file.ts'

/** Keeps the shop where another file was put in the place of its own, or nothing; gives what its owner is told. */
function keepMoved(db: Database, path: string): string {
  const kept = setAsideName(path)
  createPrivate(kept)
  db.prepare('vacuum into ?').run(kept)
  if (existsSync(path)) {
    return `${resolve(path)} was replaced while the shop was open. The shop that it was until then is kept as ${resolve(kept)}.`
  }
  renameSync(kept, path)
  return `${resolve(path)} was taken away while the shop was open, and is there again.`
}

export function serveFile(name: string) {
  const path = fileAt(name)
  const lock = lockOf(path)
  let db: Database
  try {
    db = openFile(path)
  } catch (error) {
    lock.close()
    throw error
  }
  const watched = watch(path)
  let failure: NotWritten | undefined
  let isMarked = false
  let isKept = false

  function assertInPlace(): void {
    const place = watched.place()
    if (place === 'here') return
    if (place === 'overwritten') throw new Replaced(resolve(path))
    const told = keepMoved(db, path)
    isKept = true
    throw new Error(told)
  }

  function inOne(work: () => void): void {
    if (failure) throw failure
    const isPart = db.isTransaction
    try {
      if (!isPart) {
        assertInPlace()
        db.exec('begin immediate')
      }
      work()
      if (!isPart) db.exec('commit')
    } catch (error) {
      if (db.isOpen && db.isTransaction) db.exec('rollback')
      failure = error instanceof NotWritten ? error : new NotWritten(error)
      throw failure
    }
  }

  function emptyLog(): void {
    if (failure || watched.place() !== 'here') return
    try {
      // From now on the file alone is a part of the shop.
      if (!isMarked && db.prepare('pragma user_version').get()?.user_version) db.exec('pragma user_version = 0')
      isMarked = true
      db.exec('pragma wal_checkpoint(passive)')
    } catch {
      // A full disk has no room for it: the log stays.
    }
  }
  emptyLog()

  return {
    db,
    /** All of it or nothing. After a failure nothing more is written: what was taken for written may not be. */
    inOne,
    /** Brings into the file itself what stands in its log: that is all that a copy of the file alone would lack. */
    emptyLog,
    close() {
      if (!db.isOpen) return
      const place = watched.place()
      // Whatever stands there now isn't to be written to: the end of this program lets go of it.
      if (place === 'overwritten') return
      // With its whole folder gone, there is nowhere to keep it.
      if (place === 'moved' && !isKept && existsSync(dirname(path))) keepMoved(db, path)
      closeFile(db)
      watched.end()
      lock.close()
    },
  }
}

/** A shop's database while its server runs: written as a whole or not at all, and only where it still stands. */
export type ServedFile = ReturnType<typeof serveFile>
