import type { ReceivableMove } from '../accounts/rows.ts'
import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { type Charge, createChargeLookup, type DueRow } from './dues.ts'

/**
 * The part of a charge for which no money was received. A transferred amount is still owed on the other account, and a
 * write-off is never paid.
 */

export function createUnpaidLookup(state: State, chargesOf = createChargeLookup(state)) {
  /** Guards against circular transfers. */
  const visited = new Set<DueRow>()

  /** Returns the unpaid share of a transferred amount, from 0 to 1. */
  function unpaidShareElsewhere({ id, kind }: ReceivableMove): number {
    if (kind === 'writeoff') return 1
    const departure = rowById(state.valueEntries, id)
    const arrival = departure && 'linkedId' in departure ? rowById(state.valueEntries, departure.linkedId) : undefined
    const charge = arrival && chargesOf(arrival.accountId).charges.get(arrival.id)
    const charged = charge ? charge.row.charged - charge.row.refunded : 0
    return charge && charged > 0 ? Math.min(1, unpaidAmount(charge) / charged) : 0
  }

  function unpaidAmount({ row, offsets }: Charge): number {
    if (visited.has(row)) return 0
    visited.add(row)
    const moved = offsets.reduce((sum, { credit, amount }) => sum + amount * unpaidShareElsewhere(credit), 0)
    visited.delete(row)
    return Math.max(0, row.remaining) + moved
  }

  return (accountId: string, saleId: string): number => {
    const charge = chargesOf(accountId).charges.get(saleId)
    return charge ? unpaidAmount(charge) : 0
  }
}
