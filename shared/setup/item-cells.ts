import type { ItemColumn } from '../catalogue/item-csv.ts'
import { Fault } from '../core/errors.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { amountHint, booleanHint, quantityHint } from './import-hints.ts'

/** Reads and validates the cells of an item file, column by column. */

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

/** `category` holds a name. `stock` comes from other tills' exports, and holds one figure per item. */
export type ImportColumn = ItemColumn | 'category' | 'stock'

export const refuseImport = (key: ImportFault, values: Record<string, string | number> = {}): never => {
  throw new Fault(key, values)
}

/** An unreadable cell, with a suggestion how to write it. */
export class CellFault extends Fault<ImportFault> {
  readonly cell: { typed: string; suggestion: string }

  constructor(fault: ImportFault, key: string, typed: string, suggestion: string) {
    super(fault, { key })
    this.cell = { typed, suggestion }
  }
}

function refuseCell(fault: ImportFault, key: string, typed: string, suggestion: string | undefined): never {
  if (suggestion === undefined) return refuseImport(fault, { key })
  throw new CellFault(fault, key, typed, suggestion)
}

/** What readers may need besides the text of their cell. */
export interface CellContext {
  /** All cells of the row, as text. */
  cells: Partial<Record<ImportColumn, string>>
  /** The values read so far. */
  row: PlainObject
  /** Undefined for a new item. */
  stored: Item | undefined
  /** Includes the categories that the file has created so far. */
  state: State
  /** The store whose stock the `stock` column gives. */
  storeId: string
  /** Reads cells as their hints suggest, instead of refusing them. */
  usesHints: boolean
  uid(): string
  /** Returns the category's id, and creates the category if it is missing. */
  findOrCreateCategory(name: string): string
  /** Counts an existing item whose stock in the file is ignored. */
  countKeptStock(): void
}

/** Returns the value to write, or `undefined` to leave the field as it is. */
type Reader = (cell: string, context: CellContext, column: string) => unknown

/**
 * Refuses everything but digits, unless `usesHints` is set: 1.000 is a thousand to some and one to others. An empty
 * cell is 0.
 */
function readAmount(cell: string, { usesHints }: CellContext, column: string): number {
  const hint = /^\d*$/.test(cell) ? cell : amountHint(cell, column === 'cost')
  return hint === cell || (usesHints && hint) ? Number(hint) : refuseCell('csv.amount', column, cell, hint)
}

/**
 * Reads a switch cell: true or false, 1 or 0, oui or non, and with `usesHints` also words such as "ya". Throws for any
 * other text.
 */
export function truthy(cell: string, column: string, usesHints = false): boolean {
  const text = (usesHints && booleanHint(cell)) || cell.toLowerCase()
  if (['true', '1', 'oui'].includes(text)) return true
  return ['false', '0', 'non'].includes(text) ? false : refuseCell('csv.boolean', column, cell, booleanHint(cell))
}

/** Spreadsheets save a long barcode as "8.99123E+12": its digits are lost. */
const SCIENTIFIC_NOTATION = /^\d(?:[.,](\d{1,20}))?E\+\d+$/i
/** Spreadsheets drop them if there are only digits: the code "000123" comes back as "123". */
const LEADING_ZEROS = /^0+(?=\d+$)/

/** True if a spreadsheet saves this code as `cell`: without its leading zeros, or shortened. */
export function isSpreadsheetCode(cell: string, code: string): boolean {
  const shortened = SCIENTIFIC_NOTATION.exec(cell)
  return shortened
    ? Number(code).toExponential(shortened[1]?.length ?? 0) === cell.replace(',', '.').toLowerCase()
    : cell === code.replace(LEADING_ZEROS, '')
}

function readCode(cell: string): string {
  return SCIENTIFIC_NOTATION.test(cell) ? refuseImport('csv.codeShortened', { value: cell }) : cell
}

const readBoolean: Reader = (cell, { usesHints }, column) => (cell ? truthy(cell, column, usesHints) : undefined)

function readCategory(
  _cell: string,
  { cells: { category, categoryId }, state, findOrCreateCategory }: CellContext,
): string | null {
  if (category && categoryId) refuseImport('csv.categoryBoth')
  if (category) return findOrCreateCategory(category)
  if (!categoryId) return null
  return findById(state.categories, categoryId) ? categoryId : refuseImport('csv.unknownCategory', { id: categoryId })
}

function readJson(cell: string, fault: ImportFault): unknown {
  try {
    return JSON.parse(cell)
  } catch {
    return refuseImport(fault)
  }
}

const isAmount = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0
const isQuantity = (value: unknown) => typeof value === 'number' && value >= 0

function readVariants(cell: string, { row, stored, uid }: CellContext): unknown[] {
  if (!cell) return []
  const variants = readJson(cell, 'csv.variantsJson')
  if (!Array.isArray(variants)) return refuseImport('csv.variantsArray')
  return variants.map((variant: unknown) => {
    if (!isPlainObject(variant)) return refuseImport('csv.variantObject')
    const priced = { ...variant, price: variant.price ?? row.price ?? stored?.price ?? 0 }
    if (!isAmount(priced.price)) refuseImport('csv.variantPrice', { name: String(variant.name ?? '?') })
    const existing = stored?.variants?.find(({ name }) => name === variant.name)
    return { ...priced, id: variant.id ?? existing?.id ?? uid() }
  })
}

/**
 * Returns the stock of a new item. An existing one keeps its stock, since the shop went on selling while the file was
 * edited.
 */
function readStock(cell: string, { row, stored, state, countKeptStock }: CellContext): unknown {
  if (!cell) return undefined
  if (stored) return countKeptStock()
  const stock = readJson(cell, 'csv.stockJson')
  if (!isPlainObject(stock)) return refuseImport('csv.stockObject')
  for (const [storeId, entry] of Object.entries(stock)) {
    if (!findById(state.stores, storeId)) refuseImport('csv.unknownStore', { id: storeId })
    if (!isPlainObject(entry)) {
      if (!isQuantity(entry)) refuseImport('csv.stock')
      continue
    }
    for (const [variantId, quantity] of Object.entries(entry)) {
      if (!findById((row.variants ?? []) as Variant[], variantId)) refuseImport('csv.unknownVariant', { id: variantId })
      if (!isQuantity(quantity)) refuseImport('csv.variantStock')
    }
  }
  return stock
}

/** Returns the figure as the stock of a new item. An existing one keeps its stock. */
function readStockFigure(cell: string, { row, stored, storeId, countKeptStock }: CellContext): unknown {
  if (!cell) return undefined
  const quantity = quantityHint(cell) ?? refuseImport('csv.quantity', { value: cell })
  if (stored) return countKeptStock()
  // If 22.5 kg of nails are in stock, they are sold by weight.
  if (!Number.isInteger(quantity)) row.soldByWeight = true
  return { [storeId]: quantity }
}

/** In reading order: the price comes before the variants, which take it if they have none. */
export const READERS: Readonly<Record<Exclude<ImportColumn, 'id'>, Reader>> = {
  name: (cell) => cell,
  price: readAmount,
  cost: readAmount,
  category: readCategory,
  categoryId: readCategory,
  sku: readCode,
  barcode: readCode,
  trackStock: readBoolean,
  variablePrice: readBoolean,
  active: readBoolean,
  variants: readVariants,
  stockByStore: readStock,
  stock: readStockFigure,
}
