import { type Dice, dice } from '../../../shared/testing/random-day.ts'
import type { Feature } from '../feature.ts'
import { newShop, type Shop } from '../shop.ts'
import { apart } from './apart.ts'
import { cafe } from './cafe.ts'
import { charges } from './charges.ts'
import { colleagues } from './colleagues.ts'
import { favours } from './favours.ts'
import { goods } from './goods.ts'
import { kitchen } from './kitchen.ts'
import { market } from './market.ts'
import { mornings } from './mornings.ts'
import { offers } from './offers.ts'
import { orders } from './orders.ts'
import { regulars } from './regulars.ts'
import { waiters } from './waiters.ts'

/** Each throws dice of its own, by its name: a new one changes nothing in the shops of the others. */
const FEATURES: Readonly<Record<string, Feature>> = {
  apart,
  cafe,
  colleagues,
  favours,
  goods,
  kitchen,
  market,
  mornings,
  offers,
  orders,
  regulars,
  waiters,
  // Taxes go on all that is sold.
  charges,
}

/** Seed and name are mixed: where one is only added to the other, what a shop has decides on all else that it has. */
function diceOf(seed: number, name: string): Dice {
  const [basis, prime] = [2_166_136_261, 16_777_619]
  return dice([...`${seed} ${name}`].reduce((made, letter) => Math.imul(made ^ letter.charCodeAt(0), prime), basis))
}

/** The shop of an evening, and what it has. */
export function shopOf(seed: number, isPlain: boolean): { shop: Shop; features: Feature[] } {
  const shop = newShop(diceOf(seed, 'weather').chance(0.5), isPlain)
  const features = Object.entries(FEATURES).flatMap(([name, feature]) => {
    const draw = diceOf(seed, name)
    const isLeftOut = feature.isRough && (shop.isCalm || isPlain)
    if (isLeftOut || !draw.chance(feature.odds / 100)) return []
    feature.opens?.(shop, draw)
    return feature
  })
  return { shop, features }
}
