import { existsSync, linkSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { openShop, type Past, type ShopOptions } from '../shop.ts'
import { createWindow } from '../window.ts'
import { OwnerError } from './file-fault.ts'
import { lockOf, logOf, setAsideName, syncFolder } from './file-place.ts'
import { openStore } from './store.ts'

/** Files of a shop that are made anew: each is there whole or not at all. */

export type MakeOptions = Omit<ShopOptions, 'store' | 'from'>

function clear(path: string): void {
  for (const end of ['', '-open', '-wal', '-shm']) rmSync(path + end, { force: true })
}

/** Puts a file in its place once `make` has written it, and gives the name of the one that was there. */
export function replaced(path: string, make: (next: string) => void): string | undefined {
  const lock = lockOf(path)
  const next = `${path}-next`
  clear(next)
  try {
    make(next)
    if (existsSync(logOf(next))) {
      throw new OwnerError(`${resolve(path)} could not be made: its disk may be full. Nothing was changed.`)
    }
    const before = existsSync(path) ? setAsideName(path) : undefined
    if (before) {
      // The shop has a whole file under its name at each moment: a start without one would open an empty shop.
      linkSync(path, before)
      if (existsSync(logOf(path))) linkSync(logOf(path), logOf(before))
    }
    renameSync(next, path)
    rmSync(logOf(path), { force: true })
    syncFolder(dirname(path))
    return before
  } finally {
    clear(next)
    lock.close()
  }
}

/** Makes a shop from all that ever happened to it. */
export const makeFile = (path: string, from: Past, options: MakeOptions): string | undefined =>
  replaced(path, (next) => {
    const store = openStore(next)
    try {
      const shop = openShop({ ...options, store, from })
      shop.tidy()
      // The first till needn't wait for the sums of years.
      store.keepFigures(createWindow(shop).figures())
    } finally {
      store.close()
    }
  })

const FIRST_MS = 2_000
const EACH_MS = 10_000

/** Tells somebody who waits for minutes how far it is. */
export function progress(report: (text: string) => void): (share: number) => void {
  let next = Date.now() + FIRST_MS
  return (share) => {
    if (Date.now() < next) return
    next = Date.now() + EACH_MS
    report(`${Math.floor(100 * share)} %`)
  }
}
