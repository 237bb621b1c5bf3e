import type { PaymentException } from '../../shared/payments/rows.ts'
import type { MoneyInHand } from './money-in-hand.ts'
import { hasCome } from './money-place.ts'

/** Money that came in a shift, and that no sale counts yet: its slips and its drawer hold more than its sales. */
export interface OpenMoney {
  id: string
  methodId: string
  name: string
  amount: number
  table?: string
}

/** The ways by which it came. What a provider took came by one, that of its attempt. */
export const cameOf = ({ came, attempt }: PaymentException) => came ?? (attempt ? [attempt] : [])

/** What this till holds, and what the shop knows of the others. */
export function openMoneyOf(
  shiftId: string,
  inHand: ReturnType<MoneyInHand['open']>,
  left: readonly PaymentException[],
): readonly OpenMoney[] {
  const here = inHand
    .filter((entry) => hasCome(entry) && entry.body.shiftId === shiftId)
    .map(({ attempt: { id, methodId, amount } }) => ({ id, methodId, name: methodId, amount }))
  const known = left
    .filter((row) => row.shiftId === shiftId && row.code !== 'REFUND_WITHOUT_RECEIPT')
    .flatMap((row) =>
      cameOf(row).map(({ methodId, amount }) => ({
        id: row.attemptId ?? row.id,
        methodId,
        name: methodId,
        amount,
        ...(row.table && { table: row.table }),
      })),
    )
  return [...known, ...here.filter(({ id }) => !known.some((row) => row.id === id))]
}
