import { type Database, textIn } from './shop-file.ts'

/** A line of the journal. Without a text it can't be read any more, or is no longer what was written. */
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

/** All lines of a journal that a disk may have damaged. */
export function* linesIn(db: Database, onRead: (share: number) => void): Generator<Line> {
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
