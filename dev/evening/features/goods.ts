import { sum } from '../../../shared/core/money.ts'
import { item } from '../../../shared/testing/shop.ts'
import { SUBMIT } from '../at-till.ts'
import type { Feature } from '../feature.ts'
import type { Hand } from '../hand.ts'
import type { Dish } from '../shop.ts'

/** What is weighed, comes in sizes, with something on it or in a set, or costs what somebody says. */

const PLATE = 85_000
const SIZES = { small: 15_000, large: 22_500 }
const EXTRAS = { egg: 5_000, chili: 1_500 }
const RICE = 14_900
const NOODLES = 28_000
const BREAKFAST = 47_500
const DRINKS = ['coffee', 'tea']

async function namesPrice({ type, tap }: Hand): Promise<void> {
  await type('#modal-form [name="price"]', PLATE)
  await tap(SUBMIT)
}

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
    choose: ({ tap }, draw) => tap(`[data-action="pick-variant"][data-id="${draw.pick(Object.keys(SIZES))}"]`),
  },
  {
    id: 'noodles',
    row: item('noodles', NOODLES, { modifierGroupIds: ['extras'] }),
    costs: ({ quantity, modifierIds }) =>
      quantity * (NOODLES + sum(modifierIds, (id) => EXTRAS[id as keyof typeof EXTRAS])),
    async choose({ tap }, draw) {
      for (const id of Object.keys(EXTRAS)) if (draw.chance(0.5)) await tap(`#modal-form [value="${id}"]`)
      await tap(SUBMIT)
    },
  },
  {
    // What is on it decides.
    id: 'plate',
    row: item('plate', 0, { variablePrice: true }),
    costs: ({ quantity }) => quantity * PLATE,
    choose: namesPrice,
  },
  {
    id: 'breakfast',
    row: item('breakfast', BREAKFAST, {
      menu: {
        allocation: 'list',
        steps: [
          { id: 'drink', name: 'Drink', min: 1, max: 1, choices: DRINKS.map((itemId) => ({ itemId, supplement: 0 })) },
        ],
      },
    }),
    costs: ({ quantity }) => quantity * BREAKFAST,
    async choose({ tap }, draw) {
      await tap(`#modal-form [value*="${draw.pick(DRINKS)}"]`)
      await tap(SUBMIT)
    },
  },
]

export const goods: Feature = {
  odds: 60,
  opens({ state, menu, answers }) {
    const options = Object.entries(EXTRAS).map(([id, price]) => ({ id, name: id, price }))
    state.modifierGroups.push({ id: 'extras', name: 'Extras', options })
    for (const { row, ...dish } of MENU) {
      state.items.push(row)
      menu.push(dish)
    }
    // A waiter's phone has no field for a price: it is asked for before anybody pays.
    answers.push(async (hand) => {
      while (hand.see('#modal-form [name="price"]')) await namesPrice(hand)
    })
  },
}
