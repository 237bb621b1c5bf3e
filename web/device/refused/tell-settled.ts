import type { Client } from '../../client/client.ts'
import type { ServerError } from '../transport.ts'
import { marked } from './quarantine.ts'

/** Tells the shop what became of refused money at this till, so that the office's list says so too. */
export async function tellSettled(client: Pick<Client, 'envelope' | 'persist' | 'request'>): Promise<void> {
  if (client.envelope?.demo) return
  for (const { id, resolution } of client.envelope?.rejected ?? []) {
    if (!resolution || resolution.told) continue
    const told = { ...resolution, told: true as const }
    try {
      await client.request('POST', `/api/rejections/${encodeURIComponent(id)}/settled`, { how: resolution.how })
    } catch (error) {
      // The next sync tells it again, unless the shop keeps no such list.
      if ((error as ServerError).status !== 404) return
    }
    await client.persist((latest) => marked(latest, new Set([id]), { resolution: told }))
  }
}
