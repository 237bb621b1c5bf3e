/*
 * Checks which set menus `menuCandidates` offers for a basket, and the basket that would result.
 * `cafe()` sells coffee at 25,000 and cake at 30,000 beside the given menus. Savings follow from
 * these catalogue prices, as the menus have no supplements.
 */
import { expect, test } from 'vitest'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { item, shop } from '../testing/shop.ts'
import { menuCandidates } from './menu-suggestion.ts'

const step = (id: string, min: number, ...itemIds: string[]) => ({
  id,
  name: id,
  min,
  max: 2,
  choices: itemIds.map((itemId) => ({ itemId, supplement: 0 })),
})

const menu = (id: string, price: number, ...steps: Array<ReturnType<typeof step>>) =>
  item(id, price, { menu: { steps, allocation: 'list' } })

function cafe(...menus: State['items']): State {
  return shop({ items: [item('coffee', 25_000), item('cake', 30_000), ...menus] })
}

const line = (itemId: string, quantity: number, overrides: Partial<BasketLine> = {}): BasketLine => ({
  id: `l-${itemId}`,
  itemId,
  quantity,
  ...overrides,
})

/**
 * Coffee and cake cost 55,000 apart, so this menu saves 10,000.
 */
const duo = menu('duo', 45_000, step('drink', 1, 'coffee'), step('sweet', 1, 'cake'))

test('a suggested set menu takes the place of the first line that it uses', () => {
  const lines = [line('tea', 1), line('coffee', 2), line('cake', 1)]
  // Two coffees and a cake cost 80,000; the menu and the coffee left over cost 70,000. The shop
  // has no tea, so that line counts as 0 and stays in its place.
  expect(menuCandidates(cafe(duo), lines, { newId: 'new' })).toEqual([
    {
      itemId: 'duo',
      name: 'duo',
      saving: 10_000,
      before: 80_000,
      after: 70_000,
      choices: [
        { stepId: 'drink', itemId: 'coffee' },
        { stepId: 'sweet', itemId: 'cake' },
      ],
      lines: [line('tea', 1), { id: 'new', itemId: 'duo', quantity: 1, choices: expect.any(Array) }, line('coffee', 1)],
    },
  ])
})

test('suggested set menus are sorted by saving, then by name', () => {
  const steps = [step('one', 1, 'coffee'), step('two', 1, 'coffee')]
  // Two coffees cost 50,000 and fill one step each. Menus a and b both save 10,000, so the name
  // decides between them, while "best" saves 20,000.
  const state = cafe(menu('b', 40_000, ...steps), menu('a', 40_000, ...steps), menu('best', 30_000, ...steps))
  expect(menuCandidates(state, [line('coffee', 2)]).map((row) => row.itemId)).toEqual(['best', 'a', 'b'])
})

// A menu at 55,000 only equals the price of its dishes, which isn't enough. The solo menu costs
// just 1, but takes one of the three coffees, and a menu must replace at least two dishes.
test.each<[name: string, state: State, lines: BasketLine[], total?: () => number]>([
  ['one of its dishes has a note', cafe(duo), [line('coffee', 1, { note: 'hot' }), line('cake', 1)]],
  ['the quantity of one of its dishes is below 1', cafe(duo), [line('coffee', 0.5), line('cake', 1)]],
  ['it is free', cafe({ ...duo, price: 0 }), [line('coffee', 1), line('cake', 1)]],
  ['it saves nothing', cafe({ ...duo, price: 55_000 }), [line('coffee', 1), line('cake', 1)]],
  ['it would replace only one dish', cafe(menu('solo', 1, step('drink', 1, 'coffee'))), [line('coffee', 3)]],
  [
    'only another store sells it',
    cafe({ ...duo, availability: { storeIds: ['x'] } }),
    [line('coffee', 1), line('cake', 1)],
  ],
  [
    'the basket can’t be priced',
    cafe(duo),
    [line('coffee', 1), line('cake', 1)],
    () => {
      // The error is caught while the basket is priced, and the result is an empty list.
      throw new Error('not priced')
    },
  ],
])('no set menu is suggested if %s', (_name, state, lines, total) => {
  expect(menuCandidates(state, lines, total ? { total } : {})).toEqual([])
})
