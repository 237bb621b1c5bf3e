import { fail } from '../core/errors.ts'
import { assertId, assertMoney, findById, roundQuantity } from '../core/validate.ts'
import type { BasketLine, ListProvenance } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Customer } from '../schemas/people.ts'
import type { PriceEntry, PriceList, PriceTier, RoundMode } from '../schemas/price-lists.ts'
import type { State } from '../state/model.ts'
import { offsetOrDefault } from './business-clock.ts'
import { promotionActive } from './promotions.ts'

const FLOOR_STEP = 100
/** Tolerance for floating-point errors: 41.99999999999999 steps are 42. */
const STEP_TOLERANCE = 0.000000001

export interface PriceContext {
  at: string
  storeId?: string
  groupId?: string | null
  diningOption?: string | null
}

interface ListQuantity {
  quantity?: number
  /** Total quantity of the item in the sale, for lists whose tiers count it. */
  itemQuantity?: number
}

type ListPrice = { price: number; minQuantity?: number; hidden?: undefined } | { hidden: true }

/** True if there is no condition. A sale without the value never meets one. */
function meetsCondition(allowed: readonly string[] | undefined, value: string | null | undefined): boolean {
  return !allowed?.length || (value != null && allowed.includes(value))
}

/** The lists that apply to a sale, in order of precedence. */
export function eligibleLists(state: State, { at, storeId, groupId, diningOption }: PriceContext): PriceList[] {
  if (!Array.isArray(state?.priceLists)) return []
  const window = { at, offsetMinutes: offsetOrDefault(state.settings?.utcOffsetMinutes), ...(storeId && { storeId }) }
  const diningRank = (list: PriceList) => (list.diningOptions?.length ? 0 : 1)
  return state.priceLists
    .filter(
      (list) => meetsCondition(list.customerGroupIds, groupId) && meetsCondition(list.diningOptions, diningOption),
    )
    .filter((list) => promotionActive(list, window))
    .sort((a, b) => diningRank(a) - diningRank(b) || (a.priority ?? 0) - (b.priority ?? 0))
}

export function roundPrice(value: number, step = 0, mode: RoundMode = 'nearest'): number {
  if (!step) return Math.max(0, Math.round(value))
  const steps = value / step
  if (mode === 'up') return Math.max(0, Math.ceil(steps - STEP_TOLERANCE) * step)
  if (mode === 'down') return Math.max(0, Math.floor(steps + STEP_TOLERANCE) * step)
  return Math.max(0, Math.round(steps) * step)
}

function percentPrice(base: number, percent: number, { rule }: PriceList): number {
  return roundPrice((base * (100 + percent)) / 100, rule?.roundTo, rule?.roundMode)
}

/** Entries by item and variant. Cached by array, since a list's entries are always replaced as a whole. */
const entryIndexes = new WeakMap<readonly PriceEntry[], Map<string, PriceEntry>>()
const entryKey = (itemId: string, variantId?: string) => (variantId ? `${itemId} ${variantId}` : itemId)

function findEntry({ entries }: PriceList, itemId: string, variantId?: string): PriceEntry | undefined {
  if (!entries?.length) return undefined
  let index = entryIndexes.get(entries)
  if (!index) {
    index = new Map(entries.map((entry) => [entryKey(entry.itemId, entry.variantId), entry]))
    entryIndexes.set(entries, index)
  }
  return (variantId && index.get(entryKey(itemId, variantId))) || index.get(itemId)
}

function findTier(tiers: readonly PriceTier[], quantity: number): PriceTier | undefined {
  return tiers.findLast((tier) => tier.minQuantity <= quantity)
}

/** The price in one list, `hidden` if the list doesn't sell the item, or null if it has no price for it. */
export function listUnitPrice(
  list: PriceList,
  item: Item,
  variant: Variant | null,
  { quantity = 1, itemQuantity = quantity }: ListQuantity = {},
): ListPrice | null {
  const catalogPrice = variant ? variant.price : item.price
  const entry = findEntry(list, item.id, variant?.id)
  if (entry?.hidden) return { hidden: true }
  if (entry?.price !== undefined) return { price: entry.price }
  if (entry?.percent !== undefined) return { price: percentPrice(catalogPrice, entry.percent, list) }
  const tier = entry?.tiers && findTier(entry.tiers, list.tierScope === 'item' ? itemQuantity : quantity)
  if (tier) return { price: tier.price, minQuantity: tier.minQuantity }
  return list.rule ? { price: percentPrice(catalogPrice, list.rule.percent, list) } : null
}

/**
 * Uses the first list that has a price for the item, or hides it: then the sale is refused. Null means the catalogue
 * price.
 */
export function resolveLinePrice(
  lists: readonly PriceList[],
  item: Item,
  variant: Variant | null,
  { path = 'line', ...quantity }: ListQuantity & { path?: string } = {},
): { price: number; priceList: ListProvenance } | null {
  if (item.variablePrice) return null
  for (const list of lists) {
    const listPrice = listUnitPrice(list, item, variant, quantity)
    if (!listPrice) continue
    if (listPrice.hidden) {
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
      ...(listPrice.minQuantity !== undefined && { minQuantity: listPrice.minQuantity }),
    }
    return { price: listPrice.price, priceList }
  }
  return null
}

/** Quantities by item, all variants together. */
export function itemQuantities(lines: readonly BasketLine[]): Map<string, number> {
  const totals = new Map<string, number>()
  for (const { itemId, quantity } of lines) {
    if (Number.isFinite(quantity) && quantity > 0)
      totals.set(itemId, roundQuantity((totals.get(itemId) ?? 0) + quantity))
  }
  return totals
}

/**
 * The customer group for a sale's prices. A group that the sale names is accepted even if it was switched off since: an
 * offline sale must get the price that its till showed.
 */
export function saleGroup(
  state: State,
  payload: { customerGroupId?: unknown },
  customer: Customer | null,
  path: string,
): string | null {
  const groupPath = `${path}.customerGroupId`
  if (payload.customerGroupId === undefined) {
    const group = findById(state.customerGroups, customer?.groupId)
    return group && group.active !== false ? group.id : null
  }
  if (payload.customerGroupId === null) return null
  const id = assertId(payload.customerGroupId, groupPath)
  if (!customer) fail('CUSTOMER_REQUIRED_FOR_PRICE_GROUP', `${groupPath} needs a customer on the sale`)
  if (!findById(state.customerGroups, id)) {
    fail('UNKNOWN_CUSTOMER_GROUP', `${groupPath} references an unknown customer group`)
  }
  return id
}

/** The list price minus the largest discount, rounded up to the next 100. */
export function negotiationFloor(listPrice: number, maxPercent: number): number {
  return Math.ceil((listPrice * (100 - maxPercent)) / 100 / FLOOR_STEP) * FLOOR_STEP
}

/** Refuses a price above the list price or below the floor. If it `isAgreed`, guests ordered at it, and it stays. */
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
