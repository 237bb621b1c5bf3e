/*
 * Wires up ticket handling in dependency order: voids and loading come first because saving takes
 * both, and splitting and merging take loading.
 */
import type { Screen } from '../client/screen.ts'
import { createKitchenVoids } from './kitchen-voids.ts'
import { createLoadTicket, type LoadDeps } from './load-ticket.ts'
import { createMergeTickets, type MergeDeps } from './merge-tickets.ts'
import { createSaveTicket, type SaveClient, type SaveDeps } from './save-ticket.ts'
import { createSplitTicket } from './split-ticket.ts'

/** Open tickets at the till: saving, loading, splitting, merging and deleting them. */

type TicketOpsDeps = LoadDeps & Omit<MergeDeps, 'followTicket'> & Omit<SaveDeps, 'loadTicket' | 'needVoidReason'>

export function createTickets(client: SaveClient, deps: TicketOpsDeps) {
  const voids = createKitchenVoids(client, deps.askReason)
  const loading = createLoadTicket(client, deps)
  const saving = createSaveTicket(client, { ...deps, ...voids, ...loading })
  const splitting = createSplitTicket(client, { ...deps, ...loading })
  const merging = createMergeTickets(client, { ...deps, ...loading })

  const { actions } = loading
  const parts = [saving, splitting, merging] as const
  // Naming `actions` after the spreads keeps those of `loading` even if a later part has the same
  // key; `parts` carries the other three objects whole.
  return { ...voids, ...loading, ...saving, ...splitting, ...merging, actions, parts } satisfies Screen &
    Record<string, unknown>
}
