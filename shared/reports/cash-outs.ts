import type { CashMovement } from '../cash/rows.ts'
import { groupBy } from '../core/groups.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { amountOf } from './amounts.ts'
import { staffNameOf } from './control.ts'
import { amountsOf, newestFirst, reasonKey, type Selection } from './groups.ts'
import { labelOrder } from './order-types.ts'
import { writtenAt } from './written.ts'

/** Cash that was taken out of the drawers. */
export interface CashOutRow {
  id: string
  at: string
  storeId: string | null
  shiftId: string | null
  staffId: string | null
  staffName: string | null
  reasonId: string | null
  reason: string
  supplier: string
  note: string
  amount: number
  photos: number
}

export interface CashOutSummary {
  totals: { count: number; amount: number; photos: number }
  byCategory: Array<{ reasonId: string | null; reason: string; count: number; amount: number }>
  rows: CashOutRow[]
}

function cashOutRow(state: State, row: CashMovement): CashOutRow {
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
    amount: amountOf(row.amount, 'cash.amount'),
    photos: row.photos?.length ?? 0,
  }
}

export function cashOutSummary(state: State, { keep }: Pick<Selection, 'keep'>): CashOutSummary {
  const counted = state.cashMovements.filter(
    (row) => row.type === 'out' && keep(writtenAt(row), row.storeId ?? null, row.shiftId ?? null),
  )
  const rows = counted.map((row) => cashOutRow(state, row))
  const amount = (group: readonly CashOutRow[]) => amountsOf(group, (row) => row.amount)
  const categories = [...groupBy(rows, reasonKey).values()].map((group) => {
    const { reasonId, reason } = group[0]
    return { reasonId, reason, count: group.length, amount: amount(group) }
  })
  return {
    totals: { count: rows.length, amount: amount(rows), photos: rows.filter((row) => row.photos).length },
    byCategory: categories.sort((one, other) => other.amount - one.amount || labelOrder(one.reason, other.reason)),
    rows: newestFirst(rows),
  }
}
