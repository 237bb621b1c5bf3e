import type { Client, PageMemory } from './client.ts'

export type HearingClient = Pick<Client, 'envelope' | 'page' | 'sync' | 'networkDown'>

/** On a bad network the till goes on all the same; the server then judges what another till changed. */
const LONGEST_WAIT = 3_000

/**
 * The open sheet stays while its step waits for something: who left it would believe that nothing was done, and the step
 * would then close whatever sheet stands there.
 */
export async function keepingSheet(page: Pick<PageMemory, 'busy'>, work: () => Promise<unknown>): Promise<void> {
  const isFree = !page.busy
  page.busy = true
  try {
    await work()
  } finally {
    if (isFree) page.busy = false
  }
}

/** Waits for what other tills did, while somebody goes on at this one. */
export async function othersHeard(client: Omit<HearingClient, 'page'>): Promise<void> {
  if (client.envelope?.demo || client.networkDown()) return
  const enough = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  await Promise.race([client.sync(false), enough])
}

/** The same before a step that has to know it. */
export const hearOthers = (client: HearingClient): Promise<void> => keepingSheet(client.page, () => othersHeard(client))
