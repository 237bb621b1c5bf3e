import { sum } from '../core/money.ts'
import type { State } from '../state/model.ts'
import { duesOf } from './dues.ts'
import { receivableMoves } from './ledger.ts'

/** What became of a single receipt's charge since. */

/** Whether anything of it was paid, moved to another account or given up: the debt is no longer that of the receipt. */
export function isChargeSettled(state: State, accountId: string, saleId: string): boolean {
  const { rows } = duesOf(receivableMoves(state, accountId))
  return rows.some((row) => row.saleId === saleId && row.settled > 0)
}

/**
 * What of an amount goes back in money instead of off the account: there it would leave a credit, which nobody pays out.
 * Somebody must have paid it in money; what another account took over goes back off theirs.
 */
export function creditPaidOut(state: State, accountId: string, saleId: string, amount: number): number {
  const moves = receivableMoves(state, accountId)
  const owed = sum(moves, (move) => move.amount)
  const credit = amount - Math.max(0, owed)
  if (credit <= 0) return 0
  let paid = 0
  duesOf(moves, null, (due, { kind }, share) => {
    if (due.saleId === saleId && kind === 'settlement') paid += share
  })
  return Math.min(credit, paid)
}
