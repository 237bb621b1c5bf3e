import { fail } from '../core/errors.ts'
import { allocate, sum } from '../core/money.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { rowAccount } from '../value/ledger.ts'
import { amountPaidFor } from '../value/paid-charges.ts'
import { punchCardRefunds } from '../value/punch-cards.ts'
import { findMovedDebts } from '../value/taken-over.ts'
import { paidForDishes } from './dish-payers.ts'

/** How much of each payment of a sale goes back with a refund, and how much earlier ones left of it. */

/** The account, deposit or card behind a payment, and how much of it: one method may have drawn on several. */
function sourcesOf(sale: EffectiveSale, row: PaymentRow): Array<{ source: string; amount: number }> {
  if (row.deposits?.length) return row.deposits.map(({ depositId, amount }) => ({ source: depositId, amount }))
  const account = row.type === 'account' ? rowAccount(sale, row) : (row.depositId ?? row.account)
  return [{ source: account ?? '', amount: row.amount }]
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
  for (const part of [...parts].sort((a, b) => b.rest - a.rest)) {
    if (left === 0) break
    if (part.share === part.room) continue
    part.share += 1
    left -= 1
  }
  if (left > 0) fail('REFUND_PAYMENT_MISMATCH', 'Cannot allocate refund to original payments')
  return parts.map((part) => part.share)
}

const spreadUpTo = (due: number, remaining: readonly number[]) => spreadDue(Math.min(due, sum(remaining)), remaining)

const less = (rooms: readonly number[], shares: readonly number[]) =>
  rooms.map((room, index) => room - (shares[index] ?? 0))

const lowest = (amounts: readonly number[], most: readonly number[]) =>
  amounts.map((amount, index) => Math.min(amount, most[index] ?? 0))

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

/** What of each payment punch cards had paid, and comes back with these lines. */
function redeemedWith(sale: EffectiveSale, earlier: readonly RefundRow[], lines: readonly Returned[]): number[] {
  const before = earlier.flatMap((refund) => refund.lines)
  return less(punchCardRefunds(sale, [...before, ...lines]), punchCardRefunds(sale, before))
}

interface Due {
  /** Of the goods and the value. */
  due: number
  lines: readonly Returned[]
  valueTotal?: number | undefined
  /** What of each payment was written off: those take back before the others, whose money had paid for the goods that stay. */
  lost?: readonly number[]
}

/** What punch cards paid goes back with its own line, and the money of value that was sold with that value. */
function spreadBack(
  sale: EffectiveSale,
  remaining: readonly number[],
  earlier: readonly RefundRow[],
  { due, lines, valueTotal = 0, lost = [] }: Due,
): number[] {
  const byCards = redeemedWith(sale, earlier, lines).map((amount, index) => {
    const line = lines.find(({ lineId }) => lineId === sale.payments[index]?.redeem)
    return Math.min(amount, remaining[index] ?? 0, line?.total ?? 0)
  })

  const values = sale.payments.map((row) => row.value ?? 0)
  const valueLeft = sum(values) - sum(earlier, (refund) => refund.valueTotal)
  const forValue = allocate(valueLeft, values).map((value, index) => Math.min(remaining[index] ?? 0, value))
  const value = spreadUpTo(valueTotal, forValue)

  const goods = less(remaining, forValue).map((room, index) => (sale.payments[index]?.redeem === undefined ? room : 0))
  const rest = due - valueTotal - sum(byCards)
  const dishes = lines.map(({ lineId, total }) => {
    const redeemed = sum(byCards.filter((_amount, index) => sale.payments[index]?.redeem === lineId))
    return { lineId, total: total - redeemed }
  })
  const paid = paidForDishes(sale, dishes, goods)
  const open = less(goods, paid)
  const offLost = spreadUpTo(
    rest - sum(paid),
    open.map((room, index) => (lost[index] ? room : 0)),
  )
  const others = spreadUpTo(rest - sum(paid) - sum(offLost), less(open, offLost))
  const shares = paid.map((share, index) => share + (offLost[index] ?? 0) + (others[index] ?? 0))
  followRoutes(sale, shares, goods, lines)
  const all = shares.map((share, index) => share + (byCards[index] ?? 0) + (value[index] ?? 0))
  // Earlier refunds may have given the money of one part for another.
  const missing = spreadDue(due - sum(all), less(remaining, all))
  return all.map((share, index) => share + (missing[index] ?? 0))
}

/** What went back the way it came: to the same account, deposit or card, else by the same method. */
function wentBack(
  sale: EffectiveSale,
  left: readonly number[],
  byCards: readonly number[],
  rows: readonly PaymentRow[],
): number[] {
  const returned = rows.flatMap((row) => sourcesOf(sale, row).map((part) => ({ ...part, methodId: row.methodId })))
  const back = left.map(() => 0)
  for (const exactly of [true, false]) {
    for (const [index, row] of sale.payments.entries()) {
      const from = sourcesOf(sale, row)[0]?.source
      const most = exactly && row.redeem !== undefined ? byCards : left
      for (const part of returned) {
        if (part.methodId !== row.methodId || (exactly && part.source !== from)) continue
        const share = Math.max(0, Math.min(part.amount, (most[index] ?? 0) - (back[index] ?? 0)))
        back[index] = (back[index] ?? 0) + share
        part.amount -= share
      }
    }
  }
  return back
}

/** For how much of each payment the shop has money: for a debt, as far as somebody paid it. */
function cameInMoney(state: State, sale: EffectiveSale): number[] {
  const paid = new Map<string, number>()
  return sale.payments.map((row) => {
    const account = row.type === 'account' ? rowAccount(sale, row) : null
    if (account === null) return row.amount
    const left = paid.get(account) ?? amountPaidFor(state, account, sale.id)
    const share = Math.min(left, row.amount)
    paid.set(account, left - share)
    return share
  })
}

/**
 * What each payment of the sale can still give back. A refund takes its proportion of all of them: what didn't go back the
 * way it came was handed out in the place of those that got less. A debt that nobody paid waits to be taken off its account.
 */
function remainingAmounts(state: State, sale: EffectiveSale): number[] {
  const refunds = refundedSoFar(state, sale.id)
  let left = sale.payments.map((row) => row.amount)
  let money: number[] | undefined
  for (const [place, { payments, lines, valueTotal }] of refunds.entries()) {
    const earlier = refunds.slice(0, place)
    const due = sum(payments, (row) => row.amount)
    const back = wentBack(sale, left, lowest(left, redeemedWith(sale, earlier, lines)), payments)
    let rest = due - sum(back)
    if (rest > 0) {
      money ??= cameInMoney(state, sale)
      const missing = less(spreadBack(sale, left, earlier, { due, lines, valueTotal }), back)
      for (const most of [lowest(missing, money), money, left]) {
        const rooms = lowest(less(left, back), most).map((room) => Math.max(0, room))
        const handedOut = spreadUpTo(rest, rooms)
        for (const [index, amount] of handedOut.entries()) {
          back[index] = (back[index] ?? 0) + amount
          money[index] = (money[index] ?? 0) - amount
        }
        rest -= sum(handedOut)
      }
    }
    left = less(left, back)
  }
  return left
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

/** How much of each payment was a debt that somebody wrote off, and that no refund took back since. */
export const lostDebts = (state: State, sale: EffectiveSale): number[] =>
  sale.payments.map((row) => {
    const account = row.type === 'account' ? rowAccount(sale, row) : null
    const bills = account === null ? [] : findMovedDebts(state, account, sale.id, row.amount)
    return sum(bills, (bill) => (bill.writtenOff ? bill.amount : 0))
  })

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
  const remaining = remainingAmounts(state, sale).map((room, index) =>
    by === undefined || sale.payments[index]?.methodId === by ? room : 0,
  )
  const goods = { due, lines, valueTotal, lost: lostDebts(state, sale) }
  return paymentsOf(sale, spreadBack(sale, remaining, refundedSoFar(state, sale.id), goods))
}
