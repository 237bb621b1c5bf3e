import { groupBy } from '../core/groups.ts'
import { allocate, sum, sumsBy } from '../core/money.ts'
import { rowsBetween, rowsWith } from '../core/row-index.ts'
import { heldPart } from '../receipts/held-parts.ts'
import type { ReceiptRow, TipRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { hasPooledTips } from './payment-tips.ts'

/** All tip figures come from one list of signed movements: tips of sales, later tips and refunds. */

interface TipMovement extends Omit<TipRow, 'number' | 'actor' | 'deviceId'> {
  kind: 'sale' | 'later' | 'refund'
  number: string | null
  actor?: string
  /** The tip came with a share of the ticket, and counts in the shift that took it. */
  held?: true
}

interface TipScope {
  storeId?: string | null
  shiftId?: string | null
  from?: string | null
  to?: string | null
}

/** The reason of a cash movement that pays tips out to the staff. */
export const TIP_PAYOUT_REASON = 'cash_out-tip-payout'

function isInScope(row: { storeId: string; at: string }, scope: TipScope): boolean {
  return (
    (!scope.storeId || row.storeId === scope.storeId) &&
    (!scope.from || row.at >= scope.from) &&
    (!scope.to || row.at < scope.to)
  )
}

/** One movement for each payment with a tip. The members' shares are spread over them. */
function receiptTips(receipt: ReceiptRow): TipMovement[] {
  const refund = receipt.type === 'REFUND'
  const sign = refund ? -1 : 1
  const rows = receipt.payments.filter((row) => row.tip)
  const weights = rows.map((row) => row.tip ?? 0)
  const shares = (receipt.tipStaff ?? []).map(({ staffId, amount }) => ({ staffId, parts: allocate(amount, weights) }))
  return rows.map((row, index) => ({
    kind: refund ? 'refund' : 'sale',
    id: receipt.id,
    saleId: refund ? receipt.originalSaleId : receipt.id,
    number: (!refund && receipt.number) || null,
    storeId: receipt.storeId,
    shiftId: receipt.shiftId ?? null,
    methodId: row.methodId,
    name: row.name || row.methodId,
    type: row.type,
    amount: sign * (row.tip ?? 0),
    staff: shares
      .map(({ staffId, parts }) => ({ staffId, amount: sign * (parts[index] ?? 0) }))
      .filter((share) => share.amount !== 0),
    ...(heldPart(row) && { held: true as const }),
    at: receipt.at,
  }))
}

function laterTipMovement(row: TipRow): TipMovement {
  return {
    kind: 'later',
    id: row.id,
    saleId: row.saleId,
    number: row.number ?? null,
    storeId: row.storeId,
    shiftId: row.shiftId,
    methodId: row.methodId,
    name: row.name || row.methodId,
    type: row.type,
    amount: row.amount,
    staff: row.staff,
    ...(row.note !== undefined && { note: row.note }),
    actor: row.actor,
    at: row.at,
  }
}

/** All tips and their refunds in a shift, or in a store and period. */
export function tipRows(state: State, scope: TipScope = {}): TipMovement[] {
  const { shiftId, from, to } = scope
  const receipts = shiftId
    ? rowsWith(state.sales, 'shiftId', shiftId)
    : rowsBetween(state.sales, 'at', from ?? '', to ?? undefined)
  const laterTips = shiftId ? rowsWith(state.tips, 'shiftId', shiftId) : (state.tips ?? [])
  const isCounted = (row: { storeId: string; at: string }) => isInScope(row, scope)
  return tipMovements(receipts.filter(isCounted), laterTips.filter(isCounted))
}

export function tipMovements(receipts: readonly ReceiptRow[], laterTips: readonly TipRow[]): TipMovement[] {
  return [...receipts.filter((receipt) => receipt.tip).flatMap(receiptTips), ...laterTips.map(laterTipMovement)]
}

export function tipSummary(state: Pick<State, 'stores'>, movements: readonly TipMovement[]) {
  const total = (rows: readonly TipMovement[]) => sum(rows, ({ amount }) => amount)
  const methods = Array.from(groupBy(movements, ({ methodId }) => methodId).values(), (rows) => {
    const { methodId, name, type } = rows[0]
    return { methodId, name, type, amount: total(rows) }
  })
  const shares = movements.flatMap(({ staff, storeId }) => (hasPooledTips(state, storeId) ? [] : staff))
  const members = sumsBy(shares, ({ staffId, amount }) => [staffId, amount])
  return {
    total: total(movements),
    count: movements.filter((movement) => movement.amount > 0).length,
    byMethod: methods.filter((method) => method.amount !== 0),
    byStaff: [...members].flatMap(([staffId, amount]) => (amount ? { staffId, amount } : [])),
  }
}

export type TipSummary = ReturnType<typeof tipSummary>

const cashTotal = (movements: readonly TipMovement[]) =>
  sum(movements, (movement) => (movement.type === 'cash' ? movement.amount : 0))

/** Tips that were paid out to the staff from the drawer of a shift. */
export function tipPaidOut(state: State, shiftId: string): number {
  const payouts = state.cashMovements.filter(
    (row) => row.shiftId === shiftId && row.type === 'out' && row.reasonId === TIP_PAYOUT_REASON,
  )
  return sum(payouts, (row) => row.amount)
}

/** Figures for the report of a shift. Null if it had no tips and no payout. */
export function shiftTips(state: State, shiftId: string) {
  const movements = tipRows(state, { shiftId })
  const paidOut = tipPaidOut(state, shiftId)
  if (!movements.length && !paidOut) return null
  const cash = cashTotal(movements)
  return { ...tipSummary(state, movements), cash, paidOut, cashLeft: cash - paidOut }
}

/** Cash tips of a shift, before payouts. */
export function tipCash(state: State, shiftId: string): number {
  return cashTotal(tipRows(state, { shiftId }))
}

/**
 * Sums the tips of a shift that were paid by this method. Tips that came with a share of a ticket count with that share
 * instead.
 */
export function tipMethodAmount(state: State, shiftId: string, methodId: string): number {
  const slipTips = tipRows(state, { shiftId }).filter((row) => row.methodId === methodId && !row.held)
  return sum(slipTips, ({ amount }) => amount)
}
