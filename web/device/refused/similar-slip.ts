import { sum } from '../../../shared/core/money.ts'
import type { MethodAmount, SimilarSlip } from '../../../shared/payments/rows.ts'
import type { State } from '../../../shared/state/model.ts'
import { similarSlip } from '../../../shared/tickets/same-slip.ts'
import type { RejectedRow } from '../envelope.ts'
import { amountsByMethod } from './refused-money.ts'

/** The rest to return if a refused slip is already booked with less: of 72.000 with 41.000 booked, 31.000. */
export function restOf(amounts: readonly MethodAmount[], { booked }: SimilarSlip = {}): MethodAmount[] {
  if (!booked) return []
  const rest = amounts.map((row) =>
    row.methodId === booked.methodId ? { ...row, amount: Math.max(0, row.amount - booked.amount) } : row,
  )
  // Cash that a refused sale paid out is negative: the guest already has it.
  return totalOf(rest) > 0 ? rest.filter(({ amount }) => amount) : []
}
export const restOfRefusal = (state: State, row: RejectedRow) =>
  restOf(amountsByMethod(state, row), similarSlip(state, row.command) ?? {})

export const totalOf = (amounts: readonly MethodAmount[]) => sum(amounts, ({ amount }) => amount)
