import type { PlainObject } from './validate.ts'

/** Secrets, and pictures: their letters are no words. */
const UNREAD = ['pin', 'pinHash', 'pinSalt', 'photo']
const texts = new WeakMap<PlainObject, string>()

/** A search finds a record by anything that it holds. */
export function searchText(row: PlainObject): string {
  const known = texts.get(row)
  if (known !== undefined) return known
  const text = JSON.stringify(row, (key, value) => (UNREAD.includes(key) ? undefined : value)).toLowerCase()
  texts.set(row, text)
  return text
}
