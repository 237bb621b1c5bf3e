import type { Feature } from '../feature.ts'
import { PEOPLE } from '../shop.ts'

/** Somebody is called away, and a colleague does something at their till. */
export const colleagues: Feature = {
  odds: 70,
  deeds: [
    {
      weight: 18,
      async run(person, draw) {
        const { house, cashier, does } = person
        const { changesTo, clear, basket, name, who } = cashier
        if (who() !== name) return changesTo(name)
        await clear()
        const colleague = draw.pick([...PEOPLE, 'owner'].filter((one) => one !== name))
        if (basket().length) return
        await changesTo(colleague)
        for (let deeds = 1 + draw.below(2); deeds > 0; deeds--) await does(person, draw)
        await clear()
        await changesTo(name)
        house.met.add('at another till')
      },
    },
  ],
}
