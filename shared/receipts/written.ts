import type { AuditRow } from '../state/model.ts'
import type { ReceiptRow } from './rows.ts'

/**
 * Keys by which the shop server finds rows among those of years. `server/file/looked-for.ts` stores results by the
 * names of these functions.
 */

/** Returns an empty string if the row has no time. */
export function writtenAt(row: { at?: string }): string {
  // Older receipts call it `createdAt`.
  return row.at ?? (row as { createdAt?: string }).createdAt ?? ''
}

/** Stands for the day of a damaged row, which reports must read and refuse. */
export const UNKNOWN_DAY = 'suspect'
export const RECEIPT_TYPES: readonly string[] = ['SALE', 'REFUND']

/** The day in UTC, by which the receipts near a window are found without reading all others. */
export function utcDay(row: ReceiptRow): string {
  const at = RECEIPT_TYPES.includes(row.type) ? writtenAt(row) : ''
  if (at.endsWith('Z')) return at.slice(0, 10)
  const stamp = Date.parse(at)
  return Number.isNaN(stamp) ? UNKNOWN_DAY : new Date(stamp).toISOString().slice(0, 10)
}

/** The id of the sale that a refund belongs to. */
export const refundOf = (row: ReceiptRow): string | null => (row.type === 'REFUND' ? row.originalSaleId : null)

/** The id of the sale that a void cancels. */
export const voidOf = (row: ReceiptRow): string | null =>
  row.type === 'REFUND' && row.void === true ? row.originalSaleId : null

/** Returns an empty string for times that aren't in UTC. */
export const utcDayOrEmpty = (at: string): string => (at.endsWith('Z') ? at.slice(0, 10) : '')

/** The day in UTC of a row with an approval. Rows with an empty day match every window. */
export const approvalDay = ({ approval, at }: AuditRow) => (approval ? utcDayOrEmpty(at) : null)

/** The device that a row of the log came from, as a list. */
export const sentFrom = ({ deviceId }: AuditRow): readonly string[] => (deviceId ? [deviceId] : [])
