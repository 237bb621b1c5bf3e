/*
 * Gathers what staff other than the shift's keeper did, as one row for each pair of action and
 * staff member. Four sources go through the same `add`: the control summary, the shift's sales,
 * its ticket payments and its value receipts.
 */
import type { Shift } from '../cash/rows.ts'
import { rowsWith } from '../core/row-index.ts'
import { addSums, rowOf } from '../receipts/amounts.ts'
import { isCancelled, isVoid, voidedSales } from '../receipts/figures.ts'
import type { State } from '../state/model.ts'
import type { ControlSummary, ControlType } from './control.ts'
import { grantsOf } from './granted.ts'
import { doerOf } from './who.ts'

/**
 * What somebody else did through a keeper's drawer. Its paper names the keeper at its head, so that all it tells without a name is
 * taken for their doing.
 */

type Done = ControlType | 'refund' | 'discount' | 'shareBack' | 'depositBack' | 'settlementBack'

export interface ByColleague {
  type: Done
  staffId: string
  count: number
  amount: number
}

/** No promotion is given by anybody, and comps are told apart. */
const BY_HAND: readonly unknown[] = ['line', 'ticket']

export function byColleagues(state: State, { id, staffId: keeper }: Shift, control: ControlSummary): ByColleague[] {
  const rows = new Map<string, ByColleague>()
  function add(type: Done, staffId: string, amount: number, count = 1): void {
    // What the keeper did is dropped here, so callers needn't check it.
    if (staffId === keeper) return
    addSums(
      rowOf(rows, `${type} ${staffId}`, () => ({ type, staffId, count: 0, amount: 0 })),
      { count, amount },
    )
  }
  // These rows are sums already and bring their own count. The later calls count 1 each.
  for (const { type, staffId, amount, count } of control.byStaff) add(type, staffId, amount, count)
  const voided = voidedSales(state)
  for (const sale of rowsWith(state.sales, 'shiftId', id)) {
    // Neither a void nor the sale it undid may show up as a refund or a discount.
    if (isCancelled(sale) || isVoid(sale) || voided.has(sale.id)) continue
    if (sale.type === 'REFUND') add('refund', doerOf(sale), sale.total)
    else {
      // One sale can add several discounts, one for each grant, and each goes to whoever gave it.
      const given = grantsOf(state, sale).filter(({ kind }) => BY_HAND.includes(kind))
      for (const { staffId, amount } of given) add('discount', staffId, amount)
    }
  }
  // Shares that were taken are no concern here, only those given back.
  for (const { kind, actor, amount } of rowsWith(state.ticketPayments, 'shiftId', id)) {
    if (kind === 'refund') add('shareBack', actor, amount)
  }
  for (const row of rowsWith(state.valueReceipts, 'shiftId', id)) {
    if (row.type === 'DEPOSIT_REFUND') add('depositBack', row.actor, row.amount)
    if (row.type === 'SETTLEMENT_REFUND') add('settlementBack', row.actor, row.amount)
  }
  return [...rows.values()]
}
