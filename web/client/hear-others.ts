import type { Client } from './client.ts'
import { keepingSheet } from './on-screen.ts'

export type HearingClient = Pick<Client, 'envelope' | 'page' | 'sync' | 'networkDown'>

/** On a bad network the till goes on all the same; the server then judges what another till changed. */
const LONGEST_WAIT = 3_000

/** Waits for what other tills did, while somebody goes on at this one. */
export async function othersHeard(client: Omit<HearingClient, 'page'>): Promise<void> {
  if (client.envelope?.demo || client.networkDown()) return
  const enough = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  await Promise.race([client.sync(false), enough])
}

/** Before a step that depends on what other tills did. The open sheet stays meanwhile. */
export const hearOthers = (client: HearingClient): Promise<void> => keepingSheet(client.page, () => othersHeard(client))
