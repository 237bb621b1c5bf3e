/*
 * Searches a shop's file for damage and, where it finds some, puts a newly written file in its
 * place. Copying comes first, guided by the names of the damaged tables. If that copy itself fails
 * with a damage error, the journal in the same file is replayed instead. Either way yields the
 * path where the damaged file is kept.
 */
import { resolve } from 'node:path'
import { parseJournalRow } from '../journal.ts'
import type { JournalRow } from '../records.ts'
import { copyShop } from './copy-shop.ts'
import { type Damage, findAllDamage } from './damage.ts'
import { isDamageError } from './file-errors.ts'
import { acquireLock } from './file-place.ts'
import { readLines } from './journal-lines.ts'
import { createProgress, type MakeOptions, makeShopFile, replaceFile } from './make-file.ts'
import { closeDatabase, type Database, openDatabase } from './shop-file.ts'

/**
 * Repairs a damaged file: restores damaged rows from their second copies, or else builds the shop again from its
 * journal.
 */

function withDatabase<T>(path: string, work: (db: Database) => T): T {
  // The work must finish before it returns: a generator handed back from here would find its
  // database closed.
  const db = openDatabase(path)
  try {
    return work(db)
  } finally {
    closeDatabase(db)
  }
}

/**
 * Opens the file when the first row is asked for, and closes it when the rows end or the consumer
 * stops early.
 */
function* readJournal(path: string, onProgress: (fraction: number) => void): Generator<JournalRow> {
  const db = openDatabase(path)
  try {
    for (const { text = '' } of readLines(db, onProgress)) yield parseJournalRow(text)
  } finally {
    closeDatabase(db)
  }
}

const MAX_NAMED = 20
/**
 * With 23 values, this names 20 and adds "and 3 more".
 */
const joinSome = (values: readonly unknown[]): string =>
  values.slice(0, MAX_NAMED).join(', ') + (values.length > MAX_NAMED ? ` and ${values.length - MAX_NAMED} more` : '')

function listDamage(db: Database): Damage[] {
  try {
    // Spread inside the try, so that an error thrown midway through the search counts as damage
    // too.
    return [...findAllDamage(db)].flatMap((found) => found ?? [])
  } catch (error) {
    return [{ table: 'lists', what: (error as Error).message }]
  }
}

/** Repairs the file if it is damaged, and keeps the damaged one under another name. */
export function repairFile(path: string, options: MakeOptions): void {
  const { report = console.error } = options
  acquireLock(path).close()
  const damage = withDatabase(path, listDamage)
  if (!damage.length) return
  report(`${resolve(path)} is damaged: ${joinSome(damage.map(({ what }) => what))}`)

  const onProgress = createProgress(report)
  const damaged = new Set(damage.map(({ table }) => table))
  let lostLines: number[] = []
  let damagedPath: string | undefined
  try {
    damagedPath = replaceFile(path, (next) => {
      lostLines = withDatabase(path, (db) => copyShop(db, next, damaged, onProgress))
    })
    report('The shop is whole, with all that it sold.')
    if (lostLines.length) report(`Its journal lacks these lines from now on: ${joinSome(lostLines)}`)
  } catch (error) {
    // Other errors end the repair here, without a rebuild.
    if (!isDamageError(error)) throw error
    report('Making the shop anew from its journal. A year of receipts takes some minutes.')
    damagedPath = makeShopFile(path, { name: 'its journal', rows: readJournal(path, onProgress) }, options)
  }
  report(`The damaged file is kept as ${damagedPath}`)
}
