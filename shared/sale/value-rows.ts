import { fail } from '../core/errors.ts'
import { spreadByAmount, sum } from '../core/money.ts'
import { assertId } from '../core/validate.ts'
import { heldPart } from '../receipts/held-parts.ts'
import type { State } from '../state/model.ts'
import { imputeDeposit } from '../value/deposits.ts'
import { DEPOSIT_METHOD_ID, isStoredValue, PREPAID_METHOD_ID, type TakenValue } from '../value/payments.ts'
import { imputePrepaid } from '../value/prepaid-payments.ts'
import type { PaymentInput, PaymentRow, PricedBasket, SaleSettlement } from './rows.ts'

/** Payments with money that the shop already holds, and payments for value that it will hold. */

/** What is left to pay once punch cards have paid their lines. */
export function valueDue(basket: PricedBasket, automatic: readonly PaymentRow[]): number {
  return basket.total + (basket.valueTotal ?? 0) - sum(automatic, (row) => row.amount)
}

/** What the customer pays for a priced basket: goods and value sold, less what punch cards pay. */
export const toCollect = (sale: PricedBasket & Pick<SaleSettlement, 'payments'>): number =>
  valueDue(
    sale,
    sale.payments.filter((row) => row.redeem !== undefined),
  )

/** Refuses a key of a value or account payment on a row that is none. */
export function assertValueKeys(payment: PaymentInput, method: { id: string; type: string }, path: string): void {
  const refuse = (detail: string) => fail('INVALID_PAYMENT', `${path}.${detail}`)
  const given = (key: keyof PaymentInput) => payment[key] !== undefined
  if (given('depositId')) {
    if (method.id !== DEPOSIT_METHOD_ID) refuse('depositId is for a deposit payment')
    assertId(payment.depositId, `${path}.depositId`)
  }
  if (given('code') && method.id !== PREPAID_METHOD_ID) refuse('code is for a prepaid payment')
  if (method.type === 'account') return
  if (given('dueAt')) refuse('dueAt is for an account charge')
  if (given('balanceSeen') || (given('accountId') && method.id !== PREPAID_METHOD_ID)) {
    refuse('accountId is for an account charge')
  }
}

/** Takes each deposit and prepaid row out of what the customer has with the shop. */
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

/** Freezes on each money row its share of the value sold: value is never bought with value, nor on credit. */
export function freezeValueShares(basket: PricedBasket, rows: PaymentRow[], goodsDue: number, batch: boolean): void {
  if (!basket.valueLines?.length) return
  if (!batch && rows.some((row) => row.type === 'account')) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is paid with money, not on an account')
  }
  const taken = rows.filter((row) => !heldPart(row))
  const stored = taken.filter(isStoredValue)
  if (sum(stored, (row) => row.amount) > goodsDue) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is paid with money, not with a deposit or another prepaid value')
  }
  shareValue(
    taken.filter((row) => !isStoredValue(row)),
    basket.valueTotal ?? 0,
  )
}

/** Notes on each row how much of it is for value, and no revenue. */
export function shareValue(money: readonly PaymentRow[], valueTotal: number): void {
  spreadByAmount(valueTotal, money, (row, share) => {
    row.value = share
  })
}
