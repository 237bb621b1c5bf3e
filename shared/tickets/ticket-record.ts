import { stateForOrderAt } from '../catalogue/past-orders.ts'
import { longFingerprint } from '../core/digest.ts'
import { omit } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { hasOwn, idText, isPlainObject, type PlainObject, roundQuantity } from '../core/validate.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'

/**
 * A ticket's history: versions, first line ids, and the tickets that its dishes came from. Commands from older copies
 * find their dishes by these. Example: `shared/tickets/late-tills.md`.
 */

/** Fields that commands may set. */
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

/** Fields that only the engine sets. */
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

const UNPRICED_KEYS = [...TICKET_STATE_KEYS, 'name', 'createdAt', 'updatedAt'] as const

/** The fields that affect the price. */
export function pricedTicket(ticket: Ticket): Omit<Ticket, (typeof TICKET_STATE_KEYS)[number] | 'name'> {
  return omit(ticket, UNPRICED_KEYS)
}

/** Throws if a sale with this content would be refused. */
export function ticketTotal(state: State, payload: object, at: string): number {
  return computeBasket(stateForOrderAt(state, at), payload, { allowedKeys: ticketKeys, at }).total
}

type Marked = Pick<Ticket, 'revision' | 'version'>

/**
 * `revision` counts changes; `version` is a hash of them, which differs if two tills each made a third change.
 * `previousTickets` are those that the new version was made from.
 */
export function ticketStamp(
  ticket: Marked | null,
  command: Command,
  previousTickets: ReadonlyArray<Marked | null> = [ticket],
) {
  const previousVersions = previousTickets.map((row) => row?.version ?? `r${row?.revision ?? 0}`)
  return {
    revision: (ticket?.revision ?? 0) + 1,
    version: longFingerprint(JSON.stringify([command.id, ...previousVersions])),
    updatedBy: command.actor,
    updatedDeviceId: command.deviceId,
    updatedAt: command.at,
  }
}

/** The revision and version that a command expects to change. */
export const expectedMarks = ({ revision = 0, version }: Marked) => ({
  expectedRevision: revision,
  ...(version && { expectedVersion: version }),
})

/** True if the ticket is as the command expects. What the command or the ticket leaves out counts as equal. */
export function hasExpectedMarks(ticket: Marked, { expectedRevision, expectedVersion }: PlainObject): boolean {
  const { revision = 0, version = expectedVersion } = ticket
  return (expectedRevision ?? revision) === revision && (expectedVersion ?? version) === version
}

export function stampTicket(ticket: Ticket, command: Command, previousTickets?: readonly Ticket[]): void {
  Object.assign(ticket, ticketStamp(ticket, command, previousTickets))
}

/** The ids of these tickets and of all that their dishes came from. */
export const ancestors = (tickets: readonly Ticket[]): string[] => [
  ...new Set(tickets.flatMap(({ id, cameFrom = [] }) => [id, ...cameFrom])),
]

/** A line's id from before any merge, on a ticket or a copy. */
export function firstId({ firstIds }: { firstIds?: unknown }, key: string): string {
  const first = isPlainObject(firstIds) && hasOwn(firstIds, key) ? firstIds[key] : key
  return typeof first === 'string' ? first : key
}

export const keptFirstIds = (ticket: Ticket | undefined, lines: readonly BasketLine[]): Pick<Ticket, 'firstIds'> =>
  ticket?.firstIds
    ? { firstIds: Object.fromEntries(lines.flatMap(({ id }) => (id ? [[id, firstId(ticket, id)]] : []))) }
    : {}

/**
 * Returns the ticket's `takenOff` with the quantities that `lines` lacks. Dishes that only moved to another line don't
 * count.
 */
export function takenOffWith(ticket: Ticket | undefined, lines: readonly BasketLine[]): Pick<Ticket, 'takenOff'> {
  const countOf = (rows: readonly BasketLine[], dish: string) =>
    sum(rows, (row) => (dishKey(row) === dish ? row.quantity : 0))
  const { takenOff: before, lines: rows = [] } = ticket ?? {}
  const takenOff = { ...before }
  const lost = new Map(rows.map(dishKey).map((dish) => [dish, countOf(rows, dish) - countOf(lines, dish)]))
  for (const [index, line] of rows.entries()) {
    const missing = line.quantity - (lines.find(({ id }) => id === line.id)?.quantity ?? 0)
    const removed = Math.min(missing, lost.get(dishKey(line)) ?? 0)
    if (removed <= 0) continue
    lost.set(dishKey(line), (lost.get(dishKey(line)) ?? 0) - removed)
    const first = firstId(ticket ?? {}, ticketLineKey(line, index))
    takenOff[first] = roundQuantity((takenOff[first] ?? 0) + removed)
  }
  return Object.keys(takenOff).length ? { takenOff } : {}
}

/** True if the line is one of these, or if one was split from the other: `b5:c` is a part of `c`. */
export const isLineOrPart = (lineId: string, ids: readonly string[]): boolean =>
  ids.some((id) => id === lineId || lineId.endsWith(`:${id}`) || id.endsWith(`:${lineId}`))

/** Adds an audit row beside the command's own, to be found by `refId`. */
export function addAuditRow(state: State, command: Command, name: string, refId: string, data?: PlainObject): void {
  const { id, type } = command
  state.audit.push({ id: `${id}:${name}`, type, entity: null, ...traceOf(command), refId, ...(data && { data }) })
}

export function storeTicket(state: State, ticket: Ticket): void {
  const index = state.tickets.findIndex((row) => row.id === ticket.id)
  if (index < 0) state.tickets.push(ticket)
  else state.tickets[index] = ticket
}

/** The line's id, or its position on tickets from before lines had one. */
export function ticketLineKey(line: BasketLine, index: number): string {
  return idText(line.id) || String(index + 1)
}

/** Undefined if it wasn't recorded. */
export function lineAuthor(ticket: Ticket, key: string): string | null | undefined {
  return ticket.lineAuthors && hasOwn(ticket.lineAuthors, key) ? ticket.lineAuthors[key] : undefined
}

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
