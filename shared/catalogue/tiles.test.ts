/*
 * Runs commands against a small café and checks what the tiles show afterwards. One part covers
 * whether an item can be sold at a given time: sale hours, pauses, portion counts and used-up
 * ingredients, and which of them is given as the reason. The other covers `catalog.reorder`, which
 * sets the sort order of items and categories and a store's favourites, with the refusals for bad
 * input. Both rely on the same fixture, so a change to one of its items can affect tests in either
 * part.
 */
import { expect, test } from 'vitest'
import type { Store } from '../schemas/stores.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { inWindow, optionIngredientOut, storeFavorites, tileAvailability } from './tiles.ts'

/** An instant on Friday 10 May 2024 or the days after, written in the shop's own time. */
const local = (text: string) => new Date(`2024-05-${text}:00+08:00`).toISOString()
/**
 * Day 5 is Friday. The window ends after midnight, so its last two hours fall on Saturday.
 */
const NIGHT = [{ days: [5], startTime: '22:00', endTime: '02:00' }]

const toast = item('toast', 20_000, { categoryId: 'food', components: [{ itemId: 'bread', quantity: 1 }] })
/**
 * Bread is tracked and has no stock, which makes it the used-up ingredient of both toast and gin.
 * Gin has no hours of its own and takes those of the bar, while cola is in the bar too but has its
 * own. Toast has no hours at all. The argument overrides settings of the store "main".
 */
const cafe = (store: Partial<Store> = {}) =>
  shop({
    stores: [{ id: 'main', name: 'Main', ...store }],
    categories: [
      { id: 'food', name: 'Food' },
      { id: 'bar', name: 'Bar', availability: NIGHT },
    ],
    items: [
      toast,
      item('bread', 0, { trackStock: true, stockByStore: { main: 0 } }),
      item('gin', 90_000, { categoryId: 'bar', components: [{ itemId: 'bread', quantity: 1 }] }),
      item('cola', 20_000, {
        categoryId: 'bar',
        availability: { storeIds: ['north'], startTime: '08:00', endTime: '23:30' },
      }),
      item('old', 1, { active: false, variants: [{ id: 's', name: 'S', price: 1 }] }),
    ],
  })

const verdict = (state: ReturnType<typeof cafe>, id: string, at: string) =>
  tileAvailability(
    state,
    'main',
    state.items.find((row) => row.id === id),
    null,
    at,
  )
const portions = (itemId: string, count: number, at: string) =>
  command('availability.portions', { storeId: 'main', itemId, count }, { at })

// Gin is on sale at 01:00 on Saturday because that still belongs to Friday's window, but not at
// 23:00 that day. Cola's own hours replace those of the bar: noon is fine, and 23:45 on Friday is
// too late although the bar is open.
test.each([
  ['gin', '10T23:00', true],
  ['gin', '11T01:00', true],
  ['gin', '11T23:00', false],
  ['cola', '11T12:00', true],
  ['cola', '10T23:45', false],
  ['toast', '12T03:00', true],
])('the sale hours of %s include %s: %s', (id, at, ok) => {
  const state = cafe()
  expect(
    inWindow(
      state,
      state.items.find((row) => row.id === id),
      local(at),
    ).ok,
  ).toBe(ok)
})

test('a tile shows the first of these reasons: pause, sold-out portions, sale hours, used-up ingredient', () => {
  const noon = local('11T12:00')
  // Noon on Saturday is outside the bar's hours, so several reasons apply to gin at once. The tile
  // is hidden because of the hours, even though the reason given is the portions.
  const late = run(cafe({ outOfHours: 'hide' }), portions('gin', 0, noon))
  expect(verdict(late, 'gin', noon)).toMatchObject({
    reason: 'portions',
    out: true,
    low: false,
    hidden: true,
    window: NIGHT,
  })
  const pause = command('availability.pause', { storeId: 'main', itemId: 'gin', until: 'plusHour' }, { at: noon })
  expect(verdict(run(late, pause), 'gin', noon)).toMatchObject({ reason: 'paused', until: local('11T13:00') })
  // With no pause or count, the hours win over the used-up bread, even under the rule "block". The
  // store has no `outOfHours` rule here, so the tile is greyed out and not hidden.
  expect(verdict(cafe({ ingredientOut: 'block' }), 'gin', noon)).toMatchObject({
    reason: 'hours',
    outOfHours: true,
    hidden: false,
    blocked: true,
  })
  // Without an item there are no counts, hours or ingredients to check, so nothing blocks the
  // tile.
  expect(tileAvailability(cafe(), 'main', null, null, noon)).toMatchObject({
    blocked: false,
    reason: '',
    portions: null,
  })
})

// Without a setting the alert starts at 2 portions. A setting of 0 is kept and turns the warning
// off, since a tile with 0 left is out, not low.
test.each([
  [undefined, 2, true],
  [undefined, 3, false],
  [0, 1, false],
])('with a portion alert at %s, %i portions left are low: %s', (portionAlert, count, low) => {
  const noon = local('11T12:00')
  const state = run(cafe(portionAlert === undefined ? {} : { portionAlert }), portions('cola', count, noon))
  expect(verdict(state, 'cola', noon)).toMatchObject({ low, out: false, blocked: false })
})

// Bread is used up in all three rows. "allow" doesn't report it, "warn" reports it without
// blocking, and "block" also makes it the reason. Toast has no sale hours that could come first.
test.each<[Store['ingredientOut'], boolean, string]>([
  ['allow', false, ''],
  ['warn', true, ''],
  ['block', true, 'ingredient'],
])('a tile treats a used-up ingredient by the store’s rule "%s"', (ingredientOut = 'warn', ingredient, reason) => {
  expect(verdict(cafe({ ingredientOut }), 'toast', local('11T12:00'))).toMatchObject({ ingredient, reason })
})

test('an option’s ingredient can be used up only if its stock is tracked', () => {
  const state = cafe()
  const out = (itemId: string) => optionIngredientOut(state, 'main', { ingredient: { itemId, quantity: 1 } })
  expect([out('bread'), out('gin'), out('gone'), optionIngredientOut(state, 'main', {})]).toEqual([
    true,
    false,
    false,
    false,
  ])
})

/**
 * Returns a function, so that `refusal` can run the command itself. Tests that expect success call
 * it at once.
 */
const reorder = (data: Record<string, unknown>) => () => run(cafe(), command('catalog.reorder', data))

test('catalog.reorder changes the order of the listed rows only', () => {
  // The rows stay where they are in the array, and only `sortOrder` changes, in steps of 10 by
  // position in `ids`: gin gets 10 and toast 20. Bread isn't listed and stays without one.
  const { items } = reorder({ target: 'items', ids: ['gin', 'toast'] })()
  expect(items.map(({ id, sortOrder }) => [id, sortOrder]).slice(0, 3)).toEqual([
    ['toast', 20],
    ['bread', undefined],
    ['gin', 10],
  ])
  expect(reorder({ target: 'categories', ids: ['bar'] })().categories[1]?.sortOrder).toBe(10)
})

test('favourites keep their order, and leave out inactive items', () => {
  // "old" is inactive but its variant exists, so it is left out for being switched off. The
  // command still stores it, and only `storeFavorites` skips it.
  const favorites = [{ itemId: 'old', variantId: 's' }, { itemId: 'gin' }, { itemId: 'toast' }]
  const starred = reorder({ target: 'favorites', storeId: 'main', favorites })()
  expect(starred.stores[0]?.favorites).toEqual(favorites)
  expect(storeFavorites(starred, 'main')).toEqual(favorites.slice(1))
  // Leaving out `favorites` removes the field from the store.
  const cleared = run(starred, command('catalog.reorder', { target: 'favorites', storeId: 'main' }))
  expect(cleared.stores[0]).not.toHaveProperty('favorites')
})

// Some rows break two rules and so fix the order of the checks: 5001 times "gin" is refused for
// its length, not for the repeats, and so are 41 equal favourites. Gin belongs to the bar, which
// is why "food" doesn't fit. Cola's hours mention "north", but the café has no such store.
test.each<[Record<string, unknown>, string]>([
  [{ target: 'stores' }, 'INVALID_ENUM: data.target must be one of categories, items, favorites'],
  [{ target: 'items', ids: [] }, 'INVALID_ARRAY: data.ids needs at least 1 item'],
  [{ target: 'items', ids: Array(5001).fill('gin') }, 'INVALID_ARRAY: data.ids may hold at most 5000 items'],
  [{ target: 'items', ids: ['gin', 'gin'] }, 'UNKNOWN_ITEM: data.ids[1] names an unknown or repeated item'],
  [{ target: 'items', ids: ['gin'], categoryId: 'food' }, 'UNKNOWN_ITEM: data.ids[0] is not in category "food"'],
  [{ target: 'items', ids: ['gin'], categoryId: 'tea' }, 'UNKNOWN_CATEGORY: data.categoryId names an unknown category'],
  [{ target: 'categories', ids: ['gin'] }, 'UNKNOWN_CATEGORY: data.ids[0] names an unknown or repeated category'],
  [{ target: 'categories', ids: ['bar'], categoryId: 'bar' }, 'UNKNOWN_FIELD: data.categoryId is not a known field'],
  [{ target: 'favorites', storeId: 'north' }, 'UNKNOWN_STORE: data.storeId names an unknown store'],
  [
    { target: 'favorites', storeId: 'main', favorites: Array(41).fill({ itemId: 'gin' }) },
    'FAVORITES_TOO_MANY: data.favorites holds at most 40 favourites',
  ],
  [
    { target: 'favorites', storeId: 'main', favorites: [{ itemId: 'gin' }, { itemId: 'gin' }] },
    'UNKNOWN_FAVORITE: data.favorites[1] is listed twice',
  ],
])('catalog.reorder refuses $0 with $1', (data, message) => {
  expect(refusal(reorder(data))).toBe(message)
})
