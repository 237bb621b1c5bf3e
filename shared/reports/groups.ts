import { groupBy } from '../core/groups.ts'
import { pick } from '../core/json.ts'
import { roundQuantity } from '../core/validate.ts'
import { safeAdd } from '../receipts/amounts.ts'
import type { ReceiptRow } from '../receipts/rows.ts'

/** Groups rows of reports by reason, person or item. */

/** Selects rows by the time, the shop and the shift in which they were written. */
export interface Selection {
  /** Includes all receipts that `isSelected` accepts, so that the others need not be read. */
  receipts: readonly ReceiptRow[]
  /** Accepts all UTC days on which a selected row may have been written, and few others. */
  isNearbyDay(day: string): boolean
  isSelected(row: { at?: string; storeId?: string | null; shiftId?: string | null }): boolean
}

/** Returns a row for each group, with its common fields and its figures. */
export const summarizeGroups = <Row extends object, Name extends keyof Row, Figures extends object>(
  rows: readonly Row[],
  key: (row: Row) => string,
  commonFields: readonly Name[],
  figures: (group: readonly Row[]) => Figures,
) => [...groupBy(rows, key).values()].map((group) => ({ ...pick(group[0], commonFields), ...figures(group) }))

/** Typed reasons have no id: the same words are the same reason, in upper or lower case. */
export function reasonKey({ reasonId, reason }: { reasonId: string | null; reason: string }): string {
  return reasonId ?? reason.trim().toLowerCase()
}

export const itemKey = ({ itemId, variantName }: { itemId: string; variantName: string | null }) =>
  `${itemId}|${variantName ?? ''}`

/** Counts each receipt once, however many of its lines are listed. */
export const countEvents = (rows: ReadonlyArray<{ ref: string }>) => new Set(rows.map((row) => row.ref)).size

export const totalQuantity = (rows: ReadonlyArray<{ quantity: number }>) =>
  rows.reduce((total, row) => roundQuantity(total + row.quantity), 0)

export const sumAmounts = <Row>(rows: readonly Row[], amountOf: (row: Row) => number) =>
  rows.reduce((total, row) => safeAdd(total, amountOf(row)), 0)

export function newestFirst<Row extends { at: string }>(rows: readonly Row[]): Row[] {
  const stamps = new Map(rows.map((row) => [row, Date.parse(row.at) || 0]))
  return [...rows].sort((a, b) => (stamps.get(b) ?? 0) - (stamps.get(a) ?? 0))
}
