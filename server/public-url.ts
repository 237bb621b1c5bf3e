import { parsePublicUrl } from './address.ts'
import { defineList } from './lists.ts'
import type { Shop } from './shop.ts'

const savedAddresses = defineList<{ address: string }>('found-at')
const TILLS_KEY = 'tills'
/** Given instead of an address, it makes the shop local again. */
export const NO_ADDRESS = 'none'

export const parseAddressOption = (text?: string): URL | null => parsePublicUrl(text === NO_ADDRESS ? '' : text)

/** Returns the shop's public address, and saves a given one for later starts. */
export function resolvePublicUrl(shop: Pick<Shop, 'record' | 'lists' | 'journal'>, text?: string): URL | null {
  const saved = savedAddresses(shop)
  const previous = saved.get(TILLS_KEY)?.address
  if (!text) return parsePublicUrl(previous)
  const address = parseAddressOption(text)
  if (address?.href !== previous) {
    saved.put(TILLS_KEY, address && { address: address.href })
    shop.journal.flush()
  }
  return address
}
