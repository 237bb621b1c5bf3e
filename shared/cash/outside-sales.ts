import { refuseQris } from '../checkout/refund-payments.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { allowKeys, assertArray, assertEach, assertId, assertMoney, findById, optionalText } from '../core/validate.ts'
import { drawerFields, resolveShift } from '../receipts/shift.ts'
import type { TakenMoney } from '../sale/rows.ts'
import { MAX_PAYMENTS, settlePayments } from '../sale/settlement.ts'
import type { Command, DrawerTrace } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { PREPAID_METHOD_ID, valueMethod } from '../value/payments.ts'
import type { ExitPayment } from '../value/rows.ts'

/**
 * Money received or given back outside a sale: settlements, deposits, prepaid value. The rules for its payments are
 * those of sales.
 */

/** The shift whose drawer the money enters or leaves. */
type DrawerShift = Pick<DrawerTrace, 'shiftId' | 'staffId'>

/** Refusals of account payments, as code and detail. */
const VALUE_REFUSAL = [
  'VALUE_PAYMENT_METHOD',
  'Money held for a customer cannot be paid with an account payment method',
] as const
export const SETTLEMENT_REFUSAL = [
  'ACCOUNT_SETTLEMENT_METHOD',
  'An account cannot be settled with an account payment method',
] as const

export function resolveDrawerShift(state: State, shiftId: unknown, storeId: string, command: Command): DrawerShift {
  return drawerFields(resolveShift(state, shiftId, storeId, command.deviceId), command)
}

/** Throws unless the payments cover the amount. Doesn't need an open shift. */
export function assertFullPayment(
  state: State,
  amount: number,
  payments: unknown,
  storeId: string,
  refusal: typeof VALUE_REFUSAL | typeof SETTLEMENT_REFUSAL = VALUE_REFUSAL,
): TakenMoney {
  const path = 'data.payments'
  const inputs = assertArray(payments, path, { min: 1, max: MAX_PAYMENTS })
  const { due, paid, tendered, change, surcharge, ...settled } = settlePayments(
    state,
    amount,
    inputs,
    path,
    null,
    null,
    storeId,
  )
  if (settled.payments.some((row) => row.type === 'account')) fail(refusal[0], refusal[1])
  if (due > 0) fail('INSUFFICIENT_PAYMENT', `payments cover ${paid} of ${amount}`)
  return { payments: settled.payments, tendered, change, ...(surcharge > 0 && { surcharge }) }
}

/** Checks the payments, and returns them for the caller to store, with the shift whose drawer gets the money. */
export function takeMoney(
  state: State,
  amount: number,
  payments: unknown,
  command: Command,
  storeId: string,
  shiftId: unknown,
  refusal?: typeof VALUE_REFUSAL | typeof SETTLEMENT_REFUSAL,
): TakenMoney & DrawerShift {
  const money = assertFullPayment(state, amount, payments, storeId, refusal)
  return { ...money, ...resolveDrawerShift(state, shiftId, storeId, command) }
}

function assertExitPayment(state: State, input: unknown, path: string, allowPrepaid: boolean): ExitPayment {
  const payment = allowKeys(input, ['methodId', 'amount', 'reference'], path)
  const id = assertId(payment.methodId, `${path}.methodId`)
  const prepaidMethod = allowPrepaid && id === PREPAID_METHOD_ID ? valueMethod(id) : null
  const method = findById(state.paymentMethods, id) ?? prepaidMethod
  if (!method) return fail('UNKNOWN_PAYMENT_METHOD', `${path}.methodId references unknown payment method "${id}"`)
  if (method.active === false) fail('PAYMENT_METHOD_INACTIVE', `${path}: payment method "${method.name}" is inactive`)
  if (method.type === 'qris') refuseQris(id, path)
  if (method.type === 'account') {
    fail('VALUE_PAYMENT_METHOD', `${path}: money held for a customer is not given back to an account`)
  }
  const amount = assertMoney(payment.amount, `${path}.amount`, { min: 1 })
  const reference = optionalText(payment.reference, `${path}.reference`, { max: 120 })
  return { methodId: method.id, name: method.name, type: method.type, amount, ...(reference && { reference }) }
}

/**
 * Checks the payments of money that is given back, and returns them for the caller to store: exact amounts, without
 * change or fees. With `allowPrepaid`, some may stay as the customer's credit.
 */
export function giveMoney(
  state: State,
  amount: number,
  payments: unknown,
  { allowPrepaid = false }: { allowPrepaid?: boolean } = {},
): ExitPayment[] {
  const path = 'data.payments'
  const rows = assertEach(payments, path, { min: 1, max: MAX_PAYMENTS }, (input, at) =>
    assertExitPayment(state, input, at, allowPrepaid),
  )
  if (sum(rows, (row) => row.amount) !== amount)
    fail('REFUND_PAYMENT_MISMATCH', `payments must total exactly ${amount}`)
  return rows
}
