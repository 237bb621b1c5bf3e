/*
 * Checks what the option chips and set menu picks say, draw and read back, using plain form data
 * in place of an open sheet. One shop serves most of the tests: a menu whose required dish is
 * rice, which needs a spice, or fish, which needs nothing more. The same reader also takes a
 * line's negotiated price, tested last against a list price and a floor.
 */
import { expect, test } from 'vitest'
import type { OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { item, shop } from '../../shared/testing/shop.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { groupsHtml, missingText, readChosen, ruleText } from './choices.ts'
import { type LineExtrasContext, lineExtrasHtml, menuMissing, readLineExtras } from './set-menu.ts'

const money = (amount: number) => `Rp ${amount}`

// A max of 0 means no limit, so a min of 2 reads "at least 2". Equal limits give one number
// instead of a range.
test.each([
  [{ selection: 'single', min: 1, max: 1 }, 'Required · pick 1'],
  [{ selection: 'multiple', min: 2, max: 2 }, 'Required · pick 2'],
  [{ selection: 'multiple', min: 1, max: 3 }, 'Required · 1 to 3'],
  [{ selection: 'multiple', min: 2, max: 0 }, 'Required · at least 2'],
  [{ min: 0, max: 2 }, 'Optional · up to 2'],
  [{ selection: 'multiple', min: 0, max: 0 }, 'Optional'],
] as const)('an option group with %o says "%s"', (rule, text) => {
  expect(ruleText(rule)).toBe(text)
})

/**
 * The markup in the second name shows whether names are escaped, and the two prices differ so that
 * only one option has a supplement.
 */
const spice: OfferedGroup = {
  id: 'spice',
  name: 'Spice',
  selection: 'single',
  min: 1,
  max: 1,
  options: [
    { id: 'mild', name: 'Mild', price: 0 },
    { id: 'hot', name: 'Hot <b>', price: 2000 },
  ],
}

test('options show their prices and escaped names, and a missing choice is named', () => {
  const text = groupsHtml([spice], ['hot'], { money, outReason: () => '' }).text
  expect(text).toContain('Hot &lt;b&gt;')
  expect(text).toContain('+Rp 2000')
  // The leading space matches the attribute itself, so this counts the selected boxes: one.
  expect(text.match(/ checked/g)).toHaveLength(1)
  expect(missingText([spice], [])).toBe('Still to choose: Spice')
  expect(missingText([spice], ['hot'])).toBe('')
  // A repeated value is read once, in the place where it first occurred.
  expect(readChosen(fakeForm({ modifiers: ['hot', 'mild', 'hot'] }))).toEqual(['hot', 'mild'])
})

/**
 * Both dishes are defaults although the step takes one. The test of an unavailable default relies
 * on fish being among them.
 */
const menu: Item = item('menu', 60_000, {
  name: 'Lunch',
  menu: {
    allocation: 'list',
    steps: [
      {
        id: 'dish',
        name: 'Dish',
        min: 1,
        max: 1,
        choices: ['rice', 'fish'].map((itemId) => ({ itemId, supplement: 0, isDefault: true as const })),
      },
      { id: 'side', name: 'Side', min: 0, max: 2, choices: [{ itemId: 'tea', supplement: 0 }] },
    ],
  },
})
const state = shop({
  items: [menu, item('rice', 30_000, { modifierGroupIds: ['spice'] }), item('fish', 50_000), item('tea', 9000)],
  modifierGroups: [spice],
})
const itemOf = (id: string) => state.items.find((row) => row.id === id)
const catalogue = { itemOf, state }

test('a set menu names its missing step, or the missing option of a choice', () => {
  // Returns a list, so that two picks can be spread into one menu.
  const pick = (itemId: string, ...modifierIds: string[]) => [{ stepId: 'dish', itemId, modifierIds }]
  expect(menuMissing(menu, [], catalogue)).toBe('Choose first: Dish')
  // Two dishes exceed the maximum of 1, so the step is named again even though the rice has its
  // spice.
  expect(menuMissing(menu, [...pick('rice', 'hot'), ...pick('fish')], catalogue)).toBe('Choose first: Dish')
  expect(menuMissing(menu, pick('rice'), catalogue)).toBe('Choose first: rice: Spice')
  expect(menuMissing(menu, pick('rice', 'hot'), catalogue)).toBe('')
})

test('the options of a choice that was deselected in a set menu are ignored', () => {
  // The field after "cm:" carries the key of its pick. Rice isn't picked here, so its "hot" must
  // not end up on the fish.
  const form = fakeForm({ menuChoice: ['dish|fish|'], 'cm:dish|rice|': ['hot'] })
  const extras = readLineExtras(form, menu, { ...catalogue, listPrice: 60_000 })
  expect(extras).toEqual({ choices: [{ stepId: 'dish', itemId: 'fish', modifierIds: [] }] })
})

test('one tap fills a set menu step that has a single choice', () => {
  // With a min and max of 6 and only tea to choose, the single ticked box has to count as 6.
  const step = { id: 'inside', name: 'Inside', min: 6, max: 6, choices: [{ itemId: 'tea', supplement: 0 }] }
  const box = item('box', 45_000, { menu: { allocation: 'list', steps: [step] } })
  const extras = readLineExtras(fakeForm({ menuChoice: ['inside|tea|'] }), box, { ...catalogue, listPrice: 45_000 })
  expect(extras.choices).toMatchObject([{ itemId: 'tea', quantity: 6 }])
})

test('a default choice that is unavailable isn’t selected for a new line, but stays on a saved one', () => {
  const context: LineExtrasContext = {
    money,
    itemOf,
    groupsOf: () => [],
    blockedReason: ({ id }) => (id === 'fish' ? 'Out of stock' : ''),
    optionOutReason: () => '',
    floorOf: () => null,
  }
  const box = (line: object) =>
    /<input [^>]*value="dish\|fish\|"[^>]*>/.exec(lineExtrasHtml(menu, line, context).text)?.[0]
  expect(box({})).toMatch(/ disabled/)
  expect(box({})).not.toMatch(/ checked/)
  // A saved pick must stay enabled as well as checked, because browsers leave disabled inputs out
  // of the form data.
  expect(box({ choices: [{ stepId: 'dish', itemId: 'fish' }] })).toMatch(/ checked/)
  expect(box({ choices: [{ stepId: 'dish', itemId: 'fish' }] })).not.toMatch(/ disabled/)
})

// Only a whole amount from the floor of 22500 to below the list price of 25000 is kept. The list
// price itself counts as no negotiated price, like an empty field.
test.each([
  ['', undefined],
  ['25000', undefined],
  ['23000', 23_000],
  ['25001', 'A negotiated price cannot be above the price.'],
  ['23000.5', 'A negotiated price cannot be above the price.'],
  ['22000', 'Negotiated price below the floor. Ask a manager for a discount.'],
])('a negotiated price of "%s" gives %s', (negotiatedPrice, expected) => {
  const read = () =>
    readLineExtras(fakeForm({ negotiatedPrice }), item('shirt', 25_000), {
      ...catalogue,
      listPrice: 25_000,
      floor: 22_500,
    })
  // For the undefined cases, toEqual also accepts a result that lacks the property altogether.
  if (typeof expected === 'string') expect(read).toThrow(expected)
  else expect(read()).toEqual({ negotiatedPrice: expected })
})
