import { fail } from '../core/errors.ts'
import { findById, isPlainObject, roundQuantity } from '../core/validate.ts'
import { ticketPaid } from '../sale/held-parts.ts'
import type { SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, Ticket } from './rows.ts'
import { lessPaid } from './slips.ts'
import { isVersion } from './ticket-guards.ts'
import { lineAuthor, lineAuthors, storeTicket, ticketLineKey, ticketStamp } from './ticket-record.ts'
import { ticketLineVoid } from './voids.ts'

/** What becomes of an open ticket when a sale pays it, also one from a till that knew an older copy. */

function refuseStale(ticket: Ticket, detail: string): never {
  return fail('TICKET_REVISION_CONFLICT', `Ticket "${ticket.id}" changed on another till: ${detail}`)
}

/** The lines that a sale made from an older copy leaves. Its own dishes must all still be there. */
function linesLeft(ticket: Ticket, paid: readonly BasketLine[]): BasketLine[] {
  const quantities = new Map(paid.map((line, index) => [ticketLineKey(line, index), line]))
  const left = ticket.lines.flatMap((line, index) => {
    const key = ticketLineKey(line, index)
    const sold = quantities.get(key)
    if (!sold) return line
    quantities.delete(key)
    const quantity = roundQuantity(line.quantity - sold.quantity)
    if (sold.itemId !== line.itemId || quantity < 0) refuseStale(ticket, `line ${key} is no longer what was paid`)
    return quantity > 0 ? { ...line, quantity } : []
  })
  const [gone] = quantities.keys()
  return gone === undefined ? left : refuseStale(ticket, `line ${gone} is no longer on it`)
}

/** An amount off the whole ticket went with the sale; a percentage holds for the rest too. */
function keptTerms(state: State, { discount, redeemedPoints: _spent, ...ticket }: Ticket): Ticket {
  const type = isPlainObject(discount) ? (findById(state.discounts, discount.id) ?? discount).type : 'fixed'
  return { ...ticket, ...(discount && type === 'percent' && { discount }) }
}

/** The stations keep what is still open in mind, and forget what was paid. */
function forgetPaid(
  state: State,
  ticketId: string,
  snapshotOf: (slip: KitchenOrder) => KitchenOrder['snapshot'],
): void {
  const latest = new Map<string, number>()
  for (const [index, slip] of (state.kitchenOrders ?? []).entries()) {
    if (slip.ticketId === ticketId) latest.set(slip.stationId, index)
  }
  for (const index of latest.values()) {
    const slip = state.kitchenOrders[index]
    if (slip?.snapshot?.length) state.kitchenOrders[index] = { ...slip, snapshot: snapshotOf(slip) }
  }
}

/**
 * A paid ticket is gone, and what the stations had received and the sale lacks is recorded as lost. A till that knew an
 * older copy pays what it knew: what came since stays open.
 */
export function payOpenTicket(state: State, sale: SaleRow, command: Command): void {
  const { ticketId, lines, voidReason, expectedVersion } = command.data as unknown as SalePayload
  if (!ticketId) return
  const ticket = findById(state.tickets, ticketId)
  if (!ticket || (ticket.storeId ?? 'main') !== sale.storeId) {
    fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  }

  const left = isVersion(ticket, expectedVersion) ? [] : linesLeft(ticket, lines)
  if (!left.length) {
    if (isVersion(ticket, expectedVersion)) ticketLineVoid(state, command, ticket, lines, voidReason)
    forgetPaid(state, ticket.id, () => [])
    state.tickets = state.tickets.filter((row) => row !== ticket)
    return
  }
  if (ticketPaid(state, ticket.id) > 0) refuseStale(ticket, 'dishes were added to what its guests pay in parts')
  forgetPaid(state, ticket.id, (slip) => lessPaid(state, slip.snapshot, lines))
  storeTicket(state, {
    ...keptTerms(state, ticket),
    lines: left,
    ...(ticket.lineAuthors && { lineAuthors: lineAuthors(left, (key) => lineAuthor(ticket, key)) }),
    ...ticketStamp(ticket, command),
  })
}
