import { fail } from '../core/errors.ts'
import { allocate, sum } from '../core/money.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { rowAccount } from '../value/ledger.ts'
import { findMovedDebts } from '../value/moved-debts.ts'
import { amountPaidFor } from '../value/paid-charges.ts'
import { punchCardRefunds } from '../value/punch-cards.ts'
import { paidForDishes } from './dish-payers.ts'

/** Divides a refund over the payments of its sale, given earlier refunds. */

/**
 * The accounts, deposits or gift cards that a payment was charged to, with their amounts. Cash and bank payments have
 * one entry, with an empty source.
 */
function paymentSources(sale: EffectiveSale, row: PaymentRow): Array<{ source: string; amount: number }> {
  if (row.deposits?.length) return row.deposits.map(({ depositId, amount }) => ({ source: depositId, amount }))
  const account = row.type === 'account' ? rowAccount(sale, row) : (row.depositId ?? row.account)
  return [{ source: account ?? '', amount: row.amount }]
}

/**
 * Spreads an amount in proportion to what remains of each payment, and never exceeds that. BigInt keeps large products
 * exact.
 */
function spreadDue(due: number, remaining: readonly number[]): number[] {
  const total = sum(remaining)
  if (due > total) fail('REFUND_PAYMENT_MISMATCH', 'Refund exceeds remaining original payments')
  if (due === 0) return remaining.map(() => 0)
  const parts = remaining.map((room) => {
    const product = BigInt(due) * BigInt(room)
    return { room, share: Number(product / BigInt(total)), rest: Number(product % BigInt(total)) }
  })
  let missing = due - sum(parts, (part) => part.share)
  for (const part of [...parts].sort((a, b) => b.rest - a.rest)) {
    if (missing === 0) break
    if (part.share === part.room) continue
    part.share += 1
    missing -= 1
  }
  if (missing > 0) fail('REFUND_PAYMENT_MISMATCH', 'Cannot allocate refund to original payments')
  return parts.map((part) => part.share)
}

const spreadUpTo = (due: number, remaining: readonly number[]) => spreadDue(Math.min(due, sum(remaining)), remaining)

const subtractEach = (rooms: readonly number[], shares: readonly number[]) =>
  rooms.map((room, index) => room - (shares[index] ?? 0))

const minOfEach = (amounts: readonly number[], limits: readonly number[]) =>
  amounts.map((amount, index) => Math.min(amount, limits[index] ?? 0))

export type ReturnedLine = Pick<RefundLine, 'lineId' | 'quantity' | 'categoryId' | 'total'>

/**
 * Moves shares between accounts that pass some categories on to others, so that each line is refunded to the account
 * that paid for it.
 */
function reassignByRoutes(
  sale: EffectiveSale,
  shares: number[],
  remaining: readonly number[],
  lines: readonly ReturnedLine[],
) {
  const { payments } = sale
  for (const routingAccountId of new Set(payments.map((row) => row.routedFrom))) {
    if (routingAccountId === undefined) continue
    const isCharged = (row: PaymentRow) =>
      row.type === 'account' && (row.routedFrom ?? rowAccount(sale, row)) === routingAccountId
    const places = [...payments.keys()].filter((index) => isCharged(payments[index] as PaymentRow))
    const routedCategories = new Set(places.flatMap((index) => payments[index]?.routeCategoryIds ?? []))
    const weights = places.map((index) => {
      const ownCategories = payments[index]?.routeCategoryIds
      return sum(lines, ({ categoryId, total }) => {
        const belongs = ownCategories
          ? ownCategories.includes(categoryId ?? '')
          : !routedCategories.has(categoryId ?? '')
        return belongs ? total : 0
      })
    })
    let rest = sum(places, (index) => shares[index])
    const amounts = allocate(rest, weights)
    for (const [place, index] of places.entries()) {
      shares[index] = Math.min(amounts[place] ?? 0, remaining[index] ?? 0)
      rest -= shares[index]
    }
    for (const index of places) {
      const extra = Math.min(rest, (remaining[index] ?? 0) - (shares[index] ?? 0))
      shares[index] = (shares[index] ?? 0) + extra
      rest -= extra
    }
  }
}

/** The part of each punch card payment that returns with these lines. */
function punchCardShares(sale: EffectiveSale, earlier: readonly RefundRow[], lines: readonly ReturnedLine[]): number[] {
  const earlierLines = earlier.flatMap((refund) => refund.lines)
  return subtractEach(punchCardRefunds(sale, [...earlierLines, ...lines]), punchCardRefunds(sale, earlierLines))
}

interface RefundDue {
  /** For goods and prepaid value together. */
  due: number
  lines: readonly ReturnedLine[]
  valueTotal?: number | undefined
  /**
   * The written-off part of each payment. Payments with one are reduced first: the money of the others paid for the
   * goods that stay.
   */
  lost?: readonly number[]
}

/**
 * Punch card payments return with their line, and money for prepaid value with that value. The rest is spread over all
 * payments.
 */
function spreadRefund(
  sale: EffectiveSale,
  remaining: readonly number[],
  earlier: readonly RefundRow[],
  { due, lines, valueTotal = 0, lost = [] }: RefundDue,
): number[] {
  const byCards = punchCardShares(sale, earlier, lines).map((amount, index) => {
    const line = lines.find(({ lineId }) => lineId === sale.payments[index]?.redeem)
    return Math.min(amount, remaining[index] ?? 0, line?.total ?? 0)
  })

  const values = sale.payments.map((row) => row.value ?? 0)
  const valueLeft = sum(values) - sum(earlier, (refund) => refund.valueTotal)
  const forValue = allocate(valueLeft, values).map((value, index) => Math.min(remaining[index] ?? 0, value))
  const value = spreadUpTo(valueTotal, forValue)

  const goods = subtractEach(remaining, forValue).map((room, index) =>
    sale.payments[index]?.redeem === undefined ? room : 0,
  )
  const rest = due - valueTotal - sum(byCards)
  const dishes = lines.map(({ lineId, total }) => {
    const redeemed = sum(byCards.filter((_amount, index) => sale.payments[index]?.redeem === lineId))
    return { lineId, total: total - redeemed }
  })
  const byDishes = paidForDishes(sale, dishes, goods)
  const open = subtractEach(goods, byDishes)
  const fromWrittenOff = spreadUpTo(
    rest - sum(byDishes),
    open.map((room, index) => (lost[index] ? room : 0)),
  )
  const fromOthers = spreadUpTo(rest - sum(byDishes) - sum(fromWrittenOff), subtractEach(open, fromWrittenOff))
  const shares = byDishes.map((share, index) => share + (fromWrittenOff[index] ?? 0) + (fromOthers[index] ?? 0))
  reassignByRoutes(sale, shares, goods, lines)
  const amounts = shares.map((share, index) => share + (byCards[index] ?? 0) + (value[index] ?? 0))
  // Earlier refunds may have used money of one kind for another.
  const missing = spreadDue(due - sum(amounts), subtractEach(remaining, amounts))
  return amounts.map((share, index) => share + (missing[index] ?? 0))
}

/** The part of each payment that was refunded to the same account, deposit or card, else by the same method. */
function returnedSameWay(
  sale: EffectiveSale,
  remaining: readonly number[],
  byCards: readonly number[],
  rows: readonly PaymentRow[],
): number[] {
  const returned = rows.flatMap((row) => paymentSources(sale, row).map((part) => ({ ...part, methodId: row.methodId })))
  const amounts = remaining.map(() => 0)
  for (const isExact of [true, false]) {
    for (const [index, row] of sale.payments.entries()) {
      const from = paymentSources(sale, row)[0]?.source
      const limits = isExact && row.redeem !== undefined ? byCards : remaining
      for (const part of returned) {
        if (part.methodId !== row.methodId || (isExact && part.source !== from)) continue
        const share = Math.max(0, Math.min(part.amount, (limits[index] ?? 0) - (amounts[index] ?? 0)))
        amounts[index] = (amounts[index] ?? 0) + share
        part.amount -= share
      }
    }
  }
  return amounts
}

/** The money that the shop received for each payment. For a debt, that is what was paid of it. */
function receivedAmounts(state: State, sale: EffectiveSale): number[] {
  const paid = new Map<string, number>()
  return sale.payments.map((row) => {
    const account = row.type === 'account' ? rowAccount(sale, row) : null
    if (account === null) return row.amount
    const unclaimed = paid.get(account) ?? amountPaidFor(state, account, sale.id)
    const share = Math.min(unclaimed, row.amount)
    paid.set(account, unclaimed - share)
    return share
  })
}

/**
 * Returns what can still be refunded of each payment. Earlier refunds reduce all payments in proportion; money that was
 * refunded by another method counts for those payments that returned too little. An unpaid debt stays, to be taken off
 * its account.
 */
function remainingAmounts(state: State, sale: EffectiveSale): number[] {
  const refunds = refundedSoFar(state, sale.id)
  let remaining = sale.payments.map((row) => row.amount)
  let money: number[] | undefined
  for (const [place, { payments, lines, valueTotal }] of refunds.entries()) {
    const earlier = refunds.slice(0, place)
    const due = sum(payments, (row) => row.amount)
    const returned = returnedSameWay(
      sale,
      remaining,
      minOfEach(remaining, punchCardShares(sale, earlier, lines)),
      payments,
    )
    let rest = due - sum(returned)
    if (rest > 0) {
      money ??= receivedAmounts(state, sale)
      const missing = subtractEach(spreadRefund(sale, remaining, earlier, { due, lines, valueTotal }), returned)
      for (const limits of [minOfEach(missing, money), money, remaining]) {
        const rooms = minOfEach(subtractEach(remaining, returned), limits).map((room) => Math.max(0, room))
        const handedOut = spreadUpTo(rest, rooms)
        for (const [index, amount] of handedOut.entries()) {
          returned[index] = (returned[index] ?? 0) + amount
          money[index] = (money[index] ?? 0) - amount
        }
        rest -= sum(handedOut)
      }
    }
    remaining = subtractEach(remaining, returned)
  }
  return remaining
}

/** Turns amounts per payment into refund payments, with their account, deposit or card. */
function refundRows(sale: EffectiveSale, shares: readonly number[]): PaymentRow[] {
  const namesAccounts = sale.payments.some((row) => row.type === 'account' && row.accountId)
  return sale.payments.flatMap((row, index): PaymentRow[] => {
    const { methodId, name, type, depositId, account } = row
    const amount = shares[index]
    if (!amount) return []
    // If another account was charged too, the customer's own must be named.
    const accountId = namesAccounts && type === 'account' ? rowAccount(sale, row) : row.accountId
    const origin = {
      ...(depositId !== undefined && { depositId }),
      ...(account !== undefined && { account }),
      ...(accountId && { accountId }),
    }
    return [{ methodId, name, type, amount, ...origin }]
  })
}

/** The written-off debt of each payment, less what refunds have taken off since. */
export const writtenOffDebts = (state: State, sale: EffectiveSale): number[] =>
  sale.payments.map((row) => {
    const account = row.type === 'account' ? rowAccount(sale, row) : null
    const bills = account === null ? [] : findMovedDebts(state, account, sale.id, row.amount)
    return sum(bills, (bill) => (bill.writtenOff ? bill.amount : 0))
  })

/** The payments of a sale, with the amounts that can still be refunded. */
export function remainingPayments(state: State, sale: EffectiveSale): PaymentRow[] {
  return refundRows(sale, remainingAmounts(state, sale))
}

/**
 * The payments of a refund that doesn't name any: a dish is refunded to the guest who paid for it, and the rest in
 * proportion to the payments. With `onlyMethodId`, all of it returns by one method of the sale.
 */
export function impliedRefundPayments(
  state: State,
  sale: EffectiveSale,
  due: number,
  lines: readonly ReturnedLine[],
  valueTotal = 0,
  onlyMethodId?: string,
): PaymentRow[] {
  const remaining = remainingAmounts(state, sale).map((room, index) =>
    onlyMethodId === undefined || sale.payments[index]?.methodId === onlyMethodId ? room : 0,
  )
  const goods = { due, lines, valueTotal, lost: writtenOffDebts(state, sale) }
  return refundRows(sale, spreadRefund(sale, remaining, refundedSoFar(state, sale.id), goods))
}
