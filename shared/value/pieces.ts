import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { settlementRefundsInShift, settlementsInShift } from './ledger.ts'
import type { ValueReceipt } from './rows.ts'

/** Effect of money outside sales on a drawer: 1 in, -1 out, 0 none. */

export const PIECE_TYPES = {
  SETTLEMENT: 1,
  DEPOSIT: 1,
  PREPAID_ISSUE: 1,
  GUARANTEE_IN: 1,
  DEPOSIT_REFUND: -1,
  SETTLEMENT_REFUND: -1,
  GUARANTEE_OUT: -1,
  PAYOUT: -1,
  CASH_OUT_VALUE: -1,
  ACCOUNT_POST: 0,
} as const satisfies Partial<Record<ValueReceipt['type'], -1 | 0 | 1>>

type DrawerType = keyof typeof PIECE_TYPES

interface DrawerPiece {
  type: DrawerType
  amount: number
  shiftId?: string | null
  payments?: ReadonlyArray<Pick<PaymentRow, 'methodId' | 'name' | 'type' | 'amount' | 'surcharge'>>
}

const countsInDrawer = (row: ValueReceipt): row is ValueReceipt & DrawerPiece => Object.hasOwn(PIECE_TYPES, row.type)

const SETTLEMENT_TYPES: ReadonlyArray<ValueReceipt['type']> = ['SETTLEMENT', 'SETTLEMENT_REFUND']

const piecesBesideSettlements = (state: State, shiftId: string): DrawerPiece[] =>
  rowsWith(state.valueReceipts, 'shiftId', shiftId).filter(
    (row): row is ValueReceipt & DrawerPiece => !SETTLEMENT_TYPES.includes(row.type) && countsInDrawer(row),
  )

/** Copied settlements count once. */
const piecesInShift = (state: State, shiftId: string): DrawerPiece[] => [
  ...settlementsInShift(state, shiftId).map((row) => ({ ...row, type: 'SETTLEMENT' as const })),
  ...settlementRefundsInShift(state, shiftId),
  ...piecesBesideSettlements(state, shiftId),
]

const cashAmount = ({ type, payments = [] }: DrawerPiece) =>
  PIECE_TYPES[type] * sum(payments, (row) => (row.type === 'cash' ? row.amount : 0))

/** Cash received less cash paid out. */
export const pieceCash = (state: State, shiftId: string): number => sum(piecesInShift(state, shiftId), cashAmount)

/** Amount that money outside sales adds to the slip of a payment method, with fees. */
export function pieceMethodAmount(state: State, shiftId: string, methodId: string): number {
  const ofMethod = (row: Pick<PaymentRow, 'methodId' | 'amount' | 'surcharge'>) =>
    row.methodId === methodId ? row.amount + (row.surcharge ?? 0) : 0
  return sum(piecesInShift(state, shiftId), ({ type, payments = [] }) => PIECE_TYPES[type] * sum(payments, ofMethod))
}

/** Money received by one method, negative if more was paid out. */
interface OutsideMethod {
  methodId: string
  name: string
  amount: number
  surcharge: number
}

/** Money that a shift received or paid out beside its sales, by method. Settlements are reported separately. */
export function outsideMethods(state: State, shift: { id: string }): OutsideMethod[] {
  const methods = new Map<string, OutsideMethod>()
  for (const { type, payments = [] } of piecesBesideSettlements(state, shift.id)) {
    for (const { methodId, name, amount, surcharge = 0 } of payments) {
      const sign = PIECE_TYPES[type]
      const previous = methods.get(methodId) ?? { methodId, name: name || methodId, amount: 0, surcharge: 0 }
      const next = { amount: previous.amount + sign * amount, surcharge: previous.surcharge + sign * surcharge }
      methods.set(methodId, { ...previous, ...next })
    }
  }
  return [...methods.values()].filter(({ amount, surcharge }) => amount !== 0 || surcharge !== 0)
}

interface OutsideRevenue {
  cash: number
  types: Partial<Record<DrawerType, { count: number; amount: number }>>
}

/**
 * Money that a shift received or paid out beside its sales, by type, for its report. Null if there was none.
 * Settlements are listed separately there.
 */
export function outsideRevenue(state: State, shift: { id: string }): OutsideRevenue | null {
  const pieces = piecesBesideSettlements(state, shift.id)
  if (!pieces.length) return null
  const types: OutsideRevenue['types'] = {}
  for (const { type, amount } of pieces) {
    const { count, amount: previous } = types[type] ?? { count: 0, amount: 0 }
    types[type] = { count: count + 1, amount: previous + amount }
  }
  return { cash: sum(pieces, cashAmount), types }
}
