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

/** Waits for what other tills did, before a step that has to know it. */
export async function hearOthers(client: HearingClient): Promise<void> {
  if (client.envelope?.demo || client.networkDown()) return
  const enough = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  await keepingSheet(client.page, () => Promise.race([client.sync(false), enough]))
}
