import { Fault } from '../core/errors.ts'
import type { Item, ValueConfig, ValueItemType } from '../schemas/items.ts'

/** An item that sells value to be spent later, as its form says it: a balance, a punch card or a gift card. */

export type ValueFault = 'prepaid.item.invalid' | 'prepaid.item.minMax'
/** The field that is wrong, by the key of its label. */
type ValueField =
  'prepaid.item.amount' | 'prepaid.item.units' | 'prepaid.item.validity' | 'prepaid.item.min' | 'prepaid.item.max'

export interface ValueCells {
  type: ValueItemType
  /** The amount is typed at the till. */
  free: boolean
  price: string
  units: string
  /** A category; empty for everything. */
  target: string
  validity: string
  min: string
  max: string
}

const MOST_FREE = 100_000_000

function whole(text: string, field: ValueField, blank?: number): number {
  const value = text.trim() === '' ? blank : Number(text)
  if (value === undefined || !Number.isSafeInteger(value) || value < 1) {
    throw new Fault<ValueFault>('prepaid.item.invalid', { field })
  }
  return value
}

/** A bonus, a bearer card and further targets have no control here: they stay while the type does. */
function keptOf(type: ValueItemType, free: boolean, stored: ValueConfig | undefined): Partial<ValueConfig> {
  if (stored?.type !== type || free) return {}
  const { facial, bearer } = stored
  return { ...(facial !== undefined && { facial }), ...(bearer && { bearer }) }
}

function targetsOf(target: string, stored: ValueConfig | undefined): Pick<ValueConfig, 'targets'> {
  const before = stored?.targets
  if ((before?.categoryIds[0] ?? '') === target) return before ? { targets: before } : {}
  return target ? { targets: { itemIds: [], categoryIds: [target], tags: [] } } : {}
}

type ValueItemFields = Required<Pick<Item, 'kind' | 'trackStock' | 'variablePrice' | 'price' | 'value'>>

export function valueFields(cells: ValueCells, stored: Item | undefined): ValueItemFields {
  const { type } = cells
  const isCard = type === 'units'
  const free = cells.free && !isCard
  const value: ValueConfig = { type, amountMode: free ? 'free' : 'fixed', ...keptOf(type, free, stored?.value) }
  if (isCard) {
    value.units = whole(cells.units, 'prepaid.item.units')
    Object.assign(value, targetsOf(cells.target, stored?.value))
  }
  if (cells.validity.trim()) value.validityDays = whole(cells.validity, 'prepaid.item.validity')
  if (free) {
    value.min = whole(cells.min, 'prepaid.item.min', 1)
    value.max = whole(cells.max, 'prepaid.item.max', MOST_FREE)
    if (value.min > value.max) throw new Fault<ValueFault>('prepaid.item.minMax')
  }
  const price = free ? 0 : whole(cells.price, 'prepaid.item.amount')
  return { kind: 'value', trackStock: false, variablePrice: free, price, value }
}
