import type { Dice } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import type { Person } from './feature.ts'

const MARKET_MS = 40_000

/** At the market there is no network, and nobody there hears that the owner has counted their drawer. */
export async function atMarket(
  person: Person,
  draw: Dice,
  work: (person: Person, draw: Dice) => Promise<void>,
): Promise<void> {
  const { house, cashier } = person
  const { id } = cashier.page().client.currentShift() ?? {}
  if (house.shop.isCalm || !id) return work(person, draw)
  await cashier.clear()
  const away = cashier.losesNetwork(MARKET_MS)
  const actualCash = house.float + house.guests.cameBy('cash', id)
  const at = new Date(house.clock.now()).toISOString()
  const count = command('shift.close', { id, actualCash, differenceReason: 'Busy' }, { deviceId: 'office', at })
  await house.ask('POST /api/commands', { commands: [count] })
  house.note(`The owner counts the drawer of ${cashier.name}`)
  await work(person, draw)
  await away
  // Where nobody needs a shift, many do without one from then on.
  if (house.state().settings.requireShift || draw.chance(0.3)) await cashier.opensShift()
  house.met.add('at the market')
}
