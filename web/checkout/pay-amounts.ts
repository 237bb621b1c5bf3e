import { roundCash, sum } from '../../shared/core/money.ts'
import { cashRoundingFor } from '../../shared/sale/cash-rounding.ts'
import { type PaidShare, rowDueAmount } from '../../shared/sale/payment-rules.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import { surplusOfShares } from '../../shared/sale/shares-back.ts'
import {
  addRow,
  isThere,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  type SavedSheet,
  type SettlingRow,
} from './pay-session.ts'

/**
 * How much each payment of an open sheet pays, and how payments are sent with the sale. The engine works out their fees, rounding
 * and change (`rehearsal.ts`).
 */

/** What goes back in cash to guests who paid a share, since the money that has come here pays for their dishes too. */
export const givenBack = ({ total, held, rows, plainShares }: PaySession): number =>
  plainShares
    ? 0
    : surplusOfShares(
        held,
        total,
        sum(rows.filter(isThere), (row) => row.amount),
      )

/** How much the shares of a ticket are above its total; 0 once somebody has said why that goes back. */
export const sharesTooMuch = (session: PaySession): number =>
  session.givesBack ? 0 : surplusOfShares(session.held, session.total, 0)

export const payDue = (session: PaySession): number => Math.max(0, session.total - session.held + givenBack(session))

const isCash = (session: PaySession, row: PayRow): boolean => rowMethod(session, row)?.type === 'cash'

/** What guests of a divided bill owe. Where some of them pay more than their share by a card, the last of the others owe less. */
function sharesOwed(session: PaySession): Map<PayRow, number> {
  const shares = session.rows.filter((row) => row.share !== null)
  const beyond = (row: PayRow) => row.amount - (row.share ?? 0)
  /** Whoever has said what they pay by card pays that. */
  const isSaid = (row: PayRow) => !isCash(session, row) && (isThere(row) || row.counted || beyond(row) > 0)
  const isRest = (row: PayRow) => row.share === null && !row.counted && !isThere(row) && isCash(session, row)
  let more = session.rows.some(isRest) ? 0 : Math.max(0, sum(shares.filter(isSaid), beyond))
  const owed = shares.toReversed().map((row): [PayRow, number] => {
    const less = isSaid(row) ? 0 : Math.min(more, row.share ?? 0)
    more -= less
    return [row, (row.share ?? 0) - less]
  })
  return new Map(owed.reverse())
}

/** What a guest pays of a divided bill. Cash is rounded to coins, so that all cash together is what the bill rounds to. */
function shareDue(session: PaySession, row: PayRow): number {
  const { rounding } = session
  const owed = sharesOwed(session)
  const share = owed.get(row) ?? 0
  if (!rounding || !isCash(session, row)) return share
  const cash = [...owed.keys()].filter((each) => isCash(session, each))
  const upTo = (count: number) => sum(cash.slice(0, count), (each) => owed.get(each) ?? 0)
  const coins = (amount: number) => roundCash(amount, rounding.step, rounding.mode)
  if (!coins(upTo(cash.length))) return share
  const place = cash.indexOf(row)
  return coins(upTo(place + 1)) - coins(upTo(place))
}

/** The tip that comes with a payment. A tip in cash is in the notes that are handed over. */
export const onTopOf = (session: PaySession, row: PayRow): number =>
  sum(session.extras, (extra) => extra.onTop?.(row, session) ?? 0)

/** The tip that came with a payment, and whose it is where somebody said so. */
export function tipWith(session: PaySession, row: PayRow): Pick<SavedSheet, 'onTop' | 'tipStaff'> {
  const alone = { ...session, rows: [row] }
  const { tipStaff }: Partial<SalePayload> = Object.assign({}, ...session.extras.map((extra) => extra.sale?.(alone)))
  return { onTop: onTopOf(session, row), ...(tipStaff && { tipStaff }) }
}

const cashOnTop = (session: PaySession, row: PayRow): number => (isCash(session, row) ? onTopOf(session, row) : 0)

/** What each payment pays of the bill: neither its tip, nor the change of a guest who pays their own share. */
function settles(session: PaySession): PaidShare[] {
  return session.rows.map((row) => {
    const amount = Math.max(0, (row.amount || 0) - cashOnTop(session, row))
    const hasChange = row.share !== null && isCash(session, row)
    const own = hasChange ? Math.min(amount, shareDue(session, row)) : amount
    return { type: rowMethod(session, row)?.type ?? '', amount: own }
  })
}

export function rowDue(session: PaySession, row: PayRow): number {
  const more = cashOnTop(session, row)
  if (row.share !== null) return shareDue(session, row) + more
  const { rounding } = session
  const index = session.rows.indexOf(row)
  return rowDueAmount({ total: payDue(session), rows: settles(session), index, rounding }) + more
}

/** Another payment, of what is left. */
export function addRest(session: PaySession, methodId: string): PayRow {
  const row = addRow(session, methodId)
  row.amount = rowDue(session, row)
  return row
}

/** Somebody counted this amount, or paid it ahead: it changes only where no other payment can make up for the difference. */
const isFirm = (session: PaySession, row: PayRow): boolean =>
  row.share === null && (row.counted === true || paidAheadFor(session, row) !== null)

/** Does work that changes what is due. Payments of exactly their due stay exact. */
export function keepingExact(session: PaySession, work: () => void): void {
  const exact = session.rows.filter((row) => !isThere(row) && row.amount === rowDue(session, row))
  const tips = exact.map((row) => cashOnTop(session, row))
  work()
  // A tip in cash is its own guest's: no other payment makes up for it.
  for (const [at, row] of exact.entries()) row.amount += cashOnTop(session, row) - (tips[at] ?? 0)
  const firm = exact.filter((row) => isFirm(session, row))
  const others = exact.filter((row) => !firm.includes(row))
  // Guests' own shares come before whoever pays the rest.
  const ordered = others.toSorted((a, b) => Number(a.share === null) - Number(b.share === null))
  // Until each is worked out, none of them pays more than their share: notes in coins may have become a card's exact amount.
  for (const row of ordered) if (row.share !== null) row.amount = 0
  for (const row of ordered) row.amount = within(session, row, rowDue(session, row))
  for (const row of firm.toReversed())
    row.amount = others.length ? Math.min(row.amount, mostOf(session, row)) : within(session, row, rowDue(session, row))
}

/** All guests have said how they pay, and the bill waits for nobody else. */
export const isAllSaid = (session: PaySession): boolean =>
  session.rows.every((row) => row.picked || isThere(row) || !row.amount) &&
  sum(session.rows, ({ amount }) => amount) >= payDue(session)

/** The most that a payment may be. Only cash has change: a card pays at most what the others beside cash leave of the bill. */
export function mostOf(session: PaySession, row: PayRow): number {
  if (isCash(session, row)) return Number.POSITIVE_INFINITY
  const others = session.rows.filter((other) => other !== row && !isCash(session, other))
  return Math.max(0, payDue(session) - sum(others, ({ amount }) => amount || 0))
}

/** What all others leave for a payment. Cash among them isn't counted where it covers the whole bill. */
function leftFor(session: PaySession, row: PayRow): number {
  const due = row.share === null && !isCash(session, row) ? rowDue(session, row) : 0
  return due > 0 ? due : mostOf(session, row)
}

/** What a payment can take: a card pays no more than it holds. */
const within = (session: PaySession, row: PayRow, amount: number): number =>
  Math.min(amount, ...session.extras.map((extra) => extra.most?.(row, session) ?? amount))

/** Cash payments beside this one whose amount nobody has said: they pay the rest, whatever this one takes. */
const uncountedBeside = (session: PaySession, row: PayRow): PayRow[] =>
  session.rows.filter((other) => {
    const isFree = other !== row && !other.counted && other.share === null && isCash(session, other)
    return isFree && other.amount === rowDue(session, other)
  })

/** What a tap on "Exact amount" takes. Cash that pays the rest is worked out after it, so that its rounding changes nothing. */
export function proposedFor(session: PaySession, row: PayRow): number {
  const after = isCash(session, row) ? [] : uncountedBeside(session, row)
  const rows = session.rows.map((other) => (after.includes(other) ? { ...other, amount: 0 } : other))
  return within(session, row, rowDue({ ...session, rows }, row))
}

/** Other guests whose amount nobody has said: they owe less where one of them pays more than their share. */
const sharesBeside = (session: PaySession, row: PayRow): PayRow[] =>
  session.rows.filter((other) => {
    const isFree = other !== row && !other.counted && !isThere(other) && row.share !== null && other.share !== null
    return isFree && other.amount === rowDue(session, other)
  })

/** Sets an amount that somebody says. Payments whose amount nobody has said pay what is left. */
export function sayAmount(session: PaySession, row: PayRow, amount: number, counted = true): void {
  const uncounted = [...sharesBeside(session, row), ...uncountedBeside(session, row)]
  Object.assign(row, { amount, counted, picked: true })
  for (const other of uncounted) other.amount = 0
  row.amount = within(session, row, Math.min(amount, leftFor(session, row)))
  for (const other of uncounted) other.amount = rowDue(session, other)
}

/** A way to pay of which nobody has said how much takes what the others leave. */
export function takeRest(session: PaySession): void {
  const [row, more] = session.rows.filter(({ amount, counted, share }) => !amount && !counted && share === null)
  if (row && !more) row.amount = within(session, row, rowDue(session, row))
}

/** Cash that pays a ticket off together: all but the last payment are cut to whole coins, and the last one takes the rest. */
export function roundShares(session: PaySession): void {
  const last = session.rows.findLast((row) => row.amount > 0 && isCash(session, row))
  if (!last || session.rows.some((row) => row.share !== null)) return
  const step = session.rounding?.step ?? 1
  for (const row of session.rows) if (row !== last && isCash(session, row)) row.amount -= row.amount % step
  last.amount = Math.max(last.amount, rowDue(session, last))
}

/** The order in which payments pay the bill: cash last, since only cash has change, and of that guests' own shares first. */
export function cashLast(session: PaySession, rows: readonly PayRow[]): PayRow[] {
  const place = (row: PayRow) => (isCash(session, row) ? (row.share === null ? 2 : 1) : 0)
  return rows.toSorted((a, b) => place(a) - place(b))
}

/** The bill, with what is paid in cash rounded to coins. */
export const targetOf = (session: PaySession): number =>
  payDue(session) + cashRoundingFor(payDue(session), settles(session), session.rounding)

/** What each payment takes off the bill. The rest of cash that was handed over goes back to its guest. */
function settledBy(session: PaySession): Map<PayRow, number> {
  const settled = new Map(settles(session).map(({ amount }, at) => [session.rows[at], amount]))
  let left = targetOf(session)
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
  const taken = settledBy(session)
  const others = isCash(session, row) ? session.rows.filter((each) => isCash(session, each)) : []
  return [row, ...others].some((each) => (taken.get(each) ?? 0) > 0)
}

/** The change of a guest who pays their own share in cash. */
export function ownChange(session: PaySession, row: PayRow): number {
  if (row.share === null || !isCash(session, row)) return 0
  return Math.max(0, (row.amount || 0) - cashOnTop(session, row) - (settledBy(session).get(row) ?? 0))
}

/**
 * The payments as the sale takes them. Where cash has change, or a tip, the payment with most of that comes last, and takes along
 * the notes that weren't needed.
 */
export function settlingRows(session: PaySession): SettlingRow[] {
  const rows = session.rows.filter((row) => row.amount > 0)
  const taken = settledBy(session)
  const over = (row: PayRow) => (isCash(session, row) ? row.amount - (taken.get(row) ?? 0) : 0)
  if (!rows.some(over)) return rows
  const ordered = cashLast(session, rows).sort((a, b) => over(a) - over(b))
  const needed = ordered.filter((row) => taken.get(row) || !isCash(session, row))
  const last = needed.at(-1)
  if (!last || !isCash(session, last)) return ordered
  const more = ordered.filter((row) => !needed.includes(row))
  const isShort = sum([...taken.values()], (amount) => amount) < targetOf(session)
  return needed.map((row) => {
    if (row === last && !isShort) return { ...row, amount: row.amount + sum(more, ({ amount }) => amount), more }
    return over(row) > 0 ? { ...row, amount: row.amount - over(row), tendered: row.amount } : row
  })
}

/** More of a divided bill was paid than its payers' shares: the last guests who have not paid owe that much less. */
export function oweLess(session: PaySession): void {
  let over = sum(session.rows, (row) => row.share ?? (paidAheadFor(session, row) ? row.amount : 0)) - payDue(session)
  for (const row of session.rows.toReversed()) {
    if (row.share === null || over <= 0 || isThere(row)) continue
    const less = Math.min(row.share, over)
    row.share -= less
    over -= less
  }
}

/** Follows shares of the ticket that were paid or given back meanwhile. */
export function setHeld(session: PaySession, held: Pick<PaySession, 'held' | 'paidShares' | 'rows'>): void {
  keepingExact(session, () => {
    Object.assign(session, held)
    oweLess(session)
  })
}

/** The row takes another method: an amount that was exact stays so, and only cash is handed over above its due. */
export function changeMethod(session: PaySession, row: PayRow, method: PayMethod): void {
  keepingExact(session, () => {
    if (row.methodId !== method.id) delete row.notes.way
    Object.assign(row, { methodId: method.id, reference: '', edcReference: '' })
  })
  // The rest no longer holds a share that its own guest pays after all.
  const rest = uncountedBeside(session, row)
  row.amount = within(session, row, Math.min(row.amount || rowDue(session, row), leftFor(session, row)))
  for (const other of rest) other.amount = rowDue(session, other)
}
