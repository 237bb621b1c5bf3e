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

/** One ingredient of a recipe, or of an option: what a single unit sold consumes, in the ingredient's base unit. */
export interface Component {
  itemId: string
  quantity: number
  variantId?: string
  unitId?: string
  unitQuantity?: number
}

/** Where and when an item is sold; an absent key sets no limit. */
export interface SaleWindow {
  storeIds?: string[]
  days?: number[]
  startTime?: string
  endTime?: string
}

/** What a recipe needs to know of an ingredient. */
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

/** A recipe may be written in any active unit of the ingredient; stock moves in its base unit. */
function componentQuantity(
  ingredient: Ingredient,
  data: PlainObject,
  path: string,
): Pick<Component, 'quantity' | 'unitId' | 'unitQuantity'> {
  const { quantity, unitQuantity } = data
  if (data.unitId == null) {
    if (unitQuantity != null) fail('INVALID_QUANTITY', `${path}.unitQuantity needs unitId`)
    return { quantity: assertQuantity(quantity, `${path}.quantity`) }
  }
  const unit = findUnit(ingredient, data.unitId, { usage: 'recipe', path: `${path}.unitId` })
  const inUnits = assertQuantity(
    unitQuantity ?? roundQuantity(assertQuantity(quantity, `${path}.quantity`) / unit.factor),
    `${path}.unitQuantity`,
  )
  const inBase = assertQuantity(roundQuantity(inUnits * unit.factor), `${path}.quantity`)
  if (unitQuantity != null && quantity != null && quantity !== inBase) {
    fail('INVALID_QUANTITY', `${path}.quantity ${quantity} is not ${inUnits} ${unit.name}`)
  }
  return { quantity: inBase, unitId: unit.id, unitQuantity: inUnits }
}

function componentVariant(ingredient: Ingredient, value: unknown, path: string): string | undefined {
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
  const written = context.command?.data
  const ownId = isPlainObject(written) ? written.id : undefined
  const components = assertEach(value, path, { max: MAX_COMPONENTS }, (entry, at): Component => {
    const data = allowKeys(entry, COMPONENT_KEYS, at)
    const itemId = assertId(data.itemId, `${at}.itemId`)
    if (itemId === ownId) fail('COMPOSITE_SELF_REFERENCE', 'An item cannot contain itself')
    const ingredient = findById(rowsOf<Ingredient>(context.state, 'items'), itemId)
    if (!ingredient || ingredient.active === false) {
      return fail('UNKNOWN_COMPONENT', `${at} must reference an active ingredient`)
    }
    if (ingredient.components?.length) {
      fail('COMPOSITE_NESTING_UNSUPPORTED', 'A recipe cannot contain another recipe')
    }
    const { quantity, ...unit } = componentQuantity(ingredient, data, at)
    const variantId = componentVariant(ingredient, data.variantId, at)
    return { itemId, quantity, ...(variantId !== undefined && { variantId }), ...unit }
  })
  return assertUnique(components, path, 'ingredient', ({ itemId, variantId = '' }) => `${itemId}:${variantId}`)
}

export const validateAvailability: Validator<SaleWindow | undefined> = (value, path, record, context) => {
  const read = createReader(value, ['storeIds', 'days', 'startTime', 'endTime'], path)
  const window: SaleWindow = {
    ...read.optional('storeIds', (ids, at) => validateRefs('stores')(ids, at, record, context)),
    ...read.optional('days', validateDays),
    ...read.optional('startTime', validateTime),
    ...read.optional('endTime', validateTime),
  }
  return Object.keys(window).length ? window : undefined
}
