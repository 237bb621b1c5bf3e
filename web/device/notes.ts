import { isPlainObject } from '../../shared/core/validate.ts'

/** Stores small texts on this device, such as choices and counts. */

export type NoteStore = Pick<Storage, 'getItem' | 'setItem'> & Partial<Pick<Storage, 'removeItem'>>

/** Values that the store didn't accept. They last as long as the page. */
const unwritten = new WeakMap<object, Map<string, string>>()

/** Never throws, even if the store is missing, full or forbidden. */
export function createNotes(store: NoteStore | undefined) {
  const key = store ?? {}
  const memory = unwritten.get(key) ?? new Map<string, string>()
  unwritten.set(key, memory)

  function read(name: string): string | null {
    try {
      return memory.get(name) ?? store?.getItem(name) ?? null
    } catch {
      return null
    }
  }

  /** Returns whether the value will survive a restart. */
  function write(name: string, text: string | null): boolean {
    memory.delete(name)
    try {
      if (text === null) store?.removeItem?.(name)
      else store?.setItem(name, text)
      if (store) return true
    } catch {
      // Kept below.
    }
    if (text !== null) memory.set(name, text)
    return false
  }

  /** Returns null if the text isn't valid JSON. */
  function readJson(name: string): unknown {
    try {
      return JSON.parse(read(name) ?? 'null')
    } catch {
      return null
    }
  }

  function readRecord<Row = unknown>(name: string): Record<string, Row> {
    const value = readJson(name)
    return isPlainObject(value) ? (value as Record<string, Row>) : {}
  }

  return { read, write, readJson, readRecord }
}
