import { ticketsWithDishesOf } from '../../catalogue/past-orders.ts'
import { assertArray, assertPlainObject, findById, idText, type PlainObject } from '../../core/validate.ts'
import type { BasketLine } from '../../sale/rows.ts'
import type { ClientCommand } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { assertLines } from '../../tickets/changes-since.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { type CommandData, lineById, linesOf, withData } from '../../tickets/table-work.ts'
import { firstId, isLineOrPart } from '../../tickets/ticket-record.ts'
import { lineHeld, lineIdOf } from './line-data.ts'

/**
 * Handles dishes that a till sent while offline. When the shop receives the command, the table may have other dishes.
 */

/**
 * The till's copy of a ticket, as a send carries it in `changedFrom`. Held lines are left out unless they are released.
 */
export function sentCopy(ticket: Ticket, release: unknown) {
  const isReleased = (id: string) => release === 'held' || (Array.isArray(release) && release.includes(id))
  const lines = ticket.lines.flatMap((line, index) => {
    const id = lineIdOf(line, index)
    return lineHeld(line) && !isReleased(id) ? [] : { id, quantity: line.quantity }
  })
  const { firstIds, joined = [] } = ticket
  return { lines, ...(firstIds && { firstIds }), ...(joined.length > 0 && { joined }) }
}

/**
 * Open tickets that may have the sent dishes. They include tables that the till had merged, since the shop may have
 * refused the merge.
 */
function candidateBills(state: State, { ticketId, changedFrom }: PlainObject): Ticket[] {
  const { joined } = assertPlainObject(changedFrom, 'data.changedFrom')
  const ticketIds = [ticketId, ...(Array.isArray(joined) ? joined : [])]
  return [...new Set(ticketIds.flatMap((id) => ticketsWithDishesOf(state, id)))]
}

interface SentLines {
  ticketId: string
  /** Sent by the till, but held by others since. */
  release: string[]
  /** Held by the till. */
  hold: string[]
  /** Missing from the till's copy, and so not part of this send. */
  unknown: string[]
}

/**
 * Finds the bills that now have the dishes that a till sent from its copy of a ticket, with the current ids of their
 * lines.
 */
export function findSentLines(state: State, data: PlainObject): SentLines[] {
  const { ticketId, changedFrom, hold } = data
  const copy = assertPlainObject(changedFrom, 'data.changedFrom')
  const heldNames = assertArray(hold ?? [], 'data.hold').map((id) => firstId(copy, idText(id)))
  const sentLines = assertLines<{ id?: unknown; quantity: number }>(copy.lines, 'data.changedFrom.lines').map(
    ({ id, quantity }) => ({ name: firstId(copy, idText(id)), quantity }),
  )
  const namedLines = (ticket: Ticket | undefined) =>
    (ticket?.lines ?? []).map((line, index) => {
      const id = lineIdOf(line, index)
      return { id, name: firstId(ticket ?? {}, id), quantity: line.quantity, isWaiting: lineHeld(line) }
    })
  const ownTicket = findById(state.tickets, ticketId)
  const ownQuantities = new Map(namedLines(ownTicket).map(({ name, quantity }) => [name, quantity]))
  const movedLines = sentLines.filter(({ name, quantity }) => quantity > (ownQuantities.get(name) ?? 0))
  const bills = candidateBills(state, data)
  const names = bills.flatMap((ticket) => namedLines(ticket).map(({ name }) => name))
  // The ticket is gone, and a dish is on no bill: its order may still be on its way to the next one of this table.
  if (!ownTicket && sentLines.some((line) => !names.some((name) => isLineOrPart(name, [line.name])))) return []
  return bills.flatMap((ticket): SentLines[] => {
    const sentNames = (ticket === ownTicket ? sentLines : movedLines).map(({ name }) => name)
    const row: SentLines = { ticketId: ticket.id, release: [], hold: [], unknown: [] }
    let hasSentLines = ticket === ownTicket
    for (const { id, name, isWaiting } of namedLines(ticket)) {
      const wasSent = isLineOrPart(name, sentNames)
      hasSentLines ||= wasSent
      if (wasSent && isLineOrPart(name, heldNames)) row.hold.push(id)
      else if (wasSent && isWaiting) row.release.push(id)
      else if (!wasSent && !isWaiting) row.unknown.push(id)
    }
    return hasSentLines ? [row] : []
  })
}

/** Lines of the sent copy that are still on an open bill. */
export function openSentLines(state: State, data: CommandData): BasketLine[] {
  const copy = data.changedFrom as CommandData
  const openNames = candidateBills(state, data).flatMap((bill) => bill.lines.map(({ id = '' }) => firstId(bill, id)))
  return linesOf(copy).filter(({ id = '' }) => openNames.some((name) => isLineOrPart(name, [firstId(copy, id)])))
}

/**
 * Adapts a refused send to the current tickets, so that it can be sent again. The shop finds the dishes on any bill, so
 * only those that were paid or removed are dropped. Older tills send no copy: the command then gets the id of the
 * ticket that has the dishes now, and `hold` keeps only lines that are on it.
 */
export function adaptSend(state: State, command: ClientCommand): ClientCommand {
  const { ticketId, hold, changedFrom, ...data } = command.data
  const [openTicket] = ticketsWithDishesOf(state, ticketId)
  if (!openTicket) return command
  if (changedFrom)
    return withData(command, { changedFrom: { ...changedFrom, lines: openSentLines(state, command.data) } })
  const heldIds = Array.isArray(hold) ? hold.filter((id) => lineById(openTicket.lines, id)) : []
  return { ...command, data: { ...data, ticketId: openTicket.id, ...(heldIds.length && { hold: heldIds }) } }
}
