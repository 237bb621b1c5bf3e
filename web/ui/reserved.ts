import { reservedItems } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import { remembered } from './remembered.ts'

/** How many of an item are set aside for orders. They can still be sold: whoever sells them should know. */
export function createReserved(client: Pick<Client, 'state' | 'page'>) {
  const items = remembered<Map<string, number>>()
  return (itemId: string): number => {
    const { state, page } = client
    const all = items([state.engagements, page.activeStore], () => reservedItems(state, page.activeStore))
    return all.get(itemId) ?? 0
  }
}
