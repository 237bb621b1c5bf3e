import type { Feature } from '../feature.ts'
import { PEOPLE } from '../shop.ts'

/** Somebody is called away, and a colleague does something at their till. */
export const colleagues: Feature = {
  odds: 50,
  deeds: [
    {
      weight: 10,
      async run(person, draw) {
        const { house, cashier, does } = person
        const { changesTo, clear, basket, name, who } = cashier
        if (who() !== name) return
        await clear()
        const colleague = draw.pick([...PEOPLE, 'owner'].filter((one) => one !== name))
        if (basket().length) return
        await changesTo(colleague)
        await does(person, draw)
        await clear()
        await changesTo(name)
        house.met.add('at another till')
      },
    },
  ],
}
