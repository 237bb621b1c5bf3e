import { eachWhere, rowsNaming } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import type { LotCarry } from './rows.ts'
import { hasValue, namedValue, paymentMoves, type ValueMove } from './value-index.ts'

/** Changes of deposits and lots by a receipt, after corrections of its payments. */
export function receiptValueMoves(state: Pick<State, 'paymentCorrections'>, row: ReceiptRow): ValueMove[] {
  const sign = row.type === 'SALE' ? -1 : 1
  const moves = effectivePayments(state as State, row)
    .flatMap(paymentMoves)
    .map(({ id, amount, units }) => ({
      id,
      amount: sign * amount,
      ...(units !== undefined && { units: sign * units }),
    }))
  if (row.type === 'SALE') return moves
  // Refunded value is removed from its lot.
  const returned = (row.valueLines ?? []).map(({ lotId, lotAmount, amount, units }) => {
    return { id: lotId, amount: -lotAmount, paidBack: amount, ...(units !== undefined && { units: -units }) }
  })
  return [...moves, ...returned]
}

/** Adds a change to the sum for rows that aren't on a device. */
export function addToCarry(carry: LotCarry = {}, change: LotCarry): LotCarry {
  const amount = (carry.amount ?? 0) + (change.amount ?? 0)
  const units = (carry.units ?? 0) + (change.units ?? 0)
  const { expiresAt } = carry
  return { ...(amount && { amount }), ...(units && { units }), ...(expiresAt !== undefined && { expiresAt }) }
}

/** Sums up what the receipts changed that a device doesn't have. */
export function carryOfOthers(state: State, isHeld: (row: ReceiptRow) => boolean): Record<string, LotCarry> {
  const carry = { ...state.history?.prepaidCarry }
  for (const row of eachWhere(state.sales, hasValue, Boolean)) {
    if (isHeld(row)) continue
    for (const move of receiptValueMoves(state, row)) carry[move.id] = addToCarry(valueById(carry, move.id), move)
  }
  return carry
}

/** All changes of a deposit or lot by receipts, including those that aren't on this device. */
export function valueMovesOf(state: State, id: string): ValueMove[] {
  const carry = valueById(state.history?.prepaidCarry, id)
  const receipts = rowsNaming(state.sales, namedValue, id)
  const moves = receipts.flatMap((row) => receiptValueMoves(state, row)).filter((move) => move.id === id)
  return carry ? [{ id, amount: carry.amount ?? 0, ...(carry.units && { units: carry.units }) }, ...moves] : moves
}
