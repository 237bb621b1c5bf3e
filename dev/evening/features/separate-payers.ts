import { dice } from '../../../shared/testing/random-day.ts'
import type { Feature } from '../feature.ts'
import { MANAGER } from '../shop.ts'

/** Friends pay separately, at two tills that have no connection to each other. */

const SECOND = 1_000

export const separatePayers: Feature = {
  odds: 40,
  isRough: true,
  actions: [
    {
      weight: 80,
      async run({ house, cashier, askColleague }, draw) {
        const ticket = draw.pick(cashier.availableTickets())
        const { id, name = id } = ticket
        await cashier.payLargeShare(ticket, draw)
        // Refunds need a manager, who can't be asked for approval while the till is offline.
        await cashier.switchPerson(MANAGER)
        void cashier.loseNetwork((20 + draw.below(60)) * SECOND)
        const colleagueDice = dice(draw.below(1e9))
        askColleague((colleague) => colleague.charge(ticket, colleagueDice))
        if (!(await cashier.openTicket(id))) return
        // Guests never had this dish: what was paid may now be too much.
        await cashier.removeDish(draw)
        await cashier.settleBill(name, draw)
        house.coverage.add('paid apart')
      },
    },
  ],
}
