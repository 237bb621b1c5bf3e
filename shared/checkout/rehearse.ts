import { indexBy } from '../core/row-index.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import { workingCopy } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { saleComplete } from './complete.ts'

/**
 * The receipt that a sale would leave, made on a copy: whoever is about to take money for it hears first what the shop would
 * refuse. Whether a manager has to agree is judged where the sale is sent.
 */
export function rehearseSale(state: State, command: Command<SalePayload>): SaleRow {
  // Each digit of an amount is tried on a copy of its own.
  indexBy(state.sales, 'id', 'number')
  const copy = workingCopy(state)
  saleComplete(copy, command)
  return copy.sales.at(-1) as SaleRow
}
