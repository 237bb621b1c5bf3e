import { fail } from '../core/errors.ts'
import { compareStrings } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { prorate, sum } from '../core/money.ts'
import { rowById, rowsNaming, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { PaymentInput, PaymentRow, PricedBasket } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { TakenValue } from './payments.ts'
import { valueMovesOf } from './receipt-moves.ts'
import type { Deposit, DepositRefund, ValueReceipt } from './rows.ts'

/**
 * Money that customers paid in advance. The rest of a deposit isn't stored: it follows from the receipts that it paid
 * and from its refunds.
 */

export type HeldDeposit = Deposit & { remaining: number }

/** A refund may cover several deposits. Older rows name one. */
const refundParts = ({ deposits, depositId, amount }: DepositRefund) => deposits ?? [{ depositId, amount }]
const refundedDeposits = (row: ValueReceipt) =>
  row.type === 'DEPOSIT_REFUND' ? refundParts(row).map(({ depositId }) => depositId) : []

/**
 * The amount of a deposit that was refunded outside sales, from `since` on. With `only`, the part that became store
 * credit.
 */
export function refundedSince(state: State, id: string, since = '', only?: 'credit'): number {
  const refunds = (rowsNaming(state.valueReceipts, refundedDeposits, id) as DepositRefund[]).filter(
    ({ at }) => at >= since,
  )
  return sum(refunds, (refund) => {
    const amount = sum(refundParts(refund), (part) => (part.depositId === id ? part.amount : 0))
    return only ? prorate(refund.credit ?? 0, amount, refund.amount) : amount
  })
}

const remainingOf = (state: State, { id, amount }: Deposit): number =>
  amount + sum(valueMovesOf(state, id), (move) => move.amount) - refundedSince(state, id)

export function findDeposit(state: State, id: unknown): HeldDeposit | null {
  const row = rowById(state.valueReceipts, id)
  return row?.type === 'DEPOSIT' ? { ...row, remaining: remainingOf(state, row) } : null
}

/** Yields after each deposit. */
export function* depositSteps(
  state: State,
  { customerId }: { customerId?: string } = {},
): Generator<void, HeldDeposit[]> {
  const rows =
    customerId === undefined
      ? rowsWith(state.valueReceipts, 'type', 'DEPOSIT')
      : rowsWith(state.valueReceipts as readonly Deposit[], 'customerId', customerId)
  const held: HeldDeposit[] = []
  for (const row of rows) {
    if (row.type === 'DEPOSIT') held.push({ ...row, remaining: remainingOf(state, row) })
    yield
  }
  return held
}

export const deposits = (...search: Parameters<typeof depositSteps>) => runToEnd(depositSteps(...search))

/** Total of a customer's deposits. Overdrawn ones count as 0. */
export const heldDeposits = (state: State, customerId: string): number =>
  sum(deposits(state, { customerId }), ({ remaining }) => Math.max(0, remaining))

/** Deposits that may pay any sale, oldest first. Those for an order may only pay that order. */
export const freeDeposits = (state: State, customerId: string): HeldDeposit[] =>
  deposits(state, { customerId })
    .filter((row) => row.remaining > 0 && !row.engagementId)
    .sort((a, b) => compareStrings(a.at, b.at))

export function requireDeposit(state: State, value: unknown, path: string): HeldDeposit {
  const id = assertId(value, path)
  return findDeposit(state, id) ?? fail('UNKNOWN_DEPOSIT', `${path} references unknown deposit "${id}"`)
}

/**
 * Takes a payment from its deposit. If another till has used the same money, the customer owes the missing part: they
 * already have the goods.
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
  const { id, customerId, engagementId, remaining } = requireDeposit(state, payment.depositId, `${path}.depositId`)
  if (customerId !== basket.customerId) {
    fail('DEPOSIT_CUSTOMER_MISMATCH', `${path}: deposit "${id}" belongs to another customer`)
  }
  // A deposit for an order only pays the sale that hands it over.
  if (engagementId && engagementId !== basket.engagementId) {
    fail('DEPOSIT_ENGAGEMENT_MISMATCH', `${path}: deposit "${id}" is held for engagement "${engagementId}"`)
  }
  const usedAmount = used.get(id) ?? 0
  const missing = row.amount - Math.min(row.amount, Math.max(0, remaining - usedAmount))
  row.depositId = id
  if (missing) row.overdraft = missing
  used.set(id, usedAmount + row.amount - missing)
}

const sumOverdrafts = (rows: readonly PaymentRow[], type: string) =>
  sum(rows, (row) => (row.type === type ? row.overdraft : 0))

/** The customer's debt for what their deposit or balance didn't cover of a sale, less refunds. */
export function overdraftLeft(
  state: State,
  sale: EffectiveSale,
  type: 'deposit' | 'prepaid',
  refund: readonly PaymentRow[],
): number {
  const returned = refundedSoFar(state, sale.id).flatMap(({ payments }) => payments)
  return sumOverdrafts(sale.payments, type) - sumOverdrafts(returned, type) - sumOverdrafts(refund, type)
}

/** What can still return to each deposit, in the order in which they paid. */
function refundableByDeposit(state: State, sale: EffectiveSale): Map<string, number> {
  const pool = new Map<string, number>()
  for (const { type, depositId, amount, overdraft = 0 } of sale.payments) {
    if (type === 'deposit' && depositId) pool.set(depositId, (pool.get(depositId) ?? 0) + amount - overdraft)
  }
  for (const { deposits: parts = [] } of refundedSoFar(state, sale.id).flatMap(({ payments }) => payments)) {
    for (const { depositId, amount } of parts) pool.set(depositId, (pool.get(depositId) ?? 0) - amount)
  }
  return pool
}

/** Returns a refund to the deposits that had paid. The rest reduces the customer's debt for what these didn't cover. */
export function returnDeposits(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): void {
  const depositRows = rows.filter((row) => row.type === 'deposit')
  if (!depositRows.length) return
  if (!sale.customerId) fail('DEPOSIT_CUSTOMER_MISMATCH', 'a refund to a deposit needs the customer of the sale')
  const pool = refundableByDeposit(state, sale)
  for (const row of depositRows) {
    const requestedId = row.depositId
    const parts: Array<{ depositId: string; amount: number }> = []
    let remaining = row.amount
    for (const [depositId, room] of pool) {
      const amount = requestedId === undefined || requestedId === depositId ? Math.min(remaining, Math.max(0, room)) : 0
      if (!amount) continue
      parts.push({ depositId, amount })
      pool.set(depositId, room - amount)
      remaining -= amount
    }
    delete row.depositId
    row.deposits = parts
    if (!remaining) continue
    if (remaining > overdraftLeft(state, sale, 'deposit', depositRows)) {
      fail('DEPOSIT_REFUND_EXCEEDS_USE', 'refund to deposit exceeds what the sale took from its deposits')
    }
    row.overdraft = remaining
  }
}
