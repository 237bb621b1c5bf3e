import { findById } from '../../shared/core/validate.ts'
import { ticketClaim } from '../../shared/tickets/ticket-claim.ts'
import type { SessionWatcher } from '../access/watchers.ts'
import { isAsOpened } from '../client/basket.ts'
import type { Client } from '../client/client.ts'

/** A table that somebody opened is theirs for some minutes. Whoever is done with it earlier gives it back at once. */

export function createClaimedTable(client: Pick<Client, 'state' | 'envelope' | 'page' | 'command' | 'actor' | 'now'>) {
  const { page } = client
  const underWay = new Set<string>()

  async function giveBack(id = page.currentTicket): Promise<void> {
    const ticket = id && client.envelope && findById(client.state.tickets, id)
    const claim = ticket && ticketClaim(ticket, client.now())
    const isClaimedHere = claim && claim.by === client.actor() && claim.deviceId === client.envelope?.deviceId
    if (!isClaimedHere || underWay.has(id)) return
    const { storeId } = ticket
    underWay.add(id)
    try {
      await client.command('ticket.claim', { id, release: true, ...(storeId && { storeId }) }, { background: true })
    } catch {
      // It lapses by itself.
    } finally {
      underWay.delete(id)
    }
  }

  const watcher: SessionWatcher = {
    /** They looked at the order and went on to something else. */
    shown() {
      if (page.currentTicket && page.view !== 'pos' && isAsOpened(page)) void giveBack()
    },
    async saveDrafts() {
      if (isAsOpened(page)) await giveBack()
    },
  }
  return { giveBack, watcher }
}
