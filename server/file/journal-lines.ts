import { storedTally } from './counts.ts'
import { type Database, verifiedText } from './shop-file.ts'

interface JournalLine {
  line: number
  text?: string
}

/** How far to search after the last readable line if the table's end is lost. */
const MAX_LOST_LINES = 100_000

function findLastLine(db: Database): number | undefined {
  try {
    const last = db.prepare('select max(line) last from journal').get()?.last ?? 0
    // A page that the disk didn't renew may hide later lines from this query.
    return last < (storedTally(db, 'journal')?.rows ?? 0) ? undefined : last
  } catch {
    return undefined
  }
}

/** Yields all lines of a journal. Damaged lines have no `text`. */
export function* readLines(db: Database, onProgress: (fraction: number) => void): Generator<JournalLine> {
  const selectLine = db.prepare('select row, sum from journal where line = ?')
  const lastKnown = findLastLine(db)
  let [line, lost] = [1, 0]
  for (; lastKnown === undefined ? lost < MAX_LOST_LINES : line <= lastKnown; line++) {
    onProgress(lastKnown ? line / lastKnown : 0)
    let text: string
    try {
      text = verifiedText(selectLine.get(line), 'journal')
    } catch {
      lost += 1
      continue
    }
    for (; lost; lost--) yield { line: line - lost }
    yield { line, text }
  }
  // If the table's end is lost, so is the number of its lines: they count as one.
  const lostAtEnd = lastKnown === undefined ? Math.min(lost, 1) : lost
  for (let index = 0; index < lostAtEnd; index++) yield { line: line - lost + index }
}
