import { sum } from '../../shared/core/money.ts'
import { type Dice, dice } from '../../shared/testing/random-day.ts'
import { differences, unfinished } from './books.ts'
import { createCashier } from './cashier.ts'
import type { Person } from './feature.ts'
import { shopOf } from './features/index.ts'
import { type Fault, openHouse } from './house.ts'
import { MANAGER, PEOPLE } from './shop.ts'

/**
 * An evening of money. Four people at four tills take orders, and guests pay by cash, card, the shop's own code and a provider's
 * terminal, while networks drop, tills die and colleagues charge the same tables. In the end, what guests handed over less what
 * they got back is what their receipts say, and each drawer holds what its shift expects.
 */

const SECOND = 1_000
const MINUTE = 60 * SECOND
const STEPS = 16
/** People look so often whether anything is left. */
const ROUNDS = 6
const LONGEST = 10 * 60 * MINUTE

export interface Step {
  at: number
  seed: number
  wait: number
}
/** Each has dice of its own: an evening without some of them means the same. */
function stepsOf(seed: number): Step[] {
  const draw = dice(seed * 7919)
  return Array.from({ length: STEPS }, () => ({
    at: draw.below(PEOPLE.length),
    seed: draw.below(1e9),
    wait: draw.below(45),
  }))
}

export interface Evening {
  steps: Step[]
  faults: Fault[]
  log: string[]
  met: string[]
}

export async function play(seed: number, isPlain: boolean, steps = stepsOf(seed)): Promise<Evening> {
  const { shop, features } = shopOf(seed, isPlain)
  const house = openHouse(seed, shop)
  const { clock, weather, fault, log, faults } = house
  const deeds = features.flatMap((feature) => feature.deeds ?? [])
  const people: Person[] = []
  /** What each of them still has to do, one thing after the other. */
  const works = new Map<Person, Promise<unknown>>()
  const next = (person: Person, work: () => Promise<unknown>) =>
    void works.set(person, (works.get(person) ?? Promise.resolve()).then(work))

  async function arrives(name: string): Promise<void> {
    const person: Person = {
      house,
      cashier: await createCashier(house, name),
      async does(draw) {
        // Without guests there is little to do.
        if (person.cashier.tables().length < 2) return person.cashier.order(draw)
        let at = draw.below(sum(deeds, ({ weight }) => weight))
        const deed = deeds.find(({ weight }) => {
          at -= weight
          return at < 0
        })
        await deed?.run(person, draw)
      },
      asks(work) {
        const colleague = people[(people.indexOf(person) + 1) % people.length]!
        next(colleague, () => work(colleague.cashier))
      },
    }
    people.push(person)
  }

  /** One step of the evening. Before it a till may die, and in the middle of it its network may drop. */
  async function step({ cashier, does }: Person, draw: Dice): Promise<void> {
    if (!shop.isCalm && draw.chance(0.2)) await cashier.dies(draw.pick([5 * SECOND, 2 * MINUTE]))
    if (!shop.isCalm && draw.chance(0.4)) void cashier.losesNetwork((5 + draw.below(200)) * SECOND)
    await cashier.finish(draw)
    await does(draw)
  }
  /** The kitchen closes: who hasn't paid does so now. */
  async function lastCall({ cashier }: Person): Promise<void> {
    const draw = dice(seed + PEOPLE.indexOf(cashier.name))
    await cashier.finish(draw)
    for (const ticket of cashier.own()) await cashier.charge(ticket, draw)
  }

  async function served(): Promise<void> {
    for (const name of PEOPLE) await arrives(name)
    weather.isFair = shop.isCalm
    for (const { at, seed, wait } of steps) {
      await clock.pause(wait * SECOND)
      const person = people[at]!
      next(person, () => step(person, dice(seed)))
    }
    for (const person of people) next(person, () => lastCall(person))
    // Whoever is done may be asked for something else by a colleague.
    for (let done = 0; done !== works.size; ) {
      const all = [...works.values()]
      await Promise.all(all)
      done = [...works.values()].filter((work) => all.includes(work)).length
    }
  }

  async function settled(): Promise<void> {
    house.note('The guests leave')
    weather.isFair = true
    await clock.pause(2 * MINUTE)
    const manager = people[PEOPLE.indexOf(MANAGER)]!.cashier
    const isAtHand = () => people.some(({ cashier }) => cashier.basket().length > 0)
    for (let round = 0; round < ROUNDS && (isAtHand() || (await unfinished(house)).length); round++) {
      for (const { cashier } of people) {
        await cashier.finish(dice(round))
        await cashier.settleRefusals(round > 1)
      }
      await clock.pause(MINUTE)
      for (const ticket of [...house.state().tickets]) await manager.charge(ticket, dice(round))
      await manager.settleList()
      await clock.pause(MINUTE)
    }
    for (const { kind, detail } of await differences(house)) fault(kind, detail)
    for (const { reads } of features)
      for await (const { kind, detail } of reads?.(house, manager) ?? []) fault(kind, detail)
  }

  let isOver = false
  const end = clock.now() + LONGEST
  const all = served()
    .then(settled)
    .catch((error) => fault(`hands: ${error?.message}`, error?.stack))
    .finally(() => {
      isOver = true
    })
  await clock.runUntil(() => isOver, end)
  if (!isOver) fault('hangs', 'The evening never ended')
  else await all
  return { steps, faults, log, met: [...house.met] }
}
