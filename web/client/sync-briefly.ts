import type { Client } from './client.ts'
import { keepSheetOpen } from './on-screen.ts'

export type SyncingClient = Pick<Client, 'envelope' | 'page' | 'sync' | 'networkDown'>

/** On a slow network the till goes on without the answer. The server then resolves conflicts with other tills. */
const MAX_WAIT_MS = 3_000

/** Syncs for at most three seconds. The operator can go on meanwhile. */
export async function syncInBackground(client: Omit<SyncingClient, 'page'>): Promise<void> {
  if (client.envelope?.demo || client.networkDown()) return
  const timeout = new Promise((resolve) => setTimeout(resolve, MAX_WAIT_MS))
  await Promise.race([client.sync(false), timeout])
}

/**
 * Syncs for at most three seconds before a step that depends on other tills. The open sheet can't be closed meanwhile.
 */
export const syncBriefly = (client: SyncingClient): Promise<void> =>
  keepSheetOpen(client.page, () => syncInBackground(client))
