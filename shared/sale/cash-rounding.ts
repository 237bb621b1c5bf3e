import { roundCash, spreadByAmount, sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { PaymentRow } from './rows.ts'

/** How a store rounds what is paid in cash, where small coins are no longer given. */
export interface CashRounding {
  step: number
  mode: string
}

export function storeCashRounding(state: Pick<State, 'stores'>, storeId: string): CashRounding | null {
  const store = findById(state.stores, storeId)
  return store?.cashRounding ? { step: store.cashRounding, mode: store.cashRoundingMode || 'nearest' } : null
}

const whole = (amount: unknown) => (Number.isSafeInteger(amount) ? (amount as number) : 0)

/** What rounding adds to a receipt, or takes off it: only the share paid in cash is rounded, and never down to nothing. */
export function cashRoundingFor(
  due: number,
  payments: ReadonlyArray<{ type?: string | undefined; amount?: unknown }>,
  rounding: CashRounding | null,
): number {
  if (!rounding || !payments.some((payment) => payment.type === 'cash')) return 0
  const others = payments.filter((payment) => payment.type !== 'cash')
  const share = due - sum(others, (payment) => whole(payment.amount))
  if (share <= 0) return 0
  const rounded = roundCash(share, rounding.step, rounding.mode)
  return rounded > 0 ? rounded - share : 0
}

/** Takes the rounding of a paid receipt out of its cash rows, so that the rows add up to what was due. */
export function spreadRounding(rows: readonly PaymentRow[], rounding: number): void {
  const cash = rows.filter((row) => row.type === 'cash')
  spreadByAmount(rounding, cash, (row, part) => {
    row.amount -= part
    row.rounding = part
  })
}
