import { openTotal } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Client } from '../client/client.ts'
import { createMemo, toMinute } from '../ui/memo.ts'

/** Totals of the open tickets, cached for each state and minute because several lists show them. */
export function createOpenTotals(client: Pick<Client, 'state' | 'page' | 'now'>) {
  const cachedTotals = createMemo<Map<Ticket, number>>()

  return function ticketTotal(ticket: Ticket): number {
    const { state, page } = client
    const now = client.now()
    const totals = cachedTotals([state, page.activeStore, toMinute(now)], () => new Map())
    const total = totals.get(ticket) ?? openTotal(state, ticket, page.activeStore, now)
    totals.set(ticket, total)
    return total
  }
}
