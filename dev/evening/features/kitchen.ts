import type { Feature } from '../feature.ts'

/** Stations prepare the dishes. Removing one that was sent needs a reason and a manager's approval. */
export const kitchen: Feature = {
  odds: 80,
  setUp({ state }) {
    state.settings.plugins = { ...state.settings.plugins, production: { enabled: true } }
  },
  actions: [
    {
      // The dish took too long, or was the wrong one.
      weight: 60,
      run: ({ cashier }, draw) => cashier.removeFromTicket(draw.pick(cashier.availableTickets()), draw),
    },
  ],
}
