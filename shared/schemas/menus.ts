/*
 * Validates the set menu of an item and returns it with its defaults filled in. `validateMenu`
 * first checks the item that carries the menu, then goes down through its steps to their choices,
 * where each choice is looked up among the stored items. The context is passed along for that
 * lookup and for the row being written, which may not be stored yet.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertId,
  assertInteger,
  assertMoney,
  assertString,
  assertUnique,
  findById,
  isPlainObject,
  type PlainObject,
} from '../core/validate.ts'
import { type FieldContext, rowsOf, type Validator } from './fields.ts'

export const MENU_ALLOCATIONS = ['list', 'equal'] as const
export type MenuAllocation = (typeof MENU_ALLOCATIONS)[number]
export const MAX_STEPS = 8
export const MAX_CHOICES = 40

export interface MenuChoice {
  itemId: string
  variantId?: string
  supplement: number
  /**
   * True or absent; false is not stored.
   */
  isDefault?: true
}

export interface MenuStep {
  id: string
  name: string
  min: number
  max: number
  choices: MenuChoice[]
}

/** An item sold as a set: the customer picks among the choices of each step. */
export interface SetMenu {
  steps: MenuStep[]
  allocation: MenuAllocation
}

/**
 * The parts of a stored item that decide whether it can be a choice.
 */
interface OfferedItem {
  id: string
  name: string
  menu?: unknown
  soldByWeight?: boolean
  variablePrice?: boolean
  variants?: ReadonlyArray<{ id: string }>
}

const hasRows = (value: unknown) => Array.isArray(value) && value.length > 0

/**
 * Works both ways: an item with variants needs one of its own, and an item without any refuses
 * one. Otherwise it would stay open which variant is sold.
 */
function validateChoiceVariant(item: OfferedItem, value: unknown, path: string): string | undefined {
  if (!item.variants?.length) {
    if (value != null) fail('UNKNOWN_VARIANT', `${path}: "${item.name}" has no variants`)
    return undefined
  }
  const variant = findById(item.variants, value)
  return variant ? variant.id : fail('UNKNOWN_VARIANT', `${path}.variantId does not belong to "${item.name}"`)
}

function validateChoice(value: unknown, path: string, context: FieldContext): MenuChoice {
  const data = allowKeys(value, ['itemId', 'variantId', 'supplement', 'isDefault'], path)
  const itemId = assertId(data.itemId, `${path}.itemId`)
  const item = findById(rowsOf<OfferedItem>(context.state, 'items'), itemId)
  if (!item) return fail('UNKNOWN_REFERENCE', `${path}.itemId references an unknown item`)
  // The stored row of an item that is only now becoming a set menu has no `menu` yet. Comparing
  // ids with the row being written catches a menu that offers itself.
  const writtenRow = context.command?.data
  if (item.menu || (isPlainObject(writtenRow) && writtenRow.id === itemId)) {
    fail('MENU_NESTED', `${path}: a set menu cannot hold a set menu`)
  }
  if (item.soldByWeight || item.variablePrice) {
    fail('MENU_INVALID', `${path}: "${item.name}" is sold by weight or at a free price`)
  }
  const variantId = validateChoiceVariant(item, data.variantId, path)
  // Keys without a value are left out, and a missing supplement is stored as 0.
  return {
    itemId,
    ...(variantId !== undefined && { variantId }),
    supplement: data.supplement == null ? 0 : assertMoney(data.supplement, `${path}.supplement`),
    ...(data.isDefault != null && assertBoolean(data.isDefault, `${path}.isDefault`) && { isDefault: true }),
  }
}

function validateStep(value: unknown, path: string, context: FieldContext): MenuStep {
  const data = allowKeys(value, ['id', 'name', 'min', 'max', 'choices'], path)
  const id = assertId(data.id, `${path}.id`)
  // The length is checked before trimming, so a name of spaces gets this far and is refused by the
  // next line.
  const name = assertString(data.name, `${path}.name`, { min: 1, max: 80 }).trim()
  if (!name) fail('REQUIRED_FIELD', `${path}.name`)
  const min = data.min == null ? 1 : assertInteger(data.min, `${path}.min`, { min: 0, max: 10 })
  // Without a `max`, it follows `min` but is at least 1: `min` 3 gives 3, and `min` 0 gives 1.
  const max = data.max == null ? Math.max(1, min) : assertInteger(data.max, `${path}.max`, { min: 1, max: 10 })
  if (max < min) fail('MENU_INVALID', `${path}: max is below min`)
  const choices = assertEach(data.choices, `${path}.choices`, { min: 1, max: MAX_CHOICES }, (choice, entryPath) =>
    validateChoice(choice, entryPath, context),
  )
  // The same item may be offered several times with different variants. Without a variant the key
  // ends in a colon, as in "tea:".
  assertUnique(choices, `${path}.choices`, 'choice', ({ itemId, variantId = '' }) => `${itemId}:${variantId}`)
  // Defaults beyond `max` could not all be picked at once.
  if (choices.filter((choice) => choice.isDefault).length > max) {
    fail('MENU_INVALID', `${path}: more default choices than max`)
  }
  return { id, name, min, max, choices }
}

/**
 * Refuses a set menu with variants, a recipe, stock, weight or a free price of its own: only its choices have these.
 */
export function assertPlainMenu(record: object, path: string): void {
  const { variants, components, soldByWeight, variablePrice, trackStock } = record as PlainObject
  // Stock tracking has to be switched off explicitly: a missing `trackStock` is refused, just like
  // true.
  if (!hasRows(variants) && !hasRows(components) && !soldByWeight && !variablePrice && trackStock === false) return
  fail(
    'MENU_INVALID',
    `${path}: a set menu has no variants, no recipe, no weight or free price, and does not track its own stock`,
  )
}

export const validateMenu: Validator<SetMenu | undefined> = (value, path, record, context) => {
  const data = allowKeys(value, ['steps', 'allocation'], path)
  // Comes before the steps, so an item that can't be a set menu is refused without looking up any
  // choice.
  assertPlainMenu(record, path)
  const steps = assertEach(data.steps, `${path}.steps`, { min: 1, max: MAX_STEPS }, (step, entryPath) =>
    validateStep(step, entryPath, context),
  )
  assertUnique(steps, `${path}.steps`, 'step', ({ id }) => id)
  const allocation =
    data.allocation == null ? 'list' : assertEnum(data.allocation, MENU_ALLOCATIONS, `${path}.allocation`)
  return { steps, allocation }
}
