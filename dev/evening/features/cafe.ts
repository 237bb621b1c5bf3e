import { item } from '../../../shared/testing/shop.ts'
import type { Deed, Feature } from '../feature.ts'

/** Guests sit at tables, order, change their minds, and pay: every shop does that. */

const PRICES = { coffee: 25_000, tea: 12_000, satay: 41_000, cake: 31_000 }

/** Something with one of the tables that are open, as far as this till has heard. */
const atTable =
  (what: 'strikes' | 'charge'): Deed['run'] =>
  ({ cashier }, draw) =>
    cashier[what](draw.pick(cashier.tables())!, draw)

export const cafe: Feature = {
  odds: 100,
  opens({ state, menu }) {
    for (const [id, price] of Object.entries(PRICES)) {
      state.items.push(item(id, price))
      menu.push({ id, costs: ({ quantity }) => quantity * price })
    }
  },
  deeds: [
    { weight: 25, run: ({ cashier }, draw) => cashier.order(draw) },
    { weight: 15, run: ({ cashier }, draw) => cashier.sell(draw) },
    { weight: 6, run: ({ cashier }, draw) => cashier.joins(draw) },
    { weight: 5, run: ({ cashier }, draw) => cashier.parts(draw) },
    { weight: 8, run: atTable('strikes') },
    { weight: 34, run: atTable('charge') },
    { weight: 14, run: ({ cashier }, draw) => cashier.refund(draw) },
  ],
}
