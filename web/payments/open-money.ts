import type { PaymentException } from '../../shared/payments/rows.ts'
import type { MoneyInHand } from './money-in-hand.ts'
import { hasCome } from './money-place.ts'

/** A payment of a shift that no sale counts: its slips and drawer hold more than its sales. */
export interface OpenMoney {
  id: string
  methodId: string
  name: string
  amount: number
  table?: string
}

/** The received amounts, one for each method. A provider's payment has only one. */
export const receivedPayments = ({ came, attempt }: PaymentException) => came ?? (attempt ? [attempt] : [])

/** Payments of a shift that no sale counts: those at this till, and those that the shop knows of. */
export function openMoneyOf(
  shiftId: string,
  inHand: ReturnType<MoneyInHand['openPayments']>,
  left: readonly PaymentException[],
): readonly OpenMoney[] {
  const atThisTill = inHand
    .filter((entry) => hasCome(entry) && entry.body.shiftId === shiftId)
    .map(({ attempt: { id, methodId, amount } }) => ({ id, methodId, name: methodId, amount }))
  const knownToShop = left
    .filter((row) => row.shiftId === shiftId && row.code !== 'REFUND_WITHOUT_RECEIPT')
    .flatMap((row) =>
      receivedPayments(row).map(({ methodId, amount }) => ({
        id: row.attemptId ?? row.id,
        methodId,
        name: methodId,
        amount,
        ...(row.table && { table: row.table }),
      })),
    )
  return [...knownToShop, ...atThisTill.filter(({ id }) => !knownToShop.some((row) => row.id === id))]
}
