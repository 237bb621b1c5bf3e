import { sum } from '../../shared/core/money.ts'
import { type Dice, dice } from '../../shared/testing/random-day.ts'
import { createCashier } from './cashier.ts'
import { findDifferences, findOpenBusiness } from './compare-books.ts'
import type { Person } from './feature.ts'
import { createShop } from './features/index.ts'
import { type Fault, openHouse } from './house.ts'
import { MANAGER, PEOPLE } from './shop.ts'

/**
 * An evening of money. Four people at four tills take orders, and guests pay by cash, card, the shop's own code and a provider's
 * terminal, while networks drop, tills die and colleagues charge the same tables. In the end, what guests handed over less what
 * they got back is what their receipts say, and each drawer holds what its shift expects.
 */

const SECOND = 1_000
const MINUTE = 60 * SECOND
const STEP_COUNT = 16
/** Attempts to finish all open business after the guests have gone. */
const MAX_SETTLING_ROUNDS = 6
const MAX_EVENING_MS = 10 * 60 * MINUTE

export interface Step {
  personIndex: number
  seed: number
  wait: number
}
/** Gives each step dice of its own, so that a step does the same if others are left out. */
function drawSteps(seed: number): Step[] {
  const draw = dice(seed * 7919)
  return Array.from({ length: STEP_COUNT }, () => ({
    personIndex: draw.below(PEOPLE.length),
    seed: draw.below(1e9),
    wait: draw.below(45),
  }))
}

export interface Evening {
  steps: Step[]
  faults: Fault[]
  log: string[]
  coverage: string[]
}

export async function playEvening(seed: number, isPlain: boolean, steps = drawSteps(seed)): Promise<Evening> {
  const { shop, features } = createShop(seed, isPlain)
  const house = openHouse(seed, shop)
  const { clock, network, reportFault, log, faults } = house
  const actions = features.flatMap((feature) => feature.actions ?? [])
  const people: Person[] = []
  /** The last task of each person, after which the next one starts. */
  const queues = new Map<Person, Promise<unknown>>()
  const enqueue = (person: Person, work: () => Promise<unknown>) =>
    void queues.set(person, (queues.get(person) ?? Promise.resolve()).then(work))

  async function addPerson(name: string): Promise<void> {
    const person: Person = {
      house,
      cashier: await createCashier(house, name),
      async actRandomly(draw) {
        // Most actions need guests.
        if (person.cashier.availableTickets().length < 2) return person.cashier.takeOrder(draw)
        let remainingWeight = draw.below(sum(actions, ({ weight }) => weight))
        const action = actions.find(({ weight }) => {
          remainingWeight -= weight
          return remainingWeight < 0
        })
        await action?.run(person, draw)
      },
      askColleague(work) {
        const colleague = people[(people.indexOf(person) + 1) % people.length]!
        enqueue(colleague, () => work(colleague.cashier))
      },
    }
    people.push(person)
  }

  /** The till may crash before a step, and lose its network during it. */
  async function playStep({ cashier, actRandomly }: Person, draw: Dice): Promise<void> {
    if (!shop.isCalm && draw.chance(0.2)) await cashier.crash(draw.pick([5 * SECOND, 2 * MINUTE]))
    if (!shop.isCalm && draw.chance(0.4)) void cashier.loseNetwork((5 + draw.below(200)) * SECOND)
    await cashier.finishBasket(draw)
    await actRandomly(draw)
  }
  /** Charges all tables of a person when the kitchen closes. */
  async function chargeAssignedTables({ cashier }: Person): Promise<void> {
    const draw = dice(seed + PEOPLE.indexOf(cashier.name))
    await cashier.finishBasket(draw)
    for (const ticket of cashier.assignedTickets()) await cashier.charge(ticket, draw)
  }

  async function serveGuests(): Promise<void> {
    for (const name of PEOPLE) await addPerson(name)
    network.isReliable = shop.isCalm
    for (const { personIndex, seed, wait } of steps) {
      await clock.pause(wait * SECOND)
      const person = people[personIndex]!
      enqueue(person, () => playStep(person, dice(seed)))
    }
    for (const person of people) enqueue(person, () => chargeAssignedTables(person))
    // A colleague may ask for more after a person has finished.
    for (let finishedCount = 0; finishedCount !== queues.size; ) {
      const pendingWork = [...queues.values()]
      await Promise.all(pendingWork)
      finishedCount = [...queues.values()].filter((work) => pendingWork.includes(work)).length
    }
  }

  async function settleAndCompare(): Promise<void> {
    house.note('The guests leave')
    network.isReliable = true
    await clock.pause(2 * MINUTE)
    const manager = people[PEOPLE.indexOf(MANAGER)]!.cashier
    const hasOpenBasket = () => people.some(({ cashier }) => cashier.basket().length > 0)
    for (
      let round = 0;
      round < MAX_SETTLING_ROUNDS && (hasOpenBasket() || (await findOpenBusiness(house)).length);
      round++
    ) {
      for (const { cashier } of people) {
        await cashier.finishBasket(dice(round))
        await cashier.settleRefusals(round > 1)
      }
      await clock.pause(MINUTE)
      for (const ticket of [...house.state().tickets]) await manager.charge(ticket, dice(round))
      await manager.settleExceptions()
      await clock.pause(MINUTE)
    }
    for (const { kind, detail } of await findDifferences(house)) reportFault(kind, detail)
    for (const { findFaults } of features)
      for await (const { kind, detail } of findFaults?.(house, manager) ?? []) reportFault(kind, detail)
  }

  let isOver = false
  const end = clock.now() + MAX_EVENING_MS
  const evening = serveGuests()
    .then(settleAndCompare)
    .catch((error) => reportFault(`hands: ${error?.message}`, error?.stack))
    .finally(() => {
      isOver = true
    })
  await clock.runUntil(() => isOver, end)
  if (!isOver) reportFault('hangs', 'The evening never ended')
  else await evening
  return { steps, faults, log, coverage: [...house.coverage] }
}
