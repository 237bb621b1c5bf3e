import { sum } from '../../shared/core/money.ts'
import { type Dice, dice } from '../../shared/testing/random-day.ts'
import type { Fault } from './books.ts'
import { type Cashier, createCashier } from './cashier.ts'
import type { Person } from './feature.ts'
import { shopOf } from './features/index.ts'
import { openHouse } from './house.ts'
import { opensNextShift, settleList, settleRefusals, settleSlips } from './manager.ts'
import { createPaying, type Paying } from './paying.ts'
import { MANAGER, PEOPLE } from './shop.ts'

/**
 * An evening of money: guests pay by cash, card, the shop's own code and a provider's terminal at several tills, while
 * networks drop, tills die and colleagues charge the same tables. In the end, what guests handed over less what they got back
 * is what their receipts say, and each drawer holds what its shift expects.
 */

const SECOND = 1_000
const MINUTE = 60 * SECOND
const STEPS = 16
/** People look so often whether anything is left. */
const ROUNDS = 7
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
  /** What came about, so that a test can tell whether it saw anything. */
  met: string[]
}

export async function play(seed: number, isPlain: boolean, steps = stepsOf(seed)): Promise<Evening> {
  const { shop, features } = shopOf(seed)
  const house = await openHouse(seed, shop, isPlain)
  const { clock, weather, fault, log, faults } = house
  const deeds = features.flatMap((feature) => feature.deeds ?? [])
  const tills: Array<{ cashier: Cashier; paying: Paying; work: Promise<unknown> }> = []

  /** One of all the things that people do here. */
  async function does(person: Person, draw: Dice): Promise<void> {
    let at = draw.below(sum(deeds, ({ weight }) => weight))
    for (const { weight, run } of deeds) {
      if (at < weight) return void (await run(person, draw))
      at -= weight
    }
  }

  const personAt = ({ cashier, paying }: (typeof tills)[number]): Person => ({
    house,
    cashier,
    paying,
    does,
    asks(work) {
      const colleague = tills[(PEOPLE.indexOf(cashier.name) + 1) % tills.length]!
      colleague.work = colleague.work.then(() => work(personAt(colleague)))
    },
  })

  async function deed(till: (typeof tills)[number], draw: Dice): Promise<void> {
    const { cashier, paying } = till
    await cashier.awake()
    await paying.finish(draw)
    if (cashier.page().client.state.tickets.length < 2) return cashier.order(draw)
    await does(personAt(till), draw)
  }

  /** In the middle of what its cashier does. */
  async function befalls({ dies, losesNetwork }: Cashier, draw: Dice): Promise<void> {
    if (shop.isCalm) return
    const [isDead, isLost] = [draw.chance(0.24), draw.chance(0.4)]
    await clock.pause(draw.below(25) * SECOND)
    if (isDead) await dies(draw.pick([5 * SECOND, 10 * MINUTE]))
    else if (isLost) await losesNetwork((5 + draw.below(200)) * SECOND)
  }

  async function served(): Promise<void> {
    for (const name of PEOPLE) {
      const cashier = await createCashier(house, name)
      tills.push({ cashier, paying: createPaying(house, cashier), work: Promise.resolve() })
    }
    for (const { cashier } of tills.slice(0, 2)) await cashier.order(dice(seed))
    weather.isFair = shop.isCalm
    for (const { at, seed, wait } of steps) {
      await clock.pause(wait * SECOND)
      const till = tills[at]!
      const draw = dice(seed)
      void befalls(till.cashier, dice(seed + 1))
      till.work = till.work.then(() => deed(till, draw))
    }
    // Whoever is done may be asked for something else by a colleague.
    for (let works: unknown[] = []; tills.some(({ work }, at) => work !== works[at]); ) {
      works = tills.map(({ work }) => work)
      await Promise.all(works)
    }
    await clock.pause(2 * MINUTE)
  }

  async function settled(): Promise<void> {
    house.note('The guests leave')
    weather.isFair = true
    const manager = tills[PEOPLE.indexOf(MANAGER)]!
    const isAtHand = () => tills.some(({ cashier }) => cashier.basket().length > 0)
    for (let round = 0; round < ROUNDS && (isAtHand() || (await house.differences()).length); round++) {
      for (const { cashier, paying } of tills) {
        await cashier.unlock()
        // Whoever stood in has gone home.
        if (cashier.who() !== cashier.name) await cashier.changesTo(cashier.name)
        await opensNextShift(house, cashier)
        await paying.finish(dice(7), true)
      }
      await clock.pause(MINUTE)
      for (const ticket of [...house.state().tickets]) await manager.paying.charge(ticket, dice(7), true)
      // A guest whose money one till was refused may stand at another, and both people look at it at once.
      const any = dice(seed + round).pick(tills)
      const looks = tills.map(async (till) => {
        if (till === any) await settleList(house, till.cashier, till.paying)
        await settleRefusals(house, till.cashier, till.paying)
      })
      await Promise.all(looks)
      await clock.pause(35 * SECOND)
      await settleList(house, manager.cashier, manager.paying)
      if (round === ROUNDS - 2) await settleSlips(house, manager.cashier)
    }
    for (const till of tills) for (const { ends } of features) await ends?.(personAt(till))
    // Nothing that somebody gave up comes later.
    await clock.pause(2 * MINUTE)
    for (const { kind, detail } of await house.differences()) fault(kind, detail)
    for (const { reads } of features)
      for await (const { kind, detail } of reads?.(house, manager.cashier) ?? []) fault(kind, detail)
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
