import { readFileSync } from 'node:fs'
import type { JournalRow } from './records.ts'

/** Everything that ever happened to the shop, in its order. */
export interface Journal {
  readonly rows: Iterable<JournalRow>
  append(row: JournalRow): void
  /** What was appended is safe from the end of this program and from a power cut; it raises where it isn't. */
  flush(): void
}

/** SQLite's number for a full disk. */
const FULL = 13

/** The disk took nothing of what was changed last: the shop is as it was before. */
export class NotWritten extends Error {
  readonly isFull: boolean
  constructor(cause: unknown) {
    super(`The shop could not be written: ${(cause as Error).message}`, { cause })
    this.isFull = (cause as { errcode?: number }).errcode === FULL
  }
}

/** How people go on after a fault of the file. */
export const LEAVE_OUT = '--leave-out-damaged'

export function memoryJournal(rows: JournalRow[] = []): Journal & { readonly rows: readonly JournalRow[] } {
  return { rows, append: (row) => void rows.push(structuredClone(row)), flush: () => undefined }
}

/** The row that a text holds; one that nobody can read any more is told to whoever needs it. */
export function rowOf(text: string): JournalRow {
  try {
    const row = JSON.parse(text)
    if (typeof row?.kind === 'string') return row
  } catch {
    // Told below.
  }
  return { kind: 'damaged' }
}

const NEWLINE = 10

/** A journal as earlier versions kept it, a row a line. What stands behind the last end of a line was never safe. */
export function* rowsInFile(path: string): Generator<JournalRow> {
  const bytes = readFileSync(path)
  let start = 0
  for (let end = bytes.indexOf(NEWLINE); end >= 0; end = bytes.indexOf(NEWLINE, start)) {
    yield rowOf(bytes.toString('utf8', start, end))
    start = end + 1
  }
}
