/*
 * Rebuilds the history of prepaid value as one list of signed moves in order of time. Issues come
 * from the lots, uses, returns and refunds from the sales that touch value, and corrections and
 * expiry from the value receipts. prepaidMoveSteps passes them all through one inner function,
 * which finds the lot of a move and adds its account and type. A move whose lot isn't in the given
 * list is dropped, so a caller that filters by shop must do it afterwards.
 */
import { compareStrings } from '../core/groups.ts'
import { eachWhere, rowsWith } from '../core/row-index.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { lotKind, type PrepaidKind } from '../value/lots.ts'
import type { PrepaidAdjustment, PrepaidExpiry, PrepaidLot } from '../value/rows.ts'
import { hasValue } from '../value/value-index.ts'

/** A change of a lot's value. All of them are the history of prepaid value. */
export interface LotMove {
  lotId: string
  kind: 'issue' | 'use' | 'return' | 'refund' | 'adjust' | 'expire' | 'residual'
  /**
   * The change of the lot, so what leaves it is negative. A correction can have either sign.
   */
  amount: number
  /** `paid` is the price of an issue, and `money` what a refund gave back. */
  paid?: number
  money?: number
  /**
   * Null if the move has no uses to count, as with a plain balance.
   */
  units: number | null
  storeId: string | null
  at: string
  /** The receipt or the row that caused it. */
  ref: string
  reason?: string
  customerId?: string
  account: string
  type: PrepaidKind
}

type Move = Omit<LotMove, 'account' | 'type'>

function issueMove({ lotId, amount, at, ...lot }: PrepaidLot): Move {
  // A lot without `paid` cost its face value. A balance of 100000 sold for 90000 has both figures.
  // Without a sale, the lot itself is the reference.
  const { paid = amount, units = null, storeId = null, saleId: ref = lotId } = lot
  return { lotId, kind: 'issue', amount, paid, units, storeId, at, ref }
}

/**
 * Turns 2 into -2, and undefined into null rather than NaN.
 */
const negated = (units: number | undefined) => (units === undefined ? null : -units)

function movesOfReceipt(state: State, row: ReceiptRow): Move[] {
  const { id: ref, at, storeId, customerId } = row
  const source = { storeId, at, ref }
  const isSale = row.type === 'SALE'
  const usedLots = effectivePayments(state, row).flatMap(({ type, lots }) => (type === 'prepaid' ? (lots ?? []) : []))
  const moves = usedLots.map(({ lotId, amount, units }): Move => {
    // A sale takes from the lots that paid for it, and a refund puts the same kind of amounts
    // back.
    const change = isSale
      ? ({ kind: 'use', amount: -amount, units: negated(units) } as const)
      : ({ kind: 'return', amount, units: units ?? null } as const)
    return { lotId, ...change, ...source, ...(customerId && { customerId }) }
  })
  if (isSale) return moves
  // The lot loses its face value, while the customer gets the price of it: 50000 left of a balance
  // of 100000 that cost 90000 goes for 45000.
  const refundMoves = (row.valueLines ?? []).map(({ lotId, lotAmount, amount: money, units }): Move => {
    return { lotId, kind: 'refund', amount: -lotAmount, money, units: negated(units), ...source }
  })
  return [...moves, ...refundMoves]
}

function pieceMoves(state: State): Move[] {
  const adjustmentMoves = (row: PrepaidAdjustment): Move[] => {
    const { lotId, amount, units = null, at, id: ref, reason } = row
    return [{ lotId, kind: 'adjust', amount, units, storeId: null, at, ref, reason }]
  }
  const expiryMoves = ({ lots, at, id: ref }: PrepaidExpiry): Move[] =>
    lots.map(({ lotId, amount, units, residual }) => {
      const kind = residual ? 'residual' : 'expire'
      return { lotId, kind, amount: -amount, units: negated(units), storeId: null, at, ref }
    })
  const rowsOfType = <Row>(type: string) => rowsWith(state.valueReceipts, 'type', type) as Row[]
  return [
    ...rowsOfType<PrepaidAdjustment>('PREPAID_ADJUST').flatMap(adjustmentMoves),
    ...rowsOfType<PrepaidExpiry>('PREPAID_EXPIRE').flatMap(expiryMoves),
  ]
}

/** Yields after each lot and each receipt. `allLots` are those of all shops. */
export function* prepaidMoveSteps(state: State, allLots: readonly PrepaidLot[]): Generator<void, LotMove[]> {
  const lots = new Map(allLots.map((lot) => [lot.lotId, lot]))
  const moves: LotMove[] = []
  function add(move: Move): void {
    const lot = lots.get(move.lotId)
    if (!lot) return
    // Corrections and expiry name no shop, and count for the shop of their lot.
    moves.push({ ...move, storeId: move.storeId ?? lot.storeId ?? null, account: lot.account, type: lotKind(lot) })
  }
  for (const lot of allLots) {
    add(issueMove(lot))
    yield
  }
  for (const row of eachWhere(state.sales, hasValue, Boolean)) {
    movesOfReceipt(state, row).forEach(add)
    yield
  }
  pieceMoves(state).forEach(add)
  // The sort is stable, so moves that compare as equal stay in the order in which they were added:
  // issues, then receipts, then corrections and expiry.
  return moves.sort((a, b) => compareStrings(a.at, b.at))
}
