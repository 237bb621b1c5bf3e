import { ticketsWith } from '../../catalogue/as-ordered.ts'
import { assertArray, assertPlainObject, findById, idText, type PlainObject } from '../../core/validate.ts'
import type { BasketLine } from '../../sale/rows.ts'
import type { ClientCommand } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { assertLines } from '../../tickets/changes-since.ts'
import type { Ticket } from '../../tickets/rows.ts'
import { type CommandData, lineById, linesOf, withData } from '../../tickets/table-work.ts'
import { firstId, isLineOrPart } from '../../tickets/ticket-record.ts'
import { lineHeld, lineIdOf } from './line-data.ts'

/** What a till without its network told the stations: by the time the shop hears of it, the table holds other dishes. */

/** What a till tells of the copy that it sends: what waits stays out, unless this releases it. */
export function sentCopy(ticket: Ticket, release: unknown) {
  const isSent = (id: string) => release === 'held' || (Array.isArray(release) && release.includes(id))
  const lines = ticket.lines.flatMap((line, index) => {
    const id = lineIdOf(line, index)
    return lineHeld(line) && !isSent(id) ? [] : { id, quantity: line.quantity }
  })
  const { firstIds, joined = [] } = ticket
  return { lines, ...(firstIds && { firstIds }), ...(joined.length > 0 && { joined }) }
}

/** The open tickets that may hold what was sent: the shop may have refused to join its tables. */
function billsOf(state: State, { ticketId, changedFrom }: PlainObject): Ticket[] {
  const { joined } = assertPlainObject(changedFrom, 'data.changedFrom')
  const tables = [ticketId, ...(Array.isArray(joined) ? joined : [])]
  return [...new Set(tables.flatMap((id) => ticketsWith(state, id)))]
}

interface SentLines {
  ticketId: string
  /** What others let wait meanwhile, though it went out. */
  release: string[]
  /** What the till let wait. */
  hold: string[]
  /** What it knew nothing of: no paper asks for that. */
  unknown: string[]
}

/** The bills that hold the dishes that a till sent from its copy of a ticket, with their lines by the names of now. */
export function sentSince(state: State, data: PlainObject): SentLines[] {
  const { ticketId, changedFrom, hold } = data
  const copy = assertPlainObject(changedFrom, 'data.changedFrom')
  const waiting = assertArray(hold ?? [], 'data.hold').map((id) => firstId(copy, idText(id)))
  const sent = assertLines<{ id?: unknown; quantity: number }>(copy.lines, 'data.changedFrom.lines').map(
    ({ id, quantity }) => ({ name: firstId(copy, idText(id)), quantity }),
  )
  const linesOf = (ticket: Ticket | undefined) =>
    (ticket?.lines ?? []).map((line, index) => {
      const id = lineIdOf(line, index)
      return { id, name: firstId(ticket ?? {}, id), quantity: line.quantity, isWaiting: lineHeld(line) }
    })
  const own = findById(state.tickets, ticketId)
  const here = new Map(linesOf(own).map(({ name, quantity }) => [name, quantity]))
  const gone = sent.filter(({ name, quantity }) => quantity > (here.get(name) ?? 0))
  const bills = billsOf(state, data)
  const names = bills.flatMap((ticket) => linesOf(ticket).map(({ name }) => name))
  // The order of some may still be on its way to the next bill of this table.
  if (!own && sent.some((line) => !names.some((name) => isLineOrPart(name, [line.name])))) return []
  return bills.flatMap((ticket): SentLines[] => {
    const known = (ticket === own ? sent : gone).map(({ name }) => name)
    const row: SentLines = { ticketId: ticket.id, release: [], hold: [], unknown: [] }
    let isSent = ticket === own
    for (const { id, name, isWaiting } of linesOf(ticket)) {
      const isKnown = isLineOrPart(name, known)
      isSent ||= isKnown
      if (isKnown && isLineOrPart(name, waiting)) row.hold.push(id)
      else if (isKnown && isWaiting) row.release.push(id)
      else if (!isKnown && !isWaiting) row.unknown.push(id)
    }
    return isSent ? [row] : []
  })
}

/** What a till told the stations of, as far as it stands on some bill. */
export function sentAndOpen(state: State, data: CommandData): BasketLine[] {
  const copy = data.changedFrom as CommandData
  const open = billsOf(state, data).flatMap((bill) => bill.lines.map(({ id = '' }) => firstId(bill, id)))
  return linesOf(copy).filter(({ id = '' }) => open.some((name) => isLineOrPart(name, [firstId(copy, id)])))
}

/**
 * The shop finds the dishes on whatever bill they are now, but for those that were paid or taken off. An older till told
 * none: stations hear of the ticket on which these would be, and of none that waits and left it.
 */
export function sendAsItFits(state: State, command: ClientCommand): ClientCommand {
  const { ticketId, hold, changedFrom, ...data } = command.data
  const [open] = ticketsWith(state, ticketId)
  if (!open) return command
  if (changedFrom)
    return withData(command, { changedFrom: { ...changedFrom, lines: sentAndOpen(state, command.data) } })
  const waiting = Array.isArray(hold) ? hold.filter((id) => lineById(open.lines, id)) : []
  return { ...command, data: { ...data, ticketId: open.id, ...(waiting.length && { hold: waiting }) } }
}
