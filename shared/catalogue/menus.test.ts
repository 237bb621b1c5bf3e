/*
 * Follows a set menu from saving it, through resolving the guest's picks and checking them at
 * payment, to dividing its amount among the dishes and splitting it into kitchen lines.
 * `canteen()` builds the shop, `line` makes a basket line for two lunches, and `resolve` hands
 * both to `resolveMenuLine`. Refusals are compared as text that contains the error code or
 * message. The line quantity of 2 makes values per menu differ from values per line, so mixing
 * them up changes a result.
 */
import { expect, test } from 'vitest'
import type { BasketLine, MenuPart, SaleLine } from '../sale/rows.ts'
import type { MenuChoice } from '../schemas/menus.ts'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { item, refusal, shop } from '../testing/shop.ts'
import { menuPartShares, partCount } from './menu-parts.ts'
import { allocateParts, assertMenuRules, expandMenuLines, resolveMenuLine } from './menus.ts'

const choice = (itemId: string, overrides: Partial<MenuChoice> = {}): MenuChoice => ({
  itemId,
  supplement: 0,
  ...overrides,
})

/**
 * Main has a default dish but Drink has none, so a line without choices resolves yet stays
 * incomplete. The `MENU_STEP_MIN` case below depends on this.
 */
const lunch = {
  steps: [
    { id: 'main', name: 'Main', min: 1, max: 1, choices: [choice('rice', { isDefault: true }), choice('soup')] },
    { id: 'drink', name: 'Drink', min: 1, max: 1, choices: [choice('tea'), choice('juice', { supplement: 5_000 })] },
  ],
  allocation: 'list' as const,
}

/** A lunch menu at 45,000; juice costs 5,000 more and can be had with ginger. */
function canteen(): State {
  // Tea is inactive and soup is sold in another store, so each fails as unavailable for its own
  // reason. Rice consists of grain, which carries the cost and the stock, while juice has no
  // components and counts as its own stock.
  return shop({
    items: [
      item('rice', 30_000, { components: [{ itemId: 'grain', quantity: 0.2 }] }),
      item('grain', 0, { cost: 20_000, trackStock: true, stockByStore: { main: 9 } }),
      item('soup', 20_000, { availability: { storeIds: ['annex'] } }),
      item('tea', 10_000, { active: false }),
      item('juice', 15_000, { cost: 4_000, modifiers: [{ id: 'ginger', name: 'Ginger', price: 3_000, cost: 500 }] }),
      item('lunch', 45_000, { menu: lunch }),
    ],
  })
}

/**
 * An empty array is truthy, so `line([])` keeps its empty list, while `line()` has no `choices`
 * key at all. The code treats the two differently. The cast lets tests pass picks that are
 * invalid.
 */
const line = (choices?: unknown[]) => ({ itemId: 'lunch', quantity: 2, ...(choices && { choices }) }) as BasketLine
const juice = { stepId: 'drink', itemId: 'juice', modifierIds: ['ginger'] }
const resolve = (basketLine: BasketLine, itemId = 'lunch') => {
  const state = canteen()
  const menu = state.items.find((row) => row.id === itemId)!
  return resolveMenuLine(state, menu, basketLine, { path: 'data.lines[0]', quantity: basketLine.quantity })
}

test.each<[detail: string, data: object]>([
  ['MENU_INVALID: data.menu: a set menu has no variants', { trackStock: true, menu: lunch }],
  ['MENU_INVALID: data.menu.steps[0]: max is below min', { menu: { steps: [{ ...lunch.steps[0], min: 2, max: 1 }] } }],
  [
    'MENU_INVALID: data.menu.steps[0]: more default choices than max',
    {
      menu: { steps: [{ ...lunch.steps[0], choices: ['rice', 'juice'].map((id) => choice(id, { isDefault: true })) }] },
    },
  ],
  [
    'MENU_NESTED: data.menu.steps[0].choices[0]: a set menu cannot hold a set menu',
    { menu: { steps: [{ ...lunch.steps[0], choices: [choice('lunch')] }] } },
  ],
  [
    'DUPLICATE: data.menu.steps[0].choices contains duplicate choice "rice:"',
    { menu: { steps: [{ ...lunch.steps[0], choices: [choice('rice'), choice('rice')] }] } },
  ],
  ['DUPLICATE: data.menu.steps contains duplicate step "main"', { menu: { steps: [lunch.steps[0], lunch.steps[0]] } }],
  ['REQUIRED_FIELD: data.menu.steps[0].name', { menu: { steps: [{ ...lunch.steps[0], name: ' ' }] } }],
])('saving a set menu is refused with %s', (detail, data) => {
  // `data` is spread last, so a case can override `trackStock: false`.
  expect(
    refusal(() => savedRow(canteen(), 'items', { id: 'set', name: 'Set', price: 1, trackStock: false, ...data })),
  ).toContain(detail)
})

test('a set menu can be renamed, but can’t track stock', () => {
  const save = (data: object) => refusal(() => savedRow(canteen(), 'items', { id: 'lunch', ...data }))
  // The command doesn't send a menu, so the refusal must come from the one already stored in the
  // row.
  expect(save({ trackStock: true })).toContain('MENU_INVALID: data.menu')
  expect(save({ name: 'Lunch of the day' })).toContain('passed')
})

test('a saved set menu gets a default maximum and allocation', () => {
  const steps = [{ id: 'main', name: ' Main ', min: 2, choices: [{ itemId: 'rice', isDefault: false }] }]
  // The maximum comes out as high as the minimum, 2, although the step has one choice. The name is
  // trimmed, the supplement becomes 0, and `isDefault: false` is dropped rather than stored.
  expect(savedRow(canteen(), 'items', { id: 'lunch', menu: { steps } })?.menu).toEqual({
    steps: [{ id: 'main', name: 'Main', min: 2, max: 2, choices: [choice('rice')] }],
    allocation: 'list',
  })
})

// The cases follow the order of the checks: the item must be a set menu, then the step must exist,
// offer the choice, and have it on sale, and then come the options. Even an empty list is refused
// on an item that isn't a set menu.
test.each<[detail: string, line: BasketLine, itemId?: string]>([
  ['CHOICES_ON_NON_MENU: data.lines[0].choices: "rice" is not a set menu', line([]), 'rice'],
  ['UNKNOWN_MENU_STEP: data.lines[0].choices[0].stepId', line([{ stepId: 'cake', itemId: 'rice' }])],
  ['MENU_CHOICE_NOT_ALLOWED', line([{ stepId: 'main', itemId: 'juice' }])],
  [
    'MENU_CHOICE_UNAVAILABLE: data.lines[0].choices[0]: "tea" is unavailable',
    line([{ stepId: 'drink', itemId: 'tea' }]),
  ],
  ['"soup" is not sold in this store', line([{ stepId: 'main', itemId: 'soup' }])],
  ['DUPLICATE: data.lines[0].choices[0].modifierIds', line([{ ...juice, modifierIds: ['ginger', 'ginger'] }])],
  ['UNKNOWN_MODIFIER', line([{ ...juice, modifierIds: ['mint'] }])],
])('a basket line with set menu choices is refused with %s', (detail, basketLine, itemId) => {
  expect(refusal(() => resolve(basketLine, itemId))).toContain(detail)
})

test('the choices of a set menu determine its surcharge, cost and ingredients', () => {
  const menu = resolve(line([{ stepId: 'main', itemId: 'rice' }, juice]))!
  // 5,000 supplement for juice + 3,000 for ginger. This is per menu, so the line's quantity of 2
  // doesn't double it.
  expect(menu.extra).toBe(8_000)
  // Grain 0.2 × 20,000 = 4,000, plus 4,000 for juice and 500 for ginger, which has no ingredient
  // and so adds its own cost.
  expect(menu.unitCost).toBe(8_500)
  expect(menu.stockComponents.map((part) => [part.itemId, part.quantity, part.totalQuantity])).toEqual([
    ['grain', 0.2, 0.4],
    ['juice', 1, 2],
  ])
  // With the `list` allocation, a weight is the full value of the pick: juice is 15,000 + 5,000 +
  // 3,000 = 23,000.
  expect(menu.parts.map((part) => [part.stepName, part.name, part.quantity, part.weight])).toEqual([
    ['Main', 'rice', 2, 30_000],
    ['Drink', 'juice', 2, 23_000],
  ])
})

test('a set menu without choices gets its default dishes, and one with an empty list gets none', () => {
  expect(resolve(line())?.parts.map((part) => part.itemId)).toEqual(['rice'])
  expect(resolve(line([]))).toMatchObject({ extra: 0, parts: [], stockComponents: [] })
  // Null tells callers that the item isn't a set menu, unlike a menu with no picks, which gives
  // empty parts.
  expect(resolve({ itemId: 'rice', quantity: 1 }, 'rice')).toBeNull()
})

// The default rice fills Main but leaves Drink at 0. In the second case, a single pick with
// quantity 2 counts as two choices.
test.each<[detail: string, line: BasketLine]>([
  ['MENU_STEP_MIN: data.lines[0]: "lunch" needs 1 choice(s) in "Drink", got 0', line()],
  [
    'MENU_STEP_MAX: data.lines[0]: "lunch" allows 1 choice(s) in "Main", got 2',
    line([{ stepId: 'main', itemId: 'rice', quantity: 2 }, juice]),
  ],
])('paying for a set menu is refused with %s', (detail, basketLine) => {
  expect(refusal(() => assertMenuRules(canteen(), [basketLine]))).toBe(detail)
})

test('the amount of a set menu is divided among its dishes without a remainder', () => {
  const parts = (...weights: number[]) => weights.map((weight) => ({ weight }) as MenuPart)
  const nets = (list: MenuPart[], amount: number) => allocateParts(list, amount).map((part) => part.net)
  // A third of 10,001 is rounded down to 3,333 twice, and the last part takes the remaining 3,335,
  // so the nets add up to the amount.
  expect(nets(parts(1, 1, 1), 10_001)).toEqual([3_333, 3_333, 3_335])
  // If no part has a weight, each counts as 1 instead of dividing by zero.
  expect(nets(parts(0, 0), 10_001)).toEqual([5_000, 5_001])
})

test('a refunded set menu is divided among its dishes by their net amounts', () => {
  const part = { stepId: 'main', itemId: 'rice', name: 'Rice', quantity: 2, net: 30_000 } as MenuPart
  const parts = [part, { ...part, itemId: 'juice', net: 60_000 }]
  const sold = { itemId: 'lunch', name: 'Lunch', quantity: 2, menu: { allocation: 'list', parts } } as SaleLine
  const refund = { quantity: 1, total: 50_000, taxable: 45_001, tax: 4_999 } as SaleLine
  // The nets of 30,000 and 60,000 give shares of one and two thirds. In each row the total equals
  // net plus tax, such as 16,666 = 15,000 + 1,666, and each column adds up to the refund.
  expect(menuPartShares(refund, sold)?.map((share) => [share.quantity, share.total, share.net, share.tax])).toEqual([
    [1, 16_666, 15_000, 1_666],
    [1, 33_334, 30_001, 3_333],
  ])
  expect(menuPartShares(refund)).toBeNull()
  expect(menuPartShares({ ...sold, menu: { allocation: 'list', parts: [] } })).toBeNull()
  // Two portions on a line of two menus make one per menu.
  expect(partCount(part, sold)).toBe(1)
})

test('the kitchen gets a line for each dish of a set menu, with the menu’s name in its note', () => {
  const tea: BasketLine = { itemId: 'tea', quantity: 1 }
  const [first, second, third] = expandMenuLines(canteen(), [tea, { ...line([juice]), note: 'no ice' }, line()])
  // `toBe` checks identity: lines of plain dishes pass through uncopied, and so does the whole
  // list below if it holds no set menu.
  expect(first).toBe(tea)
  expect(second).toEqual({ itemId: 'juice', modifierIds: ['ginger'], quantity: 2, note: '[lunch] no ice' })
  expect(third).toMatchObject({ itemId: 'rice', note: '[lunch]' })
  const plain = [tea]
  expect(expandMenuLines(canteen(), plain)).toBe(plain)
})
