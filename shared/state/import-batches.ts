import { MAX_JSON_NODES } from '../core/validate.ts'

/** Rows of one `entity.import`. */
export const MAX_IMPORT_ROWS = 10_000

/** Limits of one import, with room for the rest of its command: the engine and the sync refuse larger ones. */
const MAX_BATCH_VALUES = MAX_JSON_NODES - 100
const MAX_BATCH_BYTES = 1_700_000

function countValues(value: unknown): number {
  if (typeof value !== 'object' || value === null) return 1
  let count = 1
  for (const member of Object.values(value)) count += countValues(member)
  return count
}

/** The length in UTF-8. */
function countBytes(text: string): number {
  let bytes = text.length
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    // Half a surrogate pair takes two of its four bytes.
    if (code >= 0x80) bytes += code < 0x800 || (code >= 0xd800 && code < 0xe000) ? 1 : 2
  }
  return bytes
}

/** Splits rows into batches within the limits of an import, in their order. */
export function importBatches<T extends object>(rows: readonly T[]): T[][] {
  const batches: T[][] = []
  let values = 0
  let bytes = 0
  for (const row of rows) {
    const rowValues = countValues(row)
    const rowBytes = countBytes(JSON.stringify(row)) + 1
    const batch = batches.at(-1)
    if (
      batch &&
      batch.length < MAX_IMPORT_ROWS &&
      values + rowValues <= MAX_BATCH_VALUES &&
      bytes + rowBytes <= MAX_BATCH_BYTES
    ) {
      batch.push(row)
      values += rowValues
      bytes += rowBytes
    } else {
      batches.push([row])
      values = rowValues
      bytes = rowBytes
    }
  }
  return batches
}
