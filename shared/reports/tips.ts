import { safeAdd } from '../receipts/amounts.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { ReportScope } from '../receipts/scope.ts'
import { type TipSummary, tipMovements, tipSummary } from '../sale/tip-movements.ts'
import type { State } from '../state/model.ts'

/** Tips are part of no other figure. */
export interface WindowTips extends TipSummary {
  byDay: Array<{ date: string; amount: number }>
}

/** Tips of the days that a report covers: those on receipts, and later ones. Null if there are none. */
export function windowTips(state: State, scope: ReportScope, receipts: readonly ReceiptRow[]): WindowTips | null {
  const laterTips = (state.tips ?? []).filter((row) => scope.isInWindow(row.at, row.storeId))
  const movements = tipMovements(receipts.filter(scope.isSelected), laterTips)
  if (!movements.length) return null
  const days = new Map<string, number>()
  for (const { at, storeId, amount } of movements) {
    const day = scope.dayOf(at, storeId)
    days.set(day, safeAdd(days.get(day) ?? 0, amount))
  }
  const byDay = [...days].map(([date, amount]) => ({ date, amount }))
  return { ...tipSummary(state, movements), byDay: byDay.sort((a, b) => (a.date < b.date ? -1 : 1)) }
}
