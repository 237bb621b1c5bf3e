import { findById } from '../../../shared/core/validate.ts'
import type { Feature } from '../feature.ts'
import { takePreorder } from './orders.ts'

/** A cashier sells at a market without a network, and doesn't learn that the owner has closed their shift. */

const MARKET_MS = 60_000
/** Commands that name the shift of their money. */
const SALE_COMMANDS = ['sale.complete', 'engagement.save']

export const market: Feature = {
  odds: 40,
  isRough: true,
  setUp({ state }) {
    state.settings.requireShift = false
  },
  actions: [
    {
      weight: 20,
      async run(person, draw) {
        const { house, cashier } = person
        const { id, startingCash = 0 } = cashier.page().client.currentShift() ?? {}
        if (!id || !(await cashier.clearBasket())) return
        const outage = cashier.loseNetwork(MARKET_MS)
        const actualCash = startingCash + house.guests.received('cash', id)
        await house.sendAsOwner('shift.close', { id, actualCash, differenceReason: 'Busy' })
        house.note(`The owner counts the drawer of ${cashier.name}`)
        await (draw.chance(0.5) ? takePreorder(person, draw) : cashier.sellTakeaway(draw))
        await outage
        house.coverage.add('at the market')
      },
    },
  ],
  /** If no shift is required, sales after its end mustn't be refused for it. */
  *findFaults({ state, tills }) {
    for (const { code, command } of tills.flatMap((till) => till().client.envelope?.rejected ?? [])) {
      const { shiftId } = (command.data.deposit ?? command.data) as { shiftId?: string }
      const { closedAt } = findById(state().shifts, shiftId) ?? {}
      if (SALE_COMMANDS.includes(command.type) && code.startsWith('SHIFT_') && closedAt && closedAt < command.at)
        yield { kind: 'it went with its shift', detail: `${code}: ${command.type}` }
    }
  },
}
