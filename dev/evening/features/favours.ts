import type { Feature } from '../feature.ts'
import { SUBMIT } from '../till-user.ts'

/** Deleted tables, discounts, and cash taken out of a drawer. */

const FRIENDS = ['percent', 'comp', 'fixed']
const PERCENT = [5, 10, 30, 50]
const FIXED = 10_000

export const favours: Feature = {
  odds: 70,
  setUp({ state }, draw) {
    Object.assign(state.stores[0]!, { maxDiscountPercent: draw.pick([10, 20, 40]) })
  },
  actions: [
    {
      weight: 4,
      /** Guests leave before they had anything. */
      async run({ house, cashier }, draw) {
        const { id, name = '' } = draw.pick(cashier.availableTickets()) ?? {}
        if (!(await cashier.clearBasket()) || house.guests.netPaid(house.guests.findParty(name))) return
        await cashier.goTo('tickets')
        cashier.log(`deletes ${name}`)
        await cashier.confirm(`[data-action="delete-ticket"][data-id="${id}"]`)
        await cashier.closeSheets()
        house.coverage.add('table deleted')
      },
    },
    {
      weight: 9,
      /** Friends of the house pay less, or nothing. */
      async run({ house, cashier }, draw) {
        const { openTicket, tap, type, log, readText } = cashier
        const ticket = draw.pick(cashier.availableTickets())
        if (!ticket || !(await openTicket(ticket.id))) return
        const how = draw.pick(FRIENDS)
        await tap('[data-action="ticket-discount"]')
        await type('#modal-form [name="type"]', how)
        await type('#modal-form [name="value"]', how === 'fixed' ? FIXED : draw.pick(PERCENT))
        await tap('#modal-form [name="valueReason"]')
        await tap(SUBMIT)
        log(`gives ${ticket.name} ${how}: ${readText('#modal-root .modal')}`)
        house.coverage.add(how === 'comp' ? 'on the house' : 'discount')
      },
    },
    {
      weight: 6,
      /** The ice came, and is paid from the drawer. */
      async run({ house, cashier }, draw) {
        const amount = (1 + draw.below(9)) * 1_000
        if (!(await cashier.clearBasket())) return
        await cashier.goTo('shifts')
        await cashier.tap('[data-action="cash-move"]')
        await cashier.type('#modal-form [name="amount"]', amount)
        if (await cashier.bookMoney()) {
          cashier.recordCash('', -amount)
          house.coverage.add('ice')
        }
        await cashier.closeSheets()
      },
    },
  ],
}
