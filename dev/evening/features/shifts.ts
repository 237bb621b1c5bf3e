import { findById } from '../../../shared/core/validate.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import type { House } from '../house.ts'
import { atMarket } from '../market.ts'

/** Who answers for a drawer, and counts it. Some shops need nobody for that, and some want it of each person. */

/** Counts what lies in the drawer at hand, and the slips beside it. */
async function counts({ guests, float, met, shop, tills }: House, cashier: Cashier): Promise<void> {
  const { clear, goTo, see, tap, type, confirm, leave, page, read, says, basket } = cashier
  await clear()
  // Guests who are paying stay until they have paid.
  if (basket().length) return
  await goTo('shifts')
  const { id = '' } = see('[data-action="close-shift"]')?.dataset ?? {}
  /** A colleague is taking money for the same drawer. */
  const isInUse = () =>
    tills.some((till) => {
      const { isAlive, client, document } = till()
      const isPaying = isAlive && document.querySelector('.methods, #qris-screen, .pay-screen') !== null
      return isPaying && client.currentShift()?.id === id
    })
  if (isInUse()) return
  if (!(await tap('[data-action="close-shift"]'))) return
  if (see('[name="ticketsChecked"]')) await tap('[name="ticketsChecked"]')
  await type('[name="actualCash"]', float + guests.cameBy('cash', id))
  for (const way of ['card', 'qris', 'terminal']) await type(`[name="slip-${way}"]`, guests.cameBy(way, id))
  // What was paid on a colleague's word may be missing here.
  if (!shop.isCalm) await type('[name="differenceReason"]', 'Busy')
  await confirm('[data-close="submit"]')
  if (isInUse()) return leave()
  await confirm('[data-close="submit"]')
  says(`counts the drawer: ${read('#modal-root .modal').slice(0, 200)} ${read('#toasts')}`)
  if (page().client.state.shifts.some((shift) => shift.id === id && shift.status === 'closed')) met.add('counted')
  await leave()
}

export const shifts: Feature = {
  odds: 60,
  opens({ state }, draw) {
    state.settings.requireShift = draw.chance(0.4)
    state.settings.personalShifts = draw.chance(0.3)
    state.settings.showExpectedAtClose = draw.chance(0.5)
  },
  deeds: [
    {
      weight: 8,
      async run({ house, cashier }, draw) {
        await counts(house, cashier)
        if (house.state().settings.requireShift || draw.chance(0.5)) await cashier.opensShift()
      },
    },
    { weight: 12, run: (person, draw) => atMarket(person, draw, ({ paying }) => paying.sell(draw)) },
  ],
  ends: ({ house, cashier }) => counts(house, cashier),
  /** Where no network failed, each count agrees with what was booked. What was sold after a count is in no need of that shift. */
  *reads({ shop, state, isPlain, tills }): Generator<Fault> {
    for (const { code, command } of tills.flatMap((till) => till().client.envelope?.rejected ?? [])) {
      const { closedAt } = findById(state().shifts, command.data.shiftId) ?? {}
      if (command.type === 'sale.complete' && code.startsWith('SHIFT_') && closedAt && closedAt < command.at)
        yield { kind: 'a sale went with its shift', detail: `${code}: ${command.data.id}` }
    }
    for (const { staffId, difference, methodCounts = [] } of shop.isCalm ? state().shifts : []) {
      // A server that somebody else wrote isn't told which slip went back in cash.
      const slips = isPlain ? [] : methodCounts.filter((row) => row.difference)
      if (difference || slips.length)
        yield { kind: 'a count is off', detail: `${staffId}: ${difference} in cash, ${JSON.stringify(slips)}` }
    }
  },
}
