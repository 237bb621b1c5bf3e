/*
 * Turns the raw payments of a sale into stored rows and totals. The cash rounding is fixed first
 * from all inputs together, since it sets the target that the payments have to cover. Each payment
 * then takes its share of what remains, in input order, and passes through validation, hooks, tip
 * and proof before its row is kept. Once the target is reached, the rounding is moved out of the
 * row amounts, so that they add up to the amount due.
 */
import { fail } from '../core/errors.ts'
import { percentOf, sum } from '../core/money.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertId,
  assertInteger,
  assertISODate,
  assertMoney,
  assertString,
  findById,
  isPlainObject,
  MAX_MONEY,
} from '../core/validate.ts'
import { paymentProof, settleProof } from '../payments/proofs.ts'
import { paymentProvider, runHooks } from '../schemas/hooks.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { valueMethod } from '../value/payments.ts'
import { frozenRoutes } from '../value/routes.ts'
import { type CashRounding, cashRoundingFor, spreadRounding } from './cash-rounding.ts'
import { settleTip } from './payment-tips.ts'
import type { PaymentInput, PaymentRow, SaleLine, SaleSettlement, SplitPart } from './rows.ts'
import { settleParts } from './split-parts.ts'
import { assertValueKeys } from './value-rows.ts'

export const MAX_PAYMENTS = 20
/** Keys that payments of sales and of refunds have in common. */
export const PAYMENT_KEYS = ['methodId', 'amount', 'reference', 'verified', 'depositId', 'code', 'attemptId'] as const
/**
 * A new payment member must be listed here to be accepted and also be copied in `paymentRow`,
 * where the type check reports it if it is forgotten.
 */
export const SALE_PAYMENT_KEYS = [
  ...PAYMENT_KEYS,
  'part',
  'dueAt',
  'accountId',
  'balanceSeen',
  'routes',
  'tip',
  'proof',
  'tendered',
] as const

const MAX_CODE_LENGTH = 200

/**
 * Everything here is off unless the caller turns it on, so a plain call refuses a method such as
 * `value:deposit` as unknown.
 */
export interface SettleOptions {
  /** Accepts deposits and prepaid value. */
  value?: boolean
  tips?: boolean
  proofs?: boolean
}

type Method = Pick<PaymentMethod, 'id' | 'name' | 'active' | 'provider' | 'proofPhoto' | 'surchargePercent'> & {
  type: string
}

interface Surcharged {
  type: string
  surchargePercent?: number | undefined
  provider?: string | undefined
}

/** Percent. Cash and accounts cost the shop no fee, and providers charge exactly the amount that was requested. */
export function surchargeRate(method: Surcharged): number {
  const rate = method.surchargePercent
  if (method.type === 'cash' || method.type === 'account' || paymentProvider(method) !== 'manual') return 0
  // A missing, negative or non-finite rate counts as no surcharge, so NaN can't reach the sums.
  return typeof rate === 'number' && Number.isFinite(rate) && rate > 0 ? rate : 0
}

function assertPaymentMethod(state: State, payment: PaymentInput, path: string, allowsPrepaid: boolean): Method {
  const id = assertId(payment.methodId, `${path}.methodId`)
  // A configured method wins over a value method with the same id. The latter is looked up only if
  // the caller accepts prepaid value.
  const method: Method | null = findById(state.paymentMethods, id) ?? (allowsPrepaid ? valueMethod(id) : null)
  if (!method) return fail('UNKNOWN_PAYMENT_METHOD', `${path}.methodId references unknown payment method "${id}"`)
  // Only an explicit false blocks a method; one without the flag counts as active.
  if (method.active === false) {
    fail('PAYMENT_METHOD_INACTIVE', `${path}: payment method "${method.name}" is inactive`)
  }
  assertValueKeys(payment, method, path)
  return method
}

/** Returns the part of a payment that settles the sale. Only cash may exceed what is left to pay. */
function appliedAmount(payment: PaymentInput, method: Method, remaining: number, path: string): number {
  const amount = assertMoney(payment.amount, `${path}.amount`, { min: 1 })
  // Applies to cash too: once the target is covered, a further payment is refused instead of
  // becoming change.
  if (remaining <= 0) fail('OVERPAYMENT', `${path}: nothing left to pay`)
  if (amount > remaining && method.type !== 'cash') {
    fail(
      'OVERPAYMENT',
      `${path}: ${method.name} payment of ${amount} exceeds the ${remaining} due; only cash may be tendered above the total`,
    )
  }
  // Cash of 6,000 with 5,100 remaining settles 5,100; the other 900 shows up later as change.
  return Math.min(amount, remaining)
}

/** Returns the amount handed over, which for cash may exceed `collected`. */
export function cashTendered(value: unknown, { type }: { type: string }, collected: number, path: string): number {
  if (value === undefined) return collected
  if (type !== 'cash') fail('OVERPAYMENT', 'only cash may be tendered above the amount')
  const tendered = assertMoney(value, path, { min: 1 })
  // For a sale, `collected` is the amount the payment states, not the share that was applied. An
  // amount of 100 with 50 tendered is therefore refused.
  if (tendered < collected) {
    fail('INSUFFICIENT_PAYMENT', `tendered ${tendered} is below the ${collected} to collect`)
  }
  return tendered
}

/** Members of a payment that its stored row lacks. `settleTip` and `settleProof` write their own. */
type Forgotten<Row> = Exclude<keyof PaymentInput, keyof Row | 'tip' | 'proof'>
/** Doesn't compile if the row lacks a member, which would be lost silently. */
type Complete<Row> = [Forgotten<Row>] extends [never] ? PaymentRow : { forgotten: Forgotten<Row> }

/**
 * Validates the optional members and copies them into the row. Optional keys are left out rather
 * than stored as undefined or false, which keeps rows compact and comparable.
 */
function paymentRow(
  state: State,
  payment: PaymentInput,
  method: Method,
  { amount, tendered }: { amount: number; tendered: number },
  part: SplitPart | null | undefined,
  path: string,
): PaymentRow {
  // The surcharge is taken on the applied amount: 10,050 at 3 percent stores 302. It is added to
  // neither `amount` nor `tendered`.
  const rate = surchargeRate(method)
  const { reference, verified, depositId, code, dueAt, accountId, balanceSeen, routes } = payment
  const note = reference === undefined ? '' : assertString(reference, `${path}.reference`, { max: 120 })
  const confirmed = verified !== undefined && assertBoolean(verified, `${path}.verified`)
  // A balance may be negative, so the range extends equally far below zero.
  const bounds = { min: -MAX_MONEY, max: MAX_MONEY }
  const row = {
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(tendered !== amount && { tendered }),
    ...(rate > 0 && { surchargeRate: rate, surcharge: percentOf(amount, rate) }),
    ...(note && { reference: note }),
    ...(confirmed && { verified: true as const }),
    ...paymentProof(method, payment, path),
    ...(part && { part }),
    ...(depositId !== undefined && { depositId }),
    ...(code !== undefined && { code: assertString(code, `${path}.code`, { min: 1, max: MAX_CODE_LENGTH }) }),
    ...(dueAt !== undefined && { dueAt: assertISODate(dueAt, `${path}.dueAt`) }),
    ...(accountId !== undefined && { accountId: assertId(accountId, `${path}.accountId`) }),
    ...(balanceSeen !== undefined && { balanceSeen: assertInteger(balanceSeen, `${path}.balanceSeen`, bounds) }),
    ...(routes !== undefined && method.type === 'account' && { routes: frozenRoutes(state, routes, `${path}.routes`) }),
  }
  // If a member is forgotten, `Complete` becomes a type with a `forgotten` key that the row can't
  // satisfy, and the compiler error names the member.
  return row satisfies Complete<typeof row>
}

/**
 * Settles payments in their order. The amount of a row is its share of `due`. Surcharge, cash rounding and tip are
 * collected on top, and aren't part of the total, its taxes or the change.
 */
export function settlePayments(
  state: State,
  due: number,
  payments: unknown,
  path: string,
  rounding: CashRounding | null,
  lines: readonly SaleLine[] | null,
  storeId: string | null,
  { value = false, tips = false, proofs = false }: SettleOptions = {},
): SaleSettlement {
  // Without payments no cash is involved, so the amount due is returned unrounded.
  if (payments === undefined || payments === null) {
    return { payments: [], paid: 0, tendered: 0, change: 0, due, surcharge: 0, rounding: 0 }
  }
  const inputs = assertArray(payments, path, { max: MAX_PAYMENTS })
  // Rounding depends on which payments are cash and on what the others cover, so types and amounts
  // are read before validation. An entry that is no object yields undefined values here and is
  // left for the later checks to refuse.
  const types = inputs.map((input) => {
    const { methodId, amount } = isPlainObject(input) ? input : {}
    return { type: findById(state.paymentMethods, methodId)?.type, amount }
  })
  const roundingAmount = cashRoundingFor(due, types, rounding)
  const target = due + roundingAmount
  // Parts are settled for all inputs at once, because together they may not take more of a line
  // than was sold. The result is read by the same index as the inputs.
  const parts = settleParts(inputs, lines, path)

  const rows: PaymentRow[] = []
  let remaining = target
  let tendered = 0
  let cashTips = 0
  for (const [index, input] of inputs.entries()) {
    const at = `${path}[${index}]`
    const payment = allowKeys(input as PaymentInput, SALE_PAYMENT_KEYS, at) as unknown as PaymentInput
    const method = assertPaymentMethod(state, payment, at, value)
    const amount = appliedAmount(payment, method, remaining, at)
    // Uses the stated amount rather than the applied one, so cash of 6,000 without `tendered`
    // still counts as 6,000 handed over.
    const handedOver = cashTendered(payment.tendered, method, payment.amount, `${at}.tendered`)
    remaining -= amount
    tendered += handedOver
    const row = paymentRow(state, payment, method, { amount, tendered: handedOver }, parts[index], at)
    // Hooks run before the tip and the proof are settled, so the row they get has no tip yet.
    runHooks('payment.validate', state, row, { storeId, method, provider: paymentProvider(method), payment, path: at })
    const tip = settleTip(state, row, payment, method, at, { storeId, tips })
    // Only a cash tip comes out of the notes handed over. Tips on other methods must not reduce
    // the change.
    if (method.type === 'cash') cashTips += tip
    rows.push(Object.assign(row, settleProof(state, payment, method, at, { storeId, proofs })))
  }
  // Until now the rows add up to the rounded target, for example 10,100 for 10,050 due. A partly
  // paid sale keeps its amounts as they are, since its rounding isn't fully collected yet.
  if (remaining === 0 && roundingAmount !== 0) spreadRounding(rows, roundingAmount)

  const tip = sum(rows, (row) => row.tip)
  // With 10,050 due, a target of 10,100 and cash of 5,000, 5,100 remain and 4,950 count as paid,
  // so the open amount includes the rounding. If that first payment were only 30, more than `due`
  // would remain, and `paid` stops at 0 instead of going negative. Change is what was handed over
  // minus what was applied and the cash tips: 22,050 - 20,000 - 2,000 = 50.
  return {
    payments: rows,
    paid: Math.max(0, due - remaining),
    tendered,
    change: tendered - (target - remaining) - cashTips,
    due: remaining,
    surcharge: sum(rows, (row) => row.surcharge),
    rounding: roundingAmount,
    ...(tip > 0 && { tip }),
  }
}
