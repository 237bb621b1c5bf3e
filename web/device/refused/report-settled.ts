import type { Client } from '../../client/client.ts'
import type { ServerError } from '../transport.ts'
import { markRefusals } from './quarantine.ts'

/** Reports settled money to the shop, for the office's list. */
export async function reportSettled(client: Pick<Client, 'envelope' | 'persist' | 'request'>): Promise<void> {
  if (client.envelope?.demo) return
  for (const { id, resolution } of client.envelope?.rejected ?? []) {
    if (!resolution || resolution.told) continue
    const reported = { ...resolution, told: true as const }
    try {
      await client.request('POST', `/api/rejections/${encodeURIComponent(id)}/settled`, { how: resolution.how })
    } catch (error) {
      // The next sync tries again. A server without such a list answers 404.
      if ((error as ServerError).status !== 404) return
    }
    await client.persist((latest) => markRefusals(latest, new Set([id]), { resolution: reported }))
  }
}
