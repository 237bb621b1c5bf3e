import { fail } from '../core/errors.ts'
import { sum, sumsBy } from '../core/money.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { stockTotal } from '../core/stock-total.ts'
import {
  assertId,
  type Bounds,
  findById,
  hasOwn,
  isPlainObject,
  optionalText,
  roundQuantity,
} from '../core/validate.ts'
import type { Reservation } from '../orders/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { type PlannedChange, valuation } from './average-cost.ts'
import { findCountAfter } from './last-count.ts'
import type { StockChange, StockMovement } from './rows.ts'

const CLOSED_ORDER_STATUSES: readonly unknown[] = ['picked_up', 'cancelled']

export function itemHasVariants(item: Pick<Item, 'variants'> | null | undefined): boolean {
  return Array.isArray(item?.variants) && item.variants.length > 0
}

/** Stock of an item at a store. Old items have a single number, which belongs to the main store. */
function storeEntry(item: Item, storeId: string): number | Record<string, number> | undefined {
  const { stockByStore = {}, stock } = item
  if (hasOwn(stockByStore, storeId)) return stockByStore[storeId]
  return storeId === MAIN_STORE ? stock : undefined
}

/** True if an item has one quantity at a store, rather than one for each variant. */
export function pooledAt(item: Item, storeId: string): boolean {
  return !itemHasVariants(item) || typeof storeEntry(item, storeId) === 'number'
}

/**
 * The variant whose stock a change affects. Null if the store has one quantity for all variants, whatever variant was
 * named. Otherwise refuses a missing or unknown one.
 */
export function slotVariant(item: Item, storeId: string, variantId: string | null | undefined): string | null {
  if (pooledAt(item, storeId)) return null
  if (!variantId) return fail('VARIANT_REQUIRED', `item "${item.id}" tracks stock per variant`)
  return requireVariant(item, variantId)
}

export function requireVariant(item: Item, variantId: string): string {
  if (!findById(item.variants, variantId)) fail('UNKNOWN_VARIANT', `item "${item.id}" has no variant "${variantId}"`)
  return variantId
}

/**
 * Stock of a variant, or of all of them if none is named. If the store has one quantity for all variants, returns that
 * for each.
 */
export function stockOf(item: Item, storeId = MAIN_STORE, variantId?: string | null): number {
  const entry = storeEntry(item, storeId)
  if (variantId && isPlainObject(entry)) return hasOwn(entry, variantId) ? (entry[variantId] ?? 0) : 0
  return roundQuantity(stockTotal(entry))
}

/** Never true if the shop allows negative stock. Screens check this beforehand, and the ledger again at each change. */
export function isStockShort({ settings }: Pick<State, 'settings'>, available: number, quantity: number): boolean {
  return settings.allowNegativeStock !== true && quantity > available
}

export function getStock(state: State, itemId: string, storeId = MAIN_STORE, variantId?: string | null): number {
  assertId(itemId, 'itemId')
  assertId(storeId, 'storeId')
  if (variantId) assertId(variantId, 'variantId')
  const item = rowById(state.items, itemId)
  return item ? stockOf(item, storeId, variantId) : 0
}

const openReservations = ({ engagements = [] }: Pick<State, 'engagements'>, storeId: string): Reservation[] =>
  engagements.flatMap(({ status, reservations = [] }) =>
    CLOSED_ORDER_STATUSES.includes(status) ? [] : reservations.filter((row) => row.storeId === storeId),
  )

export function reservedQuantity(
  state: Pick<State, 'engagements'>,
  itemId: string,
  storeId = MAIN_STORE,
  variantId: string | null = null,
): number {
  const matches = (row: Reservation) => row.itemId === itemId && (variantId === null || row.variantId === variantId)
  return roundQuantity(sum(openReservations(state, storeId).filter(matches), ({ quantity }) => quantity))
}

/** Reserved quantity by item, for lists. */
export const reservedQuantities = (state: Pick<State, 'engagements'>, storeId: string): Map<string, number> =>
  sumsBy(openReservations(state, storeId), ({ itemId, quantity }) => [itemId, quantity])

export function availableStock(state: State, itemId: string, storeId = MAIN_STORE, variantId?: string | null): number {
  return roundQuantity(
    getStock(state, itemId, storeId, variantId) - reservedQuantity(state, itemId, storeId, variantId),
  )
}

/** Returns an empty text if no reason was given. */
export function assertReason(value: unknown, path: string, { min = 0, max = 300 }: Bounds = {}): string {
  return optionalText(value, path, { min, max })
}

/**
 * A later count had already included this change. Adds a row that cancels it out, so that the counted stock stays and
 * the ledger still adds up.
 */
function withOffset(plan: PlannedChange, count: StockMovement): PlannedChange[] {
  const { before, quantity } = plan
  const { type, reason, countedAt } = count
  const offset = {
    ...plan,
    type,
    reason,
    countedAt,
    count,
    quantity: -quantity || 0,
    unitCost: undefined,
    valued: false,
  }
  // In this order, the balance doesn't fall below zero in between.
  if (quantity > 0) return [plan, { ...offset, before: plan.after, after: before }]
  const between = roundQuantity(before - quantity)
  return [
    { ...offset, after: between },
    { ...plan, before: between, after: before },
  ]
}

/** Validates the changes against running balances, so that two lines of one sale can't both take the last piece. */
function planChanges(state: State, changes: readonly StockChange[], movedAt: string): PlannedChange[] {
  const balances = new Map<string, number>()
  return changes.flatMap((change, index): PlannedChange[] => {
    const label = `stock change #${index + 1}`
    const { storeId } = change
    const item = rowById(state.items, change.itemId)
    if (!item) return fail('UNKNOWN_ITEM', `${label}: unknown item "${change.itemId}"`)
    if (item.trackStock === false) fail('STOCK_NOT_TRACKED', `${label}: item "${item.name}" does not track stock`)
    if (!findById(state.stores, storeId)) fail('UNKNOWN_STORE', `${label}: unknown store "${storeId}"`)
    const variantId = slotVariant(item, storeId, change.variantId)

    const slotKey = JSON.stringify([item.id, storeId, variantId])
    const before = balances.get(slotKey) ?? stockOf(item, storeId, variantId)
    const delta = change.absolute ? roundQuantity(change.quantity - before) : change.delta
    const after = roundQuantity(before + delta)
    const slot = { itemId: item.id, storeId, variantId }
    const count = change.absolute ? undefined : findCountAfter(state, slot, change.countedAt ?? movedAt)
    if (!count && isStockShort(state, before, roundQuantity(-delta))) {
      // Clients read this wording to say what is missing: keep it word for word.
      const name = `"${item.name}"${variantId ? ` (${variantId})` : ''}`
      fail('INSUFFICIENT_STOCK', `${label}: ${name} at ${storeId} has ${before}, needs ${roundQuantity(-delta)}`)
    }
    const plan = {
      item,
      storeId,
      variantId,
      namedVariantId: variantId === null && findById(item.variants, change.variantId) ? change.variantId : null,
      before,
      after,
      quantity: roundQuantity(delta),
      type: change.type,
      reason: change.reason ?? '',
      unitCost: change.unitCost,
      valued: change.valued === true,
      countedAt: change.countedAt,
    }
    if (count) return withOffset(plan, count)
    balances.set(slotKey, after)
    return [plan]
  })
}

function writeSlot({ items }: State, { id }: Item, storeId: string, variantId: string | null, quantity: number): void {
  // An earlier change of the same list may have replaced the item's row.
  const item = editRow(items, rowById(items, id) as Item)
  const stock = item.stockByStore ?? {}
  if (typeof item.stock === 'number' && !hasOwn(stock, MAIN_STORE)) stock[MAIN_STORE] = item.stock
  delete item.stock
  const entry = hasOwn(stock, storeId) ? stock[storeId] : undefined
  if (variantId === null) stock[storeId] = quantity
  else stock[storeId] = { ...(isPlainObject(entry) && entry), [variantId]: quantity }
  item.stockByStore = stock
}

/** Gives each variant of an item its own quantity at a store. The caller has already set the shared stock to 0. */
export function splitByVariant({ items }: State, itemId: string, storeId: string): void {
  const item = editRow(items, rowById(items, itemId) as Item)
  item.stockByStore = { ...item.stockByStore, [storeId]: {} }
  if (storeId === MAIN_STORE) delete item.stock
}

const movementSource = ({ refType, refId, actor, deviceId, at }: StockMovement) => ({
  refType,
  refId,
  actor,
  deviceId,
  at,
})

/**
 * Every change of a quantity on hand goes through here. All are validated before any is written. Returns a movement for
 * each change, without the rows that cancel late ones out.
 */
export function applyStockChanges(
  state: State,
  changes: readonly StockChange[],
  command: Command,
  { refId = command.id, refType = command.type }: { refId?: string; refType?: string } = {},
): StockMovement[] {
  const planned = planChanges(state, changes, command.at)
  const valuations = planned.map((change) => valuation(state, change))
  const source = { refType, refId, actor: command.actor, deviceId: command.deviceId, at: command.at }
  return planned.flatMap((change, index): StockMovement[] => {
    const { item, storeId, variantId, namedVariantId, before, after, quantity, type, reason, countedAt, count } = change
    writeSlot(state, item, storeId, variantId, after)
    const movement: StockMovement = {
      id: `${command.id}:sm${state.stockMovements.length + 1}`,
      type,
      itemId: item.id,
      itemName: item.name,
      variantId,
      ...(namedVariantId && { pooledVariantId: namedVariantId }),
      storeId,
      quantity,
      before,
      after,
      reason,
      ...(count ? movementSource(count) : source),
      ...valuations[index],
      ...(countedAt && countedAt !== command.at && { countedAt }),
    }
    state.stockMovements.push(movement)
    return count ? [] : [movement]
  })
}
