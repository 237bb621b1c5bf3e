import { asOrdered } from '../catalogue/as-ordered.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { editRow } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertQuantity,
  assertString,
  assertUnique,
  findById,
  idText,
  isPlainObject,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { discountKind } from '../schemas/discount-kinds.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { dividedSince } from './changes-since.ts'
import { takeFromStations } from './hand-over.ts'
import { shareSent } from './kitchen-data.ts'
import { closeUnpaid, feeOfSplit } from './order-fee.ts'
import type { Ticket } from './rows.ts'
import { countNoGuests } from './seats.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertCoversParts, assertExpectedRevision, assertNotBilled, wasSaved } from './ticket-guards.ts'
import {
  ancestors,
  firstId,
  leaveTrace,
  lineAuthor,
  lineAuthors,
  pricedTicket,
  stampTicket,
  ticketLineKey,
  ticketStamp,
  ticketTotal,
} from './ticket-record.ts'
import { MAX_TICKET_NAME } from './ticket-save.ts'
import { leftBy } from './unsent-lines.ts'

const SPLIT_KEYS = [
  'id',
  'newId',
  'name',
  'expectedRevision',
  'expectedVersion',
  'lineIds',
  'lines',
  'changedFrom',
] as const

interface SplitLines {
  moved: BasketLine[]
  kept: BasketLine[]
  /** Lines may have been divided: both tickets must have a price then. */
  partial: boolean
}

/** Whether a discount is an amount, which can't stay on both halves of what is divided. A percentage can. */
export function fixedDiscount(state: State, discount: unknown): boolean {
  if (typeof discount === 'number') return discount > 0
  if (!isPlainObject(discount)) return false
  const { type, value } = findById(state.discounts, discount.id) ?? discount
  return discountKind(type)?.forEachPart === false && Number(value) > 0
}

function wholeLines(ticket: Ticket, value: unknown): SplitLines {
  const keys = assertUnique(assertArray(value, 'data.lineIds', { min: 1 }).map(idText), 'data.lineIds')
  const named = (line: BasketLine, index: number) => keys.includes(ticketLineKey(line, index))
  const moved = ticket.lines.filter(named)
  if (moved.length !== keys.length || moved.length === ticket.lines.length) {
    fail('INVALID_SPLIT', 'Select some, but not all, ticket lines')
  }
  return { moved, kept: ticket.lines.filter((line, index) => !named(line, index)), partial: false }
}

/** The quantity to move of each line named. */
function namedQuantities(ticket: Ticket, value: unknown): Map<string, number> {
  const known = new Set(ticket.lines.map(ticketLineKey))
  const wanted = new Map<string, number>()
  for (const [index, entry] of assertArray(value, 'data.lines', { min: 1 }).entries()) {
    const path = `data.lines[${index}]`
    const row = allowKeys(entry, ['lineId', 'quantity'], path)
    const key = idText(row.lineId)
    // Only an unknown id is checked: a line that was split before has a longer one than commands may choose.
    if (!known.has(key)) assertId(key, `${path}.lineId`)
    if (wanted.has(key)) fail('INVALID_SPLIT', `${path}.lineId is listed twice`)
    wanted.set(key, assertQuantity(row.quantity, `${path}.quantity`))
  }
  return wanted
}

function lineQuantities(state: State, ticket: Ticket, value: unknown, newId: string): SplitLines {
  const wanted = namedQuantities(ticket, value)
  const moved: BasketLine[] = []
  const kept: BasketLine[] = []
  for (const [index, line] of ticket.lines.entries()) {
    const key = ticketLineKey(line, index)
    const quantity = wanted.get(key)
    if (quantity === undefined) {
      kept.push(line)
      continue
    }
    wanted.delete(key)
    if (quantity > line.quantity) {
      fail('SPLIT_QUANTITY_INVALID', `Line ${key} holds ${line.quantity}, cannot move ${quantity}`)
    }
    if (quantity === line.quantity) {
      moved.push(line)
      continue
    }
    if (fixedDiscount(state, line.discount)) {
      fail('FIXED_DISCOUNT_SPLIT', `Line ${key} has a fixed discount: move the whole line or remove the discount first`)
    }
    const half: BasketLine = { ...clone(line), id: `${newId}:${key}`, quantity }
    const rest: BasketLine = { ...line, quantity: roundQuantity(line.quantity - quantity) }
    shareSent(rest, half)
    moved.push(half)
    kept.push(rest)
  }
  const [unknown] = wanted.keys()
  if (unknown !== undefined) fail('INVALID_SPLIT', `Unknown ticket line ${unknown}`)
  return { moved, kept, partial: true }
}

/** Divides the lines of a ticket: what moves is exactly what the ticket loses. */
export function splitLines(state: State, ticket: Ticket, data: PlainObject): SplitLines {
  return data.lineIds === undefined
    ? lineQuantities(state, ticket, data.lines, idText(data.newId))
    : wholeLines(ticket, data.lineIds)
}

interface TicketSplit {
  id: string
  newId: string
  name?: string
  expectedRevision?: number | null
  expectedVersion?: string | null
  /** Whole lines, or some of their quantities: one of the two. */
  lineIds?: string[]
  lines?: Array<{ lineId: string; quantity: number }>
  changedFrom?: unknown
}

/** `ticket.split`: moves some lines of an open ticket to a new one. */
export function splitTicket(state: State, command: Command<TicketSplit>): void {
  const data = allowKeys(command.data, SPLIT_KEYS, 'data')
  const id = assertId(data.id, 'data.id')
  const late = data.changedFrom === undefined ? null : dividedSince(state, data)
  const source = late?.source ?? findById(state.tickets, id)
  if (!source) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  assertNotBilled(state, source)
  if (!late) {
    assertNotClaimed(source, command)
    assertExpectedRevision(source, data.expectedRevision, data.expectedVersion)
  }
  const newId = assertId(data.newId, 'data.newId')
  if (findById(state.tickets, newId) || wasSaved(state, newId)) fail('TICKET_EXISTS', 'New ticket id already exists')
  if ((data.lineIds === undefined) === (data.lines === undefined)) {
    fail('INVALID_SPLIT', 'Name the lines to move: data.lineIds or data.lines')
  }
  if (fixedDiscount(state, source.discount)) {
    fail('FIXED_DISCOUNT_SPLIT', 'Remove the fixed ticket discount before splitting')
  }

  const { moved, kept, partial } = splitLines(state, source, late ? { newId, lines: late.lines } : data)
  // Others have taken off or paid the dishes that this till had left on the ticket: nothing stays.
  const isAll = late !== null && !kept.length
  if (!kept.length && !isAll) fail('INVALID_SPLIT', 'Leave something on the ticket')
  const payload = pricedTicket(source)
  if (!isAll) assertCoversParts(state, source, { ...payload, lines: kept }, command)
  if (partial && !isAll) {
    for (const lines of [kept, moved]) ticketTotal(asOrdered(state), { ...payload, lines }, command.at)
  }
  const name = data.name === undefined ? source.name : assertString(data.name, 'data.name', { max: MAX_TICKET_NAME })

  const known = leftBy(source, kept, newId)
  const { claim: _claim, externalRef: _ref, lineAuthors: _authors, settledPart, joined = [], ...shared } = known
  const ticket: Ticket = {
    ...clone(shared),
    id: newId,
    ...(name !== undefined && { name }),
    lines: clone(moved),
    cameFrom: ancestors([source]),
    ...(isAll && { joined: [source.id, ...joined], ...(settledPart && { settledPart }) }),
    ...feeOfSplit(state, source),
    createdAt: command.at,
    ...ticketStamp(null, command, [source]),
  }
  if (!isAll) countNoGuests(ticket)
  takeFromStations(state, source, newId, { gone: moved, kept })
  const left = editRow(state.tickets, source)
  const prefix = `${newId}:`
  const original = (key: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : key)
  const firstOf = (key: string) =>
    late?.names.get(original(key)) ?? `${key.startsWith(prefix) ? prefix : ''}${firstId(source, original(key))}`
  const firstIds = moved.map(({ id = '' }) => [id, firstOf(id)] as const)
  if (source.firstIds || firstIds.some(([id, first]) => id !== first)) ticket.firstIds = Object.fromEntries(firstIds)
  if (source.lineAuthors) {
    ticket.lineAuthors = lineAuthors(moved, (key) => lineAuthor(source, original(key)))
    left.lineAuthors = lineAuthors(kept, (key) => lineAuthor(source, key))
  }
  left.lines = kept
  stampTicket(left, command)
  state.tickets.push(ticket)
  // The command's own trace names the ticket that was split. This one tells of the new ticket, also once that is paid and gone.
  leaveTrace(state, command, `${command.type}:${newId}`, newId)
  if (isAll) closeUnpaid(state, left)
}
