import { SUBMIT } from '../at-till.ts'
import type { Feature } from '../feature.ts'

/** Tables that go without paying, meals on the house, cash out of a drawer. */

const FRIENDS = ['percent', 'comp', 'fixed']
const PERCENT = [5, 10, 30, 50]
const FIXED = 10_000

export const favours: Feature = {
  odds: 70,
  opens({ state }, draw) {
    Object.assign(state.stores[0]!, { maxDiscountPercent: draw.pick([10, 20, 40]) })
  },
  deeds: [
    {
      weight: 4,
      /** Guests leave before they had anything. */
      async run({ house, cashier }, draw) {
        const { id, name = '' } = draw.pick(cashier.tables()) ?? {}
        if (!(await cashier.clear()) || house.guests.spent(house.guests.partyOf(name))) return
        await cashier.goTo('tickets')
        cashier.says(`deletes ${name}`)
        await cashier.confirm(`[data-action="delete-ticket"][data-id="${id}"]`)
        await cashier.leave()
        house.met.add('table deleted')
      },
    },
    {
      weight: 9,
      /** Friends of the house pay less, or nothing. */
      async run({ house, cashier }, draw) {
        const { take, tap, type, says, read } = cashier
        const ticket = draw.pick(cashier.tables())
        if (!ticket || !(await take(ticket.id))) return
        const how = draw.pick(FRIENDS)
        await tap('[data-action="ticket-discount"]')
        await type('#modal-form [name="type"]', how)
        await type('#modal-form [name="value"]', how === 'fixed' ? FIXED : draw.pick(PERCENT))
        await tap('#modal-form [name="valueReason"]')
        await tap(SUBMIT)
        says(`gives ${ticket.name} ${how}: ${read('#modal-root .modal')}`)
        house.met.add(how === 'comp' ? 'on the house' : 'discount')
      },
    },
    {
      weight: 6,
      /** The ice came, and is paid from the drawer. */
      async run({ house, cashier }, draw) {
        const amount = (1 + draw.below(9)) * 1_000
        if (!(await cashier.clear())) return
        await cashier.goTo('shifts')
        await cashier.tap('[data-action="cash-move"]')
        await cashier.type('#modal-form [name="amount"]', amount)
        if (await cashier.books()) {
          cashier.takesCash('', -amount)
          house.met.add('ice')
        }
        await cashier.leave()
      },
    },
  ],
}
