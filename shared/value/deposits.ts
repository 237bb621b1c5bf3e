import { fail } from '../core/errors.ts'
import { byText } from '../core/groups.ts'
import { prorate, sum } from '../core/money.ts'
import { rowById, rowsNaming, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow, PricedBasket } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { TakenValue } from './payments.ts'
import { movesOf } from './receipt-moves.ts'
import type { Deposit, DepositRefund, ValueReceipt } from './rows.ts'

/**
 * Money that customers paid ahead. What is left of a deposit is never written down: it follows from the receipts that it
 * paid and from what was given back of it.
 */

export type HeldDeposit = Deposit & { remaining: number }

/** What was given back of each deposit outside the sales. */
const givenBack = ({ deposits, depositId, amount }: DepositRefund) => deposits ?? [{ depositId, amount }]
const refundedDeposits = (row: ValueReceipt) =>
  row.type === 'DEPOSIT_REFUND' ? givenBack(row).map(({ depositId }) => depositId) : []

/** What of a deposit went back after an instant, outside the sales; all of it, or what became store credit. */
export function givenBackSince(state: State, id: string, since = '', only?: 'credit'): number {
  const refunds = (rowsNaming(state.valueReceipts, refundedDeposits, id) as DepositRefund[]).filter(
    ({ at }) => at >= since,
  )
  return sum(refunds, (refund) => {
    const amount = sum(givenBack(refund), (part) => (part.depositId === id ? part.amount : 0))
    return only ? prorate(refund.credit ?? 0, amount, refund.amount) : amount
  })
}

const remainingOf = (state: State, { id, amount }: Deposit): number =>
  amount + sum(movesOf(state, id), (move) => move.amount) - givenBackSince(state, id)

export function findDeposit(state: State, id: unknown): HeldDeposit | null {
  const row = rowById(state.valueReceipts, id)
  return row?.type === 'DEPOSIT' ? { ...row, remaining: remainingOf(state, row) } : null
}

export function deposits(state: State, { customerId }: { customerId?: string } = {}): HeldDeposit[] {
  const rows =
    customerId === undefined
      ? rowsWith(state.valueReceipts, 'type', 'DEPOSIT')
      : rowsWith(state.valueReceipts as readonly Deposit[], 'customerId', customerId)
  return rows.flatMap((row) => (row.type === 'DEPOSIT' ? { ...row, remaining: remainingOf(state, row) } : []))
}

export const depositRemaining = (state: State, id: string): number => findDeposit(state, id)?.remaining ?? 0

/** The money that a customer has with the shop; a deposit that was used too far takes nothing from the others. */
export const heldDeposits = (state: State, customerId: string): number =>
  sum(deposits(state, { customerId }), ({ remaining }) => Math.max(0, remaining))

/** What may pay any sale of a customer, the oldest first: what is held for an order pays that one alone. */
export const freeDeposits = (state: State, customerId: string): HeldDeposit[] =>
  deposits(state, { customerId })
    .filter((row) => row.remaining > 0 && !row.engagementId)
    .sort((a, b) => byText(a.at, b.at))

/** The deposit that a command names. */
export function depositNamed(state: State, value: unknown, path: string): HeldDeposit {
  const id = assertId(value, path)
  return findDeposit(state, id) ?? fail('UNKNOWN_DEPOSIT', `${path} references unknown deposit "${id}"`)
}

/**
 * Takes a payment of a new sale out of its deposit. Another till may have used the same money: the goods are handed over by
 * now, so the customer owes what is missing.
 */
export function imputeDeposit(
  state: State,
  row: PaymentRow,
  payment: PaymentInput,
  basket: Pick<PricedBasket, 'customerId' | 'engagementId'>,
  path: string,
  used: TakenValue,
): void {
  if (payment.code !== undefined) fail('INVALID_PAYMENT', `${path}.code is for a prepaid payment`)
  const { id, customerId, engagementId, remaining } = depositNamed(state, payment.depositId, `${path}.depositId`)
  if (customerId !== basket.customerId) {
    fail('DEPOSIT_CUSTOMER_MISMATCH', `${path}: deposit "${id}" belongs to another customer`)
  }
  // What is held for an order pays the sale that hands it over, and no other.
  if (engagementId && engagementId !== basket.engagementId) {
    fail('DEPOSIT_ENGAGEMENT_MISMATCH', `${path}: deposit "${id}" is held for engagement "${engagementId}"`)
  }
  const taken = used.get(id) ?? 0
  const missing = row.amount - Math.min(row.amount, Math.max(0, remaining - taken))
  row.depositId = id
  if (missing) row.overdraft = missing
  used.set(id, taken + row.amount - missing)
}

const overdrafts = (rows: readonly PaymentRow[], type: string) =>
  sum(rows, (row) => (row.type === type ? row.overdraft : 0))

/** What a customer still owes because a deposit or a balance didn't cover this sale, less what its refunds took back. */
export function overdraftLeft(
  state: State,
  sale: EffectiveSale,
  type: 'deposit' | 'prepaid',
  refund: readonly PaymentRow[],
): number {
  const returned = refundedSoFar(state, sale.id).flatMap(({ payments }) => payments)
  return overdrafts(sale.payments, type) - overdrafts(returned, type) - overdrafts(refund, type)
}

/** What each deposit of a sale can still get back, in the order in which they paid. */
function returnable(state: State, sale: EffectiveSale): Map<string, number> {
  const pool = new Map<string, number>()
  for (const { type, depositId, amount, overdraft = 0 } of sale.payments) {
    if (type === 'deposit' && depositId) pool.set(depositId, (pool.get(depositId) ?? 0) + amount - overdraft)
  }
  for (const { deposits: parts = [] } of refundedSoFar(state, sale.id).flatMap(({ payments }) => payments)) {
    for (const { depositId, amount } of parts) pool.set(depositId, (pool.get(depositId) ?? 0) - amount)
  }
  return pool
}

/** Gives the money of a refund back to the deposits that had paid, then takes back what they had left owing. */
export function returnDeposits(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): void {
  const own = rows.filter((row) => row.type === 'deposit')
  if (!own.length) return
  if (!sale.customerId) fail('DEPOSIT_CUSTOMER_MISMATCH', 'a refund to a deposit needs the customer of the sale')
  const pool = returnable(state, sale)
  for (const row of own) {
    const named = row.depositId
    const parts: Array<{ depositId: string; amount: number }> = []
    let left = row.amount
    for (const [depositId, room] of pool) {
      const amount = named === undefined || named === depositId ? Math.min(left, Math.max(0, room)) : 0
      if (!amount) continue
      parts.push({ depositId, amount })
      pool.set(depositId, room - amount)
      left -= amount
    }
    delete row.depositId
    row.deposits = parts
    if (!left) continue
    if (left > overdraftLeft(state, sale, 'deposit', own)) {
      fail('DEPOSIT_REFUND_EXCEEDS_USE', 'refund to deposit exceeds what the sale took from its deposits')
    }
    row.overdraft = left
  }
}
