import { Fault } from '../core/errors.ts'
import { findById, hasOwn } from '../core/validate.ts'
import type { LegacyModifier, Variant } from '../schemas/items.ts'

/** Variants, add-ons and options in the item form: rows of text cells, each validated on its own. */

export type RowFault =
  | 'item.row.nameRequired'
  | 'item.row.nameDuplicate'
  | 'item.row.priceInvalid'
  | 'item.row.costInvalid'
  | 'item.row.skuDuplicate'
  | 'item.row.barcodeDuplicate'
  | 'item.row.stockWhole'
  | 'item.row.stockInvalid'

export interface StockCell {
  storeId: string
  value: string
  /** Value when the form opened. */
  shown: string
}

export interface RowCells {
  /** A new row has its final id from the start, so that saving again after an error doesn't add it twice. */
  id: string
  name: string
  price: string
  cost: string
}

export interface VariantCells extends RowCells {
  sku: string
  barcode: string
  active: boolean
  stock: readonly StockCell[]
}

export interface RowError {
  id: string
  faults: Fault<RowFault>[]
  /** Columns of the invalid cells. */
  columns: string[]
}

type PricedRow = Pick<LegacyModifier, 'id' | 'name' | 'price' | 'cost'>

const isBlank = (text: string) => !text.trim()

/** Skips blank rows, so that an unused one doesn't cause an error. */
export function filledRows<Cells extends RowCells & Partial<VariantCells>>(
  rows: readonly Cells[],
  stored: ReadonlyArray<{ id: string }> = [],
): Cells[] {
  return rows.filter(({ id, name, price, cost, sku = '', barcode = '', stock = [] }) => {
    const isStored = findById(stored, id) !== undefined
    const isStockBlank = stock.every(({ value }) => isBlank(value) || (!isStored && Number(value) === 0))
    return !isStockBlank || ![name, price, cost, sku, barcode].every(isBlank)
  })
}

/** Null unless the text is a whole amount of 0 or more. */
function parseAmount(text: string): number | null {
  const amount = Number(text)
  return !isBlank(text) && Number.isSafeInteger(amount) && amount >= 0 ? amount : null
}

function createRowErrors(id: string) {
  const error: RowError = { id, faults: [], columns: [] }
  const addFault = (key: RowFault, column: string, name?: string) => {
    error.faults.push(new Fault(key, name === undefined ? {} : { name }))
    if (!error.columns.includes(column)) error.columns.push(column)
  }
  return { error, addFault }
}
type AddFault = ReturnType<typeof createRowErrors>['addFault']

function readRow<Row extends PricedRow>(
  cells: RowCells,
  stored: Row | undefined,
  usedNames: Set<string>,
  addFault: AddFault,
): PricedRow {
  const name = cells.name.trim()
  const nameKey = name.toLocaleLowerCase()
  if (!name) addFault('item.row.nameRequired', 'name')
  else if (usedNames.has(nameKey)) addFault('item.row.nameDuplicate', 'name')
  usedNames.add(nameKey)
  const price = parseAmount(cells.price)
  if (price === null) addFault('item.row.priceInvalid', 'price')
  const cost = isBlank(cells.cost) ? undefined : parseAmount(cells.cost)
  if (cost === null) addFault('item.row.costInvalid', 'cost')
  const { cost: _cost, ...storedFields } = stored ?? ({} as Partial<Row>)
  const row = { ...storedFields, id: cells.id, name, price: price ?? 0 }
  return cost == null ? row : { ...row, cost }
}

interface ReadRows<Row> {
  rows: Row[]
  errors: RowError[]
}

/** Reads the add-ons of an item, or the options of a group. Stored fields that the form doesn't show are kept. */
export function readOptions<Row extends PricedRow>(
  input: readonly RowCells[],
  stored: readonly Row[] = [],
): ReadRows<Row> {
  const usedNames = new Set<string>()
  const errors: RowError[] = []
  const rows = input.map((cells) => {
    const { error, addFault } = createRowErrors(cells.id)
    const row = readRow(cells, findById(stored, cells.id), usedNames, addFault)
    if (error.faults.length) errors.push(error)
    return row as Row
  })
  return { rows, errors }
}

function checkStock(stock: readonly StockCell[], mustBeWhole: boolean, addFault: AddFault): void {
  const isInvalid = stock.some(({ value, shown }) => {
    if (isBlank(value) || (!isBlank(shown) && Number(shown) === Number(value))) return false
    const quantity = Number(value)
    return !Number.isFinite(quantity) || quantity < 0 || (mustBeWhole && !Number.isInteger(quantity))
  })
  if (isInvalid) addFault(mustBeWhole ? 'item.row.stockWhole' : 'item.row.stockInvalid', 'stock')
}

interface VariantOptions {
  /** Names by code: of other items, their variants, and the item itself. */
  codeOwners: ReadonlyMap<string, string>
  /** False for goods that are sold by weight. */
  wholeStock: boolean
}

export function readVariants(
  input: readonly VariantCells[],
  previous: readonly Variant[],
  { codeOwners, wholeStock }: VariantOptions,
): ReadRows<Variant> {
  const usedNames = new Set<string>()
  const rowNamesByCode = { sku: new Map<string, string>(), barcode: new Map<string, string>() }
  const errors: RowError[] = []

  const rows = input.map((cells) => {
    const { error, addFault } = createRowErrors(cells.id)
    const stored = findById(previous, cells.id)
    const variant: Variant = readRow(cells, stored, usedNames, addFault)
    for (const key of ['sku', 'barcode'] as const) {
      const code = cells[key].trim()
      delete variant[key]
      if (!code) continue
      variant[key] = code
      // A duplicate that was already stored must not block other changes.
      const owner = code === stored?.[key] ? undefined : (rowNamesByCode[key].get(code) ?? codeOwners.get(code))
      if (owner !== undefined) addFault(`item.row.${key}Duplicate`, key, owner)
      if (!rowNamesByCode[key].has(code)) rowNamesByCode[key].set(code, cells.name.trim() || '—')
    }
    if (!cells.active) variant.active = false
    else if (stored && hasOwn(stored, 'active')) variant.active = true
    checkStock(cells.stock, wholeStock, addFault)
    if (error.faults.length) errors.push(error)
    return variant
  })
  return { rows, errors }
}

export interface StockPlan {
  /** Quantities of a new item, by store and variant. */
  opening: Record<string, Record<string, number>>
  /** Differences to the stock of an existing item. */
  adjustments: Array<{ storeId: string; variantId: string; quantity: number }>
}

interface StockOptions {
  isNew: boolean
  activeStore: string
  /** Steps per unit: 1,000 allows three decimals. */
  precision: number
}

/**
 * Plans the first stock of a new item. A stored one is adjusted by the difference between the typed count and the one
 * that the form showed: sales go on while it is open.
 */
export function planStock(input: readonly VariantCells[], { isNew, activeStore, precision }: StockOptions): StockPlan {
  const plan: StockPlan = { opening: {}, adjustments: [] }
  const round = (quantity: number) => Math.round(quantity * precision) / precision
  const setOpening = (storeId: string, variantId: string, quantity: number) => {
    plan.opening[storeId] = { ...plan.opening[storeId], [variantId]: quantity }
  }
  for (const { id: variantId, stock } of input) {
    if (isNew) setOpening(activeStore, variantId, 0)
    for (const { storeId, value, shown } of stock) {
      const quantity = isBlank(value) ? 0 : round(Number(value) - (isNew ? 0 : Number(shown)))
      if (!quantity) continue
      if (isNew) setOpening(storeId, variantId, quantity)
      else plan.adjustments.push({ storeId, variantId, quantity })
    }
  }
  return plan
}
