import { fail } from '../core/errors.ts'
import { assertId, assertMoney, findById, roundQuantity } from '../core/validate.ts'
import type { BasketLine, ListProvenance } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Customer } from '../schemas/people.ts'
import type { PriceEntry, PriceList, PriceTier, RoundMode } from '../schemas/price-lists.ts'
import type { State } from '../state/model.ts'
import { offsetOf } from './business-clock.ts'
import { promotionActive } from './promotions.ts'

const FLOOR_STEP = 100
/** Keeps a quotient such as 41.99999999999999 from being taken for a price below the step it stands on. */
const STEP_NOISE = 0.000000001

export interface PriceContext {
  at: string
  storeId?: string
  groupId?: string | null
  diningOption?: string | null
}

interface ListQuantity {
  quantity?: number
  /** The item's total over the whole sale, for lists that count it so. */
  itemQuantity?: number
}

type ListPrice = { price: number; minQuantity?: number; hidden?: undefined } | { hidden: true }

/** An empty condition is none; a sale without the value never meets one. */
function meets(allowed: readonly string[] | undefined, value: string | null | undefined): boolean {
  return !allowed?.length || (value != null && allowed.includes(value))
}

/** The lists that apply to a sale, in the order in which they are tried. */
export function eligibleLists(state: State, { at, storeId, groupId, diningOption }: PriceContext): PriceList[] {
  if (!Array.isArray(state?.priceLists)) return []
  const window = { at, offsetMinutes: offsetOf(state.settings?.utcOffsetMinutes), ...(storeId && { storeId }) }
  const general = (list: PriceList) => (list.diningOptions?.length ? 0 : 1)
  return state.priceLists
    .filter((list) => meets(list.customerGroupIds, groupId) && meets(list.diningOptions, diningOption))
    .filter((list) => promotionActive(list, window))
    .sort((a, b) => general(a) - general(b) || (a.priority ?? 0) - (b.priority ?? 0))
}

export function roundPrice(value: number, step = 0, mode: RoundMode = 'nearest'): number {
  if (!step) return Math.max(0, Math.round(value))
  const steps = value / step
  if (mode === 'up') return Math.max(0, Math.ceil(steps - STEP_NOISE) * step)
  if (mode === 'down') return Math.max(0, Math.floor(steps + STEP_NOISE) * step)
  return Math.max(0, Math.round(steps) * step)
}

function percentPrice(base: number, percent: number, { rule }: PriceList): number {
  return roundPrice((base * (100 + percent)) / 100, rule?.roundTo, rule?.roundMode)
}

/** Entries by item and variant. A list's entries are replaced as a whole, so their index lives as long as they do. */
const indexes = new WeakMap<readonly PriceEntry[], Map<string, PriceEntry>>()
const entryKey = (itemId: string, variantId?: string) => (variantId ? `${itemId} ${variantId}` : itemId)

function entryOf({ entries }: PriceList, itemId: string, variantId?: string): PriceEntry | undefined {
  if (!entries?.length) return undefined
  let index = indexes.get(entries)
  if (!index) {
    index = new Map(entries.map((entry) => [entryKey(entry.itemId, entry.variantId), entry]))
    indexes.set(entries, index)
  }
  return (variantId && index.get(entryKey(itemId, variantId))) || index.get(itemId)
}

function tierReached(tiers: readonly PriceTier[], quantity: number): PriceTier | undefined {
  return tiers.findLast((tier) => tier.minQuantity <= quantity)
}

/** What one list says of an item: a price, that it is not sold, or nothing. */
export function listUnitPrice(
  list: PriceList,
  item: Item,
  variant: Variant | null,
  { quantity = 1, itemQuantity = quantity }: ListQuantity = {},
): ListPrice | null {
  const catalogPrice = variant ? variant.price : item.price
  const entry = entryOf(list, item.id, variant?.id)
  if (entry?.hidden) return { hidden: true }
  if (entry?.price !== undefined) return { price: entry.price }
  if (entry?.percent !== undefined) return { price: percentPrice(catalogPrice, entry.percent, list) }
  const tier = entry?.tiers && tierReached(entry.tiers, list.tierScope === 'item' ? itemQuantity : quantity)
  if (tier) return { price: tier.price, minQuantity: tier.minQuantity }
  return list.rule ? { price: percentPrice(catalogPrice, list.rule.percent, list) } : null
}

/** The price of a line from the first list that covers it; null leaves the catalogue price. */
export function resolveLinePrice(
  lists: readonly PriceList[],
  item: Item,
  variant: Variant | null,
  { path = 'line', ...quantity }: ListQuantity & { path?: string } = {},
): { price: number; priceList: ListProvenance } | null {
  if (item.variablePrice) return null
  for (const list of lists) {
    const found = listUnitPrice(list, item, variant, quantity)
    if (!found) continue
    if (found.hidden) {
      return fail(
        'ITEM_HIDDEN_FOR_PRICE_LIST',
        `${path}: "${item.name}" is not sold with the price list "${list.name}"`,
      )
    }
    const priceList: ListProvenance = {
      id: list.id,
      name: list.name,
      ...(list.updatedAt && { version: list.updatedAt }),
      catalogPrice: variant ? variant.price : item.price,
      ...(found.minQuantity !== undefined && { minQuantity: found.minQuantity }),
    }
    return { price: found.price, priceList }
  }
  return null
}

/** How much of each item a sale holds, whatever the variants. */
export function itemQuantities(lines: readonly BasketLine[]): Map<string, number> {
  const totals = new Map<string, number>()
  for (const { itemId, quantity } of lines) {
    if (Number.isFinite(quantity) && quantity > 0)
      totals.set(itemId, roundQuantity((totals.get(itemId) ?? 0) + quantity))
  }
  return totals
}

/**
 * The customer group a sale is priced with. A named group is taken as it is, also when it was switched off since: an
 * offline sale must reach the price its till showed.
 */
export function saleGroup(
  state: State,
  payload: { customerGroupId?: unknown },
  customer: Customer | null,
  path: string,
): string | null {
  const at = `${path}.customerGroupId`
  if (payload.customerGroupId === undefined) {
    const group = findById(state.customerGroups, customer?.groupId)
    return group && group.active !== false ? group.id : null
  }
  if (payload.customerGroupId === null) return null
  const id = assertId(payload.customerGroupId, at)
  if (!customer) fail('CUSTOMER_REQUIRED_FOR_PRICE_GROUP', `${at} needs a customer on the sale`)
  if (!findById(state.customerGroups, id)) {
    fail('UNKNOWN_CUSTOMER_GROUP', `${at} references an unknown customer group`)
  }
  return id
}

/** The list price less the percent that may be given away, up to the next hundred. */
export function negotiationFloor(listPrice: number, maxPercent: number): number {
  return Math.ceil((listPrice * (100 - maxPercent)) / 100 / FLOOR_STEP) * FLOOR_STEP
}

export function negotiatePrice(
  item: Item,
  listPrice: number,
  value: unknown,
  path: string,
  isAgreed = false,
): { listPrice: number; price: number; floor: number } {
  const price = assertMoney(value, `${path}.negotiatedPrice`)
  const floor = Math.min(listPrice, negotiationFloor(listPrice, item.negotiable?.maxPercent ?? 0))
  if (isAgreed) return { listPrice: Math.max(listPrice, price), price, floor: Math.min(floor, price) }
  if (!item.negotiable) fail('PRICE_NOT_NEGOTIABLE', `${path}: "${item.name}" has no negotiable price`)
  if (price > listPrice) fail('PRICE_ABOVE_LIST', `${path}: ${price} is above the price ${listPrice}`)
  if (price < floor) fail('PRICE_BELOW_FLOOR', `${path}: ${price} is below the floor ${floor} of "${item.name}"`)
  return { listPrice, price, floor }
}
