import { resolve } from 'node:path'
import { rowOf } from '../journal.ts'
import type { JournalRow } from '../records.ts'
import { type Damage, damageIn, MADE_AGAIN } from './damage.ts'
import { type MakeOptions, makeFile, progress, replaced } from './made-file.ts'
import { closeFile, createList, type Database, lockOf, openFile, sealedText, tableOf, textIn } from './shop-file.ts'

/** What is made of a damaged file: the same shop with what is left of its journal, or the shop that its journal tells. */

/** A line without a text can't be read any more, or is no longer what was written. */
interface Line {
  line: number
  text?: string
}

/** Lines that are looked for behind the last good one, where the end of the table is lost. */
const MOST_LOST = 100_000

function lastLine(db: Database): number | undefined {
  try {
    return db.prepare('select max(line) last from journal').get()?.last ?? 0
  } catch {
    return undefined
  }
}

function* linesIn(db: Database, onRead: (share: number) => void): Generator<Line> {
  const at = db.prepare('select row, sum from journal where line = ?')
  const last = lastLine(db)
  let [line, lost] = [1, 0]
  for (; last === undefined ? lost < MOST_LOST : line <= last; line++) {
    onRead(last ? line / last : 0)
    let text: string
    try {
      text = textIn(at.get(line), 'journal')
    } catch {
      lost += 1
      continue
    }
    for (; lost; lost--) yield { line: line - lost }
    yield { line, text }
  }
  // It tells of all that is lost at the end, for nobody knows how much that is.
  if (lost) yield { line: line - lost }
}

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
    for (const { text = '' } of linesIn(db, onRead)) yield rowOf(text)
  } finally {
    closeFile(db)
  }
}

/** Copies the shop as it stands into a new file, and gives the lines of its journal that are lost. */
function copyShop(from: Database, path: string, onRead: (share: number) => void): number[] {
  const db = openFile(path)
  try {
    db.prepare('attach ? as damaged').run(from.location())
    const lists = db.prepare('select name from damaged.lists').all()
    for (const { name } of lists) createList(db, name)
    db.exec('begin')
    for (const table of ['state', 'facts', 'lists', 'photos', ...lists.map(({ name }) => tableOf(name))]) {
      db.exec(`insert into main.${table} select * from damaged.${table}`)
    }
    const add = db.prepare('insert into main.journal values (?, ?, ?)')
    const lost: number[] = []
    for (const { line, text } of linesIn(from, onRead)) {
      if (text === undefined) lost.push(line)
      else add.run(line, ...sealedText(text))
    }
    db.exec('commit; detach damaged')
    return lost
  } finally {
    closeFile(db)
  }
}

const MOST_NAMED = 20
const named = (all: readonly unknown[]): string =>
  all.slice(0, MOST_NAMED).join(', ') + (all.length > MOST_NAMED ? ` and ${all.length - MOST_NAMED} more` : '')

function damageOf(db: Database): Damage[] {
  try {
    return [...damageIn(db)].flatMap((found) => found ?? [])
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
  const isShopWhole = damage.every(({ table }) => table === 'journal' || MADE_AGAIN.includes(table))
  let kept: string | undefined
  if (isShopWhole) {
    let lost: number[] = []
    kept = replaced(path, (next) => {
      lost = reading(path, (db) => copyShop(db, next, onRead))
    })
    report('The shop is whole, with all that it sold.')
    if (lost.length) report(`Its journal lacks these lines from now on: ${named(lost)}`)
  } else {
    report('Making the shop anew from its journal. A year of receipts takes some minutes.')
    kept = makeFile(path, { name: 'its journal', rows: rowsIn(path, onRead) }, options)
  }
  report(`The damaged file is kept as ${kept}`)
}
