import { storedAmount } from '../receipts/amounts.ts'
import { isCancelled } from '../receipts/figures.ts'
import { dishNamesAtSale } from '../receipts/names.ts'
import type { ReceiptRow, RefundRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type ControlRow, origin } from './control.ts'
import { amountsOf, eventsOf, groupsOf, itemKey, newestFirst, quantityOf, reasonKey, type Selection } from './groups.ts'
import { staffNameOf } from './who.ts'

/** Goods given back that did not return to stock. */
interface LossRow extends Omit<ControlRow, 'kind' | 'type' | 'saleId' | 'ticketName' | 'note'> {
  saleId: string | null
  kind: 'void' | 'refund'
  staffName: string | null
  /** What they had cost; the amount is what they had been sold for. */
  cost: number
}

const lossy = (row: ReceiptRow): row is RefundRow =>
  row.type === 'REFUND' && row.lines.some((line) => line.restocked === false) && !isCancelled(row)

function lossRows(state: State, row: RefundRow): LossRow[] {
  const from = origin(row)
  return row.lines
    .filter((line) => line.restocked === false)
    .map((line) => ({
      ...from,
      saleId: row.originalSaleId ?? null,
      kind: row.void ? 'void' : 'refund',
      staffName: staffNameOf(state, from.staffId),
      reasonId: row.reasonId ?? null,
      reason: row.reason ?? '',
      itemId: line.itemId,
      ...dishNamesAtSale(line),
      quantity: Number(line.quantity) || 0,
      cost: storedAmount(line.costTotal, 'line.costTotal'),
      amount: storedAmount(line.total, 'line.total'),
    }))
}

const figures = (rows: readonly LossRow[]) => ({
  count: eventsOf(rows),
  quantity: quantityOf(rows),
  cost: amountsOf(rows, (row) => row.cost),
  amount: amountsOf(rows, (row) => row.amount),
})

type Lost = ReturnType<typeof figures>

const dearest = (a: Lost, b: Lost) => b.cost - a.cost || b.amount - a.amount

export function lossSummary(state: State, { receipts, keep }: Selection) {
  const refunds = receipts.filter(lossy).filter(keep)
  const rows = refunds.flatMap((row) => lossRows(state, row))
  return {
    totals: figures(rows),
    byReason: groupsOf(rows, reasonKey, ['reasonId', 'reason'], figures).sort(dearest),
    byItem: groupsOf(rows, itemKey, ['itemId', 'name', 'variantName'], figures).sort(dearest),
    rows: newestFirst(rows),
  }
}

export type LossSummary = ReturnType<typeof lossSummary>
