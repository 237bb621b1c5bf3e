import { roundCash, sum } from '../../shared/core/money.ts'
import {
  type PaidShare,
  type PaymentTotals,
  paymentTotals,
  rowDueAmount,
  surchargeFor,
} from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import { isSettled, type PayMethod, type PayRow, type PaySession, rowMethod, type SettlingRow } from './pay-session.ts'

/** What each payment of an open sheet owes, and what comes of what was typed. */

export const payDue = (session: PaySession): number => Math.max(0, session.total - session.held)

const isCash = (session: PaySession, row: PayRow): boolean => rowMethod(session, row)?.type === 'cash'

/** What a guest pays of a divided bill. Those who pay in cash do so in coins that there are, and together what the bill rounds to. */
function shareDue(session: PaySession, row: PayRow, share: number): number {
  const { rounding } = session
  if (!rounding || !isCash(session, row)) return share
  const cash = session.rows.filter((each) => each.share !== null && isCash(session, each))
  const upTo = (count: number) => sum(cash.slice(0, count), (each) => each.share ?? 0)
  const coins = (amount: number) => roundCash(amount, rounding.step, rounding.mode)
  if (!coins(upTo(cash.length))) return share
  const place = cash.indexOf(row)
  return coins(upTo(place + 1)) - coins(upTo(place))
}

/** What a payment brings beside its share. Cash brings it in the notes that are handed over. */
export const onTopOf = (session: PaySession, row: PayRow): number =>
  sum(session.extras, (extra) => extra.onTop?.(row, session) ?? 0)

const cashOnTop = (session: PaySession, row: PayRow): number => (isCash(session, row) ? onTopOf(session, row) : 0)

/** What each payment settles: the change of a guest who pays their own share is theirs, and only cash has any. */
function settles(session: PaySession): PaidShare[] {
  return session.rows.map((row) => {
    const amount = Math.max(0, (row.amount || 0) - cashOnTop(session, row))
    const hasChange = row.share !== null && isCash(session, row)
    const own = hasChange ? Math.min(amount, shareDue(session, row, row.share ?? 0)) : amount
    return { type: rowMethod(session, row)?.type ?? '', amount: own }
  })
}

export function rowDue(session: PaySession, row: PayRow): number {
  const more = cashOnTop(session, row)
  if (row.share !== null) return shareDue(session, row, row.share) + more
  const { rounding } = session
  const index = session.rows.indexOf(row)
  return rowDueAmount({ total: payDue(session), rows: settles(session), index, rounding }) + more
}

const isOpen = (row: PayRow): boolean => !isSettled(row)

/** Amounts that were exact stay so, whatever the work does to what is due. */
export function keepingExact(session: PaySession, work: () => void): void {
  const exact = session.rows.filter((row) => isOpen(row) && row.amount === rowDue(session, row))
  work()
  for (const row of exact) row.amount = rowDue(session, row)
}

/** There is change of cash alone: any other payment is at most what the others of its kind leave of the bill. */
export function mostOf(session: PaySession, row: PayRow): number {
  if (isCash(session, row)) return Number.POSITIVE_INFINITY
  const others = session.rows.filter((other) => other !== row && !isCash(session, other))
  return Math.max(0, payDue(session) - sum(others, ({ amount }) => amount || 0))
}

/** What is left once the cash that is there was counted too, unless a note covers the whole bill. */
function leftFor(session: PaySession, row: PayRow): number {
  const due = row.share === null && !isCash(session, row) ? rowDue(session, row) : 0
  return due > 0 ? due : mostOf(session, row)
}

/** Somebody says what a payment is: cash that nobody has counted yet is the rest. */
export function sayAmount(session: PaySession, row: PayRow, amount: number, counted = true): void {
  const { rows } = session
  const uncounted = rows.filter((other) => {
    const isFree = other !== row && !other.counted && other.share === null && isCash(session, other)
    return isFree && other.amount === rowDue(session, other)
  })
  Object.assign(row, { amount, counted })
  for (const other of uncounted) other.amount = rowDue(session, other)
  row.amount = Math.min(amount, leftFor(session, row))
  for (const other of uncounted) other.amount = rowDue(session, other)
}

/** Shares that clear a ticket are rounded in the last one alone: those before it are paid in coins that there are. */
export function roundShares(session: PaySession): void {
  const last = session.rows.findLast((row) => row.amount > 0 && isCash(session, row))
  if (!last || session.rows.some((row) => row.share !== null)) return
  const step = session.rounding?.step ?? 1
  for (const row of session.rows) if (row !== last && isCash(session, row)) row.amount -= row.amount % step
  last.amount = Math.max(last.amount, rowDue(session, last))
}

/** Only cash may be more than what the others leave, and first of all that of guests who pay their own share. */
export function cashLast(session: PaySession, rows: readonly PayRow[]): PayRow[] {
  const place = (row: PayRow) => (isCash(session, row) ? (row.share === null ? 2 : 1) : 0)
  return rows.toSorted((one, other) => place(one) - place(other))
}

/** What each payment takes off the bill. The rest of the cash that was handed over is its guest's own change. */
function takenOff(session: PaySession): Map<PayRow, number> {
  const settled = new Map(settles(session).map(({ amount }, at) => [session.rows[at], amount]))
  let left = payFigures(session).target
  const take = (row: PayRow): [PayRow, number] => {
    const own = settled.get(row) ?? 0
    const amount = isCash(session, row) ? Math.min(own, Math.max(0, left)) : own
    left -= amount
    return [row, amount]
  }
  return new Map(cashLast(session, session.rows).map(take))
}

/** Whether the sale takes this payment: cash that the bill doesn't need goes along with other cash. */
export function isTaken(session: PaySession, row: PayRow): boolean {
  const taken = takenOff(session)
  const others = isCash(session, row) ? session.rows.filter((each) => isCash(session, each)) : []
  return [row, ...others].some((each) => (taken.get(each) ?? 0) > 0)
}

/** What goes back to the guest who pays their own share. */
export function ownChange(session: PaySession, row: PayRow): number {
  if (row.share === null || !isCash(session, row)) return 0
  return Math.max(0, (row.amount || 0) - cashOnTop(session, row) - (takenOff(session).get(row) ?? 0))
}

/**
 * The payments as the sale takes them. Where there is change, or a tip in cash, the largest note settles last: notes that
 * weren't needed go with it.
 */
export function settlingRows(session: PaySession): SettlingRow[] {
  const rows = session.rows.filter((row) => row.amount > 0)
  if (!payFigures(session).change && !rows.some((row) => cashOnTop(session, row))) return rows
  const taken = takenOff(session)
  const over = (row: PayRow) => row.amount - (taken.get(row) ?? 0)
  const ordered = cashLast(session, rows).sort((one, other) => over(one) - over(other))
  const needed = ordered.filter((row) => taken.get(row) || !isCash(session, row))
  const last = needed.at(-1)
  if (!last || !isCash(session, last)) return ordered
  const more = ordered.filter((row) => !needed.includes(row))
  return needed.map((row) => {
    if (row === last) return { ...row, amount: row.amount + sum(more, ({ amount }) => amount), more }
    return over(row) > 0 ? { ...row, amount: row.amount - over(row), tendered: row.amount } : row
  })
}

/** More of the ticket was paid meanwhile: of a divided bill, the last guests who have not paid owe that much less. */
export function setHeld(session: PaySession, held: number): void {
  keepingExact(session, () => {
    session.held = held
    let over = sum(session.rows, (row) => row.share ?? 0) - payDue(session)
    for (const row of session.rows.toReversed()) {
      if (row.share === null || over <= 0 || !isOpen(row)) continue
      const less = Math.min(row.share, over)
      row.share -= less
      over -= less
    }
  })
}

/** The row takes another method: an amount that was exact stays so, and only cash is handed over above its due. */
export function changeMethod(session: PaySession, row: PayRow, method: PayMethod): void {
  keepingExact(session, () => {
    Object.assign(row, { methodId: method.id, reference: '', edcReference: '', verifiedAmount: null, attempt: null })
  })
  row.amount = Math.min(row.amount || rowDue(session, row), leftFor(session, row))
}

export interface RowFee {
  rate: number
  fee: number
  /** What the customer pays by this row, the fee included. */
  charge: number
}

export interface PayFigures extends PaymentTotals {
  fees: number
  /** Tips. */
  onTop: number
  /** What is collected in all, where that is not simply the total. */
  collect: number | null
  /** What of it lands in the drawer, before any change. */
  cash: number
  rows: RowFee[]
}

/** Every running figure of the sheet. */
export function payFigures(session: PaySession): PayFigures {
  const total = payDue(session)
  let paid = 0
  const rows = session.rows.map((row): RowFee => {
    const method = rowMethod(session, row)
    const applied = Math.max(0, Math.min(row.amount || 0, total - paid))
    if (method?.type !== 'cash') paid += row.amount || 0
    const fee = surchargeFor(method, applied)
    return { rate: method ? surchargeRate(method) : 0, fee, charge: applied + fee }
  })
  const fees = sum(rows, (row) => row.fee)
  const settled = settles(session)
  const totals = paymentTotals({ total, rows: settled, rounding: session.rounding })
  const handed = sum(session.rows, (row) => Math.max(0, (row.amount || 0) - cashOnTop(session, row)))
  const change = totals.change + handed - sum(settled, (row) => row.amount)
  const onTop = sum(session.rows, (row) => onTopOf(session, row))
  const collect = fees || totals.rounding || onTop ? total + fees + totals.rounding + onTop : null
  const cash = Math.max(0, totals.target - paid) + sum(session.rows, (row) => cashOnTop(session, row))
  return { ...totals, change, fees, onTop, collect, cash, rows }
}
