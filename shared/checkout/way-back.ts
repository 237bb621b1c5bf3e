import { fail, nullIfRefused } from '../core/errors.ts'
import { sum, sumsBy } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { isCredit } from '../receipts/records.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import { canPayOut } from '../sale/payment-rules.ts'
import type { PaymentRow, RefundPaymentInput } from '../sale/rows.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { accountCustomerId } from '../value/account.ts'
import { accountCode } from '../value/cards.ts'
import { findDeposit, returnDeposits } from '../value/deposits.ts'
import { rowAccount, saleAccountParts } from '../value/ledger.ts'
import { findMovedDebts } from '../value/moved-debts.ts'
import { findEngagement, isClosed } from '../value/orders.ts'
import { amountPaidFor, amountToPayOut } from '../value/paid-charges.ts'
import { PREPAID_METHOD_ID, valueMethod } from '../value/payments.ts'
import { returnPrepaid } from '../value/prepaid-payments.ts'
import { isQris } from './refund-payments.ts'
import { type RefundPreview, refundMoney, refundPreview } from './refund-preview.ts'
import { impliedRefundPayments, type ReturnedLine, remainingPayments, writtenOffDebts } from './refund-shares.ts'

/**
 * Plans a refund: by which methods the money returns. The till shows the plan, the command names its payments, and the
 * engine books them with the surcharge, rounding and tips of `refundMoney`.
 */

export const AS_PAID = 'as-paid'
/** The shop keeps the money as credit of the customer. */
export const STORE_CREDIT = 'value:credit'
/** Rupiah. The smallest coin in use. */
const COIN = 100

/** The method for money that can't return by its own method: cash, if possible. */
function payoutMethod(state: State): PaymentMethod | undefined {
  const methods = state.paymentMethods.filter((method) => method.active !== false && canPayOut(method))
  return methods.find(({ type }) => type === 'cash') ?? methods[0]
}

/** A deposit can only pay its own order. Once that is closed, a refund to it would be lost. */
function isForClosedOrder(state: State, { depositId }: PaymentRow): boolean {
  const order = findEngagement(state, findDeposit(state, depositId)?.engagementId)
  return order !== null && isClosed(order)
}

/** A batch of cards returns to the account that was billed, and a platform deducts refunds from its next payout. */
function staysOnAccount({ batch, orderType, payments }: EffectiveSale): boolean {
  // Guests may have charged a platform order to their room. The platform doesn't owe that.
  const isOfRoom = payments.some(({ accountId }) => accountId && accountCustomerId(accountId) === null)
  return Boolean(batch) || (orderType?.kind === 'platform' && !isOfRoom)
}

/** True for payments by QRIS or by a provider, whose money returns by another method. */
export const needsOtherRefundMethod = (state: State, row: PaymentRow): boolean =>
  isQris(state, row) || paymentProvider(findById(state.paymentMethods, row.methodId) ?? row) !== 'manual'

type Goods = ReadonlyArray<Pick<ReturnedLine, 'lineId' | 'quantity'>>

/** The part of each charge that its account has paid since, and the same by account. */
function paidDebts(state: State, sale: EffectiveSale, rows: readonly PaymentRow[], goods: Goods, at: string) {
  // If a deposit or balance was too small, the rest was charged to the customer's account.
  const booked = rows.map((row) => ({ ...row }))
  returnDeposits(state, sale, booked)
  returnPrepaid(state, sale, booked, sale.id, at, goods)
  const charged = booked.map((row) => {
    const amount = row.type === 'account' ? row.amount : row.newLot ? 0 : (row.overdraft ?? 0)
    return { amount, account: amount ? rowAccount(sale, row.type === 'account' ? row : {}) : null }
  })
  const due = new Map<string, number>()
  for (const { account, amount } of charged) if (account !== null) due.set(account, (due.get(account) ?? 0) + amount)
  const bills = [...due].flatMap(([account, amount]) => findMovedDebts(state, account, sale.id, amount))
  const byAccount = new Map(
    [...due].map(([account, amount]) => {
      const forOthers = sum(bills, (bill) => (bill.accountId === account && !bill.writtenOff ? bill.amount : 0))
      return [account, amountToPayOut(state, account, sale.id, amount, forOthers)]
    }),
  )
  const remaining = new Map(byAccount)
  const debts = charged.map(({ account, amount }) => {
    const open = account === null ? 0 : (remaining.get(account) ?? 0)
    const part = Math.min(open, amount)
    if (account !== null) remaining.set(account, open - part)
    return part
  })
  return { debts, byAccount }
}

/** Replaces payments that can't be refunded by their own method with money. */
function withPayout(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  goods: Goods,
  at: string,
): PaymentRow[] {
  const method = payoutMethod(state)
  if (!method || staysOnAccount(sale)) return [...rows]
  const { debts } = paidDebts(state, sale, rows, goods, at)
  let money = 0
  const open = rows.flatMap((row, index): PaymentRow[] => {
    const debt = debts[index] ?? 0
    const isWhole =
      needsOtherRefundMethod(state, row) || (row.type === 'deposit' && !debt && isForClosedOrder(state, row))
    const part = isWhole ? row.amount : debt
    money += part
    return row.amount > part ? [{ ...row, amount: row.amount - part }] : []
  })
  const payoutRow = open.find((row) => row.methodId === method.id)
  if (payoutRow) payoutRow.amount += money
  else if (money > 0) open.push({ methodId: method.id, name: method.name, type: method.type, amount: money })
  return open
}

/** Returns the payments by which the rest of a sale can be refunded, and whether accounts are among them. */
export function remainingRefundPayments(
  state: State,
  sale: EffectiveSale,
  at: string,
): { rows: PaymentRow[]; accounts: boolean } {
  const remaining = remainingPayments(state, sale)
  const goods = sale.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  const rows = withPayout(state, sale, remaining, goods, at)
  const charged = (list: readonly PaymentRow[]) => sum(list, (row) => (row.type === 'account' ? row.amount : 0))
  return { rows, accounts: charged(rows) > 0 }
}

function refundInput({ methodId, amount, accountId, depositId, account }: PaymentRow): RefundPaymentInput {
  const code = accountCode(account)
  const charged = accountId && methodId !== PREPAID_METHOD_ID && { accountId }
  return { methodId, amount, ...charged, ...(depositId && { depositId }), ...(code && { code }) }
}

/** Equal for refunds to the same card, deposit or account, or by the same method. */
const wayKey = (row: PaymentRow) => JSON.stringify(refundInput({ ...row, amount: 0 }))

/** Moves odd rupiah such as the 89 of Rp 315.789 from cash to another payment, if the shop doesn't round cash. */
function withoutOddCoins(state: State, sale: EffectiveSale, rows: PaymentRow[], at: string): PaymentRow[] {
  const cash = rows.find(({ type }) => type === 'cash')
  const oddAmount = (cash?.amount ?? 0) % COIN
  if (!cash || !oddAmount || storeCashRounding(state, sale.storeId)) return rows
  const negated = rows.map((row) => ({ ...row, amount: -row.amount }))
  const room = sumsBy([...remainingRefundPayments(state, sale, at).rows, ...negated], (row) => [
    wayKey(row),
    row.amount,
  ])
  const otherRow = rows.find((row) => row !== cash && (room.get(wayKey(row)) ?? 0) >= oddAmount)
  if (!otherRow) return rows
  cash.amount -= oddAmount
  otherRow.amount += oddAmount
  return rows.filter(({ amount }) => amount > 0)
}

/** The payments to send for a refund. Undefined if nothing is due. `way` is that of a `RefundRequest`. */
function refundInputs(
  state: State,
  sale: EffectiveSale,
  { lines, total, valueTotal = 0 }: RefundPreview,
  way: string,
  at: string,
): RefundPaymentInput[] | undefined {
  const due = total + valueTotal
  if (due === 0) return undefined
  // Accounts, deposits and balances get back at most what they paid, and one method may have charged several of them.
  const isOwn = sale.payments.some((row) => row.methodId === way && isCredit(row))
  if (way === AS_PAID || isOwn) {
    const only = isOwn ? way : undefined
    const rows = withPayout(state, sale, impliedRefundPayments(state, sale, due, lines, valueTotal, only), lines, at)
    // Prepaid value is refunded exactly, and only in money.
    if (way === AS_PAID) return (valueTotal ? rows : withoutOddCoins(state, sale, rows, at)).map(refundInput)
    if (rows.every((row) => row.methodId === way)) return rows.map(refundInput)
    return fail('REFUND_PAYMENT_MISMATCH', `not all of ${due} goes back by "${way}"`)
  }
  if (sum(writtenOffDebts(state, sale)) > 0) {
    fail('REFUND_PAYMENT_MISMATCH', `some of "${sale.id}" was written off: nobody had paid all of ${due}`)
  }
  return [{ methodId: way === STORE_CREDIT ? PREPAID_METHOD_ID : way, amount: due }]
}

interface RefundRequest {
  lines: ReadonlyArray<{ lineId: number; quantity: number }>
  /** A method id, `AS_PAID` or `STORE_CREDIT`. */
  way: string
  at: string
  voided?: boolean
  /** Also gives back the tips, as a void always does. */
  refundTip?: boolean
}

/**
 * Computes a refund and its payments as the engine will. Fails if they don't fit the sale. Whether its deposits and
 * balances accept them is checked by `canRefundBy`.
 */
export function planRefund(
  state: State,
  sale: EffectiveSale,
  { lines, way, at, voided = false, refundTip = voided }: RefundRequest,
) {
  const preview = refundPreview(state, { saleId: sale.id, lines, at })
  const inputs = refundInputs(state, sale, preview, way, at)
  // A command can't name a method that was deleted since, or that charges accounts since. Without payments, the engine
  // returns them as paid.
  const isGone = ({ methodId }: RefundPaymentInput) => {
    const type = (findById(state.paymentMethods, methodId) ?? valueMethod(methodId))?.type
    const wasMoney = (row: PaymentRow) => row.methodId === methodId && row.type !== 'account'
    return !type || (type === 'account' && sale.payments.some(wasMoney))
  }
  const payments = inputs?.some(isGone) ? undefined : inputs
  const rows = refundMoney(state, sale, payments, preview, refundTip)
  return {
    preview,
    /** For goods and prepaid value, without surcharge, rounding and tips. */
    total: preview.total + (preview.valueTotal ?? 0),
    /** The payments of the command. Undefined if nothing is due, or if the engine derives them from the sale. */
    payments,
    /** The payments with surcharge, rounding and tips. */
    rows,
  }
}

export type RefundPlan = ReturnType<typeof planRefund>

/** The part of a refund that accounts had paid for, by account, however it is refunded. */
export function paidByAccounts(state: State, sale: EffectiveSale, { preview, total }: RefundPlan, at: string) {
  const { lines, valueTotal } = preview
  const compute = () =>
    paidDebts(state, sale, impliedRefundPayments(state, sale, total, lines, valueTotal), lines, at).byAccount
  return nullIfRefused(compute) ?? new Map<string, number>()
}

/** True if the engine accepts the refund. In shops with cards, credit without a customer goes on a new card. */
export function canRefundBy(state: State, sale: EffectiveSale, request: RefundRequest, hasCards: boolean): boolean {
  const isAccepted = nullIfRefused(() => {
    const rows = planRefund(state, sale, request).rows.map((row) => ({ ...row }))
    returnDeposits(state, sale, rows)
    const isNewCard = request.way === STORE_CREDIT && hasCards && !sale.customerId
    if (!isNewCard) returnPrepaid(state, sale, rows, sale.id, request.at, request.lines)
    return true
  })
  return isAccepted === true
}

/** True if an account among these payments has paid its debt since, so that money is due instead. */
export function wasDebtPaid(state: State, sale: EffectiveSale, payments: readonly RefundPaymentInput[]): boolean {
  if (staysOnAccount(sale)) return false
  const charged = payments.filter(({ methodId }) => findById(state.paymentMethods, methodId)?.type === 'account')
  return charged.some((row) => {
    const account = rowAccount(sale, row)
    return account !== null && amountToPayOut(state, account, sale.id, row.amount) > 0
  })
}

/** True if a payment of the sale's debts was taken back, so that it must not be refunded in money. */
export const isOwedAgain = (earlier: State, state: State, sale: EffectiveSale): boolean =>
  [...saleAccountParts(sale).keys()].some(
    (account) => amountPaidFor(state, account, sale.id) < amountPaidFor(earlier, account, sale.id),
  )

/** True if more of the sale's debt was written off: less money may be due. */
export const hasNewWriteOff = (earlier: State, state: State, sale: EffectiveSale): boolean =>
  sum(writtenOffDebts(state, sale)) > sum(writtenOffDebts(earlier, sale))
