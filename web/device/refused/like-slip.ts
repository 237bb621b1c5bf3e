import { sum } from '../../../shared/core/money.ts'
import type { Came, LikeSlip } from '../../../shared/payments/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { similarSlip } from '../../../shared/tickets/same-slip.ts'
import type { RejectedRow } from '../envelope.ts'
import { cameHere } from './refused-money.ts'

/** A refused slip of 72.000 may be the one that counts elsewhere with 41.000. If it is, its guest gets the other 31.000 back. */
export function restOf(came: readonly Came[], { booked }: LikeSlip = {}): Came[] {
  if (!booked) return []
  const rest = came.map((row) =>
    row.methodId === booked.methodId ? { ...row, amount: Math.max(0, row.amount - booked.amount) } : row,
  )
  // Cash that went out with a refused sale stands below zero: its guest has that already.
  return totalOf(rest) > 0 ? rest.filter(({ amount }) => amount) : []
}
export const restHere = (state: State, row: RejectedRow) =>
  restOf(cameHere(state, row), similarSlip(state, row.command) ?? {})

export const totalOf = (came: readonly Came[]) => sum(came, ({ amount }) => amount)
