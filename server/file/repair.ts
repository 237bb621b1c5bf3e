import { resolve } from 'node:path'
import { journalRow } from '../journal.ts'
import type { JournalRow } from '../records.ts'
import { copyShop } from './copied-shop.ts'
import { allDamageIn, type Damage } from './damage.ts'
import { isDamage } from './file-fault.ts'
import { lockOf } from './file-place.ts'
import { linesIn } from './journal-lines.ts'
import { type MakeOptions, makeFile, progress, replaced } from './made-file.ts'
import { closeFile, type Database, openFile } from './shop-file.ts'

/** What is made of a damaged file: the same shop with what is left of its journal, or the shop that its journal tells. */

function reading<T>(path: string, work: (db: Database) => T): T {
  const db = openFile(path)
  try {
    return work(db)
  } finally {
    closeFile(db)
  }
}

function* rowsIn(path: string, onRead: (share: number) => void): Generator<JournalRow> {
  const db = openFile(path)
  try {
    for (const { text = '' } of linesIn(db, onRead)) yield journalRow(text)
  } finally {
    closeFile(db)
  }
}

const MOST_NAMED = 20
const named = (all: readonly unknown[]): string =>
  all.slice(0, MOST_NAMED).join(', ') + (all.length > MOST_NAMED ? ` and ${all.length - MOST_NAMED} more` : '')

function damageOf(db: Database): Damage[] {
  try {
    return [...allDamageIn(db)].flatMap((found) => found ?? [])
  } catch (error) {
    return [{ table: 'lists', what: (error as Error).message }]
  }
}

/** Puts the shop in order where a disk has damaged its file, which is kept under another name. */
export function repair(path: string, options: MakeOptions): void {
  const { report = console.error } = options
  lockOf(path).close()
  const damage = reading(path, damageOf)
  if (!damage.length) return
  report(`${resolve(path)} is damaged: ${named(damage.map(({ what }) => what))}`)

  const onRead = progress(report)
  const damaged = new Set(damage.map(({ table }) => table))
  let lost: number[] = []
  let kept: string | undefined
  try {
    kept = replaced(path, (next) => {
      lost = reading(path, (db) => copyShop(db, next, damaged, onRead))
    })
    report('The shop is whole, with all that it sold.')
    if (lost.length) report(`Its journal lacks these lines from now on: ${named(lost)}`)
  } catch (error) {
    if (!isDamage(error)) throw error
    report('Making the shop anew from its journal. A year of receipts takes some minutes.')
    kept = makeFile(path, { name: 'its journal', rows: rowsIn(path, onRead) }, options)
  }
  report(`The damaged file is kept as ${kept}`)
}
