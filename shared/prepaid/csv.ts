import { toCSV } from '../core/csv.ts'
import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import type { State } from '../state/model.ts'
import { maskAccount, maskCards } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import { type LotMove, prepaidMoves } from './moves.ts'
import { lotRow } from './report.ts'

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

/** Rows without the header. Card codes are masked, since on a till the id of a lot may contain an old one. */
export const prepaidCsvRows = (state: State, options?: CsvOptions): Cell[][] => maskCards(csvRows(state, options))

export const prepaidCsv = (state: State, options: CsvOptions): string =>
  toCSV([[...(options.moves ? PREPAID_MOVES_CSV_HEADER : PREPAID_LOTS_CSV_HEADER)], ...prepaidCsvRows(state, options)])

function csvRows(state: State, options: CsvOptions = {}): Cell[][] {
  const { storeId = null, at = new Date().toISOString(), moves: wantsMoves = false, storeName = (id) => id } = options
  const isOfShop = (row: { storeId?: string | null }) => !storeId || row.storeId === storeId
  const shopName = (id: string | null) => (id ? storeName(id) : '')
  const moves = prepaidMoves(state)
  if (wantsMoves) {
    return moves.filter(isOfShop).map((move) => {
      const { lotId, type, account, kind, amount, units, ref } = move
      return [move.at, lotId, type, maskAccount(account), shopName(move.storeId), kind, amount, units ?? '', ref]
    })
  }
  const byLot = groupBy(moves, ({ lotId }) => lotId)
  return prepaidLots(state, { at })
    .filter(isOfShop)
    .map((lot): Cell[] => {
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
