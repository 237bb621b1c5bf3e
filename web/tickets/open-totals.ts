import { openTotal } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Client } from '../client/client.ts'
import { minuteOf, remembered } from '../ui/remembered.ts'

/** What each open ticket costs now: worked out once for each state and minute, since several lists show it. */
export function createOpenTotals(client: Pick<Client, 'state' | 'page' | 'now'>) {
  const known = remembered<Map<Ticket, number>>()

  return function ticketTotal(ticket: Ticket): number {
    const { state, page } = client
    const now = client.now()
    const totals = known([state, page.activeStore, minuteOf(now)], () => new Map())
    const total = totals.get(ticket) ?? openTotal(state, ticket, page.activeStore, now)
    totals.set(ticket, total)
    return total
  }
}
