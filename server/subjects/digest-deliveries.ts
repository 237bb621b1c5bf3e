import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/** How the last daily summary of a shop went, by the names that screens have for it. */
export interface DigestDelivery {
  day: string
  /** Once some got it, those who still wait. */
  to: string
  status: 'sending' | 'sent' | 'failed'
  at: number
}

/** One row a shop: each day's is sent once, also by a server that was started anew. */
export const digestLog = keptList<DigestDelivery>('digest-deliveries')

export const digestDeliveries = (shop: Shop, storeId: string): DigestDelivery[] => {
  const last = digestLog(shop).get(storeId)
  return last ? [last] : []
}
