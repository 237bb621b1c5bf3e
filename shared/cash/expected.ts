import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { MethodAmount } from '../payments/rows.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { tipCash, tipMethodAmount } from '../sale/tip-movements.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import type { TicketPayment } from '../tickets/rows.ts'
import { pieceCash, pieceMethodAmount } from '../value/pieces.ts'
import type { CashMovement, Shift } from './rows.ts'

/** Expected cash in the drawer, and expected totals on the terminals' slips, from the records of a shift. */

const signed = (isOutgoing: boolean, amount: number) => (isOutgoing ? -amount : amount)
type MoneyRow = { type: string; amount: number; surcharge?: number; rounding?: number; tip?: number }
const cashAmount = (row: Pick<MoneyRow, 'amount' | 'rounding'>) => row.amount + (row.rounding ?? 0)
/** If a rounded cash sale is refunded by transfer, the rounding is refunded too. */
const slipAmount = (row: MoneyRow) =>
  row.amount + (row.surcharge ?? 0) + (row.type === 'cash' ? 0 : (row.rounding ?? 0))

/** Money of the shift's receipts, without shares: those were counted when they were paid. */
function receiptMoney(
  state: State,
  shift: Shift,
  isCounted: (row: PaymentRow) => boolean,
  amountOf: (row: PaymentRow) => number,
) {
  return sum(rowsWith(state.sales, 'shiftId', shift.id), (sale) => {
    const rows = effectivePayments(state, sale).filter((row) => isCounted(row) && !heldPart(row))
    return signed(sale.type === 'REFUND', sum(rows, amountOf))
  })
}

/** Shares of tickets that were paid or returned in the shift, with their tips. */
function ticketMoney(
  state: State,
  shift: Shift,
  isCounted: (part: TicketPayment) => boolean,
  amountOf: (row: MoneyRow) => number,
) {
  const parts = rowsWith(state.ticketPayments, 'shiftId', shift.id).filter(isCounted)
  return sum(parts, (part) => signed(part.kind === 'refund', amountOf(part) + (part.tip ?? 0)))
}

/** No receipt of the shift is older. Usually the time at which the shift was opened. */
export const firstReceiptAt = ({ openedAt, soldFrom = openedAt }: Shift): string => soldFrom

/**
 * True if this till holds all receipts of the shift. It keeps those of the last days, and a shift may have begun
 * earlier.
 */
export function hasAllReceipts({ history }: State, shift: Shift): boolean {
  if (!history?.partial) return true
  return firstReceiptAt(shift) >= String(history.from ?? '') || history.wholeShifts?.includes(shift.id) === true
}

export const sumCash = ({ paymentMethods }: State, came: readonly MethodAmount[]): number =>
  sum(came, ({ methodId, amount }) => (findById(paymentMethods, methodId)?.type === 'cash' ? amount : 0))

/**
 * The refund for money without a receipt, including cash that its refused sale had handed out. It is never less than
 * the payments in `came`: drawers and terminals expect those, and a manager must have seen as much.
 */
export function totalGivenBack(state: State, { amount, came = [] }: Pick<CashMovement, 'amount' | 'came'>): number {
  return Math.max(
    amount - sumCash(state, came),
    sum(came, (row) => Math.max(0, row.amount)),
  )
}

/**
 * Cash that this shift received for refused sales, if it was given back before the drawer was counted, perhaps from
 * another drawer. No receipt shows it.
 */
export function refusedSalesCash(state: State, { id, closedAt }: Shift): number {
  const refunds = rowsWith(state.cashMovements, 'cameIn', id).filter(({ at }) => !closedAt || at <= closedAt)
  const came = refunds.flatMap((row) => row.came ?? [])
  return sumCash(state, came)
}

/** Cash that should be in the drawer. */
export function shiftExpected(state: State, shift: Shift): number {
  const sales = receiptMoney(state, shift, (row) => row.type === 'cash', cashAmount)
  const parts = ticketMoney(state, shift, (part) => part.type === 'cash', cashAmount)
  const moves = rowsWith(state.cashMovements, 'shiftId', shift.id)
  const movements = sum(moves, ({ type, amount }) => signed(type === 'out', amount))
  const otherCash = refusedSalesCash(state, shift) + pieceCash(state, shift.id) + tipCash(state, shift.id)
  const expected = shift.startingCash + sales + parts + movements + otherCash
  return runHooks('shift.expected', state, expected, { storeId: shift.storeId, shift })
}

/** Expected total on the slip of a payment method, with fees. */
export function shiftMethodExpected(state: State, shift: Shift, methodId: string): number {
  const sales = receiptMoney(state, shift, (row) => row.methodId === methodId, slipAmount)
  const parts = ticketMoney(state, shift, (part) => part.methodId === methodId, slipAmount)
  // Card payments of refused sales that were given back in cash are still on the terminal's slip.
  const refusedPayments = rowsWith(state.cashMovements, 'cameIn', shift.id)
    .flatMap(({ came = [] }) => came)
    .filter((row) => row.methodId === methodId)
  return (
    sales +
    parts +
    sum(refusedPayments, (row) => row.amount) +
    pieceMethodAmount(state, shift.id, methodId) +
    tipMethodAmount(state, shift.id, methodId)
  )
}
