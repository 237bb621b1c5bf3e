import { csvLine, toCSV } from '../core/csv.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { eachSince, eachWithSince, rowById } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { roundQuantity, valueById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { parsePeriod } from './period.ts'
import type { StockMovement } from './rows.ts'
import { type SlotFilter, trackedSlots } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** The movements of a slot, an item or a store over a period, with what it held at both ends. */

interface StockCardFilter extends SlotFilter {
  from?: string | null
  to?: string | null
  /** Kinds of movement, as a list or with commas between them. */
  types?: readonly string[] | string | null
  /** Id of an adjustment reason, or text from the reason or from the number of the movement's document. */
  reason?: string | null
  /** Movements without a reason also match by these types and this document number. */
  reasonTypes?: string | null
  reasonPaper?: string | null
  timeZone?: string | null
  limit?: number | string | null
  offset?: number | string | null
}

/** A movement with the number of its document, which the device may not have. */
export type NamedMovement = StockMovement & { paper?: string }

const DEFAULT_PAGE_SIZE = 100
const MAX_PAGE_SIZE = 500

function parseTypes(types: StockCardFilter['types']): readonly string[] {
  const kinds = typeof types === 'string' ? types.split(',') : (types ?? [])
  return kinds.map((kind) => kind.trim()).filter(Boolean)
}

/** Truncates a number, which may be sent as text; 0 for anything else. */
const parseWhole = (value: unknown) => Math.trunc(Number(value)) || 0

function parsePage({ limit, offset }: StockCardFilter): { limit: number; offset: number } {
  return {
    limit: Math.min(MAX_PAGE_SIZE, Math.max(1, parseWhole(limit) || DEFAULT_PAGE_SIZE)),
    offset: Math.max(0, parseWhole(offset)),
  }
}

/** Number of the receipt, or reference of the document, that moved the goods. */
export function documentNumber(
  state: Pick<State, 'sales' | 'documents' | 'history'>,
  refId: string,
): string | null | undefined {
  const { sales, documents, history } = state
  const receipt = rowById(sales, refId)
  if (receipt && 'number' in receipt) return receipt.number
  // Refunds have no number of their own: people have the receipt of the sale.
  if (receipt && 'originalSaleId' in receipt) return documentNumber(state, receipt.originalSaleId)
  return valueById(history?.numbers, refId) ?? rowById(documents, refId)?.reference
}

/** Returns a test for movements with the searched text in their reason, or in the number of their document. */
function reasonMatcher(state: State, { reason, reasonTypes, reasonPaper }: StockCardFilter) {
  const query = reason?.trim().toLowerCase() ?? ''
  const kinds = parseTypes(reasonTypes)
  const documentQuery = reasonPaper?.toLowerCase() ?? ''
  return (row: StockMovement): boolean => {
    if (!query || row.reasonId === reason || row.reason.toLowerCase().includes(query)) return true
    // Reports of staff have their reason in the document, not on the movement.
    const report = row.type === 'staff_stock_op' ? rowById(state.staffDocuments, row.refId) : undefined
    if (report?.type === 'stock_op' && report.data.reason.toLowerCase().includes(query)) return true
    const number = (documentNumber(state, row.refId) || row.refId).toLowerCase()
    if (number.includes(query)) return true
    return kinds.includes(row.type) && row.reason.includes(row.refId) && number.includes(documentQuery)
  }
}

/** Collects the first entries by time. Later ones are dropped on the way, since there may be millions. */
function collectFirst<Entry>(count: number) {
  let timed: Array<{ at: number; entry: Entry }> = []
  const cut = () => {
    timed = timed.sort((a, b) => a.at - b.at).slice(0, count)
  }
  return {
    add(at: number, entry: Entry): void {
      timed.push({ at, entry })
      if (timed.length >= 2 * count + MAX_PAGE_SIZE) cut()
    },
    get() {
      cut()
      return timed.map(({ entry }) => entry)
    },
  }
}

/** Yields after each movement that it reads. `toEntry` makes what is kept of each one on the page. */
function* cardSteps<Entry>(
  state: State,
  filter: StockCardFilter,
  { limit, offset }: ReturnType<typeof parsePage>,
  toEntry: (row: StockMovement) => Entry,
) {
  const { storeId, itemId, variantId } = filter
  const period = parsePeriod(filter.from, filter.to, filter.timeZone || shopTimeZone(state))
  const kinds = parseTypes(filter.types)
  const matchesReason = reasonMatcher(state, filter)
  const page = collectFirst<Entry>(offset + limit)
  let [total, inValue, outValue] = [0, 0, 0]
  // Counted back from the current stock, so that filters by type and reason don't affect the balances.
  let [movedSinceStart, movedSinceEnd] = [0, 0]
  // For the same reason, older movements aren't needed.
  const firstDay = previousDayInUtc(period.from)
  for (const row of itemId
    ? eachWithSince(state.stockMovements, 'itemId', itemId, ['at', firstDay])
    : eachSince(state.stockMovements, 'at', firstDay)) {
    yield
    if ((storeId && row.storeId !== storeId) || (variantId && row.variantId !== variantId)) continue
    const at = parseInstant(row.at)
    if (at >= period.from) movedSinceStart += row.quantity
    if (at > period.to) movedSinceEnd += row.quantity
    if (at < period.from || at > period.to || (kinds.length && !kinds.includes(row.type)) || !matchesReason(row))
      continue
    total += 1
    if (row.quantity > 0) inValue += row.value ?? 0
    if (row.quantity < 0) outValue -= row.value ?? 0
    page.add(at, toEntry(row))
  }
  const currentStock = sum(trackedSlots(state, filter), (slot) => slot.quantity)
  return {
    rows: page.get().slice(offset),
    total,
    offset,
    limit,
    opening: roundQuantity(currentStock - movedSinceStart),
    closing: roundQuantity(currentStock - movedSinceEnd),
    inValue: Math.round(inValue) || 0,
    outValue: Math.round(outValue) || 0,
  }
}

/** Yields after each movement that it reads. */
export const stockCardSteps = (state: State, filter: StockCardFilter = {}) =>
  cardSteps(state, filter, parsePage(filter), (row) => row)

export const stockCard = (...card: Parameters<typeof stockCardSteps>) => runToEnd(stockCardSteps(...card))

export type StockCard = ReturnType<typeof stockCard>

type CsvCell = (row: StockMovement, state: State) => string | number

const CSV_COLUMNS: ReadonlyArray<readonly [title: string, cell: CsvCell]> = [
  ['Date', (row) => row.at],
  ['Type', (row) => row.type],
  ['Item', (row) => row.itemName || row.itemId],
  ['Variant', (row, { items }) => variantLabel(rowById(items, row.itemId), row.variantId) || (row.variantId ?? '')],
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

const ALL_ROWS = { limit: Number.POSITIVE_INFINITY, offset: 0 }

/** The parts of the file with all movements, whatever the page. Yields after each movement that it reads. */
export function* stockCsvSteps(state: State, filter: StockCardFilter): Generator<void, string[]> {
  // As text, since the rows of years would fill the memory.
  const toLine = (row: StockMovement) => csvLine(CSV_COLUMNS.map(([, cell]) => cell(row, state)))
  const { rows } = yield* cardSteps(state, filter, ALL_ROWS, toLine)
  return [toCSV([CSV_COLUMNS.map(([title]) => title)]), ...rows]
}
