import { fail } from '../core/errors.ts'
import { spreadByAmount, sum } from '../core/money.ts'
import { assertId } from '../core/validate.ts'
import { heldPart } from '../receipts/held-parts.ts'
import type { State } from '../state/model.ts'
import { imputeDeposit } from '../value/deposits.ts'
import { DEPOSIT_METHOD_ID, isStoredValue, PREPAID_METHOD_ID, type TakenValue } from '../value/payments.ts'
import { imputePrepaid } from '../value/prepaid-payments.ts'
import type { PaymentInput, PaymentRow, PricedBasket, SaleSettlement } from './rows.ts'

/** Payments with deposits and prepaid value, and payments for prepaid value that is sold. */

/** The amount due for goods and prepaid value, after punch cards have paid their lines. */
export function valueDue(basket: PricedBasket, punchCardRows: readonly PaymentRow[]): number {
  return basket.total + (basket.valueTotal ?? 0) - sum(punchCardRows, (row) => row.amount)
}

/** Like `valueDue`, for a sale that already lists the payments by punch cards. */
export const amountToCollect = (sale: PricedBasket & Pick<SaleSettlement, 'payments'>): number =>
  valueDue(
    sale,
    sale.payments.filter((row) => row.redeem !== undefined),
  )

/** Refuses keys that don't belong to the payment's method. */
export function assertValueKeys(payment: PaymentInput, method: { id: string; type: string }, path: string): void {
  const refuse = (detail: string) => fail('INVALID_PAYMENT', `${path}.${detail}`)
  const isGiven = (key: keyof PaymentInput) => payment[key] !== undefined
  if (isGiven('depositId')) {
    if (method.id !== DEPOSIT_METHOD_ID) refuse('depositId is for a deposit payment')
    assertId(payment.depositId, `${path}.depositId`)
  }
  if (isGiven('code') && method.id !== PREPAID_METHOD_ID) refuse('code is for a prepaid payment')
  if (method.type === 'account') return
  if (isGiven('dueAt')) refuse('dueAt is for an account charge')
  if (isGiven('balanceSeen') || (isGiven('accountId') && method.id !== PREPAID_METHOD_ID)) {
    refuse('accountId is for an account charge')
  }
}

/** Checks deposit and prepaid payments, and writes on each which deposit or lots it uses. */
export function imputeValueRows(state: State, rows: PaymentRow[], basket: PricedBasket, at: string): void {
  const deposits: TakenValue = new Map()
  const lots: TakenValue = new Map()
  for (const [index, row] of rows.filter((settled) => !heldPart(settled)).entries()) {
    const path = `data.payments[${index}]`
    if (row.type === 'deposit') {
      if (!row.depositId) fail('UNKNOWN_DEPOSIT', `${path}.depositId is required`)
      imputeDeposit(state, row, row, basket, path, deposits)
    } else if (row.type === 'prepaid') {
      imputePrepaid(state, row, row, basket, path, lots, at)
      delete row.code
    }
  }
}

/**
 * Writes on each row how much of it paid for prepaid value, which can't be bought with prepaid value or on account.
 * Only a company that buys a batch of cards may charge them to an account.
 */
export function freezeValueShares(basket: PricedBasket, rows: PaymentRow[], goodsDue: number, batch: boolean): void {
  if (!basket.valueLines?.length) return
  if (!batch && rows.some((row) => row.type === 'account')) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is paid with money, not on an account')
  }
  const newRows = rows.filter((row) => !heldPart(row))
  const storedValueRows = newRows.filter(isStoredValue)
  if (sum(storedValueRows, (row) => row.amount) > goodsDue) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is paid with money, not with a deposit or another prepaid value')
  }
  spreadValue(
    newRows.filter((row) => !isStoredValue(row)),
    basket.valueTotal ?? 0,
  )
}

/** Spreads the amount that is for prepaid value, and no revenue, over the rows. */
export function spreadValue(money: readonly PaymentRow[], valueTotal: number): void {
  spreadByAmount(valueTotal, money, (row, share) => {
    row.value = share
  })
}
