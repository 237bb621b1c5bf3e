import { sum } from '../core/money.ts'
import type { State } from '../state/model.ts'
import { duesOf } from './dues.ts'
import { receivableMoves } from './ledger.ts'
import { takenOver } from './taken-over.ts'
import { createUnpaid } from './unpaid.ts'

/** What became of a single receipt's charge since. */

/** Whether anything of it was paid, moved to another account or given up: the debt is no longer that of the receipt. */
export function isChargeSettled(state: State, accountId: string, saleId: string): boolean {
  const { rows } = duesOf(receivableMoves(state, accountId))
  return rows.some((row) => row.saleId === saleId && row.settled > 0)
}

/**
 * What of an amount goes back in money instead of off a bill: there it would leave a credit, which nobody pays out. Somebody
 * must have paid it in money, on this account or on one that took it over.
 */
export function creditPaidOut(state: State, accountId: string, saleId: string, amount: number): number {
  const moves = receivableMoves(state, accountId)
  const owed = sum(moves, (move) => move.amount)
  if (amount <= owed) return 0
  const elsewhere = sum(takenOver(state, accountId, saleId, amount), (bill) => bill.amount)
  const credit = amount - elsewhere - Math.max(0, owed)
  if (credit <= 0) return 0
  const row = duesOf(moves).rows.find((due) => due.saleId === saleId)
  const came = row ? row.charged - row.refunded - createUnpaid(state)(accountId, saleId) : 0
  return Math.min(credit, Math.max(0, Math.round(came)))
}
