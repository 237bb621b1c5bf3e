import type { Dice } from '../../shared/testing/random-day.ts'
import type { Fault } from './books.ts'
import type { Cashier } from './cashier.ts'
import type { House } from './house.ts'
import type { Paying } from './paying.ts'
import type { Shop } from './shop.ts'

/** Something that shops have, sell or do. All that an evening knows of it stands in a file of its own in `features/`. */
export interface Feature {
  /** So many of a hundred shops have it. */
  odds: number
  /** What its owner adds to the settings and lists of the shop. */
  opens?(shop: Shop, draw: Dice): void
  /** What people do with it now and then. */
  deeds?: readonly Deed[]
  /** What each person does before they go home. */
  ends?(person: Person): unknown
  /** Once the guests have gone: where something that people read differs from what they did. */
  reads?(house: House, manager: Cashier): Iterable<Fault> | AsyncIterable<Fault>
}

/** Somebody at work, with their till. */
export interface Person {
  house: House
  cashier: Cashier
  paying: Paying
  /** Does any of the things that people do here. */
  does(person: Person, draw: Dice): Promise<void>
  /** Has a colleague do something at another till, once they have time. */
  asks(work: (colleague: Person) => Promise<void>): void
}

export interface Deed {
  /** So often it is done, beside the others. */
  weight: number
  run(person: Person, draw: Dice): unknown
}
