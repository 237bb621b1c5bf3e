import type { Client } from './client.ts'

/** On a bad network the till goes on all the same; the server then judges what another till changed. */
const NEWS_WAIT = 3_000

/** Waits for what other tills did, before a step that has to know it. */
export async function news(client: Pick<Client, 'envelope' | 'sync' | 'networkDown'>): Promise<void> {
  if (client.envelope?.demo || client.networkDown()) return
  const enough = new Promise((resolve) => setTimeout(resolve, NEWS_WAIT))
  await Promise.race([client.sync(false), enough])
}
