import type { BasketLine } from '../shared/sale/rows.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import { ancestors } from '../shared/tickets/ticket-record.ts'
import type { Client } from '../web/client/client.ts'
import type { RejectedRow } from '../web/device/envelope.ts'

/** A till that was without its network while others served its tables: what the shop refused of its work. */

export const REFUSAL_SCENES = { refusals: ['sync-status'] }

const line = (itemId: string, quantity: number): BasketLine => ({ id: itemId, itemId, quantity, modifierIds: [] })

const PARTLY = { reference: null, shiftId: null, storeId: null, payer: null }

export async function refuseWork(client: Client): Promise<void> {
  const { page, now, actor } = client
  const storeId = page.activeStore
  const at = now()
  const refused = (id: string, code: string, command: Partial<ClientCommand>, more: Partial<RejectedRow> = {}) => ({
    id,
    code,
    message: '',
    status: 409,
    at,
    ...more,
    command: { id, type: '', data: {}, actor: actor(), deviceId: 'till', at, ...command } as ClientCommand,
  })
  const before = { lines: [line('bowl', 3), line('juice', 2)] }
  const sale = { total: 96_000, cash: 96_000, storeId, shiftId: null }
  const dishes = [line('coffee', 2), line('cake', 1)]
  const eaten = client.state.sales.findLast((row) => row.type === 'SALE')
  const paid = (eaten?.lines ?? []).map(({ itemId, quantity }) => line(itemId, quantity))
  const rejected = [
    refused('round', 'TICKET_CLOSED', {
      type: 'ticket.lines.add',
      data: { id: 'gone', name: 'Table 7', lines: [line('juice', 2)] },
    }),
    refused('off', 'REASON_REQUIRED', {
      type: 'ticket.save',
      data: { id: 'Table-5', lines: [line('bowl', 2), line('juice', 2)], changedFrom: before },
    }),
    refused(
      'paid',
      'TICKET_REVISION_CONFLICT',
      {
        type: 'sale.complete',
        data: { number: 'K7-31', ticketId: 'joined', lines: dishes, payments: [{ methodId: 'cash' }] },
      },
      { sale },
    ),
    refused('eaten', 'APPROVAL_REQUIRED', {
      type: 'ticket.save',
      at: eaten?.at ?? at,
      data: { id: 'gone', name: 'Table 3', lines: paid.slice(1), changedFrom: { lines: paid } },
    }),
    refused(
      'share',
      'TICKET_CLOSED',
      { type: 'ticket.pay', data: { ticketId: 'gone', methodId: 'qris', amount: 25_000 } },
      {
        table: 'Table 6',
        part: { ticketId: 'gone', amount: 25_000, cash: 0, methodId: 'qris', type: 'qris', ...PARTLY },
      },
    ),
    refused(
      'left',
      'GRANT_REVOKED',
      {
        type: 'sale.complete',
        actor: 'former',
        data: { number: 'K7-32', lines: [line('cake', 2)], payments: [{ methodId: 'cash' }] },
      },
      { sale: { ...sale, total: 60_000 } },
    ),
  ]
  await client.persist((envelope) => {
    const tickets = envelope.state.tickets.map((ticket) =>
      ticket.id === 'Table-2' ? { ...ticket, cameFrom: ['joined', ...ancestors([ticket])] } : ticket,
    )
    return { ...envelope, demo: false, state: { ...envelope.state, tickets }, rejected }
  })
  client.render()
}
