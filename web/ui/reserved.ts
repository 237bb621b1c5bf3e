import { reservedQuantities } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import { createMemo } from './memo.ts'

/** Counts how many of an item are set aside for orders. They can still be sold, with a warning. */
export function createReservedCount(client: Pick<Client, 'state' | 'page'>) {
  const memo = createMemo<Map<string, number>>()
  return (itemId: string): number => {
    const { state, page } = client
    const counts = memo([state.engagements, page.activeStore], () => reservedQuantities(state, page.activeStore))
    return counts.get(itemId) ?? 0
  }
}
