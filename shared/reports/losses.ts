/*
 * Lists goods that came back in a refund or void without returning to stock, and totals their cost
 * and price. `lossSummary` narrows the selected receipts to refunds with such lines, and
 * `lossRows` turns each of these lines into a row. The totals, both groupings and the list are all
 * built from these same rows, so they cover the same goods.
 */
import { storedAmount } from '../receipts/amounts.ts'
import { isCancelled } from '../receipts/figures.ts'
import { dishNamesAtSale } from '../receipts/names.ts'
import type { ReceiptRow, RefundRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type ControlRow, originFields } from './control.ts'
import {
  countEvents,
  itemKey,
  newestFirst,
  reasonKey,
  type Selection,
  sumAmounts,
  summarizeGroups,
  totalQuantity,
} from './groups.ts'
import { staffNameOf } from './people.ts'

/** Returned goods that weren't restocked. */
interface LossRow extends Omit<ControlRow, 'kind' | 'type' | 'saleId' | 'ticketName' | 'note'> {
  saleId: string | null
  kind: 'void' | 'refund'
  staffName: string | null
  /** Purchase cost of the goods; `amount` is what they were sold for. */
  cost: number
}

/**
 * Only an explicit false is a loss; a line that doesn't say whether it was restocked is left out.
 */
export const hasLosses = (row: ReceiptRow): row is RefundRow =>
  row.type === 'REFUND' && row.lines.some((line) => line.restocked === false) && !isCancelled(row)

/**
 * Filters the lines again, since a refund with one lost item may have restocked the others.
 */
function lossRows(state: State, row: RefundRow): LossRow[] {
  const source = originFields(row)
  return row.lines
    .filter((line) => line.restocked === false)
    .map((line) => ({
      ...source,
      saleId: row.originalSaleId ?? null,
      kind: row.void ? 'void' : 'refund',
      staffName: staffNameOf(state, source.staffId),
      reasonId: row.reasonId ?? null,
      reason: row.reason ?? '',
      itemId: line.itemId,
      ...dishNamesAtSale(line),
      quantity: Number(line.quantity) || 0,
      cost: storedAmount(line.costTotal, 'line.costTotal'),
      amount: storedAmount(line.total, 'line.total'),
    }))
}

/**
 * `count` is receipts, not lines. A refund that lost two different items counts once in the totals
 * but once under each item, so the counts of groups can exceed the total.
 */
const lossFigures = (rows: readonly LossRow[]) => ({
  count: countEvents(rows),
  quantity: totalQuantity(rows),
  cost: sumAmounts(rows, (row) => row.cost),
  amount: sumAmounts(rows, (row) => row.amount),
})

type LossFigures = ReturnType<typeof lossFigures>

/**
 * Highest cost first; equal costs are ordered by selling price.
 */
const byCost = (a: LossFigures, b: LossFigures) => b.cost - a.cost || b.amount - a.amount

export function lossSummary(state: State, { receipts, isSelected }: Selection) {
  const refunds = receipts.filter(hasLosses).filter(isSelected)
  const rows = refunds.flatMap((row) => lossRows(state, row))
  return {
    totals: lossFigures(rows),
    byReason: summarizeGroups(rows, reasonKey, ['reasonId', 'reason'], lossFigures).sort(byCost),
    byItem: summarizeGroups(rows, itemKey, ['itemId', 'name', 'variantName'], lossFigures).sort(byCost),
    rows: newestFirst(rows),
  }
}

export type LossSummary = ReturnType<typeof lossSummary>
