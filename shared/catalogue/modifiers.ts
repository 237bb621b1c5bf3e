import { type ErrorCode, fail } from '../core/errors.ts'
import { groupBy } from '../core/groups.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { BasketLine, FrozenModifier } from '../sale/rows.ts'
import type { Category } from '../schemas/catalogue.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup, ModifierOption } from '../schemas/modifiers.ts'
import type { Component } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'
import { isForPastOrder } from './past-orders.ts'

/** An option group that an item offers. The item's own add-ons form a private group. */
export interface OfferedGroup extends ModifierGroup {
  private?: true
}

/** A chosen option, with the cost and ingredient that a sale line doesn't store. */
export interface ResolvedModifier extends FrozenModifier {
  cost?: number
  ingredient?: Component
}

export function isPrivateGroup(group: OfferedGroup): boolean {
  return group.private === true
}

/** The item's groups, then its category's, each once; its own add-ons come last. */
export function itemModifierGroups(state: State, item: Item | null | undefined): OfferedGroup[] {
  if (!item) return []
  const category = item.categoryId ? findById(state.categories, item.categoryId) : undefined
  const ids = new Set([...(item.modifierGroupIds ?? []), ...(category?.modifierGroupIds ?? [])])
  const shared = rowsOf<ModifierGroup>(state, 'modifierGroups')
  const groups: OfferedGroup[] = [...ids].flatMap((id) => findById(shared, id) ?? [])
  if (item.modifiers?.length) {
    const bounds = { selection: 'multiple', min: 0, max: 0 } as const
    groups.push({ id: `item:${item.id}`, name: '', private: true, ...bounds, options: item.modifiers })
  }
  return groups
}

/** An item's own add-on wins over a shared option with the same id, since old tickets and receipts mean the add-on. */
function privateGroupsFirst(groups: readonly OfferedGroup[]): OfferedGroup[] {
  return [...groups.filter(isPrivateGroup), ...groups.filter((group) => !isPrivateGroup(group))]
}

export function findItemOption(
  state: State,
  item: Item,
  optionId: string,
  groups: readonly OfferedGroup[] = itemModifierGroups(state, item),
): { group: OfferedGroup; option: ModifierOption } | null {
  for (const group of privateGroupsFirst(groups)) {
    const option = findById(group.options, optionId)
    if (option) return { group, option }
  }
  return null
}

interface ResolveOptions {
  errorCode?: ErrorCode
  /** The guests have ordered already: options that were deleted since are skipped, and cost nothing. */
  isPastOrder?: boolean
}

/**
 * Copies the chosen options for a line. Ignores the limits of their groups: the price of an incomplete ticket is
 * needed, too.
 */
export function resolveModifiers(
  state: State,
  item: Item,
  ids: readonly string[],
  path: string,
  { errorCode = 'UNKNOWN_MODIFIER', isPastOrder = isForPastOrder(state) }: ResolveOptions = {},
): ResolvedModifier[] {
  if (!ids.length) return []
  const groups = itemModifierGroups(state, item)
  // If the group was only removed from the item, the option's price is still known.
  if (isPastOrder) groups.push(...rowsOf<ModifierGroup>(state, 'modifierGroups'))
  return ids.flatMap((optionId) => {
    const match = findItemOption(state, item, optionId, groups)
    if (!match && isPastOrder) return []
    if (!match) return fail(errorCode, `${path}: "${optionId}" does not belong to "${item.name}"`)
    const { group, option } = match
    return {
      id: option.id,
      name: option.name,
      price: option.price,
      ...(option.cost != null && { cost: option.cost }),
      ...(option.ingredient && { ingredient: option.ingredient }),
      ...(!isPrivateGroup(group) && { groupId: group.id, groupName: group.name }),
    }
  })
}

/** Counts each chosen option once, even if several groups have an option with its id. */
export function groupCounts(groups: readonly OfferedGroup[], ids: readonly string[]) {
  const uncountedIds = new Set(ids)
  const counts = new Map(
    privateGroupsFirst(groups).map((group) => [
      group,
      group.options.filter((option) => uncountedIds.delete(option.id)).length,
    ]),
  )
  return groups.map((group) => {
    const { min = 0, max = 0 } = group
    const count = counts.get(group) ?? 0
    return { group, count, missing: count < min, over: max > 0 && count > max }
  })
}

export function modifierProblems(state: State, item: Item, ids: readonly string[]) {
  return groupCounts(itemModifierGroups(state, item), ids).filter(({ missing, over }) => missing || over)
}

/**
 * Finds the first group with too many or too few options. Ignores missing ones if a chosen option was removed since: it
 * may have been of that group.
 */
export function findModifierProblem(state: State, item: Item, ids: readonly string[]) {
  const groups = itemModifierGroups(state, item)
  const hasRemovedOption = ids.some((id) => !findItemOption(state, item, id, groups))
  return modifierProblems(state, item, ids).find(({ over }) => over || !hasRemovedOption)
}

/** For payments and orders to the kitchen: until then, options may be missing. */
export function assertModifierRules(
  state: State,
  lines: readonly BasketLine[],
  path = 'data.lines',
  shouldCheck: (line: BasketLine) => boolean = () => true,
): void {
  if (isForPastOrder(state)) return
  for (const [index, line] of lines.entries()) {
    const item = rowById(state.items, line.itemId)
    const problem = item && findModifierProblem(state, item, line.modifierIds ?? [])
    if (!problem || !shouldCheck(line)) continue
    const { group, count, missing } = problem
    const subject = `${path}[${index}]: "${item.name}"`
    if (missing) fail('MODIFIER_REQUIRED', `${subject} needs ${group.min} option(s) of "${group.name}", got ${count}`)
    fail('MODIFIER_LIMIT', `${subject} allows ${group.max} option(s) of "${group.name}", got ${count}`)
  }
}

/** Categories with the group, and items that have it themselves or through their category. */
export function groupUsers(state: State, groupId: string): { items: Item[]; categories: Category[] } {
  const hasGroup = (row: { modifierGroupIds?: string[] }) => row.modifierGroupIds?.includes(groupId) ?? false
  const categories = state.categories.filter(hasGroup)
  const categoryIds = new Set(categories.map((category) => category.id))
  const items = state.items.filter((item) => hasGroup(item) || (item.categoryId && categoryIds.has(item.categoryId)))
  return { items, categories }
}

/** An item with this group, if other groups have the same name: each drink may have its own "Size". */
export function exampleIfAmbiguous(state: State, { id, name }: ModifierGroup): string {
  const isUnique = state.modifierGroups?.every((group) => group.id === id || group.name !== name)
  return isUnique ? '' : (groupUsers(state, id).items[0]?.name ?? '')
}

type ChosenOptions = readonly Pick<FrozenModifier, 'name' | 'groupName'>[]

/** Names of the chosen options by group, such as `['Milk', 'Oat, Foam']`. */
export const optionGroups = (modifiers: ChosenOptions): Array<[group: string, chosen: string]> =>
  [...groupBy(modifiers, ({ groupName = '' }) => groupName)].map(([group, options]) => [
    group,
    options.map(({ name }) => name).join(', '),
  ])

/** The options as slips and receipts print them: "Milk: Oat", then the add-ons without a group. */
export const optionLabels = (modifiers: ChosenOptions): string[] =>
  optionGroups(modifiers).map((labelParts) => labelParts.filter(Boolean).join(': '))
