import { allocate, prorate, sum } from '../../shared/core/money.ts'
import { roundQuantity } from '../../shared/core/validate.ts'
import { lineLeft, proofEligible, SPLIT_MAX, SPLIT_MIN, splitEqual } from '../../shared/sale/payment-rules.ts'
import type { LineShare, SaleLine } from '../../shared/sale/rows.ts'
import { partAmount } from '../../shared/sale/split-parts.ts'
import { coveredByCard } from '../../shared/value/punch-cards.ts'
import { formatNumber } from '../i18n.ts'
import { addRest, keepingExact, payDue, proposedFor } from './pay-amounts.ts'
import { activeRow, addRow, isThere, type PayRow, type PaySession, paidAheadFor, rowMethod } from './pay-session.ts'

/** One bill for several payers: each gets a payment of its own, evenly or by what they had. */

export type SplitMode = 'equal' | 'items'
export type SplitLine = Pick<SaleLine, 'id' | 'name' | 'quantity' | 'total' | 'soldByWeight'>

export interface SplitDraft {
  mode: SplitMode
  n: number
  /** What the next payer takes of each line. */
  shares: Map<number, number>
  label: string
  error: string
}

const MAX_LABEL = 40

export const newDraft = (session: PaySession): SplitDraft => ({
  mode: takenShares(session).length ? 'items' : 'equal',
  n: SPLIT_MIN,
  shares: new Map(),
  label: '',
  error: '',
})

export const takenShares = ({ paidShares, rows }: PaySession): LineShare[] => [
  ...paidShares,
  ...rows.flatMap((row) => row.part?.lineShares ?? []),
]

/** What guests owe of each line: a punch card has paid its own. */
export const owedLines = ({ priced }: PaySession): SaleLine[] =>
  priced.sale.lines.map((line) => ({ ...line, total: line.total - coveredByCard(line) }))

/** Whose share of the bill a payment is, in words. */
export function partWords({ priced }: PaySession, { part }: PayRow): string {
  const dishes = part?.lineShares?.map(
    ({ lineId, quantity }) =>
      `${formatNumber(quantity)} × ${priced.sale.lines.find(({ id }) => id === lineId)?.name ?? ''}`,
  )
  return [part?.label, ...(dishes ?? [])].filter(Boolean).join(' · ')
}

export const leftOf = (session: PaySession, lines: readonly SplitLine[]): Map<number, number> =>
  lineLeft(
    lines.filter(({ total }) => total > 0),
    takenShares(session),
  )

/** What a payment takes off the bill: what came, or else its guest's share, whatever note they hand over for it. */
const covered = (row: PayRow): number => (isThere(row) ? row.amount : (row.share ?? row.amount))

/** Whether guests divide only what this payment leaves: an order's deposit, or a card that holds less than the bill. */
function paysFirst(session: PaySession, row: PayRow): boolean {
  const ahead = paidAheadFor(session, row)
  return ahead === 'order' || (ahead === 'bill' && row.amount > 0 && row.amount < payDue(session))
}

/** Dividing the rest changes nothing of a payment that is for certain dishes, or whose money came now or ahead. */
const isKept = (session: PaySession) => (row: PayRow) => row.part || isThere(row) || paysFirst(session, row)

/** What is left to divide. */
export const unassigned = (session: PaySession): number =>
  Math.max(0, payDue(session) - sum(session.rows.filter(isKept(session)), covered))

export const clampCount = (n: number): number => Math.min(SPLIT_MAX, Math.max(SPLIT_MIN, n))

export function stepLine(draft: SplitDraft, line: SplitLine, left: number, step: number): void {
  const chosen = draft.shares.get(line.id) ?? 0
  // What is weighed goes whole.
  const next = line.soldByWeight ? (step > 0 ? left : 0) : roundQuantity(chosen + step)
  draft.shares.set(line.id, Math.min(left, Math.max(0, next)))
}

export const draftShares = ({ shares }: SplitDraft): LineShare[] =>
  [...shares].flatMap(([lineId, quantity]) => (quantity > 0 ? [{ lineId, quantity }] : []))

/** What one payer had; less where money that is there, or a share of the ticket, has paid for some of it. */
export const draftAmount = (session: PaySession, lines: readonly SplitLine[], draft: SplitDraft): number =>
  Math.min(unassigned(session), partAmount({ lines }, draftShares(draft), takenShares(session)))

/** Whether a payment uses what its guest has with the shop, money or an account: that pays for nobody else. */
const isTheirs = (session: PaySession, row: PayRow): boolean => !proofEligible(rowMethod(session, row))

/** The next guest pays as the one before, but never with what that one has with the shop. */
function othersMethod(session: PaySession): string {
  const row = activeRow(session)
  if (row && !isTheirs(session, row)) return row.methodId
  return session.methods.find(proofEligible)?.id ?? row?.methodId ?? ''
}

/** Equal payments in the place of those that nobody has made yet. */
export function splitEvenly(session: PaySession, n: number): void {
  const methodId = othersMethod(session)
  const amounts = splitEqual(unassigned(session), n)
  const kept = session.rows.filter(isKept(session))
  // Whoever has paid more or less than their share leaves the others that much less or more to divide.
  for (const row of kept) if (row.share !== null) row.share = covered(row)
  const before = session.rows.filter((row) => !kept.includes(row))
  session.rows = kept
  const shares = amounts.map((share, at) => {
    // What was noted on an earlier payment, such as its tip or card, goes to the new one in its place.
    const earlier = before[at]
    const own = earlier && isTheirs(session, earlier) ? earlier.methodId : methodId
    return Object.assign(addRow(session, own), { share, notes: earlier?.notes ?? {} })
  })
  // A gift card, a deposit or a balance pays no more than it holds.
  for (const row of shares) row.amount = proposedFor(session, row)
  if (!addRest(session, methodId).amount) session.rows.pop()
  session.activeId = shares[0]?.id ?? 0
}

/** Adds a payment for what one payer had. A single payment that is nobody's yet becomes theirs. */
export function addPart(session: PaySession, lines: readonly SplitLine[], draft: SplitDraft): void {
  const share = draftAmount(session, lines, draft)
  const lineShares = draftShares(draft)
  const label = draft.label.trim().slice(0, MAX_LABEL)
  const methodId = othersMethod(session)
  const part = { ...(label && { label }), lineShares }
  // Equal shares that nobody has paid would ask for the same dishes once more.
  const others = session.rows.filter((row) => row.share === null || isKept(session)(row))
  const [only, second] = others.filter((row) => !paysFirst(session, row))
  const taking = only && !second && !isKept(session)(only) ? only : null
  const add = () => {
    session.rows = others
    const row = taking ?? addRow(session, methodId)
    Object.assign(row, { share, part })
    session.activeId = row.id
    row.amount = proposedFor(session, row)
  }
  if (taking) {
    add()
    return
  }
  // Whoever pays the rest has less to pay.
  keepingExact(session, add)
  // An amount that was named before the bill was divided, and that nobody has paid, never comes on top of it.
  for (const row of others) if (!isKept(session)(row)) row.amount = Math.min(row.amount, proposedFor(session, row))
}

/** The bill is another: guests who have not paid owe what their dishes cost now, or as large a part of it as before. */
export function shareAnew(session: PaySession, before: number): void {
  const lines = owedLines(session)
  const shared = sum(session.rows, ({ share }) => share)
  const ahead = sum(session.rows, (row) => (paysFirst(session, row) ? row.amount : 0))
  const owed = Math.max(0, payDue(session) - ahead)
  const there = session.rows.filter((row) => row.share !== null && isThere(row))
  let left = Math.max(0, owed - sum(there, covered))
  const earlier: LineShare[] = [...session.paidShares]
  for (const row of session.rows) {
    const { lineShares = [] } = row.part ?? {}
    if (lineShares.length && !isThere(row)) {
      row.share = Math.min(left, partAmount({ lines }, lineShares, earlier))
      left -= row.share
    }
    earlier.push(...lineShares)
  }
  const even = session.rows.filter((row) => row.share !== null && !row.part && !isThere(row))
  const shares = even.map((row) => row.share ?? 0)
  const due = shared < before - ahead ? Math.min(left, prorate(owed, sum(shares, Number), before - ahead)) : left
  const parts = allocate(due, shares)
  for (const [at, row] of even.entries()) row.share = parts[at] ?? 0
}
