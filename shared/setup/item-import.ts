import { codesOf, ITEM_COLUMNS, type ItemCode, itemCell } from '../catalogue/item-csv.ts'
import { createTaxDefaults, defaultTaxClass, tracksStockByDefault } from '../catalogue/new-item.ts'
import { type CsvRecord, parseCSV, unescapeFormulas } from '../core/csv.ts'
import { EngineError, Fault } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import type { PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import { changedFields } from '../schemas/changes.ts'
import { ITEM_FIELDS, type Item } from '../schemas/items.ts'
import { importBatches } from '../state/import-batches.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { guessColumns, headingHints } from './import-hints.ts'
import {
  type CellContext,
  CellFault,
  type ImportColumn,
  isSpreadsheetCode,
  READERS,
  refuseImport,
} from './item-cells.ts'
import { normalizeEntityUpsert } from './upsert.ts'

/**
 * Reads a file of items, and validates each row as the engine will. Only changed fields are sent: thousands of rows fit
 * in one command, and what others changed in the meantime stays.
 */

const COLUMNS: readonly string[] = [...ITEM_COLUMNS, 'category']
const MAX_ID_LENGTH = 160
/** In reading order. */
const READ_COLUMNS = Object.keys(READERS) as ReadonlyArray<keyof typeof READERS>
/** The item's fields, if named differently from their columns. */
const FIELD_BY_COLUMN: Partial<Record<ImportColumn, string>> = { category: 'categoryId', stock: 'stockByStore' }

interface ImportError {
  row: number
  /** A `Fault`, or the engine's refusal. */
  error: Error
  cell?: CellFault['cell']
}

export interface ItemImport {
  /** The changes of the accepted rows, ready for `entity.import`, without rows that change nothing. */
  rows: Array<PlainObject & { id: string }>
  /** The accepted items as they will be after the import. */
  items: Item[]
  errors: ImportError[]
  /** Rows in the file, including refused ones. */
  count: number
  categories: Array<{ id: string; name: string }>
  /** Existing items whose stock in the file is ignored. */
  stockKept: number
  /** Names of new items that an existing item or an earlier row already has. */
  namesakes: string[]
}

interface ImportOptions {
  /** Creates ids for new items, variants and categories. */
  uid(): string
  at: string
  /** Applies the hints instead of refusing the cell or heading. Only for imports that somebody checks afterwards. */
  usesHints?: boolean
  /** The store whose stock the `stock` column gives. */
  storeId?: string
}

/** Stands for a heading that resembles no column. */
const SKIPPED_COLUMN = ''

/** Price lists often begin with a title: rows with fewer cells than the headings below them. */
function withoutTitle(records: readonly CsvRecord[]): readonly CsvRecord[] {
  const filledCells = ({ cells }: CsvRecord) => cells.map((cell) => cell.trim()).filter(Boolean)
  const start = records.findIndex((record) => {
    const columns = guessColumns(filledCells(record), COLUMNS)
    return columns.includes('name') && columns.includes('price')
  })
  const header = records[start]
  if (!header) return records
  const isTitle = (record: CsvRecord) => filledCells(record).length < filledCells(header).length
  return records.slice(0, start).every(isTitle) ? records.slice(start) : records
}

function readHeader(header: readonly string[], usesHints: boolean): ImportColumn[] {
  const headings = header.map((name) => name.trim())
  const names = usesHints ? guessColumns(headings, COLUMNS).map((name) => name ?? SKIPPED_COLUMN) : headings
  // Other programs' files often have several empty or unknown headings that are the same.
  const columns = names.filter((name) => COLUMNS.includes(name))
  if (new Set(columns).size < columns.length) refuseImport('csv.duplicateHeaders')
  if (!names.includes('name') || !names.includes('price')) {
    refuseImport('csv.requiredColumns', { columns: headingHints(names, COLUMNS) })
  }
  if (!usesHints && columns.length < names.length)
    refuseImport('csv.unknownColumns', { columns: headingHints(names, COLUMNS) })
  return names as ImportColumn[]
}

const normalizedName = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** Finds categories by name, and creates each missing one once, in a copy of the state (`shop`). */
function createCategoryLookup(state: State, uid: () => string) {
  const shop: State = { ...state, categories: [...state.categories] }
  const newCategories: Category[] = []
  const ids = new Map(state.categories.map(({ id, name }) => [name.trim().toLowerCase(), id]))

  function findOrCreateCategory(name: string): string {
    const existingId = ids.get(name.toLowerCase())
    if (existingId !== undefined) return existingId
    const taxClass = defaultTaxClass(state)
    const category: Category = { id: uid(), name, ...(taxClass && { taxClass }) }
    shop.categories.push(category)
    newCategories.push(category)
    ids.set(name.toLowerCase(), category.id)
    return category.id
  }

  return { shop, newCategories, findOrCreateCategory }
}

/**
 * Finds codes that two items would share. Codes that an item already had are accepted. `lineByCode` has the codes of
 * accepted rows.
 */
function createCodeIndex(items: State['items']) {
  const itemIdByCode = new Map<string, string>()
  for (const item of items) {
    for (const { code } of codesOf(item)) if (!itemIdByCode.has(code)) itemIdByCode.set(code, item.id)
  }
  const lineByCode = new Map<string, number>()

  /** Refuses codes of other items and of earlier rows. Returns all codes of the item. */
  function assertCodesFree(item: Item, stored: Item | undefined): ItemCode[] {
    const storedCodes = stored ? codesOf(stored).map(({ code }) => code) : []
    const codes = codesOf(item)
    for (const { key, code } of codes) {
      if (storedCodes.includes(code)) continue
      const line = lineByCode.get(code)
      if (line !== undefined) refuseImport('csv.codeUsedAt', { key, value: code, line })
      if ((itemIdByCode.get(code) ?? item.id) !== item.id) refuseImport('csv.codeUsedOther', { key, value: code })
    }
    return codes
  }

  return { assertCodesFree, lineByCode }
}

/** Gives an item's new price to the variants that cost what the item cost, as its form does. */
function variantPrices({ price: formerPrice, variants }: Item, { price, variants: typed }: PlainObject): PlainObject {
  if (price === undefined || typed || !variants?.length) return {}
  return { variants: variants.map((variant) => (variant.price === formerPrice ? { ...variant, price } : variant)) }
}

/**
 * Reads and validates a file, and changes nothing yet. Throws if the file as a whole is unusable. Faulty rows are
 * listed in `errors` with the row number that the spreadsheet shows.
 */
export function itemImport(
  text: string,
  state: State,
  { uid, at, usesHints = false, storeId = MAIN_STORE }: ImportOptions,
): ItemImport {
  const [header, ...records] = withoutTitle(parseCSV(text))
  if (!records.length) refuseImport('csv.needRows')
  const columns = readHeader(header?.cells ?? [], usesHints)
  const { shop, newCategories, findOrCreateCategory } = createCategoryLookup(state, uid)
  const codeIndex = createCodeIndex(state.items)
  const names = new Set(state.items.filter((item) => !item.deleted).map(({ name }) => normalizedName(name)))
  const lineById = new Map<string, number>()
  const defaultTaxIds = createTaxDefaults(state)
  /** True if new items without a stock figure are counted. In a file with stock figures they are dishes, and aren't. */
  const countsUnlisted =
    !columns.includes('stock') &&
    (columns.includes('trackStock') || columns.includes('stockByStore') || tracksStockByDefault(state))
  const result: ItemImport = {
    rows: [],
    items: [],
    errors: [],
    count: records.length,
    categories: newCategories,
    stockKept: 0,
    namesakes: [],
  }
  const countKeptStock = () => {
    result.stockKept += 1
  }

  /** Returns the fields to write. A cell that is still as it was exported changes nothing. */
  function readRow(record: readonly string[]): PlainObject & { id: string } {
    if (record.length !== columns.length) {
      refuseImport('csv.columnCount', { count: record.length, expected: columns.length })
    }
    const texts = record.map(unescapeFormulas)
    const cells: CellContext['cells'] = Object.fromEntries(
      columns.map((column, index) => [column, texts[index]?.trim()]),
    )
    const stored = rowById(state.items, cells.id)
    const isChanged = (column: ImportColumn): boolean => {
      const index = columns.indexOf(column)
      if (index < 0) return false
      if (column === 'stock') return !(cells.stockByStore && isChanged('stockByStore'))
      if (!stored || column === 'category') return true
      const exported = String(itemCell(stored, column))
      const isCode = column === 'sku' || column === 'barcode'
      return texts[index] !== exported && !(isCode && isSpreadsheetCode(cells[column] ?? '', exported))
    }
    if (!cells.name) refuseImport('csv.nameRequired')
    const id = cells.id || uid()
    if (id.length > MAX_ID_LENGTH) refuseImport('csv.idTooLong')

    const row: PlainObject & { id: string } = { id }
    const context = {
      cells,
      row,
      stored,
      state: shop,
      storeId,
      usesHints,
      uid,
      findOrCreateCategory,
      countKeptStock,
    }
    for (const column of READ_COLUMNS.filter(isChanged)) {
      const value = READERS[column](cells[column] ?? '', context, column)
      if (value !== undefined) row[FIELD_BY_COLUMN[column] ?? column] = value
    }
    if (stored) return { ...row, ...variantPrices(stored, row) }
    if (!countsUnlisted && !row.stockByStore) row.trackStock ??= false
    const taxIds = defaultTaxIds(row as Partial<Item>)
    return taxIds.length ? { ...row, taxIds } : row
  }

  function acceptRow(record: readonly string[], line: number): void {
    const row = readRow(record)
    const stored = rowById(state.items, row.id)
    const earlierLine = lineById.get(row.id)
    if (earlierLine !== undefined) refuseImport('csv.idUsed', { id: row.id, line: earlierLine })
    const itemCodes = codeIndex.assertCodesFree({ ...stored, ...row } as Item, stored)
    const item = normalizeEntityUpsert(shop, 'items', row, { at }, rowById) as unknown as Item
    lineById.set(row.id, line)
    if (!stored && names.has(normalizedName(item.name))) result.namesakes.push(item.name)
    names.add(normalizedName(item.name))
    for (const { code } of itemCodes) codeIndex.lineByCode.set(code, line)
    const changes = changedFields(ITEM_FIELDS, stored, row)
    if (!stored || Object.keys(changes).length > 1) result.rows.push(changes)
    result.items.push(item)
  }

  for (const { row, cells } of records) {
    try {
      acceptRow(cells, row)
    } catch (error) {
      if (!(error instanceof Fault || error instanceof EngineError)) throw error
      result.errors.push({ row, error, ...(error instanceof CellFault && { cell: error.cell }) })
    }
  }
  const [batch = [], ...otherBatches] = importBatches(result.rows)
  if (otherBatches.length && !result.errors.length) refuseImport('csv.tooMany', { count: batch.length })
  return result
}
