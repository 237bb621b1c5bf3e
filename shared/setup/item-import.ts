import { codesOf, ITEM_COLUMNS, type ItemCode, itemCell } from '../catalogue/item-csv.ts'
import { countsStock, usualClass, usualTaxes } from '../catalogue/new-item.ts'
import { parseCSV, unescapeFormulas } from '../core/csv.ts'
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
import { CellFault, type CellReading, type ImportColumn, READERS, refuseImport } from './item-cells.ts'
import { normalizeEntityUpsert } from './upsert.ts'

/**
 * Reads a file of items and judges each row as the engine will. A row sends what it changes and no more: thousands fit in
 * one command, and what others changed meanwhile stays.
 */

const COLUMNS: readonly string[] = [...ITEM_COLUMNS, 'category']
const MAX_ID = 160
/** In the order in which they are judged. */
const READ_COLUMNS = Object.keys(READERS) as ReadonlyArray<keyof typeof READERS>
/** The members that columns of other names fill. */
const FIELDS: Partial<Record<ImportColumn, string>> = { category: 'categoryId', stock: 'stockByStore' }

interface ImportError {
  row: number
  /** A `Fault`, or the engine's refusal. */
  error: Error
  cell?: CellFault['cell']
}

export interface ItemImport {
  /** What the accepted rows change, ready for `entity.import`; a row that changes nothing isn't sent. */
  rows: Array<PlainObject & { id: string }>
  /** The items of the accepted rows as they will be. */
  items: Item[]
  errors: ImportError[]
  /** The rows read, refused ones too. */
  count: number
  categories: Array<{ id: string; name: string }>
  /** Items that keep the stock they have, though the file says another. */
  stockKept: number
  /** New items that bear the name of one that exists, or of an earlier row. */
  namesakes: string[]
}

interface ImportOptions {
  /** Draws the ids of new items, variants and categories. */
  uid(): string
  at: string
  /** Takes headings and cells as the hints read them, for somebody who looks over what comes of it. */
  corrected?: boolean
  /** Where the stock of another till's file lies. */
  storeId?: string
}

/** What to leave out of a row: a heading that reads like no column. */
const SKIPPED = ''

function readHeader(header: readonly string[], corrected: boolean): ImportColumn[] {
  const typed = header.map((name) => name.trim())
  const names = corrected ? guessColumns(typed, COLUMNS).map((name) => name ?? SKIPPED) : typed
  const columns = names.filter((name) => !corrected || name !== SKIPPED)
  if (new Set(columns).size < columns.length) refuseImport('csv.duplicateHeaders')
  if (!names.includes('name') || !names.includes('price')) {
    refuseImport('csv.requiredColumns', { columns: headingHints(names, COLUMNS) })
  }
  const unknown = corrected ? [] : columns.filter((name) => !COLUMNS.includes(name))
  if (unknown.length) refuseImport('csv.unknownColumns', { columns: headingHints(names, COLUMNS) })
  return names as ImportColumn[]
}

const plainName = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** The shop with the categories that the file names first: each is made once. */
function withCategories(state: State, uid: () => string) {
  const shop: State = { ...state, categories: [...state.categories] }
  const made: Category[] = []
  const ids = new Map(state.categories.map(({ id, name }) => [name.trim().toLowerCase(), id]))

  function categoryNamed(name: string): string {
    const known = ids.get(name.toLowerCase())
    if (known !== undefined) return known
    const taxClass = usualClass(state)
    const category: Category = { id: uid(), name, ...(taxClass && { taxClass }) }
    shop.categories.push(category)
    made.push(category)
    ids.set(name.toLowerCase(), category.id)
    return category.id
  }

  return { shop, made, categoryNamed }
}

/** A code names one item; those that an item had already are not asked about. */
function createCodes(items: State['items']) {
  const holders = new Map<string, string>()
  for (const item of items) {
    for (const { code } of codesOf(item)) if (!holders.has(code)) holders.set(code, item.id)
  }
  const usedAt = new Map<string, number>()

  /** Refuses what another item has, else gives the codes. */
  function freeCodes(item: Item, stored: Item | undefined): ItemCode[] {
    const own = stored ? codesOf(stored).map(({ code }) => code) : []
    const codes = codesOf(item)
    for (const { key, code } of codes) {
      if (own.includes(code)) continue
      const line = usedAt.get(code)
      if (line !== undefined) refuseImport('csv.codeUsedAt', { key, value: code, line })
      if ((holders.get(code) ?? item.id) !== item.id) refuseImport('csv.codeUsedOther', { key, value: code })
    }
    return codes
  }

  return { freeCodes, usedAt }
}

/** Reads a whole file, or refuses it; what is wrong with single rows is listed with their number, the header being 1. */
export function itemImport(
  text: string,
  state: State,
  { uid, at, corrected = false, storeId = MAIN_STORE }: ImportOptions,
): ItemImport {
  const [header = [], ...records] = parseCSV(text)
  if (!records.length) refuseImport('csv.needRows')
  const columns = readHeader(header, corrected)
  const { shop, made, categoryNamed } = withCategories(state, uid)
  const codes = createCodes(state.items)
  const names = new Set(state.items.filter((item) => !item.deleted).map(({ name }) => plainName(name)))
  const usedIds = new Map<string, number>()
  const taxesOf = usualTaxes(state)
  /** Dishes stand without a figure among goods that have one: they aren't counted. */
  const countsAll =
    !columns.includes('stock') &&
    (columns.includes('trackStock') || columns.includes('stockByStore') || countsStock(state))
  const result: ItemImport = {
    rows: [],
    items: [],
    errors: [],
    count: records.length,
    categories: made,
    stockKept: 0,
    namesakes: [],
  }
  const keepStock = () => {
    result.stockKept += 1
  }

  /** What the row asks for. A cell that still reads as the export wrote it asks for nothing. */
  function readRow(record: readonly string[]): PlainObject & { id: string } {
    if (record.length !== columns.length) {
      refuseImport('csv.columnCount', { count: record.length, expected: columns.length })
    }
    const texts = record.map(unescapeFormulas)
    const cells: CellReading['cells'] = Object.fromEntries(
      columns.map((column, index) => [column, texts[index]?.trim()]),
    )
    const stored = rowById(state.items, cells.id)
    const isTouched = (column: ImportColumn): boolean => {
      const place = columns.indexOf(column)
      if (place < 0) return false
      if (column === 'stock') return !(cells.stockByStore && isTouched('stockByStore'))
      return !stored || column === 'category' || String(itemCell(stored, column)) !== texts[place]
    }
    if (!cells.name) refuseImport('csv.nameRequired')
    const id = cells.id || uid()
    if (id.length > MAX_ID) refuseImport('csv.idTooLong')

    const row: PlainObject & { id: string } = { id }
    const reading = { cells, row, stored, state: shop, storeId, corrected, uid, categoryNamed, keepStock }
    for (const column of READ_COLUMNS.filter(isTouched)) {
      const value = READERS[column](cells[column] ?? '', reading, column)
      if (value !== undefined) row[FIELDS[column] ?? column] = value
    }
    if (stored) return row
    if (!countsAll && !row.stockByStore) row.trackStock ??= false
    const taxIds = taxesOf(row as Partial<Item>)
    return taxIds.length ? { ...row, taxIds } : row
  }

  function acceptRow(record: readonly string[], line: number): void {
    const row = readRow(record)
    const stored = rowById(state.items, row.id)
    const usedAt = usedIds.get(row.id)
    if (usedAt !== undefined) refuseImport('csv.idUsed', { id: row.id, line: usedAt })
    const own = codes.freeCodes({ ...stored, ...row } as Item, stored)
    const item = normalizeEntityUpsert(shop, 'items', row, { at }, rowById) as unknown as Item
    usedIds.set(row.id, line)
    if (!stored && names.has(plainName(item.name))) result.namesakes.push(item.name)
    names.add(plainName(item.name))
    for (const { code } of own) codes.usedAt.set(code, line)
    const changes = changedFields(ITEM_FIELDS, stored, row)
    if (!stored || Object.keys(changes).length > 1) result.rows.push(changes)
    result.items.push(item)
  }

  for (const [index, record] of records.entries()) {
    try {
      acceptRow(record, index + 2)
    } catch (error) {
      if (!(error instanceof Fault || error instanceof EngineError)) throw error
      result.errors.push({ row: index + 2, error, ...(error instanceof CellFault && { cell: error.cell }) })
    }
  }
  const [batch = [], ...more] = importBatches(result.rows)
  if (more.length && !result.errors.length) refuseImport('csv.tooMany', { count: batch.length })
  return result
}
