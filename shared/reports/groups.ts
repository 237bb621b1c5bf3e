import { groupBy } from '../core/groups.ts'
import { pick } from '../core/json.ts'
import { roundQuantity } from '../core/validate.ts'
import { safeAdd } from '../receipts/amounts.ts'
import type { ReceiptRow } from '../receipts/rows.ts'

/** Rows told together: by reason, by person, by item. */

/** Chooses the rows that count, by when, where and in which shift they were written. */
export interface Selection {
  /** Receipts among which are all that count, so that the others need not be read. */
  receipts: readonly ReceiptRow[]
  /** The days in UTC on which any row that counts was written, and few others. */
  nearDay(day: string): boolean
  keep(row: { at?: string; storeId?: string | null; shiftId?: string | null }): boolean
}

/** A row for each group: what its rows have in common, and what they add up to. */
export const groupsOf = <Row extends object, Name extends keyof Row, Figures extends object>(
  rows: readonly Row[],
  key: (row: Row) => string,
  common: readonly Name[],
  figures: (group: readonly Row[]) => Figures,
) => [...groupBy(rows, key).values()].map((group) => ({ ...pick(group[0], common), ...figures(group) }))

/** A reason is the same when it has the same id or, typed by hand, the same words. */
export function reasonKey({ reasonId, reason }: { reasonId: string | null; reason: string }): string {
  return reasonId ?? reason.trim().toLowerCase()
}

export const itemKey = ({ itemId, variantName }: { itemId: string; variantName: string | null }) =>
  `${itemId}|${variantName ?? ''}`

/** A receipt counts once, however many of its lines are here. */
export const eventsOf = (rows: ReadonlyArray<{ ref: string }>) => new Set(rows.map((row) => row.ref)).size

export const quantityOf = (rows: ReadonlyArray<{ quantity: number }>) =>
  rows.reduce((total, row) => roundQuantity(total + row.quantity), 0)

export const amountsOf = <Row>(rows: readonly Row[], pick: (row: Row) => number) =>
  rows.reduce((total, row) => safeAdd(total, pick(row)), 0)

export function newestFirst<Row extends { at: string }>(rows: readonly Row[]): Row[] {
  const stamps = new Map(rows.map((row) => [row, Date.parse(row.at) || 0]))
  return [...rows].sort((a, b) => (stamps.get(b) ?? 0) - (stamps.get(a) ?? 0))
}
