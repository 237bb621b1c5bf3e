import type { PlainObject } from './validate.ts'

/** Secrets, and images in base64. */
const EXCLUDED_KEYS = ['pin', 'pinHash', 'pinSalt', 'photo']
const texts = new WeakMap<PlainObject, string>()

/** Sizes are listed as "Rice · 1 kg", and people type "rice 1 kg". */
export const goodsText = (text: string): string =>
  text
    .toLowerCase()
    .split(/[\s·]+/)
    .join(' ')
    .trim()

/** Receipts show their number as #A1-12, and it is stored without the #. */
export const receiptQuery = (typed: string): string => typed.trim().replace(/^#/, '')

/** Searches match any value of a record. */
export function searchText(row: PlainObject): string {
  const cached = texts.get(row)
  if (cached !== undefined) return cached
  const text = JSON.stringify(row, (key, value) => (EXCLUDED_KEYS.includes(key) ? undefined : value)).toLowerCase()
  texts.set(row, text)
  return text
}
