import type { Feature } from '../feature.ts'

/** Stations make what guests order. Whoever takes such a dish off a table says why, and a manager agrees. */
export const kitchen: Feature = {
  odds: 50,
  opens({ state }) {
    state.settings.plugins = { production: { enabled: true } }
  },
}
