import { sum } from '../../../shared/core/money.ts'
import type { Came, LikeSlip } from '../../../shared/payments/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { slipLike } from '../../../shared/tickets/same-slip.ts'
import type { RejectedRow } from '../envelope.ts'
import { cameHere } from './refused-money.ts'

/** What a like slip doesn't count: where both are one, only this is still its guest's. */
export function restOf(came: readonly Came[], { booked }: LikeSlip = {}): Came[] {
  if (!booked) return []
  const rest = came.map((row) =>
    row.methodId === booked.methodId ? { ...row, amount: row.amount - booked.amount } : row,
  )
  return rest.filter(({ amount }) => amount > 0)
}
export const restHere = (state: State, row: RejectedRow) =>
  restOf(cameHere(state, row), slipLike(state, row.command) ?? {})

export const totalOf = (came: readonly Came[]) => sum(came, ({ amount }) => amount)
