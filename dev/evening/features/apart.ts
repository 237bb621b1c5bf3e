import { dice } from '../../../shared/testing/random-day.ts'
import type { Feature } from '../feature.ts'
import { MANAGER } from '../shop.ts'

/** Friends come together and pay apart, at two tills of which neither hears of the other. */

const SECOND = 1_000

export const apart: Feature = {
  odds: 40,
  isRough: true,
  deeds: [
    {
      weight: 80,
      async run({ house, cashier, asks }, draw) {
        const ticket = draw.pick(cashier.tables())
        const { id, name = id } = ticket
        await cashier.paysMost(ticket, draw)
        // Money goes back by a manager alone, also while nobody else can be asked.
        await cashier.changesTo(MANAGER)
        void cashier.losesNetwork((20 + draw.below(60)) * SECOND)
        const theirs = dice(draw.below(1e9))
        asks((colleague) => colleague.charge(ticket, theirs))
        if (!(await cashier.take(id))) return
        // They never had that, and what was paid may be too much now.
        await cashier.strikeLine(draw)
        await cashier.settles(name, draw)
        house.met.add('paid apart')
      },
    },
  ],
}
