/*
 * Validates the modifier groups that items can share. The field validators check one value at a
 * time: the options with their ingredients, and the stations. `finalizeGroup` then takes the whole
 * group and checks what depends on several fields or on the other stored groups. It returns a copy
 * and leaves the group it was given as it is.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertEach,
  assertId,
  assertMoney,
  assertString,
  assertUnique,
  findById,
  isPlainObject,
} from '../core/validate.ts'
import { custom, int, oneOf, optional, type Rows, rowsOf, type SeededRow, str, type Validator } from './fields.ts'
import { type Component, validateComponents } from './recipes.ts'
import { stationList } from './stations.ts'

export const SELECTIONS = ['single', 'multiple'] as const
export const MAX_GROUP_OPTIONS = 100
const MAX_GROUP_STATIONS = 8

export interface ModifierOption {
  id: string
  name: string
  price: number
  cost?: number
  ingredient?: Component
}

/**
 * Needs at least one option. Names are trimmed, and option ids are unique within the group;
 * `finalizeGroup` compares them with the other groups.
 */
const validateOptions: Validator<ModifierOption[]> = (value, path, record, context) => {
  const options = assertEach(value, path, { min: 1, max: MAX_GROUP_OPTIONS }, (entry, entryPath): ModifierOption => {
    const data = allowKeys(entry, ['id', 'name', 'price', 'cost', 'ingredient'], entryPath)
    const id = assertId(data.id, `${entryPath}.id`)
    const name = assertString(data.name, `${entryPath}.name`, { min: 1, max: 120 }).trim()
    // A name of spaces passes the length check above and is empty only after trimming.
    if (!name) fail('INVALID_STRING', `${entryPath}.name cannot be blank`)
    const option: ModifierOption = { id, name, price: assertMoney(data.price, `${entryPath}.price`) }
    if (data.cost != null) option.cost = assertMoney(data.cost, `${entryPath}.cost`)
    if (data.ingredient != null) {
      if (!isPlainObject(data.ingredient)) fail('INVALID_TYPE', `${entryPath}.ingredient must be an object`)
      // An ingredient is a single component, so it's wrapped in a list to go through the same
      // checks as a recipe, and the first result is taken out again.
      const [ingredient] = validateComponents([data.ingredient], `${entryPath}.ingredient`, record, {
        state: context.state,
      })
      if (ingredient) option.ingredient = ingredient
    }
    return option
  })
  return assertUnique(options, path, 'option', ({ id }) => id)
}

/**
 * Ids are looked up in `stationList`, so a group can name only stations that this list has for the
 * current state.
 */
const validateGroupStations: Validator<string[]> = (value, path, _record, context) => {
  const ids = assertEach(value, path, { max: MAX_GROUP_STATIONS }, (entry, entryPath) => {
    const id = assertId(entry, entryPath)
    if (!findById(stationList(context.state), id)) {
      fail('STATION_UNKNOWN', `${entryPath}: unknown station "${id}"`)
    }
    return id
  })
  return assertUnique(ids, path)
}

/**
 * `min` and `max` have a range but no default here; `finalizeGroup` reads a missing one as 0.
 */
export const MODIFIER_GROUP_FIELDS = {
  name: str(80, { min: 1, required: true }),
  selection: custom(oneOf(SELECTIONS), { default: 'multiple' }),
  min: int(0, 100),
  max: int(0, 100),
  options: custom(validateOptions, { required: true }),
  stationIds: optional(validateGroupStations),
}

export type ModifierGroup = SeededRow<typeof MODIFIER_GROUP_FIELDS, 'name' | 'options'>

/**
 * Checks the group as a whole: its bounds can be met, and its option ids are unique in the shop. A single choice gets a
 * maximum of 1.
 */
export function finalizeGroup(
  group: ModifierGroup,
  { path, id, context }: { path: string; id: string; context: { state: Rows } },
): ModifierGroup {
  const refuse = (detail: string) => fail('INVALID_MODIFIER_GROUP', `${path}.min${detail}`)
  // A `min` of 0 makes the choice optional.
  const min = group.min ?? 0
  // A single choice gets 1 whatever `max` was sent. Otherwise 0 means no upper limit, so the next
  // comparison with `max` is skipped for it.
  const max = group.selection === 'single' ? 1 : (group.max ?? 0)
  if (group.selection === 'single' && min > 1) refuse(': a single-choice group asks for one option at most')
  if (max > 0 && min > max) refuse(` (${min}) exceeds max (${max})`)
  // With 2 options, a `min` of 3 could never be met, even without a maximum.
  if (min > group.options.length) refuse(` (${min}) exceeds the ${group.options.length} options`)
  const name = group.name.trim()
  if (!name) fail('INVALID_STRING', `${path}.name cannot be blank`)
  const ids = new Set(group.options.map((option) => option.id))
  for (const existing of rowsOf<ModifierGroup>(context.state, 'modifierGroups')) {
    // The stored version of this same group is passed over, or saving a group again would clash
    // with its own options.
    const duplicate = existing.id === id ? undefined : existing.options.find((option) => ids.has(option.id))
    if (duplicate) {
      fail(
        'MODIFIER_OPTION_TAKEN',
        `${path}.options: option id "${duplicate.id}" already belongs to group "${existing.name}"`,
      )
    }
  }
  // `max` is always written, as 0 when there is no limit, while `min` stays as it was sent.
  return { ...group, name, max }
}
