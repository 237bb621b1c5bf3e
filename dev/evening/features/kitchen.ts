import type { Feature } from '../feature.ts'

/** Stations make what guests order. Whoever takes such a dish off a table says why, and a manager agrees. */
export const kitchen: Feature = {
  odds: 80,
  opens({ state }) {
    state.settings.plugins = { ...state.settings.plugins, production: { enabled: true } }
  },
  deeds: [
    {
      // It took too long, or wasn't what they had ordered.
      weight: 60,
      run: ({ cashier }, draw) => cashier.strikes(draw.pick(cashier.tables()), draw),
    },
  ],
}
