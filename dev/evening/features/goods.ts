import { sum } from '../../../shared/core/money.ts'
import { item } from '../../../shared/testing/shop.ts'
import type { Feature } from '../feature.ts'
import type { Dish } from '../shop.ts'

/** What is weighed, comes in sizes or with something on it, is made of something that runs out, or costs what somebody says. */

const SUBMIT = '#modal-form button[type=submit]'
const PLATE = 85_000
const SIZES = { small: 15_000, large: 22_500 }
const EXTRAS = { egg: 5_000, chili: 1_500 }
const RICE = 14_900
const BURGER = 38_000
const BREAKFAST = 47_500
const BUNS = 2
/** Of a kilogram, in each burger. */
const BEEF = 0.125
const ENOUGH = 400

const MENU: ReadonlyArray<Dish & { row: ReturnType<typeof item> }> = [
  {
    id: 'rice',
    row: item('rice', RICE, { soldByWeight: true }),
    costs: ({ quantity }) => Math.round((Math.round(quantity * 1_000) * RICE) / 1_000),
    async choose({ type, tap }, draw) {
      await type('#modal-form [name="quantity"]', (1 + draw.below(2_000)) / 1_000)
      await tap(SUBMIT)
    },
  },
  {
    id: 'juice',
    row: item('juice', 0, { variants: Object.entries(SIZES).map(([id, price]) => ({ id, name: id, price })) }),
    costs: ({ quantity, variantId }) => quantity * SIZES[variantId as keyof typeof SIZES],
    takes: ({ quantity, variantId }) => [[`juice ${variantId}`, quantity]],
    async choose({ tap }, draw) {
      await tap(`[data-action="pick-variant"][data-id="${draw.pick(Object.keys(SIZES))}"]`)
    },
  },
  {
    id: 'noodles',
    row: item('noodles', 28_000, { modifierGroupIds: ['extras'] }),
    costs: ({ quantity, modifierIds }) =>
      quantity * (28_000 + sum(modifierIds, (id) => EXTRAS[id as keyof typeof EXTRAS])),
    takes: ({ quantity, modifierIds = [] }) => ['noodles', ...modifierIds].map((what) => [what, quantity]),
    async choose({ tap }, draw) {
      for (const id of Object.keys(EXTRAS)) if (draw.chance(0.5)) await tap(`#modal-form [value="${id}"]`)
      await tap(SUBMIT)
    },
  },
  {
    // What is on it decides: a waiter's phone has no field for that.
    id: 'plate',
    row: item('plate', 0, { variablePrice: true }),
    costs: ({ quantity }) => quantity * PLATE,
    async choose({ type, tap }) {
      await type('#modal-form [name="price"]', PLATE)
      await tap(SUBMIT)
    },
  },
  {
    id: 'burger',
    row: item('burger', BURGER, {
      components: [
        { itemId: 'bun', quantity: 1 },
        { itemId: 'beef', quantity: BEEF },
      ],
    }),
    costs: ({ quantity }) => quantity * BURGER,
    takes: ({ quantity }) => [
      ['bun', quantity],
      ['beef', quantity * BEEF],
    ],
  },
  {
    id: 'breakfast',
    row: item('breakfast', BREAKFAST, {
      menu: {
        allocation: 'list',
        steps: [
          {
            id: 'drink',
            name: 'Drink',
            min: 1,
            max: 1,
            choices: ['coffee', 'tea'].map((itemId) => ({ itemId, supplement: 0 })),
          },
        ],
      },
    }),
    costs: ({ quantity }) => quantity * BREAKFAST,
    takes: ({ quantity, choices, menu }) => (choices ?? menu?.parts ?? []).map(({ itemId }) => [itemId, quantity]),
    async choose({ tap }, draw) {
      await tap(`#modal-form [value*="${draw.pick(['coffee', 'tea'])}"]`)
      await tap(SUBMIT)
    },
  },
]

export const goods: Feature = {
  odds: 60,
  opens({ state, menu, isCalm }, draw) {
    state.modifierGroups.push({
      id: 'extras',
      name: 'Extras',
      options: Object.entries(EXTRAS).map(([id, price]) => ({
        id,
        name: id,
        price,
        ingredient: { itemId: id, quantity: 1 },
      })),
    })
    for (const id of ['bun', 'beef', ...Object.keys(EXTRAS)]) {
      // On calm evenings nobody sells the last one twice.
      const main = id === 'bun' && !isCalm ? BUNS : ENOUGH
      state.items.push(item(id, 0, { trackStock: true, stockByStore: { main } }))
    }
    for (const { row, ...dish } of MENU.filter(() => draw.chance(0.5))) {
      state.items.push(row)
      menu.push(dish)
    }
  },
}
