/*
 * Exports prepaid lots, or their movements, as CSV text. `csvRowSteps` reads the lots and then the
 * moves made from them, and returns plain rows; `prepaidCsvSteps` masks each row and joins the
 * lines under the matching header. Both are generators, so a caller can spread a long export over
 * several turns, while `prepaidCsv` runs it in one go.
 */
import { csvLine, toCSV } from '../core/csv.ts'
import { groupBy } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import type { State } from '../state/model.ts'
import { maskAccount, maskCards } from '../value/cards.ts'
import { prepaidLotSteps } from '../value/lots.ts'
import { type LotMove, prepaidMoveSteps } from './moves.ts'
import { lotRow } from './report.ts'

/**
 * Cells are matched to headers by position alone, so a new column must go in the same place in
 * `csvRowSteps`.
 */
export const PREPAID_LOTS_CSV_HEADER = [
  ...['lot', 'type', 'account', 'store', 'issued_at', 'expires_at', 'paid', 'facial', 'units'],
  ...['consumed', 'expired', 'refunded', 'remaining', 'remaining_units', 'liability', 'status'],
] as const
export const PREPAID_MOVES_CSV_HEADER = [
  ...['at', 'lot', 'type', 'account', 'store', 'movement', 'amount', 'units', 'reference'],
] as const

interface CsvOptions {
  storeId?: string | null
  at?: string
  /** Exports the movements instead of the lots. */
  moves?: boolean
  storeName?: (storeId: string) => string
}
type Cell = string | number

/** Yields after each lot and each receipt that it reads. */
export function* prepaidCsvSteps(state: State, options: CsvOptions): Generator<void, string> {
  const lines = [toCSV([options.moves ? PREPAID_MOVES_CSV_HEADER : PREPAID_LOTS_CSV_HEADER])]
  for (const row of yield* csvRowSteps(state, options)) {
    yield
    // On a till, the id of a lot may contain an old code.
    lines.push(csvLine(maskCards(row)))
  }
  return lines.join('')
}

export const prepaidCsv = (state: State, options: CsvOptions) => runToEnd(prepaidCsvSteps(state, options))

function* csvRowSteps(state: State, options: CsvOptions): Generator<void, Cell[][]> {
  const { storeId = null, at = new Date().toISOString(), moves: wantsMoves = false, storeName = (id) => id } = options
  // Without a shop every row passes. With one, rows that have no shop are left out.
  const isOfShop = (row: { storeId?: string | null }) => !storeId || row.storeId === storeId
  const shopName = (id: string | null) => (id ? storeName(id) : '')
  const lots = yield* prepaidLotSteps(state, { at })
  const moves = yield* prepaidMoveSteps(state, lots)
  if (wantsMoves) {
    return moves.filter(isOfShop).map((move) => {
      const { lotId, type, account, kind, amount, units, ref } = move
      return [move.at, lotId, type, maskAccount(account), shopName(move.storeId), kind, amount, units ?? '', ref]
    })
  }
  // Groups the moves of all shops, so the totals of a lot don't depend on the shop filter.
  const byLot = groupBy(moves, ({ lotId }) => lotId)
  return lots.filter(isOfShop).map((lot): Cell[] => {
    // Moves are signed, so -30,000 and 10,000 add up to 20,000 taken. Without moves the negated
    // sum is -0, which `|| 0` turns into 0.
    const amountTaken = (...kinds: Array<LotMove['kind']>) =>
      -sum(byLot.get(lot.lotId) ?? [], (move) => (kinds.includes(move.kind) ? move.amount : 0)) || 0
    const row = lotRow(lot)
    return [
      ...[row.lotId, row.type, row.account, shopName(row.storeId), row.at, row.expiresAt ?? '', row.paid, row.facial],
      ...[row.units ?? '', amountTaken('use', 'return'), amountTaken('expire', 'residual'), amountTaken('refund')],
      ...[row.remaining, row.remainingUnits ?? '', row.liability, row.status],
    ]
  })
}
