import { indexBy } from '../core/row-index.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import { workingCopy } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { saleComplete } from './complete.ts'

/**
 * Completes a sale on a copy of the state, so that a till learns of a refusal before it takes money. Approval by a
 * manager is checked when the sale is sent.
 */
export function rehearseSale(state: State, command: Command<SalePayload>): SaleRow {
  // Builds the indexes before copying, since the copy of each key press would build them again.
  indexBy(state.sales, 'id', 'number')
  const copy = workingCopy(state)
  saleComplete(copy, command)
  return copy.sales.at(-1) as SaleRow
}
