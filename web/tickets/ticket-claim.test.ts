/*
 * Checks when a till gives up its claim on a ticket. Each case claims t1, renders once with its
 * own page and basket, and looks whether the claim is still there. An explicit `releaseClaim` must
 * then remove it, unless another till holds it.
 */
import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createTicketClaim } from './ticket-claim.ts'

const lines = [{ id: 'a', itemId: 'coffee', quantity: 1 }]

test.each([
  ['the order is still on the screen', { view: 'pos' }, {}, true],
  ['another page is open', { view: 'tickets' }, {}, false],
  ['another page is open, with unsaved changes', { view: 'tickets', basket: [...lines, ...lines] }, {}, true],
  ['another page is open, after all dishes were removed', { view: 'tickets', basket: [] }, {}, false],
  ['another till has claimed it', { view: 'tickets' }, { deviceId: 'till-2' }, true],
])(
  'the claim on a ticket ends once its till has left it without unsaved changes: %s',
  async (_name, memory, by, isClaimed) => {
    // The last case replaces the device here, so the claim belongs to a till other than the
    // client's.
    const claim = command('ticket.claim', { id: 't1' }, { actor: 'ana', deviceId: 'till-1', ...by })
    const client = {
      state: run(shop(), command('ticket.save', { id: 't1', lines }), claim),
      envelope: { deviceId: 'till-1' },
      page: { currentTicket: 't1', basket: lines, ticketLines: lines, ...memory },
      actor: () => 'ana',
      // The moment of the claim itself, so no time has passed in which it could expire.
      now: () => claim.at,
      async command(type: string, data: object) {
        client.state = run(client.state, command(type, { ...data }, { actor: 'ana' }))
      },
    }
    const { watcher, releaseClaim } = createTicketClaim(client as unknown as Client)
    watcher.afterRender?.({ idle: false })
    // The render doesn't wait for the release, but this fake command changes the state before it
    // first yields.
    expect(client.state.tickets[0]?.claim !== undefined).toBe(isClaimed)
    await releaseClaim()
    expect(client.state.tickets[0]?.claim !== undefined).toBe('deviceId' in by)
  },
)
