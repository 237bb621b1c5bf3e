/*
 * Tests which option groups an item offers, how chosen option ids are resolved and counted against
 * the limits of those groups, and what a saved group must satisfy. The tests share one `cafe`,
 * whose data overlaps on purpose: an option id occurs twice, a group is reachable both directly
 * and through a category, and one group id leads nowhere. `save` runs an upsert command against
 * that shop, so the saving tests go through the command rather than calling the functions
 * directly.
 */
import { expect, test } from 'vitest'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import { ingredientUsers } from '../stock/thresholds.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import {
  assertModifierRules,
  exampleIfAmbiguous,
  groupCounts,
  groupUsers,
  itemModifierGroups,
  optionLabels,
  resolveModifiers,
} from './modifiers.ts'

const milk: ModifierGroup = {
  id: 'milk',
  name: 'Milk',
  selection: 'single',
  min: 1,
  max: 1,
  options: [
    { id: 'cow', name: 'Cow', price: 0 },
    { id: 'oat', name: 'Oat', price: 5000, cost: 2000, ingredient: { itemId: 'oatmilk', quantity: 0.2 } },
  ],
}
/**
 * A maximum of 0 means no limit. The option shares the id `shot` with the latte's own add-on,
 * which the tests of precedence and counting need.
 */
const sides: ModifierGroup = { id: 'sides', name: 'Sides', max: 0, options: [{ id: 'shot', name: 'Side', price: 1 }] }
/**
 * No group has the id `gone`; such references are skipped without an error.
 */
const latte = item('latte', 30_000, {
  categoryId: 'drinks',
  modifierGroupIds: ['milk', 'gone'],
  modifiers: [{ id: 'shot', name: 'Extra shot', price: 4000 }],
})
const cafe = shop({
  items: [latte, item('tea', 10_000, { categoryId: 'drinks' }), item('cake', 20_000), item('oatmilk', 0)],
  categories: [{ id: 'drinks', name: 'Drinks', modifierGroupIds: ['sides', 'milk'] }],
  modifierGroups: [sides, milk],
})

test('an item offers its own option groups first, then its category’s, then its add-ons', () => {
  const ids = (id: string) =>
    itemModifierGroups(
      cafe,
      cafe.items.find((row) => row.id === id),
    ).map((group) => group.id)
  // Milk comes from both the item and its category, but is listed once, at the item's position.
  // The add-ons form a group with an id made from the item's.
  expect(ids('latte')).toEqual(['milk', 'sides', 'item:latte'])
  expect(ids('tea')).toEqual(['sides', 'milk'])
  expect(ids('cake')).toEqual([])
  expect(itemModifierGroups(cafe, null)).toEqual([])
})

test('option groups with the same name are told apart by an item that has them', () => {
  const juice = item('juice', 15_000, { modifierGroupIds: ['juice-sizes'] })
  const groups = [milk, { ...sides, id: 'juice-sizes', name: 'Size' }, { ...sides, id: 'new', name: 'Size' }]
  const state = shop({ items: [latte, juice], modifierGroups: groups })
  // Milk's name is unique, so it needs no example. Both other groups are called "Size", but no
  // item uses the last one, so it has none to show.
  expect(groups.map((group) => exampleIfAmbiguous(state, group))).toEqual(['', 'juice', ''])
})

test('an item’s add-on takes precedence over a shared option with the same id', () => {
  // The add-on at 4000 wins over the shared option at 1, and has no group id or name because its
  // group is private. The results keep the order of the ids passed in.
  expect(resolveModifiers(cafe, latte, ['shot', 'oat'], 'line')).toEqual([
    { id: 'shot', name: 'Extra shot', price: 4000 },
    {
      id: 'oat',
      name: 'Oat',
      price: 5000,
      cost: 2000,
      ingredient: { itemId: 'oatmilk', quantity: 0.2 },
      groupId: 'milk',
      groupName: 'Milk',
    },
  ])
  const missing = (options?: { errorCode: 'KITCHEN_MODIFIER_UNAVAILABLE' }) =>
    refusal(() => resolveModifiers(cafe, latte, ['soy'], 'line', options))
  expect(missing()).toBe('UNKNOWN_MODIFIER: line: "soy" does not belong to "latte"')
  expect(missing({ errorCode: 'KITCHEN_MODIFIER_UNAVAILABLE' })).toContain('KITCHEN_MODIFIER_UNAVAILABLE: line')
})

test('groupCounts counts each chosen option once, in its own group', () => {
  // The private group is counted first and uses up `shot`, so Sides gets 0. The repeated `oat`
  // counts once, which makes 2 with `cow`, over Milk's maximum of 1. The unknown `soy` is ignored.
  const counts = groupCounts(itemModifierGroups(cafe, latte), ['shot', 'cow', 'oat', 'oat', 'soy'])
  expect(counts.map(({ group, count, missing, over }) => [group.id, count, missing, over])).toEqual([
    ['milk', 2, false, true],
    ['sides', 0, false, false],
    ['item:latte', 1, false, false],
  ])
})

test('a line with too few or too many options of a group is refused', () => {
  const check = (modifierIds: string[], path?: string) =>
    refusal(() =>
      assertModifierRules(
        cafe,
        [
          { itemId: 'gone', quantity: 1 },
          { itemId: 'latte', quantity: 1, modifierIds },
        ],
        path,
      ),
    )
  expect(check(['cow'])).toBe('passed: undefined')
  expect(check([])).toBe('MODIFIER_REQUIRED: data.lines[1]: "latte" needs 1 option(s) of "Milk", got 0')
  expect(check(['cow', 'oat'], 'ticket.lines')).toBe(
    'MODIFIER_LIMIT: ticket.lines[1]: "latte" allows 1 option(s) of "Milk", got 2',
  )
})

test('groupUsers returns the items and categories that use an option group', () => {
  const { items, categories } = groupUsers(cafe, 'milk')
  // Tea has the group through its category alone. The latte has it both ways, but is listed once.
  expect(items.map(({ id }) => id)).toEqual(['latte', 'tea'])
  expect(categories.map(({ id }) => id)).toEqual(['drinks'])
  expect(ingredientUsers(cafe, 'oatmilk')).toEqual([milk])
})

test('the labels of options name each group once', () => {
  const of = (name: string, groupName?: string) => ({ id: name, name, price: 0, ...(groupName && { groupName }) })
  // Foam joins Oat although another option stands between them. An option without a group gets no
  // colon, since the empty group name is filtered out.
  expect(optionLabels([of('Oat', 'Milk'), of('Extra shot'), of('Foam', 'Milk')])).toEqual([
    'Milk: Oat, Foam',
    'Extra shot',
  ])
})

const save = (data: Record<string, unknown>) =>
  run(
    cafe,
    command(
      'entity.upsert',
      { name: 'Size', options: [{ id: 'big', name: 'Big', price: 0 }], ...data },
      { entity: 'modifierGroups' },
    ),
  )

test('a saved single-choice group allows one option, whatever maximum was sent', () => {
  // Milk is the second group in `cafe`, and saving it under its existing id keeps that position.
  const saved = save({ ...milk, name: ' Milk ', max: 5 }).modifierGroups[1]
  expect(saved).toMatchObject({ name: 'Milk', max: 1, options: milk.options.map(({ id }) => ({ id })) })
})

// Without a maximum, the minimum is still checked against the number of options, here 3 against 1.
// Option ids must also be unique across groups, so a new group can't reuse Milk's `oat`.
test.each<[Record<string, unknown>, string]>([
  [
    { selection: 'single', min: 2 },
    'INVALID_MODIFIER_GROUP: data.min: a single-choice group asks for one option at most',
  ],
  [{ min: 3, max: 2 }, 'INVALID_MODIFIER_GROUP: data.min (3) exceeds max (2)'],
  [{ min: 3 }, 'INVALID_MODIFIER_GROUP: data.min (3) exceeds the 1 options'],
  [{ name: '  ' }, 'INVALID_STRING: data.name cannot be blank'],
  [
    { options: [{ id: 'oat', name: 'Oat', price: 0 }] },
    'MODIFIER_OPTION_TAKEN: data.options: option id "oat" already belongs to group "Milk"',
  ],
  [{ options: [{ id: 'a', name: ' ', price: 0 }] }, 'INVALID_STRING: data.options[0].name cannot be blank'],
  [
    { options: [{ id: 'a', name: 'A', price: 0, ingredient: 'cake' }] },
    'INVALID_TYPE: data.options[0].ingredient must be an object',
  ],
  [{ stationIds: ['roof'] }, 'STATION_UNKNOWN: data.stationIds[0]: unknown station "roof"'],
])('saving an option group with %j is refused', (change, message) => {
  expect(refusal(() => save({ id: 'size', ...change }))).toBe(message)
})
