/*
 * Validates the ingredients of a recipe and the window in which an item is sold. For each
 * ingredient, `validateComponents` looks up the item in the state, has `componentQuantity` convert
 * the amount to the base unit, and has `validateComponentVariant` settle the variant. The stored
 * amount is thus in the base unit, with the chosen unit kept beside it when there is one.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertEach,
  assertId,
  assertQuantity,
  assertUnique,
  createReader,
  findById,
  isPlainObject,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import { rowsOf, type Validator } from './fields.ts'
import { findUnit, type ItemUnit } from './units.ts'
import { validateDays, validateRefs, validateTime } from './validators.ts'

/** An ingredient of a recipe or option. `quantity` is used up for each unit sold, in the ingredient's base unit. */
export interface Component {
  itemId: string
  /**
   * Both amounts describe the same use: with a factor of 1000, a `unitQuantity` of 0.25 goes with
   * a `quantity` of 250.
   */
  quantity: number
  variantId?: string
  unitId?: string
  unitQuantity?: number
}

/** Stores, days and hours in which an item is sold. A missing key sets no limit. */
export interface SaleWindow {
  storeIds?: string[]
  days?: number[]
  startTime?: string
  endTime?: string
}

interface Ingredient {
  id: string
  name: string
  active?: boolean
  components?: readonly unknown[]
  variants?: ReadonlyArray<{ id: string; active?: boolean }>
  units?: ItemUnit[]
}

const MAX_COMPONENTS = 100
const COMPONENT_KEYS = ['itemId', 'variantId', 'quantity', 'unitId', 'unitQuantity'] as const

/** Converts to the base unit, in which stock is counted. Recipes may use any active unit of the ingredient. */
function componentQuantity(
  ingredient: Ingredient,
  data: PlainObject,
  path: string,
): Pick<Component, 'quantity' | 'unitId' | 'unitQuantity'> {
  const { quantity, unitQuantity } = data
  // Without a unit, `quantity` is already in the base unit, and a `unitQuantity` would have
  // nothing to refer to.
  if (data.unitId == null) {
    if (unitQuantity != null) fail('INVALID_QUANTITY', `${path}.unitQuantity needs unitId`)
    return { quantity: assertQuantity(quantity, `${path}.quantity`) }
  }
  const unit = findUnit(ingredient, data.unitId, { usage: 'recipe', path: `${path}.unitId` })
  // The amount in units wins if given; otherwise it is derived by division, so 250 with a factor
  // of 1000 becomes 0.25.
  const quantityInUnits = assertQuantity(
    unitQuantity ?? roundQuantity(assertQuantity(quantity, `${path}.quantity`) / unit.factor),
    `${path}.unitQuantity`,
  )
  // Computed back from the amount in units, so that the stored pair agrees even where the division
  // was rounded. The result can then differ slightly from the quantity sent.
  const baseQuantity = assertQuantity(roundQuantity(quantityInUnits * unit.factor), `${path}.quantity`)
  // Only a caller who sent both amounts can contradict himself: 0.25 units of factor 1000 with a
  // quantity of 300 is refused.
  if (unitQuantity != null && quantity != null && quantity !== baseQuantity) {
    fail('INVALID_QUANTITY', `${path}.quantity ${quantity} is not ${quantityInUnits} ${unit.name}`)
  }
  return { quantity: baseQuantity, unitId: unit.id, unitQuantity: quantityInUnits }
}

function validateComponentVariant(ingredient: Ingredient, value: unknown, path: string): string | undefined {
  // An ingredient with variants must name one of them, and one without must name none. A variant
  // with no `active` key counts as active.
  if (!ingredient.variants?.length) {
    if (value != null) fail('UNKNOWN_COMPONENT_VARIANT', `${path}: ingredient has no variants`)
    return undefined
  }
  const variant = findById(ingredient.variants, assertId(value, `${path}.variantId`))
  if (!variant || variant.active === false) {
    return fail('UNKNOWN_COMPONENT_VARIANT', `${path} must reference an active ingredient variant`)
  }
  return variant.id
}

export const validateComponents: Validator<Component[]> = (value, path, _record, context) => {
  // The item's own id is read from the command being carried out. Without a command it stays
  // undefined and matches no ingredient.
  const writtenRow = context.command?.data
  const ownId = isPlainObject(writtenRow) ? writtenRow.id : undefined
  const components = assertEach(value, path, { max: MAX_COMPONENTS }, (entry, entryPath): Component => {
    const data = allowKeys(entry, COMPONENT_KEYS, entryPath)
    const itemId = assertId(data.itemId, `${entryPath}.itemId`)
    if (itemId === ownId) fail('COMPOSITE_SELF_REFERENCE', 'An item cannot contain itself')
    const ingredient = findById(rowsOf<Ingredient>(context.state, 'items'), itemId)
    if (!ingredient || ingredient.active === false) {
      return fail('UNKNOWN_COMPONENT', `${entryPath} must reference an active ingredient`)
    }
    // Recipes are one level deep, so an item that has components cannot serve as an ingredient.
    if (ingredient.components?.length) {
      fail('COMPOSITE_NESTING_UNSUPPORTED', 'A recipe cannot contain another recipe')
    }
    const { quantity, ...unit } = componentQuantity(ingredient, data, entryPath)
    const variantId = validateComponentVariant(ingredient, data.variantId, entryPath)
    // Spreading false adds nothing, so `variantId` is left out rather than stored as undefined.
    return { itemId, quantity, ...(variantId !== undefined && { variantId }), ...unit }
  })
  // The unit is not part of the key: the same ingredient and variant listed twice in different
  // units is still a duplicate.
  return assertUnique(components, path, 'ingredient', ({ itemId, variantId = '' }) => `${itemId}:${variantId}`)
}

export const validateAvailability: Validator<SaleWindow | undefined> = (value, path, record, context) => {
  const reader = createReader(value, ['storeIds', 'days', 'startTime', 'endTime'], path)
  const window: SaleWindow = {
    ...reader.optional('storeIds', (ids, fieldPath) => validateRefs('stores')(ids, fieldPath, record, context)),
    ...reader.optional('days', validateDays),
    ...reader.optional('startTime', validateTime),
    ...reader.optional('endTime', validateTime),
  }
  // A window without limits is returned as undefined, the same as having no window.
  return Object.keys(window).length ? window : undefined
}
