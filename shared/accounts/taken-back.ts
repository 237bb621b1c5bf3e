import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import { receivableMoves, type Settlement, settlementById, settlementPieces } from '../value/ledger.ts'
import type { SettlementRefund } from './rows.ts'

/** What still counts of the money that accounts have paid: some of it may have been taken back. */

export function leftOfRow(state: State, { id, amount }: Pick<Settlement, 'id' | 'amount'>): number {
  const back = rowsWith(state.valueReceipts as readonly SettlementRefund[] | undefined, 'settlementId', id)
  return amount - sum(back, (row) => row.amount)
}

/** What a company paid for its whole group is one payment, with a row for each of its accounts. */
export const rowsOfPayment = (state: State, row: Settlement): Settlement[] =>
  'groupId' in row && row.groupId ? settlementPieces(state).filter(({ groupId }) => groupId === row.groupId) : [row]

export function leftOfSettlement(state: State, id: unknown): number {
  const settlement = settlementById(state, id)
  return settlement ? sum(rowsOfPayment(state, settlement), (row) => leftOfRow(state, row)) : 0
}

/** The payments of an account that can still be taken back, the newest first. */
export const openSettlements = (state: State, accountId: string): Settlement[] =>
  receivableMoves(state, accountId)
    .flatMap(({ id, kind }) => (kind === 'settlement' && settlementById(state, id)) || [])
    .filter(({ id }) => leftOfSettlement(state, id) > 0)
    .sort((a, b) => (a.at < b.at ? 1 : -1))
