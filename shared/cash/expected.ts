import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { Came } from '../payments/rows.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { tipCash, tipMethodAmount } from '../sale/tip-movements.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import type { TicketPayment } from '../tickets/rows.ts'
import { pieceCash, pieceMethodAmount } from '../value/pieces.ts'
import type { CashMovement, Shift } from './rows.ts'

/** What a drawer and each terminal's slip should show, from what was recorded in the shift. */

const signed = (given: boolean, amount: number) => (given ? -amount : amount)
type Money = { type: string; amount: number; surcharge?: number; rounding?: number; tip?: number }
const cashIn = (row: Pick<Money, 'amount' | 'rounding'>) => row.amount + (row.rounding ?? 0)
/** Money of a rounded cash sale that goes back by transfer brings its rounding along. */
const slipOf = (row: Money) => row.amount + (row.surcharge ?? 0) + (row.type === 'cash' ? 0 : (row.rounding ?? 0))

/** Money of the shift's receipts. A part held on a ticket was counted when it was paid. */
function receipts(
  state: State,
  shift: Shift,
  counts: (row: PaymentRow) => boolean,
  value: (row: PaymentRow) => number,
) {
  return sum(rowsWith(state.sales, 'shiftId', shift.id), (sale) => {
    const rows = effectivePayments(state, sale).filter((row) => counts(row) && !heldPart(row))
    return signed(sale.type === 'REFUND', sum(rows, value))
  })
}

/** Shares of tickets that were paid or given back in the shift, each with its tip. */
function ticketMoney(
  state: State,
  shift: Shift,
  counts: (part: TicketPayment) => boolean,
  value: (row: Money) => number,
) {
  const parts = rowsWith(state.ticketPayments, 'shiftId', shift.id).filter(counts)
  return sum(parts, (part) => signed(part.kind === 'refund', value(part) + (part.tip ?? 0)))
}

/** From when on a shift has receipts. */
export const beganAt = ({ openedAt, soldFrom = openedAt }: Shift): string => soldFrom

/** Whether every receipt of the shift is here: a till keeps those of the last days, and a shift may be older. */
export function holdsShift({ history }: State, shift: Shift): boolean {
  if (!history?.partial) return true
  return beganAt(shift) >= String(history.from ?? '') || history.wholeShifts?.includes(shift.id) === true
}

export const cashAmong = ({ paymentMethods }: State, came: readonly Came[]): number =>
  sum(came, ({ methodId, amount }) => (findById(paymentMethods, methodId)?.type === 'cash' ? amount : 0))

/**
 * What goes back of money without a receipt, all told: with the cash that its refused sale had handed out, and never less than is said
 * to have come. So nobody can have a drawer or a terminal expect other sums than a manager reads.
 */
export function allGivenBack(state: State, { amount, came = [] }: Pick<CashMovement, 'amount' | 'came'>): number {
  return Math.max(
    amount - cashAmong(state, came),
    sum(came, (row) => Math.max(0, row.amount)),
  )
}

/** Cash of refused sales that its guests got back, perhaps out of another drawer, before this one was counted. */
export function cashCameBack(state: State, { id, closedAt }: Shift): number {
  const back = rowsWith(state.cashMovements, 'cameIn', id).filter(({ at }) => !closedAt || at <= closedAt)
  const came = back.flatMap((row) => row.came ?? [])
  return cashAmong(state, came)
}

/** The cash that the drawer should hold now. */
export function shiftExpected(state: State, shift: Shift): number {
  const sales = receipts(state, shift, (row) => row.type === 'cash', cashIn)
  const parts = ticketMoney(state, shift, (part) => part.type === 'cash', cashIn)
  const moves = rowsWith(state.cashMovements, 'shiftId', shift.id)
  const movements = sum(moves, ({ type, amount }) => signed(type === 'out', amount))
  const others = cashCameBack(state, shift) + pieceCash(state, shift.id) + tipCash(state, shift.id)
  const expected = shift.startingCash + sales + parts + movements + others
  return runHooks('shift.expected', state, expected, { storeId: shift.storeId, shift })
}

/** What the slip of one payment method should show now, fees included. */
export function shiftMethodExpected(state: State, shift: Shift, methodId: string): number {
  const sales = receipts(state, shift, (row) => row.methodId === methodId, slipOf)
  const parts = ticketMoney(state, shift, (part) => part.methodId === methodId, slipOf)
  // Card money that went back in cash: the terminal's slip still shows it.
  const wentBack = rowsWith(state.cashMovements, 'cameIn', shift.id)
    .flatMap(({ came = [] }) => came)
    .filter((row) => row.methodId === methodId)
  return (
    sales +
    parts +
    sum(wentBack, (row) => row.amount) +
    pieceMethodAmount(state, shift.id, methodId) +
    tipMethodAmount(state, shift.id, methodId)
  )
}
