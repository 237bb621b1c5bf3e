import { fail } from '../core/errors.ts'
import { allowKeys, assertArray, assertQuantity, idText, roundQuantity } from '../core/validate.ts'
import { ticketParts } from '../sale/held-parts.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketPart } from './rows.ts'
import { firstId, ticketLineKey } from './ticket-record.ts'

const MAX_SHARES = 200

/** Which lines a share of the bill pays for. It never changes an amount, but no line is paid for twice. */
export function partShares(state: State, ticket: Ticket, value: unknown): NonNullable<TicketPart['lineShares']> {
  const held = new Map(ticket.lines.map((line, index) => [ticketLineKey(line, index), line.quantity]))
  /** Tills that missed a merge know a line by its first name. */
  const nameNow = (id: string) =>
    held.has(id) ? id : ([...held.keys()].find((key) => firstId(ticket, key) === id) ?? id)
  const taken = new Map<string, number>()
  for (const { lineId, quantity } of ticketParts(state, ticket.id).flatMap((part) => part.lineShares ?? [])) {
    taken.set(lineId, (taken.get(lineId) ?? 0) + quantity)
  }
  const listed = new Set<string>()
  return assertArray(value, 'data.lineShares', { min: 1, max: MAX_SHARES }).map((entry, index) => {
    const path = `data.lineShares[${index}]`
    const row = allowKeys(entry, ['lineId', 'quantity'], path)
    const lineId = nameNow(idText(row.lineId))
    const available = held.get(lineId)
    if (available === undefined || listed.has(lineId)) {
      return fail('SPLIT_PART_INVALID', `${path}.lineId is not a line of this ticket, or is listed twice`)
    }
    listed.add(lineId)
    const quantity = assertQuantity(row.quantity, `${path}.quantity`)
    const total = roundQuantity((taken.get(lineId) ?? 0) + quantity)
    if (total > available) {
      fail('SPLIT_PART_INVALID', `${path}: the parts take ${total} of line ${lineId}, which holds ${available}`)
    }
    return { lineId, quantity }
  })
}
