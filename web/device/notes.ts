import { isPlainObject } from '../../shared/core/validate.ts'

/** The small texts that a device keeps for itself: choices, counts, and what it did last. */

export type NoteStore = Pick<Storage, 'getItem' | 'setItem'> & Partial<Pick<Storage, 'removeItem'>>

/** What a store that is full or forbidden didn't take. It lasts as long as the page. */
const unwritten = new WeakMap<object, Map<string, string>>()

/** A store may be missing, full or forbidden: no work stops for it. */
export function notesOf(store: NoteStore | undefined) {
  const place = store ?? {}
  const kept = unwritten.get(place) ?? new Map<string, string>()
  unwritten.set(place, kept)

  function read(name: string): string | null {
    try {
      return kept.get(name) ?? store?.getItem(name) ?? null
    } catch {
      return null
    }
  }

  /** Whether it is still there after a restart. */
  function write(name: string, text: string | null): boolean {
    kept.delete(name)
    try {
      if (text === null) store?.removeItem?.(name)
      else store?.setItem(name, text)
      if (store) return true
    } catch {
      // Kept below.
    }
    if (text !== null) kept.set(name, text)
    return false
  }

  /** What was written as JSON; nothing where it can't be read. */
  function json(name: string): unknown {
    try {
      return JSON.parse(read(name) ?? 'null')
    } catch {
      return null
    }
  }

  function record<Row = unknown>(name: string): Record<string, Row> {
    const found = json(name)
    return isPlainObject(found) ? (found as Record<string, Row>) : {}
  }

  return { read, write, json, record }
}
