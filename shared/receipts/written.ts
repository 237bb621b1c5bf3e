import type { AuditRow } from '../state/model.ts'
import type { ReceiptRow } from './rows.ts'

/** When and where rows were written, and what they take back: by that they are found among those of years. */

/** When a row was written; empty when it doesn't say. */
export function writtenAt(row: { at?: string }): string {
  // Older receipts say it in another word.
  return row.at ?? (row as { createdAt?: string }).createdAt ?? ''
}

/** In the place of a day, for a row that no report may pass over. */
export const SUSPECT = 'suspect'
export const KNOWN_TYPES: readonly string[] = ['SALE', 'REFUND']

/** The day in UTC, which finds the receipts near a window without reading the others. */
export function utcDay(row: ReceiptRow): string {
  const at = KNOWN_TYPES.includes(row.type) ? writtenAt(row) : ''
  if (at.endsWith('Z')) return at.slice(0, 10)
  const stamp = Date.parse(at)
  return Number.isNaN(stamp) ? SUSPECT : new Date(stamp).toISOString().slice(0, 10)
}

export const refundOf = (row: ReceiptRow): string | null => (row.type === 'REFUND' ? row.originalSaleId : null)

/** The sale that a void takes back whole. */
export const voidOf = (row: ReceiptRow): string | null =>
  row.type === 'REFUND' && row.void === true ? row.originalSaleId : null

/** Empty for a time that is written in another way. */
export const dayWritten = (at: string): string => (at.endsWith('Z') ? at.slice(0, 10) : '')

/** The day in UTC of what needed an approval. Where it is empty, the row is looked at whatever the days. */
export const approvalDay = ({ approval, at }: AuditRow) => (approval ? dayWritten(at) : null)

/** The device that sent a change. */
export const sentFrom = ({ deviceId }: AuditRow): readonly string[] => (deviceId ? [deviceId] : [])
