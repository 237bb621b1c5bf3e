import type { ReceivableMove } from '../accounts/rows.ts'
import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { type Charge, createCharges, type DueRow } from './dues.ts'

/**
 * How much of a charge brought no money yet. An amount that moved to another account is still owed there, and what was
 * written off never comes.
 */

export function createUnpaid(state: State, chargesOf = createCharges(state)) {
  /** Amounts that went round in a circle. */
  const asked = new Set<DueRow>()

  /** The unpaid part of what an amount became on the account that it moved to. */
  function unpaidElsewhere({ id, kind }: ReceivableMove): number {
    if (kind === 'writeoff') return 1
    const out = rowById(state.valueEntries, id)
    const into = out && 'linkedId' in out ? rowById(state.valueEntries, out.linkedId) : undefined
    const charge = into && chargesOf(into.accountId).charges.get(into.id)
    const charged = charge ? charge.row.charged - charge.row.refunded : 0
    return charge && charged > 0 ? Math.min(1, unpaidOf(charge) / charged) : 0
  }

  function unpaidOf({ row, without }: Charge): number {
    if (asked.has(row)) return 0
    asked.add(row)
    const moved = without.reduce((sum, { credit, amount }) => sum + amount * unpaidElsewhere(credit), 0)
    asked.delete(row)
    return Math.max(0, row.remaining) + moved
  }

  return (accountId: string, saleId: string): number => {
    const charge = chargesOf(accountId).charges.get(saleId)
    return charge ? unpaidOf(charge) : 0
  }
}
