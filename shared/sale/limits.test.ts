/*
 * Checks how many more of something can be sold beside a given basket, and which limit stops it. A
 * small café is built afresh for each case, with commands that pause soup or count its portions,
 * and sellingLimits is asked about it at noon. The tests cover one line, the tile of a set menu,
 * and basket lines that ran out after they were added.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, NOON, run, shop } from '../testing/shop.ts'
import { isLimitReached, sellingLimits } from './limits.ts'
import type { BasketLine } from './rows.ts'

const choose = (...ids: string[]) => ids.map((itemId) => ({ itemId, supplement: 0 }))
/**
 * Beer is the only drink, so the whole set depends on its stock, while the main step can lose one
 * dish and still be filled.
 */
const steps = [
  { id: 'main', name: 'Main', min: 1, max: 1, choices: choose('soup', 'rice') },
  { id: 'drink', name: 'Drink', min: 1, max: 1, choices: choose('beer') },
]
const oat = { id: 'oat', name: 'Oat', price: 0, ingredient: { itemId: 'oats', quantity: 2 } }
/**
 * Rice is sold only from 18:00, so at noon soup is the one main dish left.
 */
const cafe = (...orders: ReturnType<typeof command>[]) =>
  run(
    shop({
      items: [
        item('set', 50_000, { menu: { allocation: 'list', steps } }),
        item('soup', 20_000),
        item('rice', 20_000, { availability: { startTime: '18:00', endTime: '22:00' } }),
        item('beer', 30_000, { trackStock: true, stockByStore: { main: 3 } }),
        item('coffee', 25_000, { modifiers: [oat] }),
        item('oats', 0, { trackStock: true, stockByStore: { main: 5 } }),
      ],
    }),
    ...orders,
  )
const portions = (count: number) => command('availability.portions', { storeId: 'main', itemId: 'soup', count })
const pause = command('availability.pause', { storeId: 'main', itemId: 'soup', until: 'plusHour' })
const set = (main: string, quantity = 1): BasketLine => ({
  itemId: 'set',
  quantity,
  choices: [
    { stepId: 'main', itemId: main },
    { stepId: 'drink', itemId: 'beer' },
  ],
})
const limitsBeside = (state: State, ...basket: BasketLine[]) =>
  sellingLimits(state, { storeId: 'main', at: NOON, catalogue: state, basket, ordered: [] })

// Beer: 3 in stock less 2 in the basket leaves 1. Oats: 5 in stock at 2 for each coffee gives 2.5,
// since only results below 1 drop to 0. Portions: 4 less the soup in the basket's set leaves 3.
test.each<[string, State, BasketLine, BasketLine[], unknown[]]>([
  ['the stock of a dish in its set menu', cafe(), set('soup'), [{ itemId: 'beer', quantity: 2 }], ['stock', 'beer', 1]],
  ['the stock that a set menu left', cafe(), { itemId: 'beer', quantity: 1 }, [set('soup', 3)], ['stock', 'beer', 0]],
  ['the sale hours of a dish in its set menu', cafe(), set('rice'), [], ['hours', 'rice', 0]],
  [
    'the stock of an option’s ingredient',
    cafe(),
    { itemId: 'coffee', quantity: 1, modifierIds: ['oat'] },
    [],
    ['stock', 'oats', 2.5],
  ],
  ['the portions left', cafe(portions(4)), { itemId: 'soup', quantity: 1 }, [set('soup')], ['portions', 'soup', 3]],
  ['a pause of its item', cafe(pause), { itemId: 'soup', quantity: 1 }, [], ['paused', 'soup', 0]],
])('a basket line is limited by %s', (_name, state, line, basket, expected) => {
  const limits = limitsBeside(state, ...basket).line(line)
  // A reached limit may come after one with room: for the set with rice, the beer stock is listed
  // before the closed hours.
  const limit = limits.find(isLimitReached) ?? limits[0]
  expect([limit?.reason, limit?.item.id, limit?.more]).toEqual(expected)
})

test('a set menu can be sold while each of its steps has a dish to choose', () => {
  const stops = (state: State, ...basket: BasketLine[]) => {
    const menu = state.items.find(({ id }) => id === 'set')
    const limit =
      menu &&
      limitsBeside(state, ...basket)
        .tile(menu)
        .find(isLimitReached)
    return limit && `${limit.item.id}: ${limit.reason}`
  }
  expect(stops(cafe())).toBeUndefined()
  // With soup paused and rice out of hours, the main step has 0 choices for a minimum of 1. Soup
  // is named because it is the first unavailable choice.
  expect(stops(cafe(pause))).toBe('soup: paused')
  expect(stops(cafe(), { itemId: 'beer', quantity: 3 })).toBe('beer: stock')
})

test.each<[string, State, BasketLine[], boolean[]]>([
  ['none if there are enough portions', cafe(portions(3)), [set('soup', 3)], [false]],
  [
    'both if they need too many portions together',
    cafe(portions(3)),
    [set('soup', 3), { itemId: 'soup', quantity: 1 }],
    [true, true],
  ],
  ['only the one with a paused dish', cafe(pause), [set('soup'), { itemId: 'beer', quantity: 9 }], [true, false]],
])('basket lines are marked as run out: %s', (_name, state, basket, expected) => {
  // The basket includes the line being asked about. Three soups use up 3 portions without a mark,
  // but a fourth marks both lines. Nine beers against a stock of 3 stay unmarked, because ranOut
  // doesn't compute stock limits.
  expect(basket.map(limitsBeside(state, ...basket).ranOut)).toEqual(expected)
})
