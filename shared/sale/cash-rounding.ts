import { roundCash, spreadByAmount, sum } from '../core/money.ts'
import { findById, wholeOr0 } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { PaymentRow } from './rows.ts'

/** Cash is rounded where small coins are no longer in use. */
export interface CashRounding {
  step: number
  mode: string
}

export function storeCashRounding(state: Pick<State, 'stores'>, storeId: string): CashRounding | null {
  const store = findById(state.stores, storeId)
  return store?.cashRounding ? { step: store.cashRounding, mode: store.cashRoundingMode || 'nearest' } : null
}

/** Returns the difference that rounding makes. Only the share paid in cash is rounded, and never down to 0. */
export function cashRoundingFor(
  due: number,
  payments: ReadonlyArray<{ type?: string | undefined; amount?: unknown }>,
  rounding: CashRounding | null,
): number {
  if (!rounding || !payments.some((payment) => payment.type === 'cash')) return 0
  const nonCash = payments.filter((payment) => payment.type !== 'cash')
  const share = due - sum(nonCash, (payment) => wholeOr0(payment.amount))
  if (share <= 0) return 0
  const rounded = roundCash(share, rounding.step, rounding.mode)
  return rounded > 0 ? rounded - share : 0
}

/** Moves the rounding out of the amounts of the cash rows, so that all amounts add up to what was due. */
export function spreadRounding(rows: readonly PaymentRow[], rounding: number): void {
  const cash = rows.filter((row) => row.type === 'cash')
  spreadByAmount(rounding, cash, (row, part) => {
    row.amount -= part
    row.rounding = part
  })
}
