import { publicAddress } from './address.ts'
import { keptList } from './lists.ts'
import type { Shop } from './shop.ts'

const kept = keptList<{ address: string }>('found-at')
const TILLS = 'tills'
/** In the place of an address: the shop stays on its own computer again. */
export const NO_ADDRESS = 'none'

export const toldAddress = (text?: string): URL | null => publicAddress(text === NO_ADDRESS ? '' : text)

/** Where other devices find the shop. Told at one start, it holds for the next ones: somebody else may start it then. */
export function knownAddress(shop: Pick<Shop, 'keep' | 'lists' | 'journal'>, text?: string): URL | null {
  const rows = kept(shop)
  const before = rows.get(TILLS)?.address
  if (!text) return publicAddress(before)
  const address = toldAddress(text)
  if (address?.href !== before) {
    rows.put(TILLS, address && { address: address.href })
    shop.journal.flush()
  }
  return address
}
