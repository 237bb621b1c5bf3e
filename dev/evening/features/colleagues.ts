import type { Feature } from '../feature.ts'
import { PEOPLE } from '../shop.ts'

/** A colleague stands in at somebody's till. */
export const colleagues: Feature = {
  odds: 70,
  actions: [
    {
      weight: 60,
      async run({ house, cashier, actRandomly }, draw) {
        await cashier.switchPerson(draw.pick([...PEOPLE, 'owner']))
        for (const _ of [1, 2]) await actRandomly(draw)
        house.coverage.add('at another till')
      },
    },
  ],
}
