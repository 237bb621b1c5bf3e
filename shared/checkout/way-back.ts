import { fail, nullIfRefused } from '../core/errors.ts'
import { sum, sumsBy } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { isCredit } from '../receipts/records.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import { paysOut } from '../sale/payment-rules.ts'
import type { PaymentRow, RefundPaymentInput } from '../sale/rows.ts'
import { paymentProvider } from '../schemas/hooks.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { accountCustomerId } from '../value/account.ts'
import { accountCode } from '../value/cards.ts'
import { findDeposit, returnDeposits } from '../value/deposits.ts'
import { rowAccount, saleAccountParts } from '../value/ledger.ts'
import { findEngagement, isClosed } from '../value/orders.ts'
import { amountPaidFor, amountToPayOut } from '../value/paid-charges.ts'
import { PREPAID_METHOD_ID } from '../value/payments.ts'
import { returnPrepaid } from '../value/prepaid-payments.ts'
import { findMovedDebts } from '../value/taken-over.ts'
import { isQris } from './refund-payments.ts'
import { type RefundPreview, refundMoney, refundPreview } from './refund-preview.ts'
import { impliedRefundPayments, leftOfPayments, lostDebts, type Returned } from './refund-shares.ts'

/**
 * What goes back of a sale, by which way: said before it is done, named in the command, and booked by the engine with the
 * fees, coins and tips that `refundMoney` works out for all of them.
 */

export const AS_PAID = 'as-paid'
/** The shop keeps the money, and the customer may spend it later. */
export const STORE_CREDIT = 'value:credit'
/** The smallest coin that people carry. */
const COIN = 100

/** What the shop hands out where money can't go back the way it came. */
function handedOut(state: State): PaymentMethod | undefined {
  const methods = state.paymentMethods.filter((method) => method.active !== false && paysOut(method))
  return methods.find(({ type }) => type === 'cash') ?? methods[0]
}

/** A deposit pays its own order and no other: what came back to it once that is closed, no sale could use. */
function isHeldForClosed(state: State, { depositId }: PaymentRow): boolean {
  const order = findEngagement(state, findDeposit(state, depositId)?.engagementId)
  return order !== null && isClosed(order)
}

/** Cards that were billed go back on that bill, and a platform takes an order that it paid off its next payout. */
function staysOnAccount({ batch, orderType, payments }: EffectiveSale): boolean {
  // A guest may have such an order on the bill of their room: that isn't the platform's.
  const isOfRoom = payments.some(({ accountId }) => accountId && accountCustomerId(accountId) === null)
  return Boolean(batch) || (orderType?.kind === 'platform' && !isOfRoom)
}

export const cannotReturn = (state: State, row: PaymentRow): boolean =>
  isQris(state, row) || paymentProvider(findById(state.paymentMethods, row.methodId) ?? {}) !== 'manual'

type Goods = ReadonlyArray<Pick<Returned, 'lineId' | 'quantity'>>

/** Of each row, the debt of an account that was paid since, and all of them by their accounts. */
function paidDebts(state: State, sale: EffectiveSale, rows: readonly PaymentRow[], goods: Goods, at: string) {
  // Deposits and balances that fell short had left the rest on the customer's account.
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
  const left = new Map(byAccount)
  const debts = charged.map(({ account, amount }) => {
    const open = account === null ? 0 : (left.get(account) ?? 0)
    const part = Math.min(open, amount)
    if (account !== null) left.set(account, open - part)
    return part
  })
  return { debts, byAccount }
}

/** The same rows, with money for what can't go back the way it came. */
function byOpenWays(
  state: State,
  sale: EffectiveSale,
  rows: readonly PaymentRow[],
  goods: Goods,
  at: string,
): PaymentRow[] {
  const method = handedOut(state)
  if (!method || staysOnAccount(sale)) return [...rows]
  const { debts } = paidDebts(state, sale, rows, goods, at)
  let money = 0
  const open = rows.flatMap((row, index): PaymentRow[] => {
    const debt = debts[index] ?? 0
    const isWhole = cannotReturn(state, row) || (row.type === 'deposit' && !debt && isHeldForClosed(state, row))
    const part = isWhole ? row.amount : debt
    money += part
    return row.amount > part ? [{ ...row, amount: row.amount - part }] : []
  })
  const known = open.find((row) => row.methodId === method.id)
  if (known) known.amount += money
  else if (money > 0) open.push({ methodId: method.id, name: method.name, type: method.type, amount: money })
  return open
}

/** The ways that stand open for what is left of a sale, and whether its accounts take anything back. */
export function openWays(state: State, sale: EffectiveSale, at: string): { rows: PaymentRow[]; accounts: boolean } {
  const left = leftOfPayments(state, sale)
  const goods = sale.lines.map(({ id, quantity }) => ({ lineId: id, quantity }))
  const rows = byOpenWays(state, sale, left, goods, at)
  const charged = (list: readonly PaymentRow[]) => sum(list, (row) => (row.type === 'account' ? row.amount : 0))
  return { rows, accounts: charged(rows) > 0 }
}

function named({ methodId, amount, accountId, depositId, account }: PaymentRow): RefundPaymentInput {
  const code = accountCode(account)
  const charged = accountId && methodId !== PREPAID_METHOD_ID && { accountId }
  return { methodId, amount, ...charged, ...(depositId && { depositId }), ...(code && { code }) }
}

/** The same for all that goes back to one card, deposit or account, or by one method. */
const wayOf = (row: PaymentRow) => JSON.stringify(named({ ...row, amount: 0 }))

/** Nobody can hand out Rp 315.789: where a shop doesn't round cash, what was paid beside it brings the odd rupiah back. */
function inCoins(state: State, sale: EffectiveSale, rows: PaymentRow[], at: string): PaymentRow[] {
  const cash = rows.find(({ type }) => type === 'cash')
  const odd = (cash?.amount ?? 0) % COIN
  if (!cash || !odd || storeCashRounding(state, sale.storeId)) return rows
  const back = rows.map((row) => ({ ...row, amount: -row.amount }))
  const room = sumsBy([...openWays(state, sale, at).rows, ...back], (row) => [wayOf(row), row.amount])
  const other = rows.find((row) => row !== cash && (room.get(wayOf(row)) ?? 0) >= odd)
  if (!other) return rows
  cash.amount -= odd
  other.amount += odd
  return rows.filter(({ amount }) => amount > 0)
}

function paymentsBy(
  state: State,
  sale: EffectiveSale,
  { lines, total, valueTotal = 0 }: RefundPreview,
  by: string,
  at: string,
): RefundPaymentInput[] | undefined {
  const due = total + valueTotal
  if (due === 0) return undefined
  // A debt, a deposit and a balance take back no more than they gave. Charges of one method may have gone to several accounts.
  const isOwn = sale.payments.some((row) => row.methodId === by && isCredit(row))
  if (by === AS_PAID || isOwn) {
    const only = isOwn ? by : undefined
    const rows = byOpenWays(state, sale, impliedRefundPayments(state, sale, due, lines, valueTotal, only), lines, at)
    // Value goes back in money alone, to the rupiah.
    if (by === AS_PAID) return (valueTotal ? rows : inCoins(state, sale, rows, at)).map(named)
    if (rows.every((row) => row.methodId === by)) return rows.map(named)
    return fail('REFUND_PAYMENT_MISMATCH', `not all of ${due} goes back by "${by}"`)
  }
  if (sum(lostDebts(state, sale)) > 0) {
    fail('REFUND_PAYMENT_MISMATCH', `some of "${sale.id}" was written off: nobody had paid all of ${due}`)
  }
  return [{ methodId: by === STORE_CREDIT ? PREPAID_METHOD_ID : by, amount: due }]
}

interface Asked {
  lines: ReadonlyArray<{ lineId: number; quantity: number }>
  /** A method, or one of the two ways above. */
  by: string
  at: string
  voided?: boolean
}

/** Refused where the engine would refuse it. */
export function wayBack(state: State, sale: EffectiveSale, { lines, by, at, voided = false }: Asked) {
  const preview = refundPreview(state, { saleId: sale.id, lines, at })
  const payments = paymentsBy(state, sale, preview, by, at)
  const rows = refundMoney(state, sale, payments, preview, voided)
  return {
    preview,
    /** Of the goods and the value; fees, coins and tips come on top. */
    total: preview.total + (preview.valueTotal ?? 0),
    /** For the command; none where nothing is owed. */
    payments,
    /** What each way really brings back. */
    rows,
  }
}

export type WayBack = ReturnType<typeof wayBack>

/** What of the money that goes back accounts had paid, however it is handed out. */
export function paidByAccounts(state: State, sale: EffectiveSale, { preview, total }: WayBack, at: string) {
  const { lines, valueTotal } = preview
  const read = () =>
    paidDebts(state, sale, impliedRefundPayments(state, sale, total, lines, valueTotal), lines, at).byAccount
  return nullIfRefused(read) ?? new Map<string, number>()
}

/**
 * Whether the engine takes a refund that goes back this way. Where the shop has cards, credit of nobody in particular gets
 * a new one.
 */
export function isOpenWay(state: State, sale: EffectiveSale, asked: Asked, hasCards: boolean): boolean {
  const isTaken = nullIfRefused(() => {
    const rows = wayBack(state, sale, asked).rows.map((row) => ({ ...row }))
    returnDeposits(state, sale, rows)
    const isNewCard = asked.by === STORE_CREDIT && hasCards && !sale.customerId
    if (!isNewCard) returnPrepaid(state, sale, rows, sale.id, asked.at, asked.lines)
    return true
  })
  return isTaken === true
}

/** Whether an account that these payments go back to was paid meanwhile: money is due instead. */
export function paidMeanwhile(state: State, sale: EffectiveSale, payments: readonly RefundPaymentInput[]): boolean {
  if (staysOnAccount(sale)) return false
  const charged = payments.filter(({ methodId }) => findById(state.paymentMethods, methodId)?.type === 'account')
  return charged.some((row) => {
    const account = rowAccount(sale, row)
    return account !== null && amountToPayOut(state, account, sale.id, row.amount) > 0
  })
}

/** Whether money that had come for what it charged was taken back since: nobody may be given that again. */
export const owedAgain = (before: State, state: State, sale: EffectiveSale): boolean =>
  [...saleAccountParts(sale).keys()].some(
    (account) => amountPaidFor(state, account, sale.id) < amountPaidFor(before, account, sale.id),
  )

/** Whether more of its debt was written off since: nobody had paid for that, and less money may be due. */
export const writtenOffSince = (before: State, state: State, sale: EffectiveSale): boolean =>
  sum(lostDebts(state, sale)) > sum(lostDebts(before, sale))
