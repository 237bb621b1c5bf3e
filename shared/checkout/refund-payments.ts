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
import { assertValueKeys, shareValue } from '../sale/value-rows.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { refundAccountRows } from '../value/charges.ts'
import { PREPAID_METHOD_ID, valueMethod } from '../value/payments.ts'
import { impliedRefundPayments, type Returned } from './refund-shares.ts'

/** The way the money of a refund goes back, and what goes back with it beside the total. */

export const REFUND_PAYMENT_KEYS = [...PAYMENT_KEYS, 'accountId', 'issue'] as const

const MAX_CODE = 200

const amountOf = (rows: readonly PaymentRow[]) => sum(rows, (row) => row.amount)

function returnedRows(state: State, sale: EffectiveSale): PaymentRow[] {
  return refundedSoFar(state, sale.id).flatMap((refund) => refund.payments)
}

/** A static QRIS code only takes money. */
export function refuseQris(methodId: string, path: string): never {
  return fail(
    'REFUND_METHOD_NOT_REFUNDABLE',
    `${path}.methodId "${methodId}" is a QRIS method, which cannot return money`,
  )
}

export function isQris(state: State, row: PaymentRow): boolean {
  return (row.type || findById(state.paymentMethods, row.methodId)?.type) === 'qris'
}

function namedRow(state: State, value: unknown, path: string): PaymentRow {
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
    ...(code !== undefined && { code: assertString(code, `${path}.code`, { min: 1, max: MAX_CODE }) }),
    ...(newCard && { issue: true }),
    ...(accountId !== undefined && { accountId: assertId(accountId, `${path}.accountId`) }),
    ...paymentProof(method, payment, path),
  }
}

/**
 * Money goes back to an account only as far as the sale was charged to one. Whoever knew of other refunds may have split this
 * one a rupiah differently: then the account takes what is left, and the money beside it the difference.
 */
function keepAccountShare(state: State, sale: EffectiveSale, rows: readonly PaymentRow[], isExact: boolean): void {
  const onAccount = (list: readonly PaymentRow[]) => amountOf(list.filter((row) => row.type === 'account'))
  const refunded = onAccount(rows)
  if (refunded === 0 || refundAccountRows(state, sale, rows)) return
  const charged = sale.customerId ? Math.max(0, onAccount(sale.payments) - onAccount(returnedRows(state, sale))) : 0
  const over = refunded - charged
  if (over <= 0) return
  const account = rows.find((row) => row.type === 'account' && row.amount > over)
  if (isExact || !account || over >= rows.length || rows.every(isCredit)) {
    fail(
      'ACCOUNT_REFUND_EXCEEDS_CHARGE',
      `refund to account ${refunded} exceeds the ${charged} charged to the customer account`,
    )
  }
  account.amount -= over
}

/** Which payment takes up a difference: money first, and the largest of it. */
export function closingRow(rows: readonly PaymentRow[]): PaymentRow | undefined {
  const money = rows.filter((row) => !isCredit(row))
  return [...(money.length ? money : rows)].sort((a, b) => b.amount - a.amount)[0]
}

function namedPayments(
  state: State,
  sale: EffectiveSale,
  payments: unknown,
  due: number,
  slack?: number,
): PaymentRow[] {
  const path = 'data.payments'
  const inputs = assertArray(payments, path, { max: MAX_PAYMENTS })
  const rows = inputs.map((input, index) => namedRow(state, input, `${path}[${index}]`))
  const off = due - amountOf(rows)
  const closing = closingRow(rows)
  if (off && (Math.abs(off) > (slack ?? 0) || !closing || closing.amount + off < 0)) {
    fail('REFUND_PAYMENT_MISMATCH', `refund payments must total exactly ${due}`)
  }
  // Where no money was handed over, a debt or balance takes what the dishes really come to.
  if (closing && isCredit(closing)) closing.amount += off
  keepAccountShare(state, sale, rows, slack === undefined)
  return rows
}

/** The payments that a refund names, or those that its sale implies. */
export function refundPayments(
  state: State,
  sale: EffectiveSale,
  payments: unknown,
  due: number,
  lines: readonly Returned[],
  valueTotal = 0,
  /** By how much the payments of a till that may not know of other refunds can be off. */
  slack?: number,
): PaymentRow[] {
  if (payments !== undefined && payments !== null) return namedPayments(state, sale, payments, due, slack)
  const rows = impliedRefundPayments(state, sale, due, lines, valueTotal)
  if (rows.some((row) => row.accountId)) refundAccountRows(state, sale, rows)
  if (rows.some((row) => paymentProvider(findById(state.paymentMethods, row.methodId) ?? {}) !== 'manual')) {
    fail('PAYMENT_ATTEMPT_REQUIRED', 'a refund of an integrated payment names its payments and their refund attempt')
  }
  return rows
}

/** Value goes back in money; what balances paid is for the goods. Only a batch of cards was charged to an account. */
export function returnValueMoney(sale: EffectiveSale, rows: readonly PaymentRow[], valueTotal: number): void {
  if (valueTotal === 0) return
  if (sale.batch && rows.some((row) => row.type !== 'account')) {
    fail('VALUE_PAYMENT_METHOD', 'a card of a batch is refunded to the account it was charged to')
  }
  const money = sale.batch ? rows : rows.filter((row) => !isCredit(row))
  if (amountOf(money) < valueTotal) {
    fail('VALUE_PAYMENT_METHOD', 'prepaid value is given back in money; name the payments')
  }
  shareValue(money, valueTotal)
}

/**
 * The surcharge that the refunded rows of each method bring back, less what earlier refunds did. Another method than the
 * sale's brings back none.
 */
export function refundSurcharges(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const returned = returnedRows(state, sale)
  let total = 0
  for (const methodId of new Set(rows.map((row) => row.methodId))) {
    const ofMethod = (list: readonly PaymentRow[]) => list.filter((row) => row.methodId === methodId)
    const [paid, before, now] = [ofMethod(sale.payments), ofMethod(returned), ofMethod(rows)]
    const cumulative = amountOf(before) + amountOf(now)
    const collected = sum(paid, (row) => row.surcharge)
    const due = Math.max(0, prorate(collected, cumulative, amountOf(paid)) - sum(before, (row) => row.surcharge))
    const rate = paid.find((row) => row.surchargeRate !== undefined)?.surchargeRate
    spreadByAmount(due, now, (row, surcharge) => {
      Object.assign(row, { surcharge }, rate !== undefined && { surchargeRate: rate })
    })
    total += due
  }
  return total
}

const isCash = (row: PaymentRow) => row.type === 'cash'
/** What really moved: the rounding of cash stands beside its share of the total. */
const movedBy = (rows: readonly PaymentRow[]) => sum(rows, (row) => row.amount + (row.rounding ?? 0))

/** How much of what these rows give back had been paid in cash: each other method first returns its own. */
function drawnFromCash(sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const others = sale.payments.filter((row) => !isCash(row))
  const paid = sumsBy(others, ({ methodId, amount }) => [methodId, amount])
  let own = 0
  for (const row of rows) {
    const left = paid.get(row.methodId) ?? 0
    const part = Math.min(left, row.amount)
    paid.set(row.methodId, left - part)
    own += part
  }
  return Math.min(amountOf(sale.payments.filter(isCash)), amountOf(rows) - own)
}

/** What these rows should bring back: their amounts, with the rounding that the sale took on the cash they draw on. */
function owedBy(sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const cash = sale.payments.filter(isCash)
  const rounding = sum(cash, (row) => row.rounding)
  return amountOf(rows) + prorate(rounding, drawnFromCash(sale, rows), amountOf(cash))
}

/** What may still go back in all, once the accounts that the rest may go to are kept whole. */
function leftToReturn(sale: EffectiveSale, before: readonly PaymentRow[], rows: readonly PaymentRow[]): number {
  const returned = [...before, ...rows]
  const open = amountOf(sale.payments) - amountOf(returned)
  const onAccounts = amountOf(sale.payments.filter(isCredit)) - amountOf(returned.filter(isCredit))
  return movedBy(sale.payments) - movedBy(before) - Math.min(open, Math.max(0, onAccounts))
}

/** Rounding stands on the cash first; no row brings back less than nothing. */
function placeRounding(rows: readonly PaymentRow[], rounding: number): void {
  let rest = rounding
  for (const row of [...rows.filter(isCash), ...rows.filter((other) => !isCash(other))]) {
    const part = Math.max(rest, -row.amount - (row.tip ?? 0))
    if (part) row.rounding = part
    rest -= part
  }
}

/**
 * The rounding that goes back with a refund. Cash, with the tip in it, lands on the shop's step, whatever the sale was
 * paid with, and all refunds together never give back more than was taken: the last of them closes on it.
 */
export function refundRoundings(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const money = rows.filter((row) => !isCredit(row))
  if (!money.length) return 0
  const before = returnedRows(state, sale)
  const due = amountOf(rows)
  const left = leftToReturn(sale, before, rows)
  const closes = amountOf(before) + due === amountOf(sale.payments)
  const cash = rows.filter(isCash)
  // Coins also make up for what earlier refunds rounded; other money is exact until the last of it.
  const open = owedBy(sale, [...before, ...rows]) - (cash.length ? movedBy(before) : owedBy(sale, before))
  let back = closes ? left : Math.min(left, Math.max(0, open))

  const step = storeCashRounding(state, sale.storeId)?.step ?? 0
  // A sale may have taken coins below the step: then its last refund hands them back too.
  const exact = closes && movedBy(sale.payments.filter(isCash)) % step !== 0
  if (cash.length && step && !exact) {
    const others = Math.min(due - amountOf(cash), back)
    const tips = sum(cash, (row) => row.tip)
    const coins = (amount: number, mode: CashRoundingMode) => roundCash(amount + tips, step, mode) - tips
    const nearest = coins(back - others, 'nearest')
    back = others + (others + nearest > left ? coins(left - others, 'down') : nearest)
  }
  placeRounding(money, back - due)
  return sum(money, (row) => row.rounding)
}
