import { existsSync, linkSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { type JournalSource, openShop, type ShopOptions } from '../shop.ts'
import { createWindow } from '../window.ts'
import { OwnerError } from './file-errors.ts'
import { acquireLock, syncFolder, timestampedPath, walPath } from './file-place.ts'
import { openStore } from './store.ts'

/** Creates or replaces a shop's file, whole or not at all. */

export type MakeOptions = Omit<ShopOptions, 'store' | 'source'>

/** Removes a shop's file, and those that SQLite and its lock keep beside it. */
function removeFile(path: string): void {
  for (const end of ['', '-open', '-wal', '-shm']) rmSync(path + end, { force: true })
}

/** Replaces a file by what `make` writes. Returns the new name of the former one. */
export function replaceFile(path: string, make: (next: string) => void): string | undefined {
  const lock = acquireLock(path)
  const next = `${path}-next`
  removeFile(next)
  try {
    make(next)
    if (existsSync(walPath(next))) {
      throw new OwnerError(`${resolve(path)} could not be made: its disk may be full. Nothing was changed.`)
    }
    const previousPath = existsSync(path) ? timestampedPath(path) : undefined
    if (previousPath) {
      // Links instead of renaming, so that a crash never leaves the shop without a file: the next start would open an
      // empty shop.
      linkSync(path, previousPath)
      if (existsSync(walPath(path))) linkSync(walPath(path), walPath(previousPath))
    }
    renameSync(next, path)
    rmSync(walPath(path), { force: true })
    syncFolder(dirname(path))
    return previousPath
  } finally {
    removeFile(next)
    lock.close()
  }
}

/** Builds a shop's file from its journal. Returns the new name of the former file, if there was one. */
export const makeShopFile = (path: string, source: JournalSource, options: MakeOptions): string | undefined =>
  replaceFile(path, (next) => {
    const store = openStore(next)
    try {
      const shop = openShop({ ...options, store, source })
      shop.unloadOldRows()
      // Sums up years of receipts now, so that the first till doesn't wait.
      store.saveFigures(createWindow(shop).figures())
    } finally {
      store.close()
    }
  })

const FIRST_REPORT_MS = 2_000
const REPORT_INTERVAL_MS = 10_000

/** Returns a function that takes the finished fraction of a long task, and reports it every few seconds. */
export function createProgress(report: (text: string) => void): (fraction: number) => void {
  let nextReport = Date.now() + FIRST_REPORT_MS
  return (fraction) => {
    if (Date.now() < nextReport) return
    nextReport = Date.now() + REPORT_INTERVAL_MS
    report(`${Math.floor(100 * fraction)} %`)
  }
}
