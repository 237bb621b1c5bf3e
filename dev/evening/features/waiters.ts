import type { Feature } from '../feature.ts'
import { MANAGER, PEOPLE } from '../shop.ts'

/** Gives a person a phone for orders, which takes no payments. */
export const waiters: Feature = {
  odds: 40,
  setUp({ state, devices }, draw) {
    const name = draw.pick(PEOPLE.filter((person) => person !== MANAGER))
    devices.set(name, 'waiter')
    state.staff = state.staff.map((row) => (row.id === name ? { ...row, role: 'waiter' } : row))
  },
}
