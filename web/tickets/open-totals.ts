import type { State } from '../../shared/state/model.ts'
import { openTotal } from '../../shared/tickets/open-total.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Client } from '../app/client.ts'

/** As much of an instant as names its minute: prices follow the clock. */
const MINUTE_PLACES = 16

/** What each open ticket costs now: worked out once for each state and minute, since several lists show it. */
export function createOpenTotals(client: Pick<Client, 'state' | 'page' | 'now'>) {
  let known: { state: State; key: string; totals: Map<Ticket, number> } | undefined

  return function ticketTotal(ticket: Ticket): number {
    const { state, page } = client
    const now = client.now()
    const key = `${now.slice(0, MINUTE_PLACES)} ${page.activeStore}`
    if (known?.state !== state || known.key !== key) known = { state, key, totals: new Map() }
    const total = known.totals.get(ticket) ?? openTotal(state, ticket, page.activeStore, now)
    known.totals.set(ticket, total)
    return total
  }
}
