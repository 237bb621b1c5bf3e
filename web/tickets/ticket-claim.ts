import { findById } from '../../shared/core/validate.ts'
import { ticketClaim } from '../../shared/tickets/ticket-claim.ts'
import type { SessionWatcher } from '../access/session-watcher.ts'
import { isBasketUnchanged } from '../client/basket.ts'
import type { Client } from '../client/client.ts'

/** Opening a table reserves it for some minutes. The claim is released earlier if the order is left without unsaved lines. */

export function createTicketClaim(client: Pick<Client, 'state' | 'envelope' | 'page' | 'command' | 'actor' | 'now'>) {
  const { page } = client
  const releasing = new Set<string>()
  /** An order without lines can't be saved, so nothing of it is lost either. */
  const hasUnsavedLines = () => page.basket.length > 0 && !isBasketUnchanged(page)

  /** Does nothing unless this member reserved the ticket on this device. */
  async function releaseClaim(id = page.currentTicket): Promise<void> {
    const ticket = id && client.envelope && findById(client.state.tickets, id)
    const claim = ticket && ticketClaim(ticket, client.now())
    const isClaimedHere = claim && claim.by === client.actor() && claim.deviceId === client.envelope?.deviceId
    if (!isClaimedHere || releasing.has(id)) return
    const { storeId } = ticket
    releasing.add(id)
    try {
      await client.command('ticket.claim', { id, release: true, ...(storeId && { storeId }) }, { background: true })
    } catch {
      // The claim expires by itself.
    } finally {
      releasing.delete(id)
    }
  }

  const watcher: SessionWatcher = {
    /** Releases the claim when an order is left for another page without unsaved lines. */
    afterRender() {
      if (page.currentTicket && page.view !== 'pos' && !hasUnsavedLines()) void releaseClaim()
    },
    async saveDrafts() {
      if (!hasUnsavedLines()) await releaseClaim()
    },
  }
  return { releaseClaim, watcher }
}
