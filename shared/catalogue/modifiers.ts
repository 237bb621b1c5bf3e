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
import { isAsOrdered } from './as-ordered.ts'

/** A choice group as an item offers it; an item's own add-ons form a private one. */
export interface OfferedGroup extends ModifierGroup {
  private?: true
}

/** A chosen option with what pricing needs and a sale line does not keep. */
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

/** Old tickets and receipts name an item's own add-ons, which therefore win over a shared option of the same id. */
function searchOrder(groups: readonly OfferedGroup[]): OfferedGroup[] {
  return [...groups.filter(isPrivateGroup), ...groups.filter((group) => !isPrivateGroup(group))]
}

export function findItemOption(
  state: State,
  item: Item,
  optionId: string,
  groups: readonly OfferedGroup[] = itemModifierGroups(state, item),
): { group: OfferedGroup; option: ModifierOption } | null {
  for (const group of searchOrder(groups)) {
    const option = findById(group.options, optionId)
    if (option) return { group, option }
  }
  return null
}

interface ResolveOptions {
  unknown?: ErrorCode
  /** Guests chose them before: an option that was taken away since is left out, and costs nothing. */
  ordered?: boolean
}

/** The chosen options as a line freezes them. Minimum and maximum are not judged: an open ticket must still price. */
export function resolveModifiers(
  state: State,
  item: Item,
  ids: readonly string[],
  path: string,
  { unknown = 'UNKNOWN_MODIFIER', ordered = isAsOrdered(state) }: ResolveOptions = {},
): ResolvedModifier[] {
  if (!ids.length) return []
  const groups = itemModifierGroups(state, item)
  // Its group may have left the item only: then its price is still known.
  if (ordered) groups.push(...rowsOf<ModifierGroup>(state, 'modifierGroups'))
  return ids.flatMap((optionId) => {
    const found = findItemOption(state, item, optionId, groups)
    if (!found && ordered) return []
    if (!found) return fail(unknown, `${path}: "${optionId}" does not belong to "${item.name}"`)
    const { group, option } = found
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

export function groupCounts(groups: readonly OfferedGroup[], ids: readonly string[]) {
  const open = new Set(ids)
  const counts = new Map(
    searchOrder(groups).map((group) => [group, group.options.filter((option) => open.delete(option.id)).length]),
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

/** The first rule that an order breaks. An option taken away since may be the one that its group asks for. */
export function brokenRule(state: State, item: Item, ids: readonly string[]) {
  const groups = itemModifierGroups(state, item)
  const gone = ids.some((id) => !findItemOption(state, item, id, groups))
  return modifierProblems(state, item, ids).find(({ over }) => over || !gone)
}

/** Refuses an incomplete order where it would cost something: at payment, and on its way to the kitchen. */
export function assertModifierRules(
  state: State,
  lines: readonly BasketLine[],
  path = 'data.lines',
  isJudged: (line: BasketLine) => boolean = () => true,
): void {
  if (isAsOrdered(state)) return
  for (const [index, line] of lines.entries()) {
    const item = rowById(state.items, line.itemId)
    const problem = item && brokenRule(state, item, line.modifierIds ?? [])
    if (!problem || !isJudged(line)) continue
    const { group, count, missing } = problem
    const at = `${path}[${index}]: "${item.name}"`
    if (missing) fail('MODIFIER_REQUIRED', `${at} needs ${group.min} option(s) of "${group.name}", got ${count}`)
    fail('MODIFIER_LIMIT', `${at} allows ${group.max} option(s) of "${group.name}", got ${count}`)
  }
}

/** Who offers a group: the categories that name it, and the items that name it or belong to one of those. */
export function groupUsers(state: State, groupId: string): { items: Item[]; categories: Category[] } {
  const names = (row: { modifierGroupIds?: string[] }) => row.modifierGroupIds?.includes(groupId) ?? false
  const categories = state.categories.filter(names)
  const categoryIds = new Set(categories.map((category) => category.id))
  const items = state.items.filter((item) => names(item) || (item.categoryId && categoryIds.has(item.categoryId)))
  return { items, categories }
}

type Named = readonly Pick<FrozenModifier, 'name' | 'groupName'>[]

/** What was chosen, by what was asked. */
export const optionGroups = (modifiers: Named): Array<[group: string, chosen: string]> =>
  [...groupBy(modifiers, ({ groupName = '' }) => groupName)].map(([group, options]) => [
    group,
    options.map(({ name }) => name).join(', '),
  ])

/** The options as slips and receipts print them: "Milk: Oat", then the add-ons without a group. */
export const optionLabels = (modifiers: Named): string[] =>
  optionGroups(modifiers).map((words) => words.filter(Boolean).join(': '))
