import { sum } from '../../../shared/core/money.ts'
import { roundQuantity } from '../../../shared/core/validate.ts'
import { correctedSale } from '../../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../../shared/receipts/rows.ts'
import { dice } from '../../../shared/testing/random-day.ts'
import { item } from '../../../shared/testing/shop.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Fault } from '../books.ts'
import type { Deed, Feature, Person } from '../feature.ts'
import { refund, SYNC_MS } from '../manager.ts'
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
  /** Late at night, once all tills have heard of each other, somebody comes back with a receipt. */
  async ends({ house, cashier }) {
    if (cashier.name !== MANAGER) return
    await house.clock.pause(SYNC_MS)
    await refund(house, cashier, dice(house.clock.now()))
  },
  /** Whoever brings all of it back gets all that it had cost, and the bank's fee where it goes the way it came. */
  *reads({ state }): Generator<Fault> {
    const { sales } = state()
    const quantity = (row: ReceiptRow) => sum<{ quantity: number }>(row.lines, (line) => line.quantity)
    const ways = ({ payments }: ReceiptRow) => [...new Set(payments.map(({ methodId }) => methodId))].sort().join()
    for (const row of sales) {
      const sale = row.type === 'SALE' && correctedSale(state(), row)
      const back = sales.flatMap((one) => (one.type === 'REFUND' && one.originalSaleId === row.id ? one : []))
      // Of a card that was sold, what its guest has used is kept.
      if (!sale || sale.valueTotal || !back.length || roundQuantity(sum(back, quantity) - quantity(sale))) continue
      const isSameWay = back.every((one) => ways(one) === ways(sale))
      const cost = ({ total, surcharge = 0 }: ReceiptRow) => total + (isSameWay ? surcharge : 0)
      const [was, is] = [cost(sale), sum(back, cost)]
      if (was !== is) yield { kind: 'not all came back', detail: `${sale.id}: ${is} of ${was}` }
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
