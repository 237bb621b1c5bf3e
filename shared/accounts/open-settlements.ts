import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { receivableMoves, type Settlement, settlementById, settlementPieces } from '../value/ledger.ts'
import type { SettlementRefund } from './rows.ts'

/** Settlements less what was reversed of them. */

export function settlementRowRemaining(state: State, { id, amount }: Pick<Settlement, 'id' | 'amount'>): number {
  const refunds = rowsWith(state.valueReceipts as readonly SettlementRefund[] | undefined, 'settlementId', id)
  return amount - sum(refunds, (row) => row.amount)
}

/** A payment for a whole group has a row for each of its accounts. */
export const rowsOfPayment = (state: State, row: Settlement): Settlement[] =>
  'groupId' in row && row.groupId ? settlementPieces(state).filter(({ groupId }) => groupId === row.groupId) : [row]

/** For the payment of a group, the sum of all its accounts. 0 if there is no such settlement. */
export function settlementRemaining(state: State, id: unknown): number {
  const settlement = settlementById(state, id)
  return settlement ? sum(rowsOfPayment(state, settlement), (row) => settlementRowRemaining(state, row)) : 0
}

/** Payments that can still be reversed, newest first. */
export const openSettlements = (state: State, accountId: string): Settlement[] =>
  receivableMoves(state, accountId)
    .flatMap(({ id, kind }) => (kind === 'settlement' && settlementById(state, id)) || [])
    .filter(({ id }) => settlementRemaining(state, id) > 0)
    .sort((a, b) => (a.at < b.at ? 1 : -1))
