import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { settledInShift, unsettledInShift } from './ledger.ts'
import type { ValueReceipt } from './rows.ts'

/** What money and value outside the sales do to a drawer: taken in, given out, or neither. */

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

const SETTLED: ReadonlyArray<ValueReceipt['type']> = ['SETTLEMENT', 'SETTLEMENT_REFUND']

const beside = (state: State, shiftId: string): DrawerPiece[] =>
  rowsWith(state.valueReceipts, 'shiftId', shiftId).filter(
    (row): row is ValueReceipt & DrawerPiece => !SETTLED.includes(row.type) && countsInDrawer(row),
  )

/** The pieces of a shift; a settlement that was copied counts once. */
const piecesOf = (state: State, shiftId: string): DrawerPiece[] => [
  ...settledInShift(state, shiftId).map((row) => ({ ...row, type: 'SETTLEMENT' as const })),
  ...unsettledInShift(state, shiftId),
  ...beside(state, shiftId),
]

const cashOf = ({ type, payments = [] }: DrawerPiece) =>
  PIECE_TYPES[type] * sum(payments, (row) => (row.type === 'cash' ? row.amount : 0))

/** The cash that they put into the drawer of a shift, less what they took out of it. */
export const pieceCash = (state: State, shiftId: string): number => sum(piecesOf(state, shiftId), cashOf)

/** What they add to the slip of one payment method, fees included. */
export function pieceMethodAmount(state: State, shiftId: string, methodId: string): number {
  const ofMethod = (row: Pick<PaymentRow, 'methodId' | 'amount' | 'surcharge'>) =>
    row.methodId === methodId ? row.amount + (row.surcharge ?? 0) : 0
  return sum(piecesOf(state, shiftId), ({ type, payments = [] }) => PIECE_TYPES[type] * sum(payments, ofMethod))
}

/** What came in and went out by one method, less than nothing where more went out. */
interface OutsideMethod {
  methodId: string
  name: string
  amount: number
  surcharge: number
}

/** The same money by the ways in which it came and went. */
export function outsideMethods(state: State, shift: { id: string }): OutsideMethod[] {
  const methods = new Map<string, OutsideMethod>()
  for (const { type, payments = [] } of beside(state, shift.id)) {
    for (const { methodId, name, amount, surcharge = 0 } of payments) {
      const sign = PIECE_TYPES[type]
      const before = methods.get(methodId) ?? { methodId, name: name || methodId, amount: 0, surcharge: 0 }
      const now = { amount: before.amount + sign * amount, surcharge: before.surcharge + sign * surcharge }
      methods.set(methodId, { ...before, ...now })
    }
  }
  return [...methods.values()].filter(({ amount, surcharge }) => amount !== 0 || surcharge !== 0)
}

interface OutsideRevenue {
  cash: number
  types: Partial<Record<DrawerType, { count: number; amount: number }>>
}

/** What the report of a shift tells of them; it lists settlements apart. */
export function outsideRevenue(state: State, shift: { id: string }): OutsideRevenue | null {
  const pieces = beside(state, shift.id)
  if (!pieces.length) return null
  const types: OutsideRevenue['types'] = {}
  for (const { type, amount } of pieces) {
    const { count, amount: before } = types[type] ?? { count: 0, amount: 0 }
    types[type] = { count: count + 1, amount: before + amount }
  }
  return { cash: sum(pieces, cashOf), types }
}
