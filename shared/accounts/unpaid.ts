import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { type DueRow, duesOf } from './dues.ts'
import { type ReceivableMove, receivableMoves } from './ledger.ts'

/**
 * How much of a charge brought no money yet. An amount that moved to another account is still owed there, and what was
 * written off never comes.
 */

interface Charge {
  row: DueRow
  /** What it was settled with that is no money. */
  without: Array<{ credit: ReceivableMove; amount: number }>
}

export function createUnpaid(state: State) {
  const accounts = new Map<string, Map<string, Charge>>()
  /** Amounts that went round in a circle. */
  const asked = new Set<DueRow>()

  function chargesOf(accountId: string): Map<string, Charge> {
    const known = accounts.get(accountId)
    if (known) return known
    const without = new Map<DueRow, Charge['without']>()
    const { rows } = duesOf(receivableMoves(state, accountId), null, (row, credit, amount) => {
      if (credit.kind !== 'settlement') without.set(row, [...(without.get(row) ?? []), { credit, amount }])
    })
    const charges = new Map(rows.map((row) => [row.saleId, { row, without: without.get(row) ?? [] }]))
    accounts.set(accountId, charges)
    return charges
  }

  /** The unpaid part of what an amount became on the account that it moved to. */
  function unpaidElsewhere({ id, kind }: ReceivableMove): number {
    if (kind === 'writeoff') return 1
    const out = rowById(state.valueEntries, id)
    const into = out && 'linkedId' in out ? rowById(state.valueEntries, out.linkedId) : undefined
    const charge = into && chargesOf(into.accountId).get(into.id)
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
    const charge = chargesOf(accountId).get(saleId)
    return charge ? unpaidOf(charge) : 0
  }
}
