import { allocate, prorate, sum } from '../../shared/core/money.ts'
import { roundQuantity } from '../../shared/core/validate.ts'
import { lineLeft, proofEligible, SPLIT_MAX, SPLIT_MIN, splitEqual } from '../../shared/sale/payment-rules.ts'
import type { LineShare, SaleLine } from '../../shared/sale/rows.ts'
import { partAmount } from '../../shared/sale/split-parts.ts'
import { coveredByCard } from '../../shared/value/punch-cards.ts'
import { formatNumber } from '../i18n.ts'
import { addRest, keepExactAmounts, payDue, proposedAmount } from './pay-amounts.ts'
import { activeRow, addRow, isReceived, type PayRow, type PaySession, paidAheadFor, rowMethod } from './pay-session.ts'

/** Splits a bill into payments, evenly or by dishes. */

export type SplitMode = 'equal' | 'items'
export type SplitLine = Pick<SaleLine, 'id' | 'name' | 'quantity' | 'total' | 'soldByWeight'>

export interface SplitDraft {
  mode: SplitMode
  n: number
  /** Quantities for the next guest, by line id. */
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

export const takenShares = ({ paidParts, rows }: PaySession): LineShare[] => [
  ...paidParts,
  ...rows.flatMap((row) => row.part?.lineShares ?? []),
]

/** Lines with what guests owe, without what a punch card pays. */
export const owedLines = ({ priced }: PaySession): SaleLine[] =>
  priced.sale.lines.map((line) => ({ ...line, total: line.total - coveredByCard(line) }))

/** The guest's name and dishes. */
export function partLabel({ priced }: PaySession, { part }: PayRow): string {
  const dishes = part?.lineShares?.map(
    ({ lineId, quantity }) =>
      `${formatNumber(quantity)} × ${priced.sale.lines.find(({ id }) => id === lineId)?.name ?? ''}`,
  )
  return [part?.label, ...(dishes ?? [])].filter(Boolean).join(' · ')
}

export const unpaidQuantities = (session: PaySession, lines: readonly SplitLine[]): Map<number, number> =>
  lineLeft(
    lines.filter(({ total }) => total > 0),
    takenShares(session),
  )

/**
 * The part of the bill that a payment covers: the received amount, or else the guest's share, even if more cash is
 * handed over.
 */
const coveredAmount = (row: PayRow): number => (isReceived(row) ? row.amount : (row.share ?? row.amount))

/** True if guests split only the rest after this payment: an order's deposit, or a card that doesn't cover the bill. */
function paysFirst(session: PaySession, row: PayRow): boolean {
  const prepaidFor = paidAheadFor(session, row)
  return prepaidFor === 'order' || (prepaidFor === 'bill' && row.amount > 0 && row.amount < payDue(session))
}

/** Payments that a new split doesn't change: those for certain dishes, received ones and prepaid ones. */
const isKept = (session: PaySession) => (row: PayRow) => row.part || isReceived(row) || paysFirst(session, row)

/** The amount that is left to split. */
export const unassigned = (session: PaySession): number =>
  Math.max(0, payDue(session) - sum(session.rows.filter(isKept(session)), coveredAmount))

export const clampCount = (n: number): number => Math.min(SPLIT_MAX, Math.max(SPLIT_MIN, n))

export function stepLine(draft: SplitDraft, line: SplitLine, available: number, step: number): void {
  const chosen = draft.shares.get(line.id) ?? 0
  // Weighed items can't be divided.
  const next = line.soldByWeight ? (step > 0 ? available : 0) : roundQuantity(chosen + step)
  draft.shares.set(line.id, Math.min(available, Math.max(0, next)))
}

export const draftShares = ({ shares }: SplitDraft): LineShare[] =>
  [...shares].flatMap(([lineId, quantity]) => (quantity > 0 ? [{ lineId, quantity }] : []))

/** The price of the chosen dishes, limited to the amount that is left to split. */
export const draftAmount = (session: PaySession, lines: readonly SplitLine[], draft: SplitDraft): number =>
  Math.min(unassigned(session), partAmount({ lines }, draftShares(draft), takenShares(session)))

/** True if the payment uses the guest's own deposit, balance or account, which pays for nobody else. */
const usesOwnCredit = (session: PaySession, row: PayRow): boolean => !proofEligible(rowMethod(session, row))

/** The last guest's method, unless it is their own deposit, balance or account. */
function nextMethodId(session: PaySession): string {
  const row = activeRow(session)
  if (row && !usesOwnCredit(session, row)) return row.methodId
  return session.methods.find(proofEligible)?.id ?? row?.methodId ?? ''
}

/** Replaces open payments by equal ones. */
export function splitEvenly(session: PaySession, n: number): void {
  const methodId = nextMethodId(session)
  const amounts = splitEqual(unassigned(session), n)
  const kept = session.rows.filter(isKept(session))
  // A guest who paid more or less than their share changes what is left for the others.
  for (const row of kept) if (row.share !== null) row.share = coveredAmount(row)
  const replaced = session.rows.filter((row) => !kept.includes(row))
  session.rows = kept
  const shares = amounts.map((share, index) => {
    // Keeps the data of the replaced payment, such as its tip or card.
    const earlier = replaced[index]
    const ownMethodId = earlier && usesOwnCredit(session, earlier) ? earlier.methodId : methodId
    return Object.assign(addRow(session, ownMethodId), { share, notes: earlier?.notes ?? {} })
  })
  // Limited to what a gift card, a deposit or a balance holds.
  for (const row of shares) row.amount = proposedAmount(session, row)
  if (!addRest(session, methodId).amount) session.rows.pop()
  session.activeId = shares[0]?.id ?? 0
}

/** Adds a payment for one guest's dishes. If there is only one open payment, it is used. */
export function addPart(session: PaySession, lines: readonly SplitLine[], draft: SplitDraft): void {
  const share = draftAmount(session, lines, draft)
  const lineShares = draftShares(draft)
  const label = draft.label.trim().slice(0, MAX_LABEL)
  const methodId = nextMethodId(session)
  const part = { ...(label && { label }), lineShares }
  // Open equal shares are dropped: they would charge the same dishes again.
  const others = session.rows.filter((row) => row.share === null || isKept(session)(row))
  const [only, second] = others.filter((row) => !paysFirst(session, row))
  const unclaimed = only && !second && !isKept(session)(only) ? only : null
  const add = () => {
    session.rows = others
    const row = unclaimed ?? addRow(session, methodId)
    Object.assign(row, { share, part })
    session.activeId = row.id
    row.amount = proposedAmount(session, row)
  }
  if (unclaimed) {
    add()
    return
  }
  // The payment of the rest gets smaller.
  keepExactAmounts(session, add)
  // Limits open amounts that were entered before the split.
  for (const row of others) if (!isKept(session)(row)) row.amount = Math.min(row.amount, proposedAmount(session, row))
}

/** Recalculates open shares after the bill changed: by the new prices of their dishes, or in proportion. */
export function recalculateShares(session: PaySession, previousDue: number): void {
  const lines = owedLines(session)
  const shared = sum(session.rows, ({ share }) => share)
  const prepaid = sum(session.rows, (row) => (paysFirst(session, row) ? row.amount : 0))
  const owed = Math.max(0, payDue(session) - prepaid)
  const paidRows = session.rows.filter((row) => row.share !== null && isReceived(row))
  let remaining = Math.max(0, owed - sum(paidRows, coveredAmount))
  const earlier: LineShare[] = [...session.paidParts]
  for (const row of session.rows) {
    const { lineShares = [] } = row.part ?? {}
    if (lineShares.length && !isReceived(row)) {
      row.share = Math.min(remaining, partAmount({ lines }, lineShares, earlier))
      remaining -= row.share
    }
    earlier.push(...lineShares)
  }
  const equalRows = session.rows.filter((row) => row.share !== null && !row.part && !isReceived(row))
  const shares = equalRows.map((row) => row.share ?? 0)
  const due =
    shared < previousDue - prepaid
      ? Math.min(remaining, prorate(owed, sum(shares, Number), previousDue - prepaid))
      : remaining
  const parts = allocate(due, shares)
  for (const [index, row] of equalRows.entries()) row.share = parts[index] ?? 0
}
