import { closeSync, existsSync, fsyncSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { OwnerError } from './file-errors.ts'
import { syncFolder } from './file-place.ts'
import { BUSY_TIMEOUT_MS, createPrivateFile, SHOP_FILE } from './shop-file.ts'

/** Copies the database as of one moment, while its server may go on writing. */
function writeCopy(source: string, copy: string): void {
  const db = new DatabaseSync(source, { readOnly: true, timeout: BUSY_TIMEOUT_MS })
  try {
    createPrivateFile(copy)
    db.prepare('vacuum into ?').run(copy)
  } finally {
    db.close()
  }
  const file = openSync(copy, 'r+')
  fsyncSync(file)
  closeSync(file)
}

/** Copies the shop's file, whole or not at all, and never overwrites a file. Returns a message for the owner. */
export function backUp(copyPath: string, shopPath = SHOP_FILE): string {
  const [source, target] = [resolve(shopPath), resolve(copyPath)]
  if (!existsSync(source)) throw new OwnerError(`There is no shop in ${source} yet.`)
  if (existsSync(target)) throw new OwnerError(`${target} is there already. Name a new file.`)
  if (!existsSync(dirname(target))) throw new OwnerError(`There is no folder ${dirname(target)}.`)
  const copy = `${target}.unfinished`
  rmSync(copy, { force: true })
  try {
    writeCopy(source, copy)
    renameSync(copy, target)
    syncFolder(dirname(target))
  } catch (error) {
    rmSync(copy, { force: true })
    throw new OwnerError(`The shop was not copied: ${(error as Error).message}.`)
  }
  return `The whole shop is copied to ${target}.`
}
