import { rowsNaming } from '../core/row-index.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import { effectivePayments } from '../sale/records.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { LotCarry } from './rows.ts'

/** What a receipt did to the money and the uses that the shop holds: a sale takes them, a refund brings them back. */
export interface ValueMove {
  /** The deposit or the lot. */
  id: string
  amount: number
  units?: number
  /** The money given back for value that was sold. */
  paidBack?: number
}

/** What a payment takes from a deposit or from lots, or gives back to them. */
function paymentMoves({ type, amount, overdraft = 0, depositId, deposits, lots }: PaymentRow): ValueMove[] {
  if (type === 'deposit') {
    if (depositId) return [{ id: depositId, amount: amount - overdraft }]
    return (deposits ?? []).map((part) => ({ id: part.depositId, amount: part.amount }))
  }
  return type === 'prepaid' ? (lots ?? []).map(({ lotId, ...taken }) => ({ id: lotId, ...taken })) : []
}

const NONE: readonly string[] = []

/** The deposits and lots that a stored receipt names. Few do; a correction only ever takes some away. */
export function namedValue({ payments, ...row }: ReceiptRow): readonly string[] {
  const paid = payments?.some(({ type }) => type === 'deposit' || type === 'prepaid')
  const sold = row.type === 'REFUND' ? row.valueLines : undefined
  if (!paid && !sold) return NONE
  return [
    ...new Set([...payments.flatMap(paymentMoves).map(({ id }) => id), ...(sold ?? []).map(({ lotId }) => lotId)]),
  ]
}

/** Whether a receipt touches what the shop holds for others. */
export const movesValue = (row: ReceiptRow): boolean =>
  namedValue(row).length > 0 || row.payments?.some(({ newLot }) => newLot !== undefined) === true

/** The same, to find such receipts among those of years. */
export const hasValue = (row: ReceiptRow): true | null => movesValue(row) || null

export function valueMoves(state: Pick<State, 'paymentCorrections'>, row: ReceiptRow): ValueMove[] {
  const sign = row.type === 'SALE' ? -1 : 1
  const moves = effectivePayments(state as State, row)
    .flatMap(paymentMoves)
    .map(({ id, amount, units }) => ({
      id,
      amount: sign * amount,
      ...(units !== undefined && { units: sign * units }),
    }))
  if (row.type === 'SALE') return moves
  // Value that was sold and given back leaves its lot.
  const returned = (row.valueLines ?? []).map(({ lotId, lotAmount, amount, units }) => {
    return { id: lotId, amount: -lotAmount, paidBack: amount, ...(units !== undefined && { units: -units }) }
  })
  return [...moves, ...returned]
}

/** Adds what a receipt moved to the figure that stands for receipts that a device doesn't hold. */
export function carryMove(carry: LotCarry = {}, { amount, units }: LotCarry): LotCarry {
  const uses = (carry.units ?? 0) + (units ?? 0)
  return { ...carry, amount: (carry.amount ?? 0) + (amount ?? 0), ...((carry.units || units) && { units: uses }) }
}

/** What receipts did to one deposit or lot, those that this device doesn't hold included. */
export function movesOf(state: State, id: string): ValueMove[] {
  const carry = state.history?.prepaidCarry?.[id]
  const receipts = rowsNaming(state.sales, namedValue, id)
  const moves = receipts.flatMap((row) => valueMoves(state, row)).filter((move) => move.id === id)
  return carry ? [{ id, amount: carry.amount ?? 0, ...(carry.units && { units: carry.units }) }, ...moves] : moves
}
