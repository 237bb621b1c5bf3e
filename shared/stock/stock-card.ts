import { sum } from '../core/money.ts'
import { rowById, rowsBetween, rowsWithSince } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity, valueById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { periodOf } from './period.ts'
import type { StockMovement } from './rows.ts'
import { keptSlots, type SlotFilter } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** The movements of a slot, an item or a store over a period, with what it held at both ends. */

interface StockCardFilter extends SlotFilter {
  from?: string | null
  to?: string | null
  /** Kinds of movement, as a list or with commas between them. */
  types?: readonly string[] | string | null
  /** The id of an adjustment reason, or words of the reason or of the paper that moved the goods. */
  reason?: string | null
  /** Where nobody gave a reason, these kinds of movement are what was looked for too, on papers of that number. */
  reasonTypes?: string | null
  reasonPaper?: string | null
  timeZone?: string | null
  limit?: number | string | null
  offset?: number | string | null
}

/** A movement with the name of its paper, for a device that may not hold that. */
export type NamedMovement = StockMovement & { paper?: string }

const PAGE = 100
const MAX_PAGE = 500

function kindsOf(types: StockCardFilter['types']): readonly string[] {
  const kinds = typeof types === 'string' ? types.split(',') : (types ?? [])
  return kinds.map((kind) => kind.trim()).filter(Boolean)
}

/** The whole part of a number that may have come as text; 0 for anything else. */
const whole = (value: unknown) => Math.trunc(Number(value)) || 0

function pageOf({ limit, offset }: StockCardFilter): { limit: number; offset: number } {
  return { limit: Math.min(MAX_PAGE, Math.max(1, whole(limit) || PAGE)), offset: Math.max(0, whole(offset)) }
}

/** What people know the receipt or the paper of a movement by, where it has a name. */
export function paperNumber(
  state: Pick<State, 'sales' | 'documents' | 'history'>,
  refId: string,
): string | null | undefined {
  const { sales, documents, history } = state
  const receipt = rowById(sales, refId)
  if (receipt && 'number' in receipt) return receipt.number
  // A refund has no number of its own: people hold the receipt that it gives back.
  if (receipt && 'originalSaleId' in receipt) return paperNumber(state, receipt.originalSaleId)
  return valueById(history?.numbers, refId) ?? rowById(documents, refId)?.reference
}

function reasonReader(state: State, { reason, reasonTypes, reasonPaper }: StockCardFilter) {
  const words = reason?.trim().toLowerCase() ?? ''
  const kinds = kindsOf(reasonTypes)
  const paper = reasonPaper?.toLowerCase() ?? ''
  return (row: StockMovement): boolean => {
    if (!words || row.reasonId === reason || row.reason.toLowerCase().includes(words)) return true
    // What staff took off the shelf reads as they said why.
    const report = row.type === 'staff_stock_op' ? rowById(state.staffDocuments, row.refId) : undefined
    if (report?.type === 'stock_op' && report.data.reason.toLowerCase().includes(words)) return true
    const number = (paperNumber(state, row.refId) || row.refId).toLowerCase()
    if (number.includes(words)) return true
    return kinds.includes(row.type) && row.reason.includes(row.refId) && number.includes(paper)
  }
}

export function stockCard(
  state: State,
  filter: StockCardFilter = {},
  { unbounded = false }: { unbounded?: boolean } = {},
) {
  const { storeId, itemId, variantId } = filter
  const period = periodOf(filter.from, filter.to, filter.timeZone || shopTimeZone(state))
  // What both ends held is counted back from today, so that older movements say nothing.
  const since = previousDayInUtc(period.from)
  const ledger = itemId
    ? rowsWithSince(state.stockMovements, 'itemId', itemId, ['at', since])
    : rowsBetween(state.stockMovements, 'at', since)
  const moved = ledger
    .filter((row) => (!storeId || row.storeId === storeId) && (!variantId || row.variantId === variantId))
    .map((row) => ({ row, at: parseInstant(row.at) }))

  // Counted back from what is there now, so that both ends hold whatever the kinds and reasons asked for.
  const now = sum(keptSlots(state, filter), (slot) => slot.quantity)
  const before = (isLater: (at: number) => boolean) =>
    roundQuantity(now - sum(moved, ({ row, at }) => (isLater(at) ? row.quantity : 0)))

  const kinds = kindsOf(filter.types)
  const asked = reasonReader(state, filter)
  const matching = moved
    .filter(({ row, at }) => {
      if (at < period.from || at > period.to || (kinds.length && !kinds.includes(row.type))) return false
      return asked(row)
    })
    .sort((a, b) => a.at - b.at)
    .map(({ row }) => row)
  const worth = (sign: number) =>
    Math.round(sum(matching, (row) => (row.quantity * sign > 0 ? sign * (row.value ?? 0) : 0))) || 0
  const { limit, offset } = unbounded ? { limit: matching.length, offset: 0 } : pageOf(filter)
  return {
    rows: matching.slice(offset, offset + limit),
    total: matching.length,
    offset,
    limit,
    opening: before((at) => at >= period.from),
    closing: before((at) => at > period.to),
    inValue: worth(1),
    outValue: worth(-1),
  }
}

export type StockCard = ReturnType<typeof stockCard>

type CsvCell = (row: StockMovement, state: State) => string | number

const CSV_COLUMNS: ReadonlyArray<readonly [title: string, cell: CsvCell]> = [
  ['Date', (row) => row.at],
  ['Type', (row) => row.type],
  ['Item', (row) => row.itemName || row.itemId],
  ['Variant', (row, { items }) => variantLabel(findById(items, row.itemId), row.variantId) || (row.variantId ?? '')],
  ['Store', (row) => row.storeId],
  ['Reference', (row) => row.refId],
  ['Actor', (row) => row.actor],
  ['In', (row) => (row.quantity > 0 ? row.quantity : '')],
  ['Out', (row) => (row.quantity < 0 ? -row.quantity : '')],
  ['Balance', (row) => row.after],
  ['Unit cost', (row) => row.unitCost ?? ''],
  ['Value', (row) => row.value ?? ''],
  ['Average cost after', (row) => row.costAfter ?? ''],
  ['Estimated', (row) => (row.costSource && row.costSource !== 'average' ? 'yes' : '')],
  ['Reason', (row) => row.reason],
]

export const STOCK_CARD_CSV_HEADER = CSV_COLUMNS.map(([title]) => title)

export const stockCardCsvRows = (state: State, card: StockCard): Array<Array<string | number>> =>
  card.rows.map((row) => CSV_COLUMNS.map(([, cell]) => cell(row, state)))
