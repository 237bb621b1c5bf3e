import { Fault } from '../core/errors.ts'
import { findById, hasOwn } from '../core/validate.ts'
import type { LegacyModifier, Variant } from '../schemas/items.ts'

/** The variants, add-ons and options of an item as somebody edits them: rows of texts, judged one by one. */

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
  /** What the cell showed when the form opened. */
  shown: string
}

export interface RowCells {
  /** A new row has the one that it will be stored with, so that a second try to save makes no second row. */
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
  /** The cells that are wrong. */
  columns: string[]
}

/** Names the price that one row adds or asks. */
type PricedRow = Pick<LegacyModifier, 'id' | 'name' | 'price' | 'cost'>

const isBlank = (text: string) => !text.trim()

/** Without the rows that were added and left alone: they never stand in the way. */
export function filledRows<Cells extends RowCells & Partial<VariantCells>>(
  rows: readonly Cells[],
  stored: ReadonlyArray<{ id: string }> = [],
): Cells[] {
  return rows.filter(({ id, name, price, cost, sku = '', barcode = '', stock = [] }) => {
    const known = findById(stored, id) !== undefined
    const noStock = stock.every(({ value }) => isBlank(value) || (!known && Number(value) === 0))
    return !noStock || ![name, price, cost, sku, barcode].every(isBlank)
  })
}

/** A whole amount of 0 or more; null for anything else. */
function amountOf(text: string): number | null {
  const amount = Number(text)
  return !isBlank(text) && Number.isSafeInteger(amount) && amount >= 0 ? amount : null
}

/** Collects what is wrong with one row. */
function judge(id: string) {
  const error: RowError = { id, faults: [], columns: [] }
  const refuse = (key: RowFault, column: string, name?: string) => {
    error.faults.push(new Fault(key, name === undefined ? {} : { name }))
    if (!error.columns.includes(column)) error.columns.push(column)
  }
  return { error, refuse }
}
type Refuse = ReturnType<typeof judge>['refuse']

function readRow<Row extends PricedRow>(
  cells: RowCells,
  stored: Row | undefined,
  names: Set<string>,
  refuse: Refuse,
): PricedRow {
  const name = cells.name.trim()
  const key = name.toLocaleLowerCase()
  if (!name) refuse('item.row.nameRequired', 'name')
  else if (names.has(key)) refuse('item.row.nameDuplicate', 'name')
  names.add(key)
  const price = amountOf(cells.price)
  if (price === null) refuse('item.row.priceInvalid', 'price')
  const cost = isBlank(cells.cost) ? undefined : amountOf(cells.cost)
  if (cost === null) refuse('item.row.costInvalid', 'cost')
  const { cost: _cost, ...kept } = stored ?? ({} as Partial<Row>)
  const row = { ...kept, id: cells.id, name, price: price ?? 0 }
  return cost == null ? row : { ...row, cost }
}

interface ReadRows<Row> {
  rows: Row[]
  errors: RowError[]
}

/** Add-ons of an item, or options of a group. What the rows don't show of a stored one stays with it. */
export function readOptions<Row extends PricedRow>(
  given: readonly RowCells[],
  stored: readonly Row[] = [],
): ReadRows<Row> {
  const names = new Set<string>()
  const errors: RowError[] = []
  const rows = given.map((cells) => {
    const { error, refuse } = judge(cells.id)
    const row = readRow(cells, findById(stored, cells.id), names, refuse)
    if (error.faults.length) errors.push(error)
    return row as Row
  })
  return { rows, errors }
}

function assertStock(stock: readonly StockCell[], whole: boolean, refuse: Refuse): void {
  const wrong = stock.some(({ value, shown }) => {
    if (isBlank(value) || (!isBlank(shown) && Number(shown) === Number(value))) return false
    const quantity = Number(value)
    return !Number.isFinite(quantity) || quantity < 0 || (whole && !Number.isInteger(quantity))
  })
  if (wrong) refuse(whole ? 'item.row.stockWhole' : 'item.row.stockInvalid', 'stock')
}

interface VariantOptions {
  /** Who has each code: other items, their variants, and the item itself. */
  taken: ReadonlyMap<string, string>
  /** Nobody sells half a shirt. */
  wholeStock: boolean
}

export function readVariants(
  given: readonly VariantCells[],
  previous: readonly Variant[],
  { taken, wholeStock }: VariantOptions,
): ReadRows<Variant> {
  const names = new Set<string>()
  const used = { sku: new Map<string, string>(), barcode: new Map<string, string>() }
  const errors: RowError[] = []

  const rows = given.map((cells) => {
    const { error, refuse } = judge(cells.id)
    const stored = findById(previous, cells.id)
    const variant: Variant = readRow(cells, stored, names, refuse)
    for (const key of ['sku', 'barcode'] as const) {
      const code = cells[key].trim()
      delete variant[key]
      if (!code) continue
      variant[key] = code
      // A code that the row had already is nobody's fault here: it must not block the rest.
      const holder = code === stored?.[key] ? undefined : (used[key].get(code) ?? taken.get(code))
      if (holder !== undefined) refuse(`item.row.${key}Duplicate`, key, holder)
      if (!used[key].has(code)) used[key].set(code, cells.name.trim() || '—')
    }
    if (!cells.active) variant.active = false
    else if (stored && hasOwn(stored, 'active')) variant.active = true
    assertStock(cells.stock, wholeStock, refuse)
    if (error.faults.length) errors.push(error)
    return variant
  })
  return { rows, errors }
}

export interface StockPlan {
  /** Of a new item: by store, then by variant. */
  opening: Record<string, Record<string, number>>
  /** Of one that is sold already: what each count differs by. */
  adjustments: Array<{ storeId: string; variantId: string; quantity: number }>
}

interface StockOptions {
  isNew: boolean
  activeStore: string
  /** Parts that a piece can be sold in. */
  precision: number
}

/** Sales go on while the form is open: what was typed counts against what it showed, never against what is there now. */
export function planStock(given: readonly VariantCells[], { isNew, activeStore, precision }: StockOptions): StockPlan {
  const plan: StockPlan = { opening: {}, adjustments: [] }
  const round = (quantity: number) => Math.round(quantity * precision) / precision
  const open = (storeId: string, variantId: string, quantity: number) => {
    plan.opening[storeId] = { ...plan.opening[storeId], [variantId]: quantity }
  }
  for (const { id: variantId, stock } of given) {
    if (isNew) open(activeStore, variantId, 0)
    for (const { storeId, value, shown } of stock) {
      const quantity = isBlank(value) ? 0 : round(Number(value) - (isNew ? 0 : Number(shown)))
      if (!quantity) continue
      if (isNew) open(storeId, variantId, quantity)
      else plan.adjustments.push({ storeId, variantId, quantity })
    }
  }
  return plan
}
