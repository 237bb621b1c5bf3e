import { roundCash, sum } from '../../shared/core/money.ts'
import { cashRoundingFor } from '../../shared/sale/cash-rounding.ts'
import { type PaidShare, rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import { surplusOfShares } from '../../shared/sale/shares-back.ts'
import {
  addRow,
  isReceived,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  type SavedSheet,
  type SettlingRow,
} from './pay-session.ts'

/**
 * The amounts of the payments of an open sheet, and how they are sent with the sale. Their fees, rounding and change
 * come from the engine (`rehearsal.ts`).
 */

/**
 * Cash to return to guests who paid a share, since money received here pays for their dishes too. Third-party servers
 * can't refund a share with a sale.
 */
export const shareRefund = ({ total, held, rows, priced }: PaySession): number =>
  priced.state.thirdParty
    ? 0
    : surplusOfShares(
        held,
        total,
        sum(rows.filter(isReceived), (row) => row.amount),
      )

/** The amount by which shares exceed the ticket's total. 0 once a reason for the refund was given. */
export const excessShares = (session: PaySession): number =>
  session.givesBack ? 0 : surplusOfShares(session.held, session.total, 0)

/** The amount that the payments of this sheet have to cover: the total without the shares that stay paid. */
export const payDue = (session: PaySession): number => Math.max(0, session.total - session.held + shareRefund(session))

const isCash = (session: PaySession, row: PayRow): boolean => rowMethod(session, row)?.type === 'cash'

/**
 * The amounts that the guests of a split bill owe. If some pay more than their share by card, the last of the others
 * owe less.
 */
function sharesOwed(session: PaySession): Map<PayRow, number> {
  const shares = session.rows.filter((row) => row.share !== null)
  const aboveShare = (row: PayRow) => row.amount - (row.share ?? 0)
  /** Amounts that were set for a card stay. */
  const isFixed = (row: PayRow) => !isCash(session, row) && (isReceived(row) || row.counted || aboveShare(row) > 0)
  const paysRest = (row: PayRow) => row.share === null && !row.counted && !isReceived(row) && isCash(session, row)
  let surplus = session.rows.some(paysRest) ? 0 : Math.max(0, sum(shares.filter(isFixed), aboveShare))
  const owed = shares.toReversed().map((row): [PayRow, number] => {
    const reduction = isFixed(row) ? 0 : Math.min(surplus, row.share ?? 0)
    surplus -= reduction
    return [row, (row.share ?? 0) - reduction]
  })
  return new Map(owed.reverse())
}

/**
 * The amount that a guest pays of a split bill. Cash is rounded so that all cash payments add up to the rounded bill.
 */
function shareDue(session: PaySession, row: PayRow): number {
  const { rounding } = session
  const owed = sharesOwed(session)
  const share = owed.get(row) ?? 0
  if (!rounding || !isCash(session, row)) return share
  const cash = [...owed.keys()].filter((payment) => isCash(session, payment))
  const owedByFirst = (count: number) => sum(cash.slice(0, count), (payment) => owed.get(payment) ?? 0)
  const toCoins = (amount: number) => roundCash(amount, rounding.step, rounding.mode)
  if (!toCoins(owedByFirst(cash.length))) return share
  const index = cash.indexOf(row)
  return toCoins(owedByFirst(index + 1)) - toCoins(owedByFirst(index))
}

/** The tip of a payment. For cash, it is part of the amount that is handed over. */
export const tipAmount = (session: PaySession, row: PayRow): number =>
  sum(session.extras, (extra) => extra.tip?.(row, session) ?? 0)

/** The tip of a payment, and who gets it if that was chosen. */
export function tipDetails(session: PaySession, row: PayRow): Pick<SavedSheet, 'onTop' | 'tipStaff'> {
  const onlyThis = { ...session, rows: [row] }
  const { tipStaff }: Partial<SalePayload> = Object.assign(
    {},
    ...session.extras.map((extra) => extra.saleData?.(onlyThis)),
  )
  return { onTop: tipAmount(session, row), ...(tipStaff && { tipStaff }) }
}

const cashTip = (session: PaySession, row: PayRow): number => (isCash(session, row) ? tipAmount(session, row) : 0)

/** The part of each payment that pays the bill, without its tip and without the change of a guest's own share. */
function billPayments(session: PaySession): PaidShare[] {
  return session.rows.map((row) => {
    const amount = Math.max(0, (row.amount || 0) - cashTip(session, row))
    const hasChange = row.share !== null && isCash(session, row)
    const settled = hasChange ? Math.min(amount, shareDue(session, row)) : amount
    return { type: rowMethod(session, row)?.type ?? '', amount: settled }
  })
}

/** The amount due from one payment, with its tip if it is in cash. */
export function rowDue(session: PaySession, row: PayRow): number {
  const tip = cashTip(session, row)
  if (row.share !== null) return shareDue(session, row) + tip
  const { rounding } = session
  const index = session.rows.indexOf(row)
  return rowDueAmount({ total: payDue(session), rows: billPayments(session), index, rounding }) + tip
}

/** Adds a payment for the rest of the bill. */
export function addRest(session: PaySession, methodId: string): PayRow {
  const row = addRow(session, methodId)
  row.amount = rowDue(session, row)
  return row
}

/** Amounts that were typed or prepaid change only if no other payment can make up for the difference. */
const isFixedAmount = (session: PaySession, row: PayRow): boolean =>
  row.share === null && (row.counted === true || paidAheadFor(session, row) !== null)

/** Runs `work`, which changes the amount due, and then adjusts the payments that matched their due exactly. */
export function keepExactAmounts(session: PaySession, work: () => void): void {
  const exact = session.rows.filter((row) => !isReceived(row) && row.amount === rowDue(session, row))
  const tips = exact.map((row) => cashTip(session, row))
  work()
  // A cash tip belongs to its payment: no other payment makes up for it.
  for (const [index, row] of exact.entries()) row.amount += cashTip(session, row) - (tips[index] ?? 0)
  const fixed = exact.filter((row) => isFixedAmount(session, row))
  const flexible = exact.filter((row) => !fixed.includes(row))
  // Shares are adjusted before the payment of the rest.
  const ordered = flexible.toSorted((a, b) => Number(a.share === null) - Number(b.share === null))
  // Reset first: after rounding for cash, an old amount could exceed the share if it is now paid by card.
  for (const row of ordered) if (row.share !== null) row.amount = 0
  for (const row of ordered) row.amount = limitAmount(session, row, rowDue(session, row))
  for (const row of fixed.toReversed())
    row.amount = flexible.length
      ? Math.min(row.amount, maxAmount(session, row))
      : limitAmount(session, row, rowDue(session, row))
}

/** True if all payments were chosen or received, and cover the bill. */
export const isReadyToSubmit = (session: PaySession): boolean =>
  session.rows.every((row) => row.picked || isReceived(row) || !row.amount) &&
  sum(session.rows, ({ amount }) => amount) >= payDue(session)

/** The largest amount of a payment. Since only cash has change, others are limited to the rest of the bill. */
export function maxAmount(session: PaySession, row: PayRow): number {
  if (isCash(session, row)) return Number.POSITIVE_INFINITY
  const others = session.rows.filter((other) => other !== row && !isCash(session, other))
  return Math.max(0, payDue(session) - sum(others, ({ amount }) => amount || 0))
}

/** The amount that other payments leave. Other cash isn't counted if it covers the whole bill. */
function availableFor(session: PaySession, row: PayRow): number {
  const due = row.share === null && !isCash(session, row) ? rowDue(session, row) : 0
  return due > 0 ? due : maxAmount(session, row)
}

/** Limits an amount to what the payment's card or balance holds. */
const limitAmount = (session: PaySession, row: PayRow, amount: number): number =>
  Math.min(amount, ...session.extras.map((extra) => extra.maxAmount?.(row, session) ?? amount))

/** Other cash payments whose amount wasn't typed. They pay whatever this one leaves. */
const otherUncountedCash = (session: PaySession, row: PayRow): PayRow[] =>
  session.rows.filter((other) => {
    const isOtherCash = other !== row && !other.counted && other.share === null && isCash(session, other)
    return isOtherCash && other.amount === rowDue(session, other)
  })

/**
 * The amount of the "Exact amount" button. Cash that pays the rest is left out, so that its rounding changes nothing.
 */
export function proposedAmount(session: PaySession, row: PayRow): number {
  const adjustable = isCash(session, row) ? [] : otherUncountedCash(session, row)
  const rows = session.rows.map((other) => (adjustable.includes(other) ? { ...other, amount: 0 } : other))
  return limitAmount(session, row, rowDue({ ...session, rows }, row))
}

/** Other guests' shares whose amount wasn't typed. They shrink if this guest pays more than their share. */
const otherUncountedShares = (session: PaySession, row: PayRow): PayRow[] =>
  session.rows.filter((other) => {
    const isOtherShare =
      other !== row && !other.counted && !isReceived(other) && row.share !== null && other.share !== null
    return isOtherShare && other.amount === rowDue(session, other)
  })

/** Sets the amount of a payment, and adjusts those whose amount wasn't typed. */
export function setRowAmount(session: PaySession, row: PayRow, amount: number, counted = true): void {
  const uncounted = [...otherUncountedShares(session, row), ...otherUncountedCash(session, row)]
  Object.assign(row, { amount, counted, picked: true })
  for (const other of uncounted) other.amount = 0
  row.amount = limitAmount(session, row, Math.min(amount, availableFor(session, row)))
  for (const other of uncounted) other.amount = rowDue(session, other)
}

/** If exactly one payment has no amount yet, it takes the rest of the bill. */
export function takeRest(session: PaySession): void {
  const [row, more] = session.rows.filter(({ amount, counted, share }) => !amount && !counted && share === null)
  if (row && !more) row.amount = limitAmount(session, row, rowDue(session, row))
}

/**
 * Rounds the cash shares that pay off a ticket: all but the last are cut to whole coins, and the last one takes the
 * rest.
 */
export function roundShares(session: PaySession): void {
  const last = session.rows.findLast((row) => row.amount > 0 && isCash(session, row))
  if (!last || session.rows.some((row) => row.share !== null)) return
  const step = session.rounding?.step ?? 1
  for (const row of session.rows) if (row !== last && isCash(session, row)) row.amount -= row.amount % step
  last.amount = Math.max(last.amount, rowDue(session, last))
}

/**
 * Sorts payments as they pay the bill: cash last, since only cash has change, and guests' own shares before other cash.
 */
export function cashLast(session: PaySession, rows: readonly PayRow[]): PayRow[] {
  const rank = (row: PayRow) => (isCash(session, row) ? (row.share === null ? 2 : 1) : 0)
  return rows.toSorted((a, b) => rank(a) - rank(b))
}

/** The amount due, with its cash part rounded. */
export const roundedDue = (session: PaySession): number =>
  payDue(session) + cashRoundingFor(payDue(session), billPayments(session), session.rounding)

/** The amount that each payment takes off the bill. Cash above that is change. */
function settledAmounts(session: PaySession): Map<PayRow, number> {
  const settled = new Map(billPayments(session).map(({ amount }, index) => [session.rows[index], amount]))
  let remaining = roundedDue(session)
  const settle = (row: PayRow): [PayRow, number] => {
    const paid = settled.get(row) ?? 0
    const amount = isCash(session, row) ? Math.min(paid, Math.max(0, remaining)) : paid
    remaining -= amount
    return [row, amount]
  }
  return new Map(cashLast(session, session.rows).map(settle))
}

/** False if the bill is covered without this payment. Cash always counts together with other cash. */
export function isPartOfSale(session: PaySession, row: PayRow): boolean {
  const settled = settledAmounts(session)
  const cashRows = isCash(session, row) ? session.rows.filter((each) => isCash(session, each)) : []
  return [row, ...cashRows].some((payment) => (settled.get(payment) ?? 0) > 0)
}

/** The change for a guest who pays their own share in cash. */
export function shareChange(session: PaySession, row: PayRow): number {
  if (row.share === null || !isCash(session, row)) return 0
  return Math.max(0, (row.amount || 0) - cashTip(session, row) - (settledAmounts(session).get(row) ?? 0))
}

/**
 * The payments as they are sent. If cash has change or a tip, the payment with the most of it comes last, and includes
 * cash that the bill didn't need.
 */
export function settlingRows(session: PaySession): SettlingRow[] {
  const rows = session.rows.filter((row) => row.amount > 0)
  const settled = settledAmounts(session)
  const changeOf = (row: PayRow) => (isCash(session, row) ? row.amount - (settled.get(row) ?? 0) : 0)
  if (!rows.some(changeOf)) return rows
  const ordered = cashLast(session, rows).sort((a, b) => changeOf(a) - changeOf(b))
  const needed = ordered.filter((row) => settled.get(row) || !isCash(session, row))
  const last = needed.at(-1)
  if (!last || !isCash(session, last)) return ordered
  const unneeded = ordered.filter((row) => !needed.includes(row))
  const isShort = sum([...settled.values()], (amount) => amount) < roundedDue(session)
  return needed.map((row) => {
    if (row === last && !isShort)
      return { ...row, amount: row.amount + sum(unneeded, ({ amount }) => amount), more: unneeded }
    return changeOf(row) > 0 ? { ...row, amount: row.amount - changeOf(row), tendered: row.amount } : row
  })
}

/** If some guests paid more than their share, the last unpaid shares are reduced by that amount. */
export function reduceShares(session: PaySession): void {
  let excess = sum(session.rows, (row) => row.share ?? (paidAheadFor(session, row) ? row.amount : 0)) - payDue(session)
  for (const row of session.rows.toReversed()) {
    if (row.share === null || excess <= 0 || isReceived(row)) continue
    const reduction = Math.min(row.share, excess)
    row.share -= reduction
    excess -= reduction
  }
}

/** Updates the session after shares of the ticket were paid or refunded elsewhere. */
export function setHeld(session: PaySession, held: Pick<PaySession, 'held' | 'paidParts' | 'rows'>): void {
  keepExactAmounts(session, () => {
    Object.assign(session, held)
    reduceShares(session)
  })
}

/** Changes the method. An exact amount stays exact, and only cash may exceed its due. */
export function changeMethod(session: PaySession, row: PayRow, method: PayMethod): void {
  keepExactAmounts(session, () => {
    if (row.methodId !== method.id) delete row.notes.way
    Object.assign(row, { methodId: method.id, reference: '', edcReference: '' })
  })
  // This guest now pays their share themselves, so the others pay less.
  const uncounted = otherUncountedCash(session, row)
  row.amount = limitAmount(session, row, Math.min(row.amount || rowDue(session, row), availableFor(session, row)))
  for (const other of uncounted) other.amount = rowDue(session, other)
}
