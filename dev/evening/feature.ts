import type { Dice } from '../../shared/testing/random-day.ts'
import type { Cashier } from './cashier.ts'
import type { Fault, House } from './house.ts'
import type { Shop } from './shop.ts'

/** Something that shops have, sell or do. All that an evening knows of it stands in a file of its own in `features/`. */
export interface Feature {
  /** So many of a hundred shops have it. */
  odds: number
  /** Its people are caught without a network: not on calm evenings, nor where a server that somebody else wrote can't sort it out. */
  isRough?: true
  /** What its owner adds to the settings and lists of the shop. */
  opens?(shop: Shop, draw: Dice): void
  /** What people do with it now and then. */
  deeds?: readonly Deed[]
  /** Once the guests have gone: where something that people read differs from what they did. */
  reads?(house: House, manager: Cashier): Iterable<Fault> | AsyncIterable<Fault>
}

/** Somebody at work, with their till. */
export interface Person {
  house: House
  cashier: Cashier
  /** Does any of the things that people do here. */
  does(draw: Dice): Promise<void>
  /** Has a colleague do something at another till, once they have time. */
  asks(work: (colleague: Cashier) => Promise<void>): void
}

export interface Deed {
  /** So often it is done, beside the others. */
  weight: number
  run(person: Person, draw: Dice): unknown
}
