import { type Dice, dice } from '../../../shared/testing/random-day.ts'
import type { Feature } from '../feature.ts'
import { newShop, type Shop } from '../shop.ts'
import { cafe } from './cafe.ts'
import { charges } from './charges.ts'
import { colleagues } from './colleagues.ts'
import { dailySummary } from './daily-summary.ts'
import { favours } from './favours.ts'
import { goods } from './goods.ts'
import { kitchen } from './kitchen.ts'
import { market } from './market.ts'
import { offers } from './offers.ts'
import { orders } from './orders.ts'
import { regulars } from './regulars.ts'
import { separatePayers } from './separate-payers.ts'
import { waiters } from './waiters.ts'

/** The key is part of the seed of a feature's dice, so that a new feature changes nothing for the others. */
const FEATURES: Readonly<Record<string, Feature>> = {
  apart: separatePayers,
  cafe,
  colleagues,
  favours,
  goods,
  kitchen,
  market,
  mornings: dailySummary,
  offers,
  orders,
  regulars,
  waiters,
  // Last, since taxes apply to the items of all others.
  charges,
}

/** Hashes seed and name together. If they were only added, one feature of a shop would decide on the others. */
function createFeatureDice(seed: number, name: string): Dice {
  const [basis, prime] = [2_166_136_261, 16_777_619]
  return dice([...`${seed} ${name}`].reduce((hash, letter) => Math.imul(hash ^ letter.charCodeAt(0), prime), basis))
}

/** Draws the features of an evening's shop, and sets them up. */
export function createShop(seed: number, isPlain: boolean): { shop: Shop; features: Feature[] } {
  const shop = newShop(createFeatureDice(seed, 'weather').chance(0.5), isPlain)
  const features = Object.entries(FEATURES).flatMap(([name, feature]) => {
    const draw = createFeatureDice(seed, name)
    const isLeftOut = feature.isRough && (shop.isCalm || isPlain)
    if (isLeftOut || !draw.chance(feature.odds / 100)) return []
    feature.setUp?.(shop, draw)
    return feature
  })
  return { shop, features }
}
