import { codesOf, ITEM_COLUMNS, type ItemCode, type ItemColumn, itemCell } from '../catalogue/item-csv.ts'
import { countsStock, usualClass, usualTaxes } from '../catalogue/new-item.ts'
import { parseCSV, unguarded } from '../core/csv.ts'
import { EngineError, Fault } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import { changedFields } from '../schemas/changes.ts'
import { ITEM_FIELDS, type Item, type Variant } from '../schemas/items.ts'
import { importBatches } from '../state/import-batches.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { amountHint, booleanHint, guessColumns, headingHints, quantityHint } from './import-hints.ts'
import { normalizeEntityUpsert } from './upsert.ts'

/**
 * Reads a file of items and judges each row as the engine will. A row sends what it changes and no more: thousands fit in
 * one command, and what others changed meanwhile stays.
 */

export type ImportFault =
  | 'csv.needRows'
  | 'csv.duplicateHeaders'
  | 'csv.requiredColumns'
  | 'csv.unknownColumns'
  | 'csv.tooMany'
  | 'csv.columnCount'
  | 'csv.nameRequired'
  | 'csv.idTooLong'
  | 'csv.amount'
  | 'csv.codeShortened'
  | 'csv.categoryBoth'
  | 'csv.unknownCategory'
  | 'csv.boolean'
  | 'csv.variantsJson'
  | 'csv.variantsArray'
  | 'csv.variantObject'
  | 'csv.variantPrice'
  | 'csv.stockJson'
  | 'csv.stockObject'
  | 'csv.unknownStore'
  | 'csv.unknownVariant'
  | 'csv.variantStock'
  | 'csv.stock'
  | 'csv.quantity'
  | 'csv.idUsed'
  | 'csv.codeUsedAt'
  | 'csv.codeUsedOther'

/** `stock` is another till's: one figure an item. */
type Column = ItemColumn | 'category' | 'stock'
type Cells = Partial<Record<Column, string>>

const COLUMNS: readonly string[] = [...ITEM_COLUMNS, 'category']
const MAX_ID = 160
/** A spreadsheet shows a long number so, and saves what it shows: the code is lost. */
const SHORTENED = /^\d([.,]\d+)?E\+\d+$/i

const refuse = (key: ImportFault, values: Record<string, string | number> = {}): never => {
  throw new Fault(key, values)
}

/** A cell that can't be read, with how to write it where that is plain. */
class CellFault extends Fault<ImportFault> {
  readonly cell: { typed: string; write: string }

  constructor(fault: ImportFault, key: string, typed: string, write: string) {
    super(fault, { key })
    this.cell = { typed, write }
  }
}

function refuseCell(fault: ImportFault, key: string, typed: string, write: string | undefined): never {
  if (write === undefined) return refuse(fault, { key })
  throw new CellFault(fault, key, typed, write)
}

export interface ImportError {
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

export interface ImportOptions {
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

function readHeader(header: readonly string[], corrected: boolean): Column[] {
  const typed = header.map((name) => name.trim())
  const names = corrected ? guessColumns(typed, COLUMNS).map((name) => name ?? SKIPPED) : typed
  const columns = names.filter((name) => !corrected || name !== SKIPPED)
  if (new Set(columns).size < columns.length) refuse('csv.duplicateHeaders')
  if (!names.includes('name') || !names.includes('price')) {
    refuse('csv.requiredColumns', { columns: headingHints(names, COLUMNS) })
  }
  const unknown = corrected ? [] : columns.filter((name) => !COLUMNS.includes(name))
  if (unknown.length) refuse('csv.unknownColumns', { columns: headingHints(names, COLUMNS) })
  return names as Column[]
}

/** Digits alone: 1.000 is a thousand to some and one to others. */
function readAmount(cell: string, key: string, corrected: boolean): number {
  const hint = /^\d*$/.test(cell) ? cell : amountHint(cell)
  return hint === cell || (corrected && hint) ? Number(hint) : refuseCell('csv.amount', key, cell, hint)
}

export function truthy(cell: string, key: string, corrected = false): boolean {
  const text = (corrected && booleanHint(cell)) || cell.toLowerCase()
  if (['true', '1', 'oui'].includes(text)) return true
  return ['false', '0', 'non'].includes(text) ? false : refuseCell('csv.boolean', key, cell, booleanHint(cell))
}

function readCode(cell: string): string {
  return SHORTENED.test(cell) ? refuse('csv.codeShortened', { value: cell }) : cell
}

function readJson(cell: string, fault: ImportFault): unknown {
  try {
    return JSON.parse(cell)
  } catch {
    return refuse(fault)
  }
}

const isAmount = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0
const isQuantity = (value: unknown) => typeof value === 'number' && value >= 0

function readVariants(cell: string, price: number, stored: Item | undefined, uid: () => string): unknown[] {
  if (!cell) return []
  const variants = readJson(cell, 'csv.variantsJson')
  if (!Array.isArray(variants)) return refuse('csv.variantsArray')
  return variants.map((variant: unknown) => {
    if (!isPlainObject(variant)) return refuse('csv.variantObject')
    const settled = { ...variant, price: variant.price ?? price }
    if (!isAmount(settled.price)) refuse('csv.variantPrice', { name: String(variant.name ?? '?') })
    const known = stored?.variants?.find(({ name }) => name === variant.name)
    return { ...settled, id: variant.id ?? known?.id ?? uid() }
  })
}

function readStock(cell: string, state: State, variants: readonly Variant[]): PlainObject {
  const stock = readJson(cell, 'csv.stockJson')
  if (!isPlainObject(stock)) return refuse('csv.stockObject')
  for (const [storeId, entry] of Object.entries(stock)) {
    if (!findById(state.stores, storeId)) refuse('csv.unknownStore', { id: storeId })
    if (!isPlainObject(entry)) {
      if (!isQuantity(entry)) refuse('csv.stock')
      continue
    }
    for (const [variantId, quantity] of Object.entries(entry)) {
      if (!findById(variants, variantId)) refuse('csv.unknownVariant', { id: variantId })
      if (!isQuantity(quantity)) refuse('csv.variantStock')
    }
  }
  return stock
}

const plainName = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/** Reads a whole file, or refuses it; what is wrong with single rows is listed with their number, the header being 1. */
export function itemImport(
  text: string,
  state: State,
  { uid, at, corrected = false, storeId = MAIN_STORE }: ImportOptions,
): ItemImport {
  const [header = [], ...records] = parseCSV(text)
  if (!records.length) refuse('csv.needRows')
  const columns = readHeader(header, corrected)
  const result: ItemImport = {
    rows: [],
    items: [],
    errors: [],
    count: records.length,
    categories: [],
    stockKept: 0,
    namesakes: [],
  }

  const holders = new Map<string, string>()
  for (const item of state.items) {
    for (const { code } of codesOf(item)) if (!holders.has(code)) holders.set(code, item.id)
  }
  const names = new Set(state.items.filter((item) => !item.deleted).map(({ name }) => plainName(name)))
  const usedIds = new Map<string, number>()
  const usedCodes = new Map<string, number>()
  const categories = new Map(state.categories.map((category) => [category.name.trim().toLowerCase(), category.id]))
  const preview: State = { ...state, categories: [...state.categories] }
  const taxesOf = usualTaxes(state)
  const saysStock =
    (['trackStock', 'stockByStore', 'stock'] as const).some((column) => columns.includes(column)) || countsStock(state)

  function categoryNamed(name: string): string {
    const known = categories.get(name.toLowerCase())
    if (known !== undefined) return known
    const taxClass = usualClass(state)
    const category: Category = { id: uid(), name, ...(taxClass && { taxClass }) }
    preview.categories.push(category)
    result.categories.push(category)
    categories.set(name.toLowerCase(), category.id)
    return category.id
  }

  function readCategory({ category, categoryId }: Cells): string | null {
    if (category && categoryId) refuse('csv.categoryBoth')
    if (category) return categoryNamed(category)
    if (!categoryId) return null
    return findById(preview.categories, categoryId) ? categoryId : refuse('csv.unknownCategory', { id: categoryId })
  }

  /** Dishes stand without a figure among goods that have one: they aren't counted. */
  function readOpening(cell: string, stored: Item | undefined, row: PlainObject): void {
    const quantity = quantityHint(cell)
    if (cell && quantity === undefined) refuse('csv.quantity', { value: cell })
    if (stored) result.stockKept += cell ? 1 : 0
    else if (quantity === undefined) row.trackStock ??= false
    else row.stockByStore = { [storeId]: quantity }
  }

  /** What the row asks for. A cell that still reads as the export wrote it asks for nothing. */
  function readRow(record: readonly string[]): PlainObject & { id: string } {
    if (record.length !== columns.length) {
      refuse('csv.columnCount', { count: record.length, expected: columns.length })
    }
    const texts = record.map(unguarded)
    const cells: Cells = Object.fromEntries(columns.map((column, index) => [column, texts[index]?.trim()]))
    const stored = rowById(state.items, cells.id)
    const isTouched = (column: ItemColumn | 'category') => {
      const place = columns.indexOf(column)
      if (place < 0) return false
      return !stored || column === 'category' || String(itemCell(stored, column)) !== texts[place]
    }
    if (!cells.name) refuse('csv.nameRequired')
    const id = cells.id || uid()
    if (id.length > MAX_ID) refuse('csv.idTooLong')

    const row: PlainObject & { id: string } = { id }
    if (isTouched('name')) row.name = cells.name
    for (const key of ['price', 'cost'] as const)
      if (isTouched(key)) row[key] = readAmount(cells[key] ?? '', key, corrected)
    if (isTouched('category') || isTouched('categoryId')) row.categoryId = readCategory(cells)
    for (const key of ['sku', 'barcode'] as const) if (isTouched(key)) row[key] = readCode(cells[key] ?? '')
    for (const key of ['trackStock', 'variablePrice', 'active'] as const) {
      if (isTouched(key) && cells[key]) row[key] = truthy(cells[key], key, corrected)
    }
    const price = (row.price as number | undefined) ?? stored?.price ?? 0
    if (isTouched('variants')) row.variants = readVariants(cells.variants ?? '', price, stored, uid)
    if (isTouched('stockByStore') && cells.stockByStore) {
      // The shop went on selling while the file was edited: what an item has is adjusted, never imported.
      if (stored) result.stockKept += 1
      else row.stockByStore = readStock(cells.stockByStore, state, (row.variants ?? []) as Variant[])
    } else if (columns.includes('stock')) readOpening(cells.stock ?? '', stored, row)
    if (!stored && !saysStock) row.trackStock = false
    const taxIds = stored ? [] : taxesOf(row as Partial<Item>)
    if (taxIds.length) row.taxIds = taxIds
    return row
  }

  /** A code names one item; those that an item had already are not asked about. */
  function assertCodesFree(item: Item, stored: Item | undefined): ItemCode[] {
    const own = stored ? codesOf(stored).map(({ code }) => code) : []
    const codes = codesOf(item)
    for (const { key, code } of codes) {
      if (own.includes(code)) continue
      const line = usedCodes.get(code)
      if (line !== undefined) refuse('csv.codeUsedAt', { key, value: code, line })
      if ((holders.get(code) ?? item.id) !== item.id) refuse('csv.codeUsedOther', { key, value: code })
    }
    return codes
  }

  function acceptRow(record: readonly string[], line: number): void {
    const row = readRow(record)
    const stored = rowById(state.items, row.id)
    const usedAt = usedIds.get(row.id)
    if (usedAt !== undefined) refuse('csv.idUsed', { id: row.id, line: usedAt })
    const codes = assertCodesFree({ ...stored, ...row } as Item, stored)
    const item = normalizeEntityUpsert(preview, 'items', row, { at }, rowById) as unknown as Item
    usedIds.set(row.id, line)
    if (!stored && names.has(plainName(item.name))) result.namesakes.push(item.name)
    names.add(plainName(item.name))
    for (const { code } of codes) usedCodes.set(code, line)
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
  if (more.length && !result.errors.length) refuse('csv.tooMany', { count: batch.length })
  return result
}
