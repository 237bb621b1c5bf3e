import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById, isPlainObject, roundQuantity } from '../core/validate.ts'
import type { SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, DiscountSpec, SalePayload } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { forgetPaid } from './hand-over.ts'
import type { Ticket } from './rows.ts'
import { isVersion } from './ticket-guards.ts'
import { lineAuthor, lineAuthors, storeTicket, ticketLineKey, ticketStamp } from './ticket-record.ts'
import { ticketLineVoid } from './voids.ts'

/** What becomes of an open ticket when a sale pays it, also one from a till that knew an older copy. */

function refuseStale(ticket: Ticket, detail: string): never {
  return fail('TICKET_REVISION_CONFLICT', `Ticket "${ticket.id}" changed on another till: ${detail}`)
}

/** An amount off went with the sale; a percentage holds for the rest too. */
function lessFixedDiscount<Row extends { discount?: DiscountSpec | null }>(state: State, row: Row): Row {
  const { discount, ...rest } = row
  const type = isPlainObject(discount) && (findById(state.discounts, discount.id) ?? discount).type
  return type === 'percent' ? row : (rest as Row)
}

/** Of two lines that agree in all this it doesn't matter which is paid: a merge gives them other ids. */
const detailOf = ({ id: _id, quantity: _quantity, ...line }: BasketLine) => JSON.stringify(line)
/** What the guests had, whatever the till that takes the money agreed on its price. */
const dishOf = ({ itemId, variantId, unitId }: BasketLine) => JSON.stringify([itemId, variantId || null, unitId])

/** The very line that the guests had at that till, though somebody changed its note or options since. */
const lineOf = (line: BasketLine) => `${line.id} ${dishOf(line)}`

/** The lines that a sale made from an older copy leaves. Its own dishes must all still be there. */
function linesLeft(state: State, ticket: Ticket, paid: readonly BasketLine[]): BasketLine[] {
  // A line that never had an id is known by its place, which changes once others are paid.
  const left = ticket.lines.map((line, index) => ({ ...line, id: ticketLineKey(line, index) }))
  const due = paid.map((line) => ({ ...line }))
  for (const kindOf of [lineOf, detailOf, dishOf]) {
    const kinds = left.map(kindOf)
    for (const sold of due) {
      const kind = kindOf(sold)
      for (const [index, line] of left.entries()) {
        if (kinds[index] !== kind) continue
        const quantity = Math.min(line.quantity, sold.quantity)
        line.quantity = roundQuantity(line.quantity - quantity)
        sold.quantity = roundQuantity(sold.quantity - quantity)
      }
    }
  }
  const gone = due.find((line) => line.quantity > 0)
  if (gone) refuseStale(ticket, `${gone.quantity} × ${gone.itemId} of what was paid is no longer on it`)
  return left.flatMap((line, index) => {
    if (line.quantity === ticket.lines[index]?.quantity) return line
    return line.quantity > 0 ? lessFixedDiscount(state, line) : []
  })
}

/** What of a ticket went with a sale that leaves these lines. */
function linesTaken({ lines }: Ticket, left: readonly BasketLine[]): BasketLine[] {
  return lines.flatMap((line, index) => {
    const key = ticketLineKey(line, index)
    const open = left.find((row) => row.id === key)?.quantity ?? 0
    return open < line.quantity ? { ...line, quantity: roundQuantity(line.quantity - open) } : []
  })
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

  const isCurrent = isVersion(ticket, expectedVersion)
  const left = isCurrent ? [] : linesLeft(state, ticket, lines)
  if (isCurrent) ticketLineVoid(state, command, ticket, lines, voidReason)
  // What was voided is still to be cancelled there.
  forgetPaid(state, ticket.id, sale.id, { gone: isCurrent ? lines : linesTaken(ticket, left), kept: left })
  if (!left.length) {
    state.tickets = state.tickets.filter((row) => row !== ticket)
    return
  }
  const { redeemedPoints: _spent, ...open } = ticket
  const settledPart = rowsWith(state.ticketPayments, 'ticketId', ticket.id).at(-1)?.id
  storeTicket(state, {
    ...lessFixedDiscount(state, open),
    lines: left,
    ...(ticket.lineAuthors && { lineAuthors: lineAuthors(left, (key) => lineAuthor(ticket, key)) }),
    ...(settledPart && { settledPart }),
    ...ticketStamp(ticket, command),
  })
}
