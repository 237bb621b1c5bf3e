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

const validateOptions: Validator<ModifierOption[]> = (value, path, record, context) => {
  const options = assertEach(value, path, { min: 1, max: MAX_GROUP_OPTIONS }, (entry, at): ModifierOption => {
    const data = allowKeys(entry, ['id', 'name', 'price', 'cost', 'ingredient'], at)
    const id = assertId(data.id, `${at}.id`)
    const name = assertString(data.name, `${at}.name`, { min: 1, max: 120 }).trim()
    if (!name) fail('INVALID_STRING', `${at}.name cannot be blank`)
    const option: ModifierOption = { id, name, price: assertMoney(data.price, `${at}.price`) }
    if (data.cost != null) option.cost = assertMoney(data.cost, `${at}.cost`)
    if (data.ingredient != null) {
      if (!isPlainObject(data.ingredient)) fail('INVALID_TYPE', `${at}.ingredient must be an object`)
      const [ingredient] = validateComponents([data.ingredient], `${at}.ingredient`, record, { state: context.state })
      if (ingredient) option.ingredient = ingredient
    }
    return option
  })
  return assertUnique(options, path, 'option', ({ id }) => id)
}

const validateGroupStations: Validator<string[]> = (value, path, _record, context) => {
  const ids = assertEach(value, path, { max: MAX_GROUP_STATIONS }, (entry, at) => {
    const id = assertId(entry, at)
    if (!findById(stationList(context.state), id)) {
      fail('STATION_UNKNOWN', `${at}: unknown station "${id}"`)
    }
    return id
  })
  return assertUnique(ids, path)
}

export const MODIFIER_GROUP_FIELDS = {
  name: str(80, { min: 1, required: true }),
  selection: custom(oneOf(SELECTIONS), { default: 'multiple' }),
  min: int(0, 100),
  max: int(0, 100),
  options: custom(validateOptions, { required: true }),
  stationIds: optional(validateGroupStations),
}

export type ModifierGroup = SeededRow<typeof MODIFIER_GROUP_FIELDS, 'name' | 'options'>

/** The group as it is offered: choice bounds that can be met, and option ids that name one option in the whole shop. */
export function finalizeGroup(
  group: ModifierGroup,
  { path, id, context }: { path: string; id: string; context: { state: Rows } },
): ModifierGroup {
  const refuse = (detail: string) => fail('INVALID_MODIFIER_GROUP', `${path}.min${detail}`)
  const min = group.min ?? 0
  const max = group.selection === 'single' ? 1 : (group.max ?? 0)
  if (group.selection === 'single' && min > 1) refuse(': a single-choice group asks for one option at most')
  if (max > 0 && min > max) refuse(` (${min}) exceeds max (${max})`)
  if (min > group.options.length) refuse(` (${min}) exceeds the ${group.options.length} options`)
  const name = group.name.trim()
  if (!name) fail('INVALID_STRING', `${path}.name cannot be blank`)
  const ids = new Set(group.options.map((option) => option.id))
  for (const other of rowsOf<ModifierGroup>(context.state, 'modifierGroups')) {
    const taken = other.id === id ? undefined : other.options.find((option) => ids.has(option.id))
    if (taken) {
      fail('MODIFIER_OPTION_TAKEN', `${path}.options: option id "${taken.id}" already belongs to group "${other.name}"`)
    }
  }
  return { ...group, name, max }
}
