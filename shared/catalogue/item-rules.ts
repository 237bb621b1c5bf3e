import { fail } from '../core/errors.ts'
import { clone, isEqualJson } from '../core/json.ts'
import { firstNaming } from '../core/row-index.ts'
import { findById, hasOwn, isPlainObject } from '../core/validate.ts'
import { hasStock, type Item, type StockMap } from '../schemas/items.ts'
import { assertPlainMenu } from '../schemas/menus.ts'
import type { FinalizeOptions } from '../state/finalize.ts'
import type { State } from '../state/model.ts'
import { ingredientsIn, isOnTicket, isPromised, itemPartKey } from '../state/references.ts'
import type { StockDocument } from '../stock/document-rows.ts'
import { isFinal } from '../stock/documents.ts'
import { defaultPurchaseUnit, unitInUse } from '../stock/units.ts'
import type { Coded } from './barcodes.ts'

/** Old rows have a single number, which is the stock of the main store. */
function storedStock({ stockByStore, stock }: Item): StockMap {
  return stockByStore ?? (stock === undefined ? {} : { main: stock })
}

function assertRecipe(item: Item, { existing, context, id }: FinalizeOptions<Item>): void {
  if (!item.components?.length) return
  if (context.state.items.some((otherItem) => otherItem.components?.some((part) => part.itemId === id))) {
    fail('COMPOSITE_NESTING_UNSUPPORTED', 'An ingredient already used in a recipe cannot become another recipe')
  }
  // Only checked for a first recipe: later, deliveries and offline sales may still change the stock, and nobody could
  // adjust it.
  if (!existing?.components?.length && hasStock(item.stockByStore)) {
    fail('COMPOSITE_FINISHED_STOCK', 'Adjust finished item stock to zero before using a recipe')
  }
}

function wasSoldAsIngredient(state: State, itemId: string, variantId: string): boolean {
  const archivedIngredients = state.history?.ingredients ?? {}
  if (hasOwn(archivedIngredients, itemId) && archivedIngredients[itemId]?.includes(variantId)) return true
  return firstNaming(state.sales, ingredientsIn, itemPartKey(itemId, variantId)) !== undefined
}

/** A transfer request never becomes final: it is completed once its goods have arrived. */
const isCompleted = (document: StockDocument) =>
  isFinal(document) || (document.type === 'transfer_request' && ['received', 'applied'].includes(document.status))

/** Open stock documents couldn't be completed without the variant. */
function isOnOpenDocument({ documents }: State, itemId: string, variantId: string): boolean {
  return documents.some(
    (document) =>
      !isCompleted(document) && document.lines.some((line) => line.itemId === itemId && line.variantId === variantId),
  )
}

/** Searches the receipts only if a variant is removed, so that other edits stay fast. */
function assertRemovedVariantsUnused(item: Item, { existing, context, id }: FinalizeOptions<Item>): void {
  const removed = existing?.variants?.filter((variant) => !findById(item.variants, variant.id)) ?? []
  if (removed.some((variant) => isOnTicket(context.state, id, variant.id))) {
    fail('DELETE_BLOCKED', 'open tickets contain this variant')
  }
  if (removed.some((variant) => isPromised(context.state, id, variant.id))) {
    fail('DELETE_BLOCKED', 'open orders contain this variant')
  }
  if (removed.some((variant) => isOnOpenDocument(context.state, id, variant.id))) {
    fail('DELETE_BLOCKED', 'pending documents contain this variant')
  }
  if (removed.some((variant) => wasSoldAsIngredient(context.state, id, variant.id))) {
    fail(
      'VARIANT_IN_RECEIPTS',
      'An ingredient variant used in historical receipts must be deactivated instead of removed',
    )
  }
}

/**
 * Drops the entries of removed variants, which must be 0. If an item gets variants, a store's single count is replaced
 * by counts per variant once it is 0.
 */
function stockWithoutRemovedVariants(stock: StockMap, item: Item, path: string): StockMap {
  const entries = Object.entries(stock).map(([storeId, entry]) => {
    if (!isPlainObject(entry)) return [storeId, entry === 0 && item.variants?.length ? {} : entry]
    const keptEntries = Object.entries(entry).filter(([variantId, quantity]) => {
      if (findById(item.variants, variantId)) return true
      if (quantity !== 0) {
        fail('VARIANT_HAS_STOCK', `${path}.variants: variant "${variantId}" still holds stock at ${storeId}`)
      }
      return false
    })
    return [storeId, item.variants?.length ? Object.fromEntries(keptEntries) : 0]
  })
  return Object.fromEntries(entries)
}

/** Only stock commands change stock and reorder rules. */
function keepStockAndReorderRules(item: Item, existing: Item, { data, path }: FinalizeOptions<Item>): void {
  const stock = storedStock(existing)
  if (data.stockByStore !== undefined && !isEqualJson(item.stockByStore, stock)) {
    fail('STOCK_READONLY', `${path}.stockByStore cannot be edited through entity.upsert; use stock.adjust`)
  }
  if (data.reorder !== undefined && !isEqualJson(item.reorder ?? null, existing.reorder ?? null)) {
    fail('REORDER_READONLY', `${path}.reorder cannot be edited through entity.upsert; use stock.rules.set`)
  }
  if (existing.reorder) item.reorder = clone(existing.reorder)
  item.stockByStore = stockWithoutRemovedVariants(stock, item, path)
}

const hasCode = (rows: readonly Coded[] | undefined, code: string) =>
  rows?.some((row) => row.barcode === code || row.sku === code) ?? false

/** Ignores the codes of units. */
function itemHasCode(item: Item, code: string): boolean {
  return item.barcode === code || item.sku === code || hasCode(item.variants, code)
}

function itemHasUnitCode({ units, variants }: Item, code: string): boolean {
  return hasCode(units, code) || (variants?.some((variant) => hasCode(variant.units, code)) ?? false)
}

/**
 * Codes must be unique in the catalogue. It is searched only if a unit has a code, since imports have thousands of
 * rows.
 */
function assertUnitCodesFree(item: Item, { context, id, path }: FinalizeOptions<Item>): void {
  const overrides = item.variants?.flatMap((variant) => variant.units ?? []) ?? []
  const codes = [...(item.units ?? []), ...overrides].flatMap(({ barcode = '', sku = '' }) => [barcode, sku])
  for (const [index, code] of codes.entries()) {
    if (!code) continue
    const isUsedElsewhere = (otherItem: Item) =>
      otherItem.id !== id && (itemHasCode(otherItem, code) || itemHasUnitCode(otherItem, code))
    if (codes.indexOf(code) < index || itemHasCode(item, code) || context.state.items.some(isUsedElsewhere)) {
      fail('BARCODE_TAKEN', `${path}.units: the code "${code}" is already used in the catalogue`)
    }
  }
}

/** Receipts and documents were counted with the unit's conversion factor. */
function assertUsedUnitsUnchanged(item: Item, { existing, context, id, path }: FinalizeOptions<Item>): void {
  for (const unit of existing?.units ?? []) {
    const nextUnit = findById(item.units, unit.id)
    if (nextUnit?.factor === unit.factor || !unitInUse(context.state, id, unit)) continue
    if (!nextUnit) {
      fail('UNIT_IN_USE', `${path}.units: "${unit.name}" has served; deactivate it instead of removing it`)
    }
    fail('UNIT_FACTOR_LOCKED', `${path}.units: the factor of "${unit.name}" is frozen once used; create a new unit`)
  }
}

/** Validates the units, and sets the pack size to that of the purchase unit. */
export function finalizeItemUnits(item: Item, options: FinalizeOptions<Item>): void {
  const { existing, path } = options
  if (!item.units?.length && !existing?.units?.length) {
    delete item.packSize
    return
  }
  for (const [index, variant] of (item.variants ?? []).entries()) {
    const unknownUnit = variant.units?.find(({ unitId }) => !findById(item.units, unitId))
    if (unknownUnit) {
      fail('UNKNOWN_UNIT', `${path}.variants[${index}].units: "${unknownUnit.unitId}" is not a unit of the item`)
    }
  }
  assertUnitCodesFree(item, options)
  assertUsedUnitsUnchanged(item, options)
  if (existing && (existing.unit ?? '') !== (item.unit ?? '') && hasStock(storedStock(existing))) {
    fail('BASE_UNIT_LOCKED', `${path}.unit: bring the stock to 0 in every store before changing the base unit`)
  }
  const purchaseUnit = defaultPurchaseUnit(item)
  if (purchaseUnit) item.packSize = purchaseUnit.factor
  else delete item.packSize
  if (!item.units?.length) delete item.units
}

/** Undefined if the item can be sold as a balance, punch card or gift card. */
function valueItemFault(item: Item): string | undefined {
  const { value, price } = item
  if (!value) return 'an item of kind "value" needs its value settings'
  if (item.trackStock !== false) return 'a value item holds no stock (trackStock: false)'
  if (hasStock(item.stockByStore)) return 'a value item holds no stock'
  const lists = [item.variants, item.modifiers, item.modifierGroupIds, item.components]
  if (lists.some((list) => list?.length) || item.menu || item.negotiable) {
    return 'a value item has no variant, option, recipe, menu or negotiated price'
  }
  if (item.taxIds?.length || item.taxClass) {
    return 'a value item is never taxed at the sale (taxes apply when it is used)'
  }
  if (value.amountMode === 'free') return item.variablePrice ? undefined : 'a free amount is a variable-priced item'
  if (item.variablePrice || price < 1) return "a fixed amount is the item's price (≥ 1, not variable)"
  if (value.facial !== undefined && value.facial <= price) return 'a facial value is above the price (a bonus)'
  return undefined
}

/** Validates the settings of a value item, and refuses them on other items. */
export function finalizeValueItem(item: Item, path: string): void {
  if (item.kind !== 'value') {
    if (item.value) fail('VALUE_ITEM_INVALID', `${path}.value is for an item of kind "value"`)
    return
  }
  const fault = valueItemFault(item)
  if (fault) fail('VALUE_ITEM_INVALID', `${path}: ${fault}`)
}

/** Validates an item as a whole, and completes the new row in place. */
export function finalizeItem(item: Item, options: FinalizeOptions<Item>): Item {
  const { existing, data, path } = options
  if (existing && data.stockByStore === undefined) item.stockByStore = clone(storedStock(existing))
  assertRecipe(item, options)
  assertRemovedVariantsUnused(item, options)
  if (existing) keepStockAndReorderRules(item, existing, options)
  else if (item.reorder) fail('REORDER_READONLY', `${path}.reorder is set by stock.rules.set, never on creation`)
  if (item.variablePrice && item.variants?.length) {
    fail('INVALID_ITEM', `${path}: a variable-priced item cannot have variants`)
  }
  // A set menu is validated when it is sent. Other changes must not make the stored one invalid.
  if (item.menu && data.menu === undefined && existing?.trackStock === false) assertPlainMenu(item, `${path}.menu`)
  finalizeItemUnits(item, options)
  finalizeValueItem(item, path)
  return item
}
