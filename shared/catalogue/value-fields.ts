import { Fault } from '../core/errors.ts'
import type { Item, ValueConfig, ValueItemType } from '../schemas/items.ts'

/** Value items in the item form: balances, punch cards and gift cards. */

export type ValueFault = 'prepaid.item.invalid' | 'prepaid.item.minMax'
/** Keys of the labels of fields that may be invalid. */
type ValueField =
  'prepaid.item.amount' | 'prepaid.item.units' | 'prepaid.item.validity' | 'prepaid.item.min' | 'prepaid.item.max'

export interface ValueCells {
  type: ValueItemType
  /** The amount is typed at the till. */
  free: boolean
  price: string
  units: string
  /** A category id. Empty for all items. */
  target: string
  validity: string
  min: string
  max: string
}

const MAX_FREE_AMOUNT = 100_000_000

function parsePositiveInteger(text: string, field: ValueField, defaultValue?: number): number {
  const value = text.trim() === '' ? defaultValue : Number(text)
  if (value === undefined || !Number.isSafeInteger(value) || value < 1) {
    throw new Fault<ValueFault>('prepaid.item.invalid', { field })
  }
  return value
}

/** Keeps stored settings that have no field in the form, such as a bonus, unless the type changes. */
function keptSettings(type: ValueItemType, free: boolean, stored: ValueConfig | undefined): Partial<ValueConfig> {
  if (stored?.type !== type || free) return {}
  const { facial, bearer } = stored
  return { ...(facial !== undefined && { facial }), ...(bearer && { bearer }) }
}

/** The form shows only the first category. Unless it was changed, all stored targets stay. */
function parseTargets(target: string, stored: ValueConfig | undefined): Pick<ValueConfig, 'targets'> {
  const previous = stored?.targets
  if ((previous?.categoryIds[0] ?? '') === target) return previous ? { targets: previous } : {}
  return target ? { targets: { itemIds: [], categoryIds: [target], tags: [] } } : {}
}

type ValueItemFields = Required<Pick<Item, 'kind' | 'trackStock' | 'variablePrice' | 'price' | 'value'>>

export function valueFields(cells: ValueCells, stored: Item | undefined): ValueItemFields {
  const { type } = cells
  const isCard = type === 'units'
  const free = cells.free && !isCard
  const value: ValueConfig = { type, amountMode: free ? 'free' : 'fixed', ...keptSettings(type, free, stored?.value) }
  if (isCard) {
    value.units = parsePositiveInteger(cells.units, 'prepaid.item.units')
    Object.assign(value, parseTargets(cells.target, stored?.value))
  }
  if (cells.validity.trim()) value.validityDays = parsePositiveInteger(cells.validity, 'prepaid.item.validity')
  if (free) {
    value.min = parsePositiveInteger(cells.min, 'prepaid.item.min', 1)
    value.max = parsePositiveInteger(cells.max, 'prepaid.item.max', MAX_FREE_AMOUNT)
    if (value.min > value.max) throw new Fault<ValueFault>('prepaid.item.minMax')
  }
  const price = free ? 0 : parsePositiveInteger(cells.price, 'prepaid.item.amount')
  return { kind: 'value', trackStock: false, variablePrice: free, price, value }
}
