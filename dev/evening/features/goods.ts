/*
 * Adds five dishes whose price isn't simply a fixed amount times a count, or whose sale needs a
 * choice. Each entry of the menu pairs the row that the till gets with a price rule of its own and
 * with the taps that fill in the dish's sheet. Both sides use the same constants, so that a
 * changed price stays equal in the two. Setting up splits the entries: rows go to the state, the
 * rest to the shop's menu.
 */
import { sum } from '../../../shared/core/money.ts'
import { item } from '../../../shared/testing/shop.ts'
import type { Feature } from '../feature.ts'
import type { Hand } from '../hand.ts'
import type { Dish } from '../shop.ts'
import { SUBMIT } from '../till-user.ts'

/** Dishes that are sold by weight, in sizes, with extras, in a set, or at a price that the cashier types. */

const PLATE = 85_000
const SIZES = { small: 15_000, large: 22_500 }
const EXTRAS = { egg: 5_000, chili: 1_500 }
const RICE = 14_900
const NOODLES = 28_000
const BREAKFAST = 47_500
const DRINKS = ['coffee', 'tea']

async function enterPrice({ type, tap }: Hand): Promise<void> {
  await type('#modal-form [name="price"]', PLATE)
  await tap(SUBMIT)
}

const MENU: ReadonlyArray<Dish & { row: ReturnType<typeof item> }> = [
  {
    id: 'rice',
    row: item('rice', RICE, { soldByWeight: true }),
    // Rounds the quantity to whole thousandths before it multiplies, so that floating-point noise
    // can't tip the result. For 1.234 that is 1,234 × 14,900 / 1,000 = 18,386.6, which rounds to
    // 18,387.
    linePrice: ({ quantity }) => Math.round((Math.round(quantity * 1_000) * RICE) / 1_000),
    async choose({ type, tap }, draw) {
      // The added 1 keeps a draw of 0 from becoming a weight of zero.
      await type('#modal-form [name="quantity"]', (1 + draw.below(2_000)) / 1_000)
      await tap(SUBMIT)
    },
  },
  {
    id: 'juice',
    row: item('juice', 0, { variants: Object.entries(SIZES).map(([id, price]) => ({ id, name: id, price })) }),
    linePrice: ({ quantity, variantId }) => quantity * SIZES[variantId as keyof typeof SIZES],
    choose: ({ tap }, draw) => tap(`[data-action="pick-variant"][data-id="${draw.pick(Object.keys(SIZES))}"]`),
  },
  {
    id: 'noodles',
    row: item('noodles', NOODLES, { modifierGroupIds: ['extras'] }),
    // Extras count once per portion: two portions with egg and chili cost 2 × (28,000 + 5,000 +
    // 1,500) = 69,000.
    linePrice: ({ quantity, modifierIds }) =>
      quantity * (NOODLES + sum(modifierIds, (id) => EXTRAS[id as keyof typeof EXTRAS])),
    async choose({ tap }, draw) {
      for (const id of Object.keys(EXTRAS)) if (draw.chance(0.5)) await tap(`#modal-form [value="${id}"]`)
      await tap(SUBMIT)
    },
  },
  {
    // The price depends on what the guest puts on it.
    id: 'plate',
    row: item('plate', 0, { variablePrice: true }),
    linePrice: ({ quantity }) => quantity * PLATE,
    choose: enterPrice,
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
    linePrice: ({ quantity }) => quantity * BREAKFAST,
    async choose({ tap }, draw) {
      await tap(`#modal-form [value*="${draw.pick(DRINKS)}"]`)
      await tap(SUBMIT)
    },
  },
]

export const goods: Feature = {
  odds: 60,
  setUp({ state, menu, paymentQuestions }) {
    const options = Object.entries(EXTRAS).map(([id, price]) => ({ id, name: id, price }))
    state.modifierGroups.push({ id: 'extras', name: 'Extras', options })
    for (const { row, ...dish } of MENU) {
      state.items.push(row)
      menu.push(dish)
    }
    // Waiters' phones have no field for a price, so that the till asks for it before the payment.
    paymentQuestions.push(async (hand) => {
      // One bill may hold several plates, so this goes on until no price field is left.
      while (hand.find('#modal-form [name="price"]')) await enterPrice(hand)
    })
  },
}
