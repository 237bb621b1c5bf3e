/*
 * Builds a list of refused commands by hand and writes it into the client's stored envelope, so
 * that the sync page has something to show. `createRefusal` fills in what the entries share, and
 * the calls below it supply the refusal code, the command and any extra row fields. Some entries
 * borrow from the shop's state, namely the lines and time of its last sale. A single `persist`
 * stores the list, and a render follows.
 */
import type { BasketLine } from '../shared/sale/rows.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import { ancestors } from '../shared/tickets/ticket-record.ts'
import type { Client } from '../web/client/client.ts'
import type { RejectedRow } from '../web/device/envelope.ts'

/** Changes that the shop refused, of a till that was offline while others served its tables. */

export const REFUSAL_SCENES = { refusals: ['sync-status'] }

/**
 * The line id equals the item id, so a list made with this helper should name an item once, or two
 * of its lines would share an id.
 */
const line = (itemId: string, quantity: number): BasketLine => ({ id: itemId, itemId, quantity, modifierIds: [] })

const SHARE_FIELDS = { reference: null, shiftId: null, storeId: null, payer: null }

export async function addDemoRefusals(client: Client): Promise<void> {
  const { page, now, actor } = client
  const storeId = page.activeStore
  const at = now()
  // The row and its command carry the same id. `fields` is spread before `command`, so extras can
  // add to the row but not replace its command, while the partial command overrides the defaults
  // inside it. An `at` given in the command changes only the command's time; the row keeps the
  // current one.
  const createRefusal = (
    id: string,
    code: string,
    command: Partial<ClientCommand>,
    fields: Partial<RejectedRow> = {},
  ) => ({
    id,
    code,
    message: '',
    status: 409,
    at,
    ...fields,
    command: { id, type: '', data: {}, actor: actor(), deviceId: 'till', at, ...command } as ClientCommand,
  })
  // The ticket before the change that was refused. Against it, the `off` entry goes from three
  // bowls to two and leaves the juice alone.
  const previousTicket = { lines: [line('bowl', 3), line('juice', 2)] }
  const sale = { total: 96_000, cash: 96_000, storeId, shiftId: null }
  const dishes = [line('coffee', 2), line('cake', 1)]
  // The latest row of type `SALE`, skipping rows of other types. Without one, `paidLines` is empty
  // and the `eaten` entry falls back to the current time.
  const lastSale = client.state.sales.findLast((row) => row.type === 'SALE')
  const paidLines = (lastSale?.lines ?? []).map(({ itemId, quantity }) => line(itemId, quantity))
  // Ticket ids matter here: `gone` stands for a closed ticket, while `joined` is linked to a table
  // further down. The `eaten` entry drops the first line of what was paid: from lines A and B,
  // `slice(1)` leaves B, and `changedFrom` still holds both.
  const rejected = [
    createRefusal('round', 'TICKET_CLOSED', {
      type: 'ticket.lines.add',
      data: { id: 'gone', name: 'Table 7', lines: [line('juice', 2)] },
    }),
    createRefusal('off', 'REASON_REQUIRED', {
      type: 'ticket.save',
      data: { id: 'Table-5', lines: [line('bowl', 2), line('juice', 2)], changedFrom: previousTicket },
    }),
    createRefusal(
      'paid',
      'TICKET_REVISION_CONFLICT',
      {
        type: 'sale.complete',
        data: { number: 'K7-31', ticketId: 'joined', lines: dishes, payments: [{ methodId: 'cash' }] },
      },
      { sale },
    ),
    createRefusal('eaten', 'APPROVAL_REQUIRED', {
      type: 'ticket.save',
      at: lastSale?.at ?? at,
      data: { id: 'gone', name: 'Table 3', lines: paidLines.slice(1), changedFrom: { lines: paidLines } },
    }),
    createRefusal(
      'share',
      'TICKET_CLOSED',
      { type: 'ticket.pay', data: { ticketId: 'gone', methodId: 'qris', amount: 25_000 } },
      {
        table: 'Table 6',
        part: { ticketId: 'gone', amount: 25_000, cash: 0, methodId: 'qris', type: 'qris', ...SHARE_FIELDS },
      },
    ),
    createRefusal(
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
  // Writes the envelope directly instead of sending commands. The new list replaces any earlier
  // `rejected` rows, and `demo` is set to false in the same step.
  await client.persist((envelope) => {
    // Records on `Table-2` that the ticket `joined` went into it, ahead of its existing ancestors.
    // That gives the `paid` refusal, which names `joined`, a ticket to be traced to. Other tickets
    // pass through unchanged.
    const tickets = envelope.state.tickets.map((ticket) =>
      ticket.id === 'Table-2' ? { ...ticket, cameFrom: ['joined', ...ancestors([ticket])] } : ticket,
    )
    return { ...envelope, demo: false, state: { ...envelope.state, tickets }, rejected }
  })
  client.render()
}
