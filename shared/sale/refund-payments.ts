import { refundAccountRows } from '../accounts/charges.ts'
import { rowAccount } from '../accounts/ledger.ts'
import { fail } from '../core/errors.ts'
import { allocate, type CashRoundingMode, prorate, roundCash, sum } from '../core/money.ts'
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
import { paymentProvider } from '../state/hooks.ts'
import type { State } from '../state/model.ts'
import { PREPAID_METHOD_ID, valueMethod } from '../value/payments.ts'
import { redeemedBack } from '../value/punch-cards.ts'
import { storeCashRounding } from './cash-rounding.ts'
import { paidForDishes } from './dish-payers.ts'
import type { EffectiveSale, RefundLine } from './receipt-rows.ts'
import { refundedSoFar } from './refund-status.ts'
import type { PaymentRow, RefundPaymentInput } from './rows.ts'
import { MAX_PAYMENTS, PAYMENT_KEYS } from './settlement.ts'
import { assertValueKeys, shareValue } from './value-rows.ts'

/** The way the money of a refund goes back, and what goes back with it beside the total. */

export const REFUND_PAYMENT_KEYS = [...PAYMENT_KEYS, 'accountId', 'issue'] as const

const MAX_CODE = 200
const NOT_MONEY: readonly string[] = ['account', 'deposit', 'prepaid']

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
  return [...(money.length ? money : rows)].sort((one, other) => other.amount - one.amount)[0]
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

/** The account, deposit or card behind a payment, and how much of it: one method may have drawn on several. */
function sourcesOf(sale: EffectiveSale, row: PaymentRow): Array<{ source: string; amount: number }> {
  if (row.deposits?.length) return row.deposits.map(({ depositId, amount }) => ({ source: depositId, amount }))
  const account = row.type === 'account' ? rowAccount(sale, row) : (row.depositId ?? row.account)
  return [{ source: account ?? '', amount: row.amount }]
}

/**
 * What each payment of the sale can still give back. Earlier refunds come off the account, deposit or card that they went
 * to; what can't be told so comes off the rows of its method in their order. What a punch card paid went back with its line.
 */
function remainingAmounts(state: State, sale: EffectiveSale): number[] {
  const returned = new Map<string, number>()
  const add = (key: string, amount: number) => returned.set(key, (returned.get(key) ?? 0) + amount)
  for (const row of returnedRows(state, sale)) {
    add(row.methodId, row.amount)
    for (const { source, amount } of sourcesOf(sale, row)) add(`${row.methodId} ${source}`, amount)
  }
  const take = (methodId: string, key: string, most: number) => {
    const taken = Math.min(most, returned.get(key) ?? 0, returned.get(methodId) ?? 0)
    add(methodId, -taken)
    if (key !== methodId) add(key, -taken)
    return taken
  }
  const byCards = redeemedBack(
    sale,
    refundedSoFar(state, sale.id).flatMap((refund) => refund.lines),
  )
  // Punch cards come first among the payments of a sale.
  const left = sale.payments.map((row, index) => {
    const source = sourcesOf(sale, row)[0]?.source ?? ''
    const most = row.redeem === undefined ? row.amount : (byCards[index] ?? 0)
    return row.amount - take(row.methodId, `${row.methodId} ${source}`, most)
  })
  return sale.payments.map(({ methodId }, index) => (left[index] ?? 0) - take(methodId, methodId, left[index] ?? 0))
}

/** Exact shares of what is due, none above what is left of its payment; whole numbers keep the largest sums exact. */
function spreadDue(due: number, remaining: readonly number[]): number[] {
  const whole = sum(remaining)
  if (due > whole) fail('REFUND_PAYMENT_MISMATCH', 'Refund exceeds remaining original payments')
  if (due === 0) return remaining.map(() => 0)
  const parts = remaining.map((room) => {
    const product = BigInt(due) * BigInt(room)
    return { room, share: Number(product / BigInt(whole)), rest: Number(product % BigInt(whole)) }
  })
  let left = due - sum(parts, (part) => part.share)
  for (const part of [...parts].sort((one, other) => other.rest - one.rest)) {
    if (left === 0) break
    if (part.share === part.room) continue
    part.share += 1
    left -= 1
  }
  if (left > 0) fail('REFUND_PAYMENT_MISMATCH', 'Cannot allocate refund to original payments')
  return parts.map((part) => part.share)
}

export type Returned = Pick<RefundLine, 'lineId' | 'quantity' | 'categoryId' | 'total'>

/** Where an account had sent categories on to others, each line goes back to the account that was charged for it. */
function followRoutes(sale: EffectiveSale, shares: number[], remaining: readonly number[], lines: readonly Returned[]) {
  const { payments } = sale
  for (const from of new Set(payments.map((row) => row.routedFrom))) {
    if (from === undefined) continue
    const charged = (row: PaymentRow) => row.type === 'account' && (row.routedFrom ?? rowAccount(sale, row)) === from
    const places = [...payments.keys()].filter((index) => charged(payments[index] as PaymentRow))
    const sentOn = new Set(places.flatMap((index) => payments[index]?.routeCategoryIds ?? []))
    const weights = places.map((index) => {
      const own = payments[index]?.routeCategoryIds
      return sum(lines, ({ categoryId, total }) => {
        const belongs = own ? own.includes(categoryId ?? '') : !sentOn.has(categoryId ?? '')
        return belongs ? total : 0
      })
    })
    let rest = sum(places, (index) => shares[index])
    const wanted = allocate(rest, weights)
    for (const [place, index] of places.entries()) {
      shares[index] = Math.min(wanted[place] ?? 0, remaining[index] ?? 0)
      rest -= shares[index]
    }
    for (const index of places) {
      const more = Math.min(rest, (remaining[index] ?? 0) - (shares[index] ?? 0))
      shares[index] = (shares[index] ?? 0) + more
      rest -= more
    }
  }
}

const less = (rooms: readonly number[], shares: readonly number[]) =>
  rooms.map((room, index) => room - (shares[index] ?? 0))

/** What punch cards paid goes back with its own line, and the money of value that was sold with that value. */
function spreadBack(
  state: State,
  sale: EffectiveSale,
  due: number,
  lines: readonly Returned[],
  valueTotal: number,
  by?: string,
) {
  const remaining = remainingAmounts(state, sale).map((room, index) =>
    by === undefined || sale.payments[index]?.methodId === by ? room : 0,
  )
  const before = refundedSoFar(state, sale.id).flatMap((refund) => refund.lines)
  const back = less(redeemedBack(sale, [...before, ...lines]), redeemedBack(sale, before))
  const byCards = back.map((amount, index) => {
    const line = lines.find(({ lineId }) => lineId === sale.payments[index]?.redeem)
    return Math.min(amount, remaining[index] ?? 0, line?.total ?? 0)
  })

  const returned = returnedRows(state, sale)
  const forValue = sale.payments.map(({ methodId, value = 0 }, index) => {
    const given = sum(returned, (row) => (row.methodId === methodId ? row.value : 0))
    return Math.min(remaining[index] ?? 0, Math.max(0, value - given))
  })
  const value = valueTotal ? spreadDue(valueTotal, forValue) : forValue.map(() => 0)

  const goods = less(remaining, forValue).map((room, index) => (sale.payments[index]?.redeem === undefined ? room : 0))
  const rest = due - valueTotal - sum(byCards)
  const dishes = lines.map(({ lineId, total }) => {
    const redeemed = sum(byCards.filter((_amount, index) => sale.payments[index]?.redeem === lineId))
    return { lineId, total: total - redeemed }
  })
  const paid = paidForDishes(sale, dishes, goods)
  const open = less(goods, paid)
  const others = spreadDue(Math.min(rest - sum(paid), sum(open)), open)
  const shares = paid.map((share, index) => share + (others[index] ?? 0))
  followRoutes(sale, shares, goods, lines)
  const all = shares.map((share, index) => share + (byCards[index] ?? 0) + (value[index] ?? 0))
  // Earlier refunds may have given the money of one part for another.
  const missing = spreadDue(due - sum(all), less(remaining, all))
  return all.map((share, index) => share + (missing[index] ?? 0))
}

/** So much of each payment, with the account, deposit or card that it came from. */
function paymentsOf(sale: EffectiveSale, shares: readonly number[]): PaymentRow[] {
  const named = sale.payments.some((row) => row.type === 'account' && row.accountId)
  return sale.payments.flatMap((row, index): PaymentRow[] => {
    const { methodId, name, type, depositId, account } = row
    const amount = shares[index]
    if (!amount) return []
    // Beside a charge to another account, that of the customer has to be named as well.
    const accountId = named && type === 'account' ? rowAccount(sale, row) : row.accountId
    const origin = {
      ...(depositId !== undefined && { depositId }),
      ...(account !== undefined && { account }),
      ...(accountId && { accountId }),
    }
    return [{ methodId, name, type, amount, ...origin }]
  })
}

/** The payments of a sale, with what each of them can still give back. */
export function leftOfPayments(state: State, sale: EffectiveSale): PaymentRow[] {
  return paymentsOf(sale, remainingAmounts(state, sale))
}

/**
 * The payments of a refund "as paid": a dish goes back to whoever paid it, and all else in the proportions in which the sale
 * was paid. Somebody may want all of it back by one of its methods.
 */
export function impliedRefundPayments(
  state: State,
  sale: EffectiveSale,
  due: number,
  lines: readonly Returned[],
  valueTotal = 0,
  by?: string,
): PaymentRow[] {
  return paymentsOf(sale, spreadBack(state, sale, due, lines, valueTotal, by))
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
  const money = sale.batch ? rows : rows.filter((row) => !NOT_MONEY.includes(row.type))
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
    const shares = allocate(
      due,
      now.map((row) => row.amount),
    )
    const rate = paid.find((row) => row.surchargeRate !== undefined)?.surchargeRate
    for (const [index, row] of now.entries()) {
      const share = shares[index]
      if (share) Object.assign(row, { surcharge: share }, rate !== undefined && { surchargeRate: rate })
    }
    total += due
  }
  return total
}

const isCash = (row: PaymentRow) => row.type === 'cash'
/** A debt, a deposit or a balance: no money changes hands. */
export const isCredit = (row: PaymentRow): boolean => NOT_MONEY.includes(row.type)
/** What really moved: the rounding of cash stands beside its share of the total. */
const movedBy = (rows: readonly PaymentRow[]) => sum(rows, (row) => row.amount + (row.rounding ?? 0))

/** How much of what these rows give back had been paid in cash: each other method first returns its own. */
function drawnFromCash(sale: EffectiveSale, rows: readonly PaymentRow[]): number {
  const paid = new Map<string, number>()
  for (const row of sale.payments) {
    if (!isCash(row)) paid.set(row.methodId, (paid.get(row.methodId) ?? 0) + row.amount)
  }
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
