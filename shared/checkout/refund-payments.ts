import { fail } from '../core/errors.ts'
import { type CashRoundingMode, prorate, roundCash, spreadByAmount, sum, sumsBy } from '../core/money.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertId,
  assertMoney,
  assertString,
  findById,
} from '../core/validate.ts'
import { paymentProof } from '../payments/proofs.ts'
import { isCredit } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import type { PaymentRow, RefundPaymentInput } from '../sale/rows.ts'
import { MAX_PAYMENTS, PAYMENT_KEYS } from '../sale/settlement.ts'
import { assertValueKeys, spreadValue } from '../sale/value-rows.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { refundAccountRows } from '../value/charges.ts'
import { PREPAID_METHOD_ID, valueMethod } from '../value/payments.ts'
import { impliedRefundPayments, type ReturnedLine } from './refund-shares.ts'

/** Payments of a refund, with the surcharge, tip and rounding that return with them. */

export const REFUND_PAYMENT_KEYS = [...PAYMENT_KEYS, 'accountId', 'issue'] as const

const MAX_CODE_LENGTH = 200

const totalAmount = (rows: readonly PaymentRow[]) => sum(rows, (row) => row.amount)

function earlierRefundRows(state: State, sale: EffectiveSale): PaymentRow[] {
  return refundedSoFar(state, sale.id).flatMap((refund) => refund.payments)
}

/** A static QRIS code can only receive money. */
export function refuseQris(methodId: string, path: string): never {
  return fail(
    'REFUND_METHOD_NOT_REFUNDABLE',
    `${path}.methodId "${methodId}" is a QRIS method, which cannot return money`,
  )
}

/** Also true for a method that became a QRIS method after the payment. */
export function isQris(state: State, row: PaymentRow): boolean {
  return row.type === 'qris' || findById(state.paymentMethods, row.methodId)?.type === 'qris'
}

function parsePayment(state: State, value: unknown, path: string): PaymentRow {
  const payment = allowKeys(value as RefundPaymentInput, REFUND_PAYMENT_KEYS, path) as unknown as RefundPaymentInput
  const id = assertId(payment.methodId, `${path}.methodId`)
  const method = findById(state.paymentMethods, id) ?? valueMethod(id)
  if (!method) return fail('UNKNOWN_PAYMENT_METHOD', `${path}.methodId references unknown payment method "${id}"`)
  assertValueKeys(payment, method, path)
  if (method.type === 'qris') refuseQris(id, path)

  const { reference, verified, depositId, code, issue, accountId } = payment
  const amount = assertMoney(payment.amount, `${path}.amount`, { min: 1 })
  const note = reference === undefined ? '' : assertString(reference, `${path}.reference`, { max: 120 })
  const confirmed = verified !== undefined && assertBoolean(verified, `${path}.verified`)
  const newCard = issue !== undefined && assertBoolean(issue, `${path}.issue`)
  if (newCard && (method.id !== PREPAID_METHOD_ID || code === undefined)) {
    fail('INVALID_PAYMENT', `${path}.issue: a new card is a prepaid refund with its code`)
  }
  if (accountId !== undefined && method.type !== 'account') {
    fail('INVALID_PAYMENT', `${path}.accountId is for an account charge`)
  }
  return {
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(note && { reference: note }),
    ...(confirmed && { verified: true }),
    ...(depositId !== undefined && { depositId }),
    ...(code !== undefined && { code: assertString(code, `${path}.code`, { min: 1, max: MAX_CODE_LENGTH }) }),
    ...(newCard && { issue: true }),
    ...(accountId !== undefined && { accountId: assertId(accountId, `${path}.accountId`) }),
    ...paymentProof(method, payment, path),
  }
}

/**
 * Makes sure that accounts get back at most what was charged to them. A till that knew of other refunds may be off by
 * Rp 1 per payment: that difference moves to the other payments.
 */
function limitAccountRefund(state: State, sale: EffectiveSale, rows: readonly PaymentRow[], isExact: boolean): void {
  const onAccount = (list: readonly PaymentRow[]) => totalAmount(list.filter((row) => row.type === 'account'))
  const refunded = onAccount(rows)
  if (refunded === 0 || refundAccountRows(state, sale, rows)) return
  const charged = sale.customerId
    ? Math.max(0, onAccount(sale.payments) - onAccount(earlierRefundRows(state, sale)))
    : 0
  const excess = refunded - charged
  if (excess <= 0) return
  const account = rows.find((row) => row.type === 'account' && row.amount > excess)
  if (isExact || !account || excess >= rows.length || rows.every(isCredit)) {
    fail(
      'ACCOUNT_REFUND_EXCEEDS_CHARGE',
      `refund to account ${refunded} exceeds the ${charged} charged to the customer account`,
    )
  }
  account.amount -= excess
}

/** The payment that takes up differences: the largest one in money, else the largest. */
export function balancingRow(rows: readonly PaymentRow[]): PaymentRow | undefined {
  const money = rows.filter((row) => !isCredit(row))
  return [...(money.length ? money : rows)].sort((a, b) => b.amount - a.amount)[0]
}

function parsePayments(
  state: State,
  sale: EffectiveSale,
  payments: unknown,
  due: number,
  slack?: number,
): PaymentRow[] {
  const path = 'data.payments'
  const inputs = assertArray(payments, path, { max: MAX_PAYMENTS })
  const rows = inputs.map((input, index) => parsePayment(state, input, `${path}[${index}]`))
  const difference = due - totalAmount(rows)
  const balancing = balancingRow(rows)
  if (difference && (Math.abs(difference) > (slack ?? 0) || !balancing || balancing.amount + difference < 0)) {
    fail('REFUND_PAYMENT_MISMATCH', `refund payments must total exactly ${due}`)
  }
  // No money was handed out, so the exact amount goes to the account or balance.
  if (balancing && isCredit(balancing)) balancing.amount += difference
  limitAccountRefund(state, sale, rows, slack === undefined)
  return rows
}

/** Returns the payments that the refund names, else those that its sale implies. */
export function refundPayments(
  state: State,
  sale: EffectiveSale,
  payments: unknown,
  due: number,
  lines: readonly ReturnedLine[],
  valueTotal = 0,
  /** Tolerance for a till that may not know of other refunds. */
  slack?: number,
): PaymentRow[] {
  if (payments !== undefined && payments !== null) return parsePayments(state, sale, payments, due, slack)
  const rows = impliedRefundPayments(state, sale, due, lines, valueTotal)
  if (rows.some((row) => row.accountId)) refundAccountRows(state, sale, rows)
  if (rows.some((row) => paymentProvider(findById(state.paymentMethods, row.methodId) ?? {}) !== 'manual')) {
    fail('PAYMENT_ATTEMPT_REQUIRED', 'a refund of an integrated payment names its payments and their refund attempt')
  }
  return rows
}

/**
 * Writes on the payments how much of them is for returned prepaid value. It is refunded in money, since only money can
 * buy it. A batch of cards was charged to an account, and returns there.
 */
export function assignReturnedValue(sale: EffectiveSale, rows: readonly PaymentRow[], valueTotal: number): void {
  if (valueTotal === 0) return
  if (sale.batch && rows.some((row) => row.type !== 'account')) {
    fail('VALUE_PAYMENT_METHOD', 'a card of a batch is refunded to the account it was charged to')
  }
  const money = sale.batch ? rows : rows.filter((row) => !isCredit(row))
  if (totalAmount(money) < valueTotal) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is given back in money; name the payments')
  }
  spreadValue(money, valueTotal)
}

/**
 * Writes on the payments the surcharge that returns with them, in proportion, and returns the total. Methods that the
 * sale wasn't paid with return none.
 */
export function refundSurcharges(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const returned = earlierRefundRows(state, sale)
  let total = 0
  for (const methodId of new Set(rows.map((row) => row.methodId))) {
    const ofMethod = (list: readonly PaymentRow[]) => list.filter((row) => row.methodId === methodId)
    const [paidRows, earlierRows, refundRows] = [ofMethod(sale.payments), ofMethod(returned), ofMethod(rows)]
    const cumulative = totalAmount(earlierRows) + totalAmount(refundRows)
    const collected = sum(paidRows, (row) => row.surcharge)
    const due = Math.max(
      0,
      prorate(collected, cumulative, totalAmount(paidRows)) - sum(earlierRows, (row) => row.surcharge),
    )
    const rate = paidRows.find((row) => row.surchargeRate !== undefined)?.surchargeRate
    spreadByAmount(due, refundRows, (row, surcharge) => {
      Object.assign(row, { surcharge }, rate !== undefined && { surchargeRate: rate })
    })
    total += due
  }
  return total
}

const isCash = (row: PaymentRow) => row.type === 'cash'
/** The money that was really handed over, including cash rounding. */
const movedTotal = (rows: readonly PaymentRow[]) => sum(rows, (row) => row.amount + (row.rounding ?? 0))

/** The part of a refund that had been paid in cash. Other methods first return what was paid by them. */
function drawnFromCash(sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const nonCash = sale.payments.filter((row) => !isCash(row))
  const paid = sumsBy(nonCash, ({ methodId, amount }) => [methodId, amount])
  let returnedDirectly = 0
  for (const row of rows) {
    const unreturned = paid.get(row.methodId) ?? 0
    const part = Math.min(unreturned, row.amount)
    paid.set(row.methodId, unreturned - part)
    returnedDirectly += part
  }
  return Math.min(totalAmount(sale.payments.filter(isCash)), totalAmount(rows) - returnedDirectly)
}

/** The amounts of these rows, with their share of the rounding when the sale was paid in cash. */
function owedTotal(sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const cash = sale.payments.filter(isCash)
  const rounding = sum(cash, (row) => row.rounding)
  return totalAmount(rows) + prorate(rounding, drawnFromCash(sale, rows), totalAmount(cash))
}

/** The money that can still be refunded, less what is reserved for accounts. */
function leftToReturn(sale: EffectiveSale, earlier: readonly PaymentRow[], rows: readonly PaymentRow[]): number {
  const returned = [...earlier, ...rows]
  const open = totalAmount(sale.payments) - totalAmount(returned)
  const onAccounts = totalAmount(sale.payments.filter(isCredit)) - totalAmount(returned.filter(isCredit))
  return movedTotal(sale.payments) - movedTotal(earlier) - Math.min(open, Math.max(0, onAccounts))
}

/** Writes the rounding on cash rows first. No row becomes negative. */
function placeRounding(rows: readonly PaymentRow[], rounding: number): void {
  let remaining = rounding
  for (const row of [...rows.filter(isCash), ...rows.filter((other) => !isCash(other))]) {
    const part = Math.max(remaining, -row.amount - (row.tip ?? 0))
    if (part) row.rounding = part
    remaining -= part
  }
}

/**
 * Rounds a refund. Cash and its tip are rounded to the shop's step, even if the sale was paid otherwise. The last
 * refund of a sale returns exactly what is left, so that all of them never exceed what was paid.
 */
export function refundRoundings(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const money = rows.filter((row) => !isCredit(row))
  if (!money.length) return 0
  const earlier = earlierRefundRows(state, sale)
  const due = totalAmount(rows)
  const limit = leftToReturn(sale, earlier, rows)
  const isLast = totalAmount(earlier) + due === totalAmount(sale.payments)
  const cash = rows.filter(isCash)
  // Cash also evens out the rounding of earlier refunds. Other money is exact, except in the last refund.
  const open = owedTotal(sale, [...earlier, ...rows]) - (cash.length ? movedTotal(earlier) : owedTotal(sale, earlier))
  let returned = isLast ? limit : Math.min(limit, Math.max(0, open))

  const step = storeCashRounding(state, sale.storeId)?.step ?? 0
  // If the sale took coins below the step, its last refund returns them.
  const isExact = isLast && movedTotal(sale.payments.filter(isCash)) % step !== 0
  if (cash.length && step && !isExact) {
    const nonCash = Math.min(due - totalAmount(cash), returned)
    const tips = sum(cash, (row) => row.tip)
    const roundToCoins = (amount: number, mode: CashRoundingMode) => roundCash(amount + tips, step, mode) - tips
    const nearest = roundToCoins(returned - nonCash, 'nearest')
    returned = nonCash + (nonCash + nearest > limit ? roundToCoins(limit - nonCash, 'down') : nearest)
  }
  placeRounding(money, returned - due)
  return sum(money, (row) => row.rounding)
}
