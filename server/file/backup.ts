import { closeSync, existsSync, fsyncSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { OwnerError } from './file-fault.ts'
import { syncFolder } from './file-place.ts'
import { createPrivate, FILE, PATIENCE_MS } from './shop-file.ts'

/** Writes all that a shop is into a new file, as it stands at one moment, while its server goes on. */
function writeCopy(shop: string, copy: string): void {
  const db = new DatabaseSync(shop, { readOnly: true, timeout: PATIENCE_MS })
  try {
    createPrivate(copy)
    db.prepare('vacuum into ?').run(copy)
  } finally {
    db.close()
  }
  const file = openSync(copy, 'r+')
  fsyncSync(file)
  closeSync(file)
}

/** The copy is there whole or not at all, and never in the place of another file. Gives what the owner is told. */
export function backUp(to: string, path = FILE): string {
  const [shop, target] = [resolve(path), resolve(to)]
  if (!existsSync(shop)) throw new OwnerError(`There is no shop in ${shop} yet.`)
  if (existsSync(target)) throw new OwnerError(`${target} is there already. Name a new file.`)
  if (!existsSync(dirname(target))) throw new OwnerError(`There is no folder ${dirname(target)}.`)
  const copy = `${target}.unfinished`
  rmSync(copy, { force: true })
  try {
    writeCopy(shop, copy)
    renameSync(copy, target)
    syncFolder(dirname(target))
  } catch (error) {
    rmSync(copy, { force: true })
    throw new OwnerError(`The shop was not copied: ${(error as Error).message}.`)
  }
  return `The whole shop is copied to ${target}.`
}
