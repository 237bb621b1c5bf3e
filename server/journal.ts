import type { JournalRow } from './records.ts'

/** Everything that ever happened to the shop, in its order. */
export interface Journal {
  readonly rows: readonly JournalRow[]
  append(row: JournalRow): void
  /** What was appended is safe from the end of this program and from a power cut; it raises where it isn't. */
  flush(): void
}

/** A journal for a shop that lives as long as this program. */
export function memoryJournal(rows: JournalRow[] = []): Journal {
  return { rows, append: (row) => void rows.push(structuredClone(row)), flush: () => undefined }
}

/** The row that a text holds; one that nobody can read any more is told to whoever needs it. */
export function journalRow(text: string): JournalRow {
  try {
    const row = JSON.parse(text)
    if (typeof row?.kind === 'string') return row
  } catch {
    // Told below.
  }
  return { kind: 'damaged' }
}
