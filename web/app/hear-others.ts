import type { Client } from './client.ts'

export type HearingClient = Pick<Client, 'envelope' | 'page' | 'sync' | 'networkDown'>

/** On a bad network the till goes on all the same; the server then judges what another till changed. */
const LONGEST_WAIT = 3_000

/**
 * Waits for what other tills did, before a step that has to know it. Its sheet stays meanwhile: who left it would believe
 * that nothing was done, and the step would then close whatever sheet stands there.
 */
export async function hearOthers(client: HearingClient): Promise<void> {
  const { page } = client
  if (client.envelope?.demo || client.networkDown()) return
  const isFree = !page.busy
  page.busy = true
  const enough = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  try {
    await Promise.race([client.sync(false), enough])
  } finally {
    if (isFree) page.busy = false
  }
}
