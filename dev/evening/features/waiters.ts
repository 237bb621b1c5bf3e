import type { Feature } from '../feature.ts'
import { MANAGER, PEOPLE } from '../shop.ts'

/** Somebody has a phone for orders, and never touches money. */
export const waiters: Feature = {
  odds: 40,
  opens({ state, devices }, draw) {
    const name = draw.pick(PEOPLE.filter((one) => one !== MANAGER))
    devices.set(name, 'waiter')
    state.staff = state.staff.map((row) => (row.id === name ? { ...row, role: 'waiter' } : row))
  },
}
