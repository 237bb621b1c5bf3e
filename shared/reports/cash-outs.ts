/*
 * Lists the money taken out of cash drawers within a selection and adds it up, in total and by
 * reason. Stored movements are first turned into report rows with all fields filled in, and the
 * sums and groups are then made from those rows.
 */
import type { CashMovement } from '../cash/rows.ts'
import { findById } from '../core/validate.ts'
import { storedAmount } from '../receipts/amounts.ts'
import { writtenAt } from '../receipts/written.ts'
import type { State } from '../state/model.ts'
import { newestFirst, reasonKey, type Selection, sumAmounts, summarizeGroups } from './groups.ts'
import { compareLabels } from './order-types.ts'
import { staffNameOf } from './people.ts'

/**
 * Missing fields become null, an empty text or 0. A supplier name stored with the movement wins
 * over the current name of the linked supplier.
 */
function cashOutRow(state: State, row: CashMovement) {
  return {
    id: row.id,
    at: writtenAt(row),
    storeId: row.storeId ?? null,
    shiftId: row.shiftId ?? null,
    staffId: row.actor ?? null,
    staffName: staffNameOf(state, row.actor),
    reasonId: row.reasonId ?? null,
    reason: row.reason ?? '',
    supplier: row.supplierName || findById(state.suppliers, row.supplierId)?.name || '',
    note: row.note ?? '',
    amount: storedAmount(row.amount, 'cash.amount'),
    photos: row.photos?.length ?? 0,
  }
}

/** Cash that was taken out of a drawer. */
export type CashOutRow = ReturnType<typeof cashOutRow>

export function cashOutSummary(state: State, { isSelected }: Pick<Selection, 'isSelected'>) {
  const cashOuts = state.cashMovements.filter((row) => row.type === 'out' && isSelected(row))
  const rows = cashOuts.map((row) => cashOutRow(state, row))
  const totalAmount = (group: readonly CashOutRow[]) => sumAmounts(group, (row) => row.amount)
  const figures = (group: readonly CashOutRow[]) => ({ count: group.length, amount: totalAmount(group) })
  // Reasons that differ in case or outer spaces share a key: 'Ice' with 10,000 and 'ice ' with
  // 5,000 become one category of 15,000.
  const categories = summarizeGroups(rows, reasonKey, ['reasonId', 'reason'], figures)
  // The photo figure counts movements that have a photo, not the pictures: one movement with three
  // photos adds 1. Categories go from the largest amount down, and equal amounts are ordered by
  // their reason.
  return {
    totals: { count: rows.length, amount: totalAmount(rows), photos: rows.filter((row) => row.photos).length },
    byCategory: categories.sort((a, b) => b.amount - a.amount || compareLabels(a.reason, b.reason)),
    rows: newestFirst(rows),
  }
}
