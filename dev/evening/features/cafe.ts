import { item } from '../../../shared/testing/shop.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Deed, Feature, Person } from '../feature.ts'
import { refund } from '../manager.ts'
import { MANAGER } from '../shop.ts'

/** Guests sit at tables, order, change their minds, and pay: every shop does that. */

const PRICES = { coffee: 25_000, tea: 12_000, satay: 41_000, cake: 31_000 }

/** Something with one of the tables that are open, as far as this till has heard. */
const atTable =
  (work: (person: Person, ticket: Ticket, draw: Parameters<Deed['run']>[1]) => unknown): Deed['run'] =>
  (person, draw) => {
    const { tickets } = person.cashier.page().client.state
    return tickets.length ? work(person, draw.pick(tickets), draw) : person.cashier.order(draw)
  }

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
    { weight: 15, run: ({ paying }, draw) => paying.sell(draw) },
    { weight: 6, run: ({ cashier }, draw) => cashier.joins(draw) },
    { weight: 5, run: ({ cashier }, draw) => cashier.parts(draw) },
    { weight: 8, run: atTable(({ cashier }, ticket, draw) => cashier.strikes(ticket, draw)) },
    { weight: 34, run: atTable(({ paying }, ticket, draw) => paying.charge(ticket, draw)) },
    {
      weight: 7,
      run: ({ house, cashier }, draw) => cashier.name === MANAGER && refund(house, cashier, draw),
    },
  ],
}
