import type { JournalRow } from './records.ts'

/** All changes of the shop, in order. */
export interface Journal {
  readonly rows: readonly JournalRow[]
  append(row: JournalRow): void
  /** Makes appended rows survive a crash and a power cut. Throws if it can't. */
  flush(): void
}

/** Keeps the journal in memory, for tests and demos. */
export function memoryJournal(rows: JournalRow[] = []): Journal {
  return { rows, append: (row) => void rows.push(structuredClone(row)), flush: () => undefined }
}

/** Parses a line. A damaged one becomes a row of the kind `damaged`, and is refused when it is applied. */
export function parseJournalRow(text: string): JournalRow {
  try {
    const row = JSON.parse(text)
    if (typeof row?.kind === 'string') return row
  } catch {
    // Handled below.
  }
  return { kind: 'damaged' }
}
