import { shopAt } from '../catalogue/as-ordered.ts'
import { longFingerprint } from '../core/digest.ts'
import { sum } from '../core/money.ts'
import { hasOwn, idText, isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'

/**
 * What a ticket keeps of its past: versions, the first names of its lines, the tickets that they came from. By these, a till
 * that comes late finds its dishes. An example: `shared/tickets/late-tills.md`.
 */

/** What a command may set of a ticket. */
export const ticketKeys = [
  'id',
  'name',
  'lines',
  'customerId',
  'discount',
  'storeId',
  'note',
  'diningOption',
  'createdAt',
  'updatedAt',
  'shiftId',
  'ticketId',
  'redeemedPoints',
  'ext',
  'customerGroupId',
  'orderTypeId',
  'externalRef',
] as const
export type TicketData = Pick<Ticket, (typeof ticketKeys)[number]>

/** What the engine keeps on a ticket and never takes from a command. */
export const TICKET_STATE_KEYS = [
  'revision',
  'version',
  'updatedBy',
  'updatedDeviceId',
  'createdBy',
  'lineAuthors',
  'claim',
  'settledPart',
  'settledJoined',
  'cameFrom',
  'joined',
  'firstIds',
  'takenOff',
  'feeWith',
  'unsent',
] as const

const UNPRICED_KEYS: readonly string[] = [...TICKET_STATE_KEYS, 'name', 'createdAt', 'updatedAt']

/** The ticket as the sale engine prices it. */
export function pricedTicket(ticket: Ticket): Omit<Ticket, (typeof TICKET_STATE_KEYS)[number] | 'name'> {
  return Object.fromEntries(Object.entries(ticket).filter(([key]) => !UNPRICED_KEYS.includes(key))) as unknown as Ticket
}

/** What a ticket costs with this content. Any rule of a sale may refuse it. */
export function ticketTotal(state: State, payload: object, at: string): number {
  return computeBasket(shopAt(state, at), payload, { allowedKeys: ticketKeys, at }).total
}

type Marked = Pick<Ticket, 'revision' | 'version'>

/**
 * The marks of a change. `revision` counts the changes, and `version` is a fingerprint of all of them: two tills that each made a
 * third change have the same revision, and different versions.
 */
export function ticketStamp(ticket: Marked | null, command: Command, from: ReadonlyArray<Marked | null> = [ticket]) {
  const past = from.map((row) => row?.version ?? `r${row?.revision ?? 0}`)
  return {
    revision: (ticket?.revision ?? 0) + 1,
    version: longFingerprint(JSON.stringify([command.id, ...past])),
    updatedBy: command.actor,
    updatedDeviceId: command.deviceId,
    updatedAt: command.at,
  }
}

/** The marks that a command names of the ticket that it changes. */
export const builtOn = ({ revision = 0, version }: Marked) => ({
  expectedRevision: revision,
  ...(version && { expectedVersion: version }),
})

/** Whether a command with these marks changes the ticket of now, and no older one. */
export function isBuiltOn(ticket: Marked, { expectedRevision, expectedVersion }: PlainObject): boolean {
  const { revision = 0, version = expectedVersion } = ticket
  return (expectedRevision ?? revision) === revision && (expectedVersion ?? version) === version
}

export function stampTicket(ticket: Ticket, command: Command, from?: readonly Ticket[]): void {
  Object.assign(ticket, ticketStamp(ticket, command, from))
}

/** These tickets, and all from which a split or a merge brought them dishes. */
export const ancestors = (tickets: readonly Ticket[]): string[] => [
  ...new Set(tickets.flatMap(({ id, cameFrom = [] }) => [id, ...cameFrom])),
]

/** What a line was called before a merge renamed it, on a ticket or on the copy that a till tells. */
export function firstId({ firstIds }: { firstIds?: unknown }, key: string): string {
  const first = isPlainObject(firstIds) && hasOwn(firstIds, key) ? firstIds[key] : key
  return typeof first === 'string' ? first : key
}

/** The first names of the lines that stay. */
export const keptFirstIds = (ticket: Ticket | undefined, lines: readonly BasketLine[]): Pick<Ticket, 'firstIds'> =>
  ticket?.firstIds
    ? { firstIds: Object.fromEntries(lines.flatMap(({ id }) => (id ? [[id, firstId(ticket, id)]] : []))) }
    : {}

/** Adds to `takenOff` what a ticket loses with these lines. A dish that only went to another line, say with a note, stays. */
export function takenOffWith(ticket: Ticket | undefined, lines: readonly BasketLine[]): Pick<Ticket, 'takenOff'> {
  const countOf = (rows: readonly BasketLine[], dish: string) =>
    sum(rows, (row) => (dishKey(row) === dish ? row.quantity : 0))
  const { takenOff: before, lines: rows = [] } = ticket ?? {}
  const takenOff = { ...before }
  const lost = new Map(rows.map(dishKey).map((dish) => [dish, countOf(rows, dish) - countOf(lines, dish)]))
  for (const [index, line] of rows.entries()) {
    const gone = line.quantity - (lines.find(({ id }) => id === line.id)?.quantity ?? 0)
    const off = Math.min(gone, lost.get(dishKey(line)) ?? 0)
    if (off <= 0) continue
    lost.set(dishKey(line), (lost.get(dishKey(line)) ?? 0) - off)
    const name = firstId(ticket ?? {}, ticketLineKey(line, index))
    takenOff[name] = roundQuantity((takenOff[name] ?? 0) + off)
  }
  return Object.keys(takenOff).length ? { takenOff } : {}
}

/** Whether a line may be one of these, or a part of it, by first names: the part of `c` on the bill `b5` is `b5:c`. */
export const mayBeOf = (lineId: string, ids: readonly string[]): boolean =>
  ids.some((id) => id === lineId || lineId.endsWith(`:${id}`) || id.endsWith(`:${lineId}`))

/** Writes down one thing more that a command did, to be found by `refId`. */
export function leaveTrace(state: State, command: Command, name: string, refId: string, data?: PlainObject): void {
  const { id, type } = command
  state.audit.push({ id: `${id}:${name}`, type, entity: null, ...traceOf(command), refId, ...(data && { data }) })
}

/** Replaces a ticket at its place among the open ones, or adds it at their end. */
export function storeTicket(state: State, ticket: Ticket): void {
  const index = state.tickets.findIndex((row) => row.id === ticket.id)
  if (index < 0) state.tickets.push(ticket)
  else state.tickets[index] = ticket
}

/** What a line is named by: its id, or its position on tickets stored before lines had one. */
export function ticketLineKey(line: BasketLine, index: number): string {
  return idText(line.id) || String(index + 1)
}

/** Who brought a line; nothing when that was never recorded. Line ids are free text, hence the own key. */
export function lineAuthor(ticket: Ticket, key: string): string | null | undefined {
  return ticket.lineAuthors && hasOwn(ticket.lineAuthors, key) ? ticket.lineAuthors[key] : undefined
}

/** The authors of a ticket's lines, each found by the line's key. */
export function lineAuthors(
  lines: readonly BasketLine[],
  authorOf: (key: string, index: number) => string | null | undefined,
): Record<string, string | null> {
  return Object.fromEntries(
    lines.map((line, index) => {
      const key = ticketLineKey(line, index)
      return [key, authorOf(key, index) ?? null]
    }),
  )
}
