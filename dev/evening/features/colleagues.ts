import type { Feature } from '../feature.ts'
import { PEOPLE } from '../shop.ts'

/** Somebody is called away, and a colleague does something at their till. */
export const colleagues: Feature = {
  odds: 70,
  deeds: [
    {
      weight: 60,
      async run({ house, cashier, does }, draw) {
        await cashier.changesTo(draw.pick([...PEOPLE, 'owner']))
        for (const _ of [1, 2]) await does(draw)
        house.met.add('at another till')
      },
    },
  ],
}
