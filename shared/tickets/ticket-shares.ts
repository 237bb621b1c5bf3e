import { fail } from '../core/errors.ts'
import { allowKeys, assertArray, assertQuantity, idText, roundQuantity } from '../core/validate.ts'
import { ticketPaid, ticketParts } from '../receipts/held-parts.ts'
import type { BasketLine, LineShare, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketPart } from './rows.ts'
import { firstId, ticketLineKey } from './ticket-record.ts'

/** Which dishes of a table are paid, where its guests pay their own. */

const MAX_SHARES = 200

const keysOf = ({ lines }: Pick<Ticket, 'lines'>) => lines.map(ticketLineKey)

/** How much of each line the shares on a ticket have paid. They name it as it was first called: a merge renames it. */
function dishesPaid(state: State, ticket: Ticket): Map<string, number> {
  const keys = keysOf(ticket)
  const paid = new Map<string, number>()
  for (const { lineId, quantity } of ticketParts(state, ticket.id).flatMap((part) => part.lineShares ?? [])) {
    const key = keys.find((name) => firstId(ticket, name) === lineId) ?? lineId
    paid.set(key, roundQuantity((paid.get(key) ?? 0) + quantity))
  }
  return paid
}

/**
 * The dishes that a share pays for, each once at most. They never change its amount. With `asSeen`, dishes that others paid or took
 * off since are left out instead of refused, for the money is there all the same.
 */
export function partShares(
  state: State,
  ticket: Ticket,
  value: unknown,
  asSeen = false,
): NonNullable<TicketPart['lineShares']> {
  const keys = keysOf(ticket)
  const quantities = new Map(keys.map((key, index) => [key, ticket.lines[index]?.quantity ?? 0]))
  /** Tills that missed a merge know a line by its first name. */
  const nameNow = (id: string) => (quantities.has(id) ? id : (keys.find((key) => firstId(ticket, key) === id) ?? id))
  const taken = dishesPaid(state, ticket)
  const listed = new Set<string>()
  return assertArray(value, 'data.lineShares', { min: 1, max: MAX_SHARES }).flatMap((entry, index) => {
    const path = `data.lineShares[${index}]`
    const row = allowKeys(entry, ['lineId', 'quantity'], path)
    const lineId = nameNow(idText(row.lineId))
    const available = quantities.get(lineId)
    if (!asSeen && (available === undefined || listed.has(lineId))) {
      return fail('SPLIT_PART_INVALID', `${path}.lineId is not a line of this ticket, or is listed twice`)
    }
    const quantity = assertQuantity(row.quantity, `${path}.quantity`)
    const before = taken.get(lineId) ?? 0
    const total = roundQuantity(before + quantity)
    if (!asSeen && total > (available ?? 0)) {
      fail('SPLIT_PART_INVALID', `${path}: the parts take ${total} of line ${lineId}, which holds ${available}`)
    }
    const part = Math.min(quantity, roundQuantity((available ?? 0) - before))
    if (part <= 0 || listed.has(lineId)) return []
    listed.add(lineId)
    return { lineId: firstId(ticket, lineId), quantity: part }
  })
}

/** What each priced line of a basket is called on its ticket. Credit that is sold with them is no dish of it. */
export function namesOfLines(
  basket: readonly BasketLine[],
  lines: readonly Pick<SaleLine, 'id' | 'itemId'>[],
): Map<number, string> {
  const names = new Map<number, string>()
  for (const [index, line] of basket.entries()) {
    const priced = lines[names.size]
    if (priced?.itemId === line.itemId) names.set(priced.id, ticketLineKey(line, index))
  }
  return names
}

/** The dishes that a share of a table had paid, by the lines of the sale that closes it. */
export function dishesSold(
  ticket: Ticket | undefined,
  basket: readonly BasketLine[],
  lines: readonly Pick<SaleLine, 'id' | 'itemId'>[],
): (part: TicketPart) => LineShare[] {
  const sold = new Map([...namesOfLines(basket, lines)].map(([id, key]) => [firstId(ticket ?? {}, key), id]))
  return ({ lineShares = [] }) =>
    lineShares.flatMap(({ lineId, quantity }) => {
      const id = sold.get(lineId)
      return id === undefined ? [] : [{ lineId: id, quantity }]
    })
}

/** What the guests of a table have paid so far, and of which lines of its priced basket. */
export function heldOf(
  state: State,
  ticketId: string | null,
  basket: readonly BasketLine[],
  lines: readonly Pick<SaleLine, 'id' | 'itemId' | 'quantity'>[],
): { held: number; paidShares: LineShare[] } {
  const ticket = state.tickets.find(({ id }) => id === ticketId)
  const paid = ticket ? dishesPaid(state, ticket) : new Map<string, number>()
  const names = namesOfLines(basket, lines)
  const paidShares = lines.flatMap(({ id, quantity }) => {
    const part = Math.min(quantity, paid.get(names.get(id) ?? '') ?? 0)
    return part > 0 ? [{ lineId: id, quantity: part }] : []
  })
  return { held: ticketPaid(state, ticketId), paidShares }
}
