import { type Dice, dice } from '../../../shared/testing/random-day.ts'
import type { Feature, Person } from '../feature.ts'
import { MANAGER } from '../shop.ts'

/** Friends come together and pay apart. Where the network is bad, their table is paid at two tills, and neither hears of the other. */

const SECOND = 1_000

async function payApart({ house, cashier, paying, asks }: Person, draw: Dice): Promise<void> {
  const ticket = draw.pick([...cashier.page().client.state.tickets])
  if (!ticket) return cashier.order(draw)
  const { id, name = id } = ticket
  await paying.paysMost(ticket, draw)
  const before = cashier.who()
  // Money goes back by a manager alone, also while nobody else can be asked.
  await cashier.changesTo(MANAGER)
  if (!house.shop.isCalm) {
    void cashier.losesNetwork((20 + draw.below(60)) * SECOND)
    const theirs = dice(draw.below(1e9))
    asks(({ paying }) => paying.charge(ticket, theirs))
  }
  if (await cashier.take(id)) {
    // They never had that, and what was paid may be too much now.
    await cashier.strikeLine(draw)
    await paying.settles(name, draw, true)
    house.met.add('paid apart')
  }
  await cashier.clear()
  return cashier.changesTo(before)
}

export const apart: Feature = {
  odds: 30,
  deeds: [{ weight: 250, run: payApart }],
}
