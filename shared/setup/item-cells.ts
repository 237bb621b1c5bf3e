import type { ItemColumn } from '../catalogue/item-csv.ts'
import { Fault } from '../core/errors.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { amountHint, booleanHint, quantityHint } from './import-hints.ts'

/** What the cells of a file of items mean, column by column. */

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

/** `category` is a name. `stock` is another till's: one figure an item. */
export type ImportColumn = ItemColumn | 'category' | 'stock'

export const refuseImport = (key: ImportFault, values: Record<string, string | number> = {}): never => {
  throw new Fault(key, values)
}

/** A cell that can't be read, with how to write it where that is plain. */
export class CellFault extends Fault<ImportFault> {
  readonly cell: { typed: string; write: string }

  constructor(fault: ImportFault, key: string, typed: string, write: string) {
    super(fault, { key })
    this.cell = { typed, write }
  }
}

function refuseCell(fault: ImportFault, key: string, typed: string, write: string | undefined): never {
  if (write === undefined) return refuseImport(fault, { key })
  throw new CellFault(fault, key, typed, write)
}

/** What a cell is read with, besides its own text. */
export interface CellReading {
  /** The whole row, as it was typed. */
  cells: Partial<Record<ImportColumn, string>>
  /** What the columns before it ask for. */
  row: PlainObject
  /** The item as the shop has it; a new one has none. */
  stored: Item | undefined
  /** With the categories that the file made so far. */
  state: State
  /** Where the stock of another till's file lies. */
  storeId: string
  corrected: boolean
  uid(): string
  /** The category of that name, made where there is none. */
  categoryNamed(name: string): string
  /** The item keeps the stock that it has, whatever the file says. */
  keepStock(): void
}

/** Gives what the cell asks for, and `undefined` where it asks for nothing. */
type Reader = (cell: string, reading: CellReading, column: string) => unknown

/** Digits alone: 1.000 is a thousand to some and one to others. */
function readAmount(cell: string, { corrected }: CellReading, key: string): number {
  const hint = /^\d*$/.test(cell) ? cell : amountHint(cell)
  return hint === cell || (corrected && hint) ? Number(hint) : refuseCell('csv.amount', key, cell, hint)
}

export function truthy(cell: string, key: string, corrected = false): boolean {
  const text = (corrected && booleanHint(cell)) || cell.toLowerCase()
  if (['true', '1', 'oui'].includes(text)) return true
  return ['false', '0', 'non'].includes(text) ? false : refuseCell('csv.boolean', key, cell, booleanHint(cell))
}

/** A spreadsheet shows a long number so, and saves what it shows: the code is lost. */
const SHORTENED = /^\d([.,]\d+)?E\+\d+$/i

function readCode(cell: string): string {
  return SHORTENED.test(cell) ? refuseImport('csv.codeShortened', { value: cell }) : cell
}

const readSwitch: Reader = (cell, { corrected }, key) => (cell ? truthy(cell, key, corrected) : undefined)

function readCategory(
  _cell: string,
  { cells: { category, categoryId }, state, categoryNamed }: CellReading,
): string | null {
  if (category && categoryId) refuseImport('csv.categoryBoth')
  if (category) return categoryNamed(category)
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

function readVariants(cell: string, { row, stored, uid }: CellReading): unknown[] {
  if (!cell) return []
  const variants = readJson(cell, 'csv.variantsJson')
  if (!Array.isArray(variants)) return refuseImport('csv.variantsArray')
  return variants.map((variant: unknown) => {
    if (!isPlainObject(variant)) return refuseImport('csv.variantObject')
    const settled = { ...variant, price: variant.price ?? row.price ?? stored?.price ?? 0 }
    if (!isAmount(settled.price)) refuseImport('csv.variantPrice', { name: String(variant.name ?? '?') })
    const known = stored?.variants?.find(({ name }) => name === variant.name)
    return { ...settled, id: variant.id ?? known?.id ?? uid() }
  })
}

/** The shop went on selling while the file was edited: what an item has is adjusted, never imported. */
function readStock(cell: string, { row, stored, state, keepStock }: CellReading): unknown {
  if (!cell) return undefined
  if (stored) return keepStock()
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

function readFigure(cell: string, { row, stored, storeId, keepStock }: CellReading): unknown {
  if (!cell) return undefined
  const quantity = quantityHint(cell) ?? refuseImport('csv.quantity', { value: cell })
  if (stored) return keepStock()
  // Nails of which 22.5 kg are there are sold by the kilo: the till asks how many.
  if (!Number.isInteger(quantity)) row.soldByWeight = true
  return { [storeId]: quantity }
}

/** The columns in the order in which they are judged: a variant without a price has its item's. */
export const READERS: Readonly<Record<Exclude<ImportColumn, 'id'>, Reader>> = {
  name: (cell) => cell,
  price: readAmount,
  cost: readAmount,
  category: readCategory,
  categoryId: readCategory,
  sku: readCode,
  barcode: readCode,
  trackStock: readSwitch,
  variablePrice: readSwitch,
  active: readSwitch,
  variants: readVariants,
  stockByStore: readStock,
  stock: readFigure,
}
