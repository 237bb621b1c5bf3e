/*
 * Converts quantities in an item's extra units to base stock, and finds the price and codes that
 * apply to such a unit. A variant's override comes first, then the unit's own data. Document lines
 * get a copy of the name and factor, so unitInUse has to look for those copies as well as for unit
 * ids.
 */
import { fail } from '../core/errors.ts'
import { firstNaming } from '../core/row-index.ts'
import { hasOwn, isPlainObject, objectsIn, roundQuantity } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import { findUnit, type ItemUnit, type VariantUnit } from '../schemas/units.ts'
import type { State } from '../state/model.ts'
import { itemPartKey, unitsIn } from '../state/references.ts'

/** Stock always moves in base units; an extra unit holds a fixed number of them. */

/** Error that floating-point multiplication may cause. */
const ROUNDING_TOLERANCE = 1e-9

export function variantUnit(variant: Pick<Variant, 'units'> | null, unit: Pick<ItemUnit, 'id'>): VariantUnit | null {
  return variant?.units?.find((override) => override.unitId === unit.id) ?? null
}

/**
 * An override price of 0 counts, because only a missing price falls through. The last resort is
 * the base price times the factor, rounded to a whole amount: 2500 × 12 gives 30,000.
 */
export function unitSalePrice(item: Item, variant: Variant | null, unit: ItemUnit | null): number {
  const base = variant ? variant.price : item.price
  if (!unit) return base
  return variantUnit(variant, unit)?.price ?? unit.price ?? Math.round(base * unit.factor)
}

/**
 * An empty code falls through to the unit's, so an override can replace a code but not blank it.
 */
export function unitCodes(variant: Variant | null, unit: ItemUnit): { barcode: string; sku: string } {
  const override = variantUnit(variant, unit)
  return { barcode: override?.barcode || unit.barcode || '', sku: override?.sku || unit.sku || '' }
}

/**
 * The conversion that a document line freezes; nothing for the base unit.
 * @public
 */
export function documentUnit(
  item: Pick<Item, 'name' | 'units'>,
  unitId: unknown,
  { path = 'unitId' }: { path?: string } = {},
): { unitId?: string; unitName?: string; unitFactor?: number } {
  if (unitId === undefined || unitId === null) return {}
  const unit = findUnit(item, unitId, { usage: 'purchase', path })
  return { unitId: unit.id, unitName: unit.name, unitFactor: unit.factor }
}

/**
 * The first match in list order wins. A unit without an active flag counts as active.
 */
export function defaultPurchaseUnit(item: Pick<Item, 'units'>): ItemUnit | null {
  return item.units?.find((unit) => unit.active !== false && unit.purchasable) ?? null
}

export function baseQuantity(
  item: Pick<Item, 'name' | 'soldByWeight'>,
  quantity: number,
  factor = 1,
  path = 'quantity',
): number {
  const exact = quantity * factor
  const rounded = roundQuantity(exact)
  // Rounding may remove a floating-point error but must not change the amount, and goods not sold
  // by weight need a whole number. With factor 12, 0.25 gives 3 and passes, while 0.3 gives 3.6
  // and passes only by weight.
  if (Math.abs(exact - rounded) > ROUNDING_TOLERANCE || (!item.soldByWeight && !Number.isInteger(rounded))) {
    fail('UNIT_PRECISION', `${path}: ${quantity} × ${factor} is not a valid stock quantity for "${item.name}"`)
  }
  return rounded
}

/** True if the unit has been used: then its conversion can't change. */
export function unitInUse(state: State, itemId: string, unit: ItemUnit): boolean {
  const usesUnit = (line: { itemId?: unknown; unitId?: unknown }) => line.itemId === itemId && line.unitId === unit.id
  const isEntryInUnit = (entry: unknown) => isPlainObject(entry) && entry.unitId === unit.id
  // The hasOwn check below keeps an item id such as "constructor" from finding an inherited
  // property.
  const pastUnits = state.history?.units
  return (
    (pastUnits && hasOwn(pastUnits, itemId) && pastUnits[itemId]?.includes(unit.id)) ||
    firstNaming(state.sales, unitsIn, itemPartKey(itemId, unit.id)) !== undefined ||
    state.tickets.some((ticket) => ticket.lines.some(usesUnit)) ||
    state.documents.some((document) =>
      objectsIn(document.lines).some(
        (line) =>
          usesUnit(line) || (line.itemId === itemId && line.unitName === unit.name && line.unitFactor === unit.factor),
      ),
    ) ||
    state.staffDocuments.some((document) =>
      objectsIn(document.lines).some(
        (line) =>
          usesUnit(line) || (line.itemId === itemId && Array.isArray(line.entries) && line.entries.some(isEntryInUnit)),
      ),
    ) ||
    state.items.some((item) => item.components?.some(usesUnit)) ||
    state.modifierGroups.some((group) =>
      group.options.some((option) => option.ingredient && usesUnit(option.ingredient)),
    )
  )
}
