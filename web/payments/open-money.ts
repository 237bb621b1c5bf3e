import type { PaymentException } from '../../shared/payments/rows.ts'
import { hasCome, type MoneyInHand } from './money-in-hand.ts'

/** Money that came in a shift, and that no sale counts yet: the slips of that shift show more than its sales. */
export interface OpenMoney {
  id: string
  methodId: string
  name: string
  amount: number
  table?: string
}

/** What this till holds, and what the shop knows of the others. */
export function openMoneyOf(
  shiftId: string,
  held: ReturnType<MoneyInHand['open']>,
  left: readonly PaymentException[],
): readonly OpenMoney[] {
  const here = held
    .filter((entry) => hasCome(entry) && entry.body.shiftId === shiftId)
    .map(({ attempt: { id, methodId, amount } }) => ({ id, methodId, name: methodId, amount }))
  const known = left.flatMap(({ attemptId: id, attempt, table, code, ...row }): OpenMoney[] => {
    const isMoney = id && attempt && row.shiftId === shiftId && code !== 'REFUND_WITHOUT_RECEIPT'
    return isMoney ? [{ id, name: attempt.methodId, ...attempt, ...(table && { table }) }] : []
  })
  return [...known, ...here.filter(({ id }) => !known.some((row) => row.id === id))]
}
