import { defineList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/** The state of a shop's last daily summary, with the member names that screens expect. */
export interface DigestDelivery {
  day: string
  /** All recipients, or after a failure those who didn't get it. */
  to: string
  status: 'sending' | 'sent' | 'failed'
  at: number
}

/** One row per shop, so that a restart doesn't send a summary twice. */
export const storedDeliveries = defineList<DigestDelivery>('digest-deliveries')

export const digestDeliveries = (shop: Shop, storeId: string): DigestDelivery[] => {
  const last = storedDeliveries(shop).get(storeId)
  return last ? [last] : []
}
