import { item } from '../../../shared/testing/shop.ts'
import type { Action, Feature } from '../feature.ts'

/** Guests sit at tables, order, change their minds, and pay: every shop does that. */

const PRICES = { coffee: 25_000, tea: 12_000, satay: 41_000, cake: 31_000 }

/** Acts on an open ticket that this till knows. */
const withRandomTicket =
  (action: 'removeFromTicket' | 'charge'): Action['run'] =>
  ({ cashier }, draw) =>
    cashier[action](draw.pick(cashier.availableTickets())!, draw)

export const cafe: Feature = {
  odds: 100,
  setUp({ state, menu }) {
    for (const [id, price] of Object.entries(PRICES)) {
      state.items.push(item(id, price))
      menu.push({ id, linePrice: ({ quantity }) => quantity * price })
    }
  },
  actions: [
    { weight: 25, run: ({ cashier }, draw) => cashier.takeOrder(draw) },
    { weight: 15, run: ({ cashier }, draw) => cashier.sellTakeaway(draw) },
    { weight: 6, run: ({ cashier }, draw) => cashier.mergeTickets(draw) },
    { weight: 5, run: ({ cashier }, draw) => cashier.splitTicket(draw) },
    { weight: 8, run: withRandomTicket('removeFromTicket') },
    { weight: 34, run: withRandomTicket('charge') },
    { weight: 14, run: ({ cashier }, draw) => cashier.refundSale(draw) },
  ],
}
