import { roundCash, sum } from '../../shared/core/money.ts'
import {
  type PaidShare,
  type PaymentTotals,
  paymentTotals,
  rowDueAmount,
  surchargeFor,
} from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import { isVerified, type PayMethod, type PayRow, type PaySession, rowAttempt, rowMethod } from './pay-session.ts'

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
export const onTopOf = ({ extras }: PaySession, row: PayRow): number => sum(extras, (extra) => extra.onTop?.(row) ?? 0)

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

/** What isn't settled yet, whatever else happens to its row. */
const isOpen = (row: PayRow): boolean => !isVerified(row) && !rowAttempt(row)

/** Amounts that were exact stay so, whatever the work does to what is due. */
export function keepingExact(session: PaySession, work: () => void): void {
  const exact = session.rows.filter((row) => isOpen(row) && row.amount === rowDue(session, row))
  work()
  for (const row of exact) row.amount = rowDue(session, row)
}

/** Shares that clear a ticket are rounded in the last one alone: those before it are paid in coins that there are. */
export function roundShares(session: PaySession): void {
  const last = session.rows.findLast((row) => row.amount > 0 && isCash(session, row))
  if (!last || session.rows.some((row) => row.share !== null)) return
  const step = session.rounding?.step ?? 1
  for (const row of session.rows) if (row !== last && isCash(session, row)) row.amount -= row.amount % step
  last.amount = Math.max(last.amount, rowDue(session, last))
}

/** Only cash may be more than what the others leave. */
export const cashLast = (session: PaySession, rows: readonly PayRow[]): PayRow[] =>
  rows.toSorted((one, other) => Number(isCash(session, one)) - Number(isCash(session, other)))

/** What a guest hands over beside the share that is theirs. */
const handedMore = (session: PaySession, row: PayRow): number =>
  row.share === null || !isCash(session, row) ? 0 : Math.max(0, row.amount - shareDue(session, row, row.share))

/**
 * The payments as the sale takes them. Where there is change, or a tip in cash, cash settles last: notes that come once all
 * is paid go with those before. A large note settles after the others, whose money would pay for its change.
 */
export function settlingRows(session: PaySession): PayRow[] {
  const rows = session.rows.filter((row) => row.amount > 0)
  const { target, change } = payFigures(session)
  if (!change && !rows.some((row) => cashOnTop(session, row))) return rows
  const settling: PayRow[] = []
  let left = target
  const ordered = cashLast(session, rows).sort((one, other) => handedMore(session, one) - handedMore(session, other))
  for (const row of ordered) {
    const last = settling.at(-1)
    if (last && left <= 0 && isCash(session, last))
      settling.splice(-1, 1, { ...last, amount: last.amount + row.amount })
    else settling.push(row)
    left -= row.amount - cashOnTop(session, row)
  }
  return settling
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
  const due = rowDue(session, row)
  if (!row.amount || (method.type !== 'cash' && row.amount > due)) row.amount = due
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
