import { fail } from '../core/errors.ts'
import { allowKeys, assertArray, assertQuantity, idText, roundQuantity } from '../core/validate.ts'
import { ticketPaid, ticketParts } from '../receipts/held-parts.ts'
import type { BasketLine, LineShare, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketPart } from './rows.ts'
import { firstId, ticketLineKey } from './ticket-record.ts'

/** The dishes of a ticket that are paid, if guests pay for their own. */

const MAX_SHARES = 200

const lineKeys = ({ lines }: Pick<Ticket, 'lines'>) => lines.map(ticketLineKey)

/** Quantities paid by line. Shares use first line ids, which a merge may have changed. */
function paidQuantities(state: State, ticket: Ticket): Map<string, number> {
  const keys = lineKeys(ticket)
  const paid = new Map<string, number>()
  for (const { lineId, quantity } of ticketParts(state, ticket.id).flatMap((part) => part.lineShares ?? [])) {
    const key = keys.find((name) => firstId(ticket, name) === lineId) ?? lineId
    paid.set(key, roundQuantity((paid.get(key) ?? 0) + quantity))
  }
  return paid
}

/**
 * Checks the dishes that a share pays for; they don't affect its amount. With `asSeen`, dishes that were paid or
 * removed since are left out instead of refused, since the money has been taken.
 */
export function partShares(
  state: State,
  ticket: Ticket,
  value: unknown,
  asSeen = false,
): NonNullable<TicketPart['lineShares']> {
  const keys = lineKeys(ticket)
  const quantities = new Map(keys.map((key, index) => [key, ticket.lines[index]?.quantity ?? 0]))
  /** Tills that missed a merge use first line ids. */
  const currentKey = (id: string) => (quantities.has(id) ? id : (keys.find((key) => firstId(ticket, key) === id) ?? id))
  const taken = paidQuantities(state, ticket)
  const listed = new Set<string>()
  return assertArray(value, 'data.lineShares', { min: 1, max: MAX_SHARES }).flatMap((entry, index) => {
    const path = `data.lineShares[${index}]`
    const row = allowKeys(entry, ['lineId', 'quantity'], path)
    const lineId = currentKey(idText(row.lineId))
    const available = quantities.get(lineId)
    if (!asSeen && (available === undefined || listed.has(lineId))) {
      return fail('SPLIT_PART_INVALID', `${path}.lineId is not a line of this ticket, or is listed twice`)
    }
    const quantity = assertQuantity(row.quantity, `${path}.quantity`)
    const alreadyPaid = taken.get(lineId) ?? 0
    const total = roundQuantity(alreadyPaid + quantity)
    if (!asSeen && total > (available ?? 0)) {
      fail('SPLIT_PART_INVALID', `${path}: the parts take ${total} of line ${lineId}, which holds ${available}`)
    }
    const part = Math.min(quantity, roundQuantity((available ?? 0) - alreadyPaid))
    if (part <= 0 || listed.has(lineId)) return []
    listed.add(lineId)
    return { lineId: firstId(ticket, lineId), quantity: part }
  })
}

/** Ticket line keys by sale line id. Prepaid value in the basket has no ticket line. */
export function lineKeysBySaleLine(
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

/** Returns a function that maps the dishes of a share to the lines of the sale that closes the ticket. */
export function shareToSaleLines(
  ticket: Ticket | undefined,
  basket: readonly BasketLine[],
  lines: readonly Pick<SaleLine, 'id' | 'itemId'>[],
): (part: TicketPart) => LineShare[] {
  const sold = new Map([...lineKeysBySaleLine(basket, lines)].map(([id, key]) => [firstId(ticket ?? {}, key), id]))
  return ({ lineShares = [] }) =>
    lineShares.flatMap(({ lineId, quantity }) => {
      const id = sold.get(lineId)
      return id === undefined ? [] : [{ lineId: id, quantity }]
    })
}

/** The money paid on a ticket, and the dishes that it paid for. */
export function paidSoFar(
  state: State,
  ticketId: string | null,
  basket: readonly BasketLine[],
  lines: readonly Pick<SaleLine, 'id' | 'itemId' | 'quantity'>[],
): { held: number; paidParts: LineShare[] } {
  const ticket = state.tickets.find(({ id }) => id === ticketId)
  const paid = ticket ? paidQuantities(state, ticket) : new Map<string, number>()
  const keysBySaleLine = lineKeysBySaleLine(basket, lines)
  const paidParts = lines.flatMap(({ id, quantity }) => {
    const part = Math.min(quantity, paid.get(keysBySaleLine.get(id) ?? '') ?? 0)
    return part > 0 ? [{ lineId: id, quantity: part }] : []
  })
  return { held: ticketPaid(state, ticketId), paidParts }
}
