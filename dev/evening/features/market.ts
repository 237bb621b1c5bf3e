import { findById } from '../../../shared/core/validate.ts'
import type { Feature } from '../feature.ts'
import { takesOrder } from './orders.ts'

/** At the market there is no network, and nobody there hears that the owner has counted their drawer. */

const MARKET_MS = 60_000
/** They name the drawer of their money. */
const SOLD = ['sale.complete', 'engagement.save']

export const market: Feature = {
  odds: 40,
  isRough: true,
  opens({ state }) {
    state.settings.requireShift = false
  },
  deeds: [
    {
      weight: 20,
      async run(person, draw) {
        const { house, cashier } = person
        const { id, startingCash = 0 } = cashier.page().client.currentShift() ?? {}
        if (!id || !(await cashier.clear())) return
        const away = cashier.losesNetwork(MARKET_MS)
        const actualCash = startingCash + house.guests.cameBy('cash', id)
        await house.decides('shift.close', { id, actualCash, differenceReason: 'Busy' })
        house.note(`The owner counts the drawer of ${cashier.name}`)
        await (draw.chance(0.5) ? takesOrder(person, draw) : cashier.sell(draw))
        await away
        house.met.add('at the market')
      },
    },
  ],
  /** Where nobody needs a shift, what came after the count is in no need of one. */
  *reads({ state, tills }) {
    for (const { code, command } of tills.flatMap((till) => till().client.envelope?.rejected ?? [])) {
      const { shiftId } = (command.data.deposit ?? command.data) as { shiftId?: string }
      const { closedAt } = findById(state().shifts, shiftId) ?? {}
      if (SOLD.includes(command.type) && code.startsWith('SHIFT_') && closedAt && closedAt < command.at)
        yield { kind: 'it went with its shift', detail: `${code}: ${command.type}` }
    }
  },
}
