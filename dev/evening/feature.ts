import type { Dice } from '../../shared/testing/random-day.ts'
import type { Cashier } from './cashier.ts'
import type { Fault, House } from './house.ts'
import type { Shop } from './shop.ts'

/** A part of a shop, such as taxes or a kitchen. All that an evening knows of it is in one file of `features/`. */
export interface Feature {
  /** Percentage of shops that have the feature. */
  odds: number
  /**
   * Loses the network in the middle of its actions: left out on calm evenings, and at third-party servers, which can't
   * resolve that.
   */
  isRough?: true
  /** Adds settings and rows to the shop. */
  setUp?(shop: Shop, draw: Dice): void
  /** Actions that people choose from at random. */
  actions?: readonly Action[]
  /** Compares, after the guests have gone, what people read with what they did. */
  findFaults?(house: House, manager: Cashier): Iterable<Fault> | AsyncIterable<Fault>
}

export interface Person {
  house: House
  cashier: Cashier
  /** Does one of the actions of the shop's features. */
  actRandomly(draw: Dice): Promise<void>
  /** Has a colleague do the work at another till, once they have time. */
  askColleague(work: (colleague: Cashier) => Promise<void>): void
}

export interface Action {
  /** Frequency, relative to the other actions. */
  weight: number
  run(person: Person, draw: Dice): unknown
}
