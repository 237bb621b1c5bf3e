/*
 * Moves whole lines, or parts of their quantities, from an open ticket to a new one. `splitTicket`
 * finds the source, checks that it may be split and lets `splitLines` sort its lines into moved
 * and kept. Its checks come before it starts to edit the tickets. The new ticket is then built
 * from the source's remaining fields, and the original is cut down to the kept lines. A divided
 * line gets the new ticket's id as a prefix, which later steps strip to look up its author and
 * first id on the source.
 */
import { stateForPastOrder } from '../catalogue/past-orders.ts'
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
import { findSplitDishes } from './changes-since.ts'
import { moveSentDishes } from './hand-over.ts'
import { splitSentCounter } from './kitchen-data.ts'
import { closeUnpaid, splitFeeFields } from './order-fee.ts'
import type { Ticket } from './rows.ts'
import { clearCovers } from './seats.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertCoversParts, assertExpectedRevision, assertNotBilled, wasSaved } from './ticket-guards.ts'
import {
  addAuditRow,
  ancestors,
  firstId,
  lineAuthor,
  lineAuthors,
  pricedTicket,
  stampTicket,
  ticketLineKey,
  ticketStamp,
  ticketTotal,
} from './ticket-record.ts'
import { MAX_TICKET_NAME } from './ticket-save.ts'
import { splitUnsent } from './unsent-lines.ts'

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
  /** Lines may have been divided, so both tickets must be priced again. */
  partial: boolean
}

/** A fixed amount can't be divided between two tickets; a percentage can. */
export function isFixedDiscount(state: State, discount: unknown): boolean {
  // A bare number is an amount off. Zero takes nothing off, so it doesn't block a split.
  if (typeof discount === 'number') return discount > 0
  if (!isPlainObject(discount)) return false
  // The shop's row with this id wins over what the ticket holds; without one, the ticket's own
  // type and value count.
  const { type, value } = findById(state.discounts, discount.id) ?? discount
  return discountKind(type)?.appliesToParts === false && Number(value) > 0
}

function splitWholeLines(ticket: Ticket, value: unknown): SplitLines {
  const keys = assertUnique(assertArray(value, 'data.lineIds', { min: 1 }).map(idText), 'data.lineIds')
  const isMoved = (line: BasketLine, index: number) => keys.includes(ticketLineKey(line, index))
  const moved = ticket.lines.filter(isMoved)
  // Fewer matches than keys means an unknown id: T:line1 and T:line9 find 1 line for 2 keys.
  if (moved.length !== keys.length || moved.length === ticket.lines.length) {
    fail('INVALID_SPLIT', 'Select some, but not all, ticket lines')
  }
  // Filters the full list again, because a key is computed with the line's position on the ticket.
  return { moved, kept: ticket.lines.filter((line, index) => !isMoved(line, index)), partial: false }
}

function parseMovedQuantities(ticket: Ticket, value: unknown): Map<string, number> {
  const lineKeys = new Set(ticket.lines.map(ticketLineKey))
  const wanted = new Map<string, number>()
  for (const [index, entry] of assertArray(value, 'data.lines', { min: 1 }).entries()) {
    const path = `data.lines[${index}]`
    const row = allowKeys(entry, ['lineId', 'quantity'], path)
    const key = idText(row.lineId)
    // Known ids may be longer than new ones may be, after earlier splits.
    if (!lineKeys.has(key)) assertId(key, `${path}.lineId`)
    // A second entry would replace the first in the map, and the first quantity would be lost.
    if (wanted.has(key)) fail('INVALID_SPLIT', `${path}.lineId is listed twice`)
    wanted.set(key, assertQuantity(row.quantity, `${path}.quantity`))
  }
  return wanted
}

function splitQuantities(state: State, ticket: Ticket, value: unknown, newId: string): SplitLines {
  const wanted = parseMovedQuantities(ticket, value)
  const moved: BasketLine[] = []
  const kept: BasketLine[] = []
  for (const [index, line] of ticket.lines.entries()) {
    const key = ticketLineKey(line, index)
    const quantity = wanted.get(key)
    if (quantity === undefined) {
      kept.push(line)
      continue
    }
    // Whatever is still in `wanted` after the loop matched no line of the ticket.
    wanted.delete(key)
    if (quantity > line.quantity) {
      fail('SPLIT_QUANTITY_INVALID', `Line ${key} holds ${line.quantity}, cannot move ${quantity}`)
    }
    // Must come before the discount check: a line that moves whole takes its fixed discount along,
    // and keeps its id.
    if (quantity === line.quantity) {
      moved.push(line)
      continue
    }
    if (isFixedDiscount(state, line.discount)) {
      fail('FIXED_DISCOUNT_SPLIT', `Line ${key} has a fixed discount: move the whole line or remove the discount first`)
    }
    // Cloned so that the two parts share no nested objects, such as the discount. If 1 of the 4 on
    // T:line1 goes to N, this part becomes N:T:line1 and T:line1 keeps 3.
    const movedLine: BasketLine = { ...clone(line), id: `${newId}:${key}`, quantity }
    // Fractions don't subtract exactly in floating point: 0.3 − 0.1 gives 0.19999999999999998.
    const keptLine: BasketLine = { ...line, quantity: roundQuantity(line.quantity - quantity) }
    splitSentCounter(keptLine, movedLine)
    moved.push(movedLine)
    kept.push(keptLine)
  }
  const [unknown] = wanted.keys()
  if (unknown !== undefined) fail('INVALID_SPLIT', `Unknown ticket line ${unknown}`)
  return { moved, kept, partial: true }
}

export function splitLines(state: State, ticket: Ticket, data: PlainObject): SplitLines {
  return data.lineIds === undefined
    ? splitQuantities(state, ticket, data.lines, idText(data.newId))
    : splitWholeLines(ticket, data.lineIds)
}

interface TicketSplit {
  id: string
  newId: string
  name?: string
  expectedRevision?: number | null
  expectedVersion?: string | null
  /** Either `lineIds` (whole lines) or `lines` (quantities). */
  lineIds?: string[]
  lines?: Array<{ lineId: string; quantity: number }>
  changedFrom?: unknown
}

/** `ticket.split`: moves lines of an open ticket to a new one. */
export function splitTicket(state: State, command: Command<TicketSplit>): void {
  const data = allowKeys(command.data, SPLIT_KEYS, 'data')
  const id = assertId(data.id, 'data.id')
  const rebased = data.changedFrom === undefined ? null : findSplitDishes(state, data)
  // For a split with `changedFrom`, the source found for its dishes takes precedence over the
  // ticket named by `id`.
  const source = rebased?.source ?? findById(state.tickets, id)
  if (!source) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  assertNotBilled(state, source)
  // A split with `changedFrom` may come from an outdated ticket, so neither claim nor revision is
  // compared. A bill still stops it.
  if (!rebased) {
    assertNotClaimed(source, command)
    assertExpectedRevision(source, data.expectedRevision, data.expectedVersion)
  }
  const newId = assertId(data.newId, 'data.newId')
  if (findById(state.tickets, newId) || wasSaved(state, newId)) fail('TICKET_EXISTS', 'New ticket id already exists')
  // The two sides are equal if both or neither are given, so exactly one passes.
  if ((data.lineIds === undefined) === (data.lines === undefined)) {
    fail('INVALID_SPLIT', 'Name the lines to move: data.lineIds or data.lines')
  }
  if (isFixedDiscount(state, source.discount)) {
    fail('FIXED_DISCOUNT_SPLIT', 'Remove the fixed ticket discount before splitting')
  }

  // A rebased split goes by quantities, even if the till had named whole lines.
  const { moved, kept, partial } = splitLines(state, source, rebased ? { newId, lines: rebased.lines } : data)
  // The lines that this till left on the ticket have been removed or paid since.
  const movesAll = rebased !== null && !kept.length
  // Quantities can add up to the whole ticket, such as 4 of 4 coffees and the 1 tea, which
  // `splitQuantities` lets through.
  if (!kept.length && !movesAll) fail('INVALID_SPLIT', 'Leave something on the ticket')
  const payload = pricedTicket(source)
  if (!movesAll) assertCoversParts(state, source, { ...payload, lines: kept }, command)
  if (partial && !movesAll) {
    // The totals aren't used. Pricing both parts here brings up a refusal before the tickets are
    // edited.
    for (const lines of [kept, moved]) ticketTotal(stateForPastOrder(state), { ...payload, lines }, command.at)
  }
  const name = data.name === undefined ? source.name : assertString(data.name, 'data.name', { max: MAX_TICKET_NAME })

  const sourceWithUnsent = splitUnsent(source, kept, newId)
  // The fields named here are held back from the copy. `joined` and `settledPart` are passed on
  // below if everything moves.
  const {
    claim: _claim,
    externalRef: _ref,
    lineAuthors: _authors,
    settledPart,
    joined = [],
    ...shared
  } = sourceWithUnsent
  // The order matters: later entries replace what was copied from the source, such as its id and
  // lines.
  const ticket: Ticket = {
    ...clone(shared),
    id: newId,
    ...(name !== undefined && { name }),
    lines: clone(moved),
    cameFrom: ancestors([source]),
    ...(movesAll && { joined: [source.id, ...joined], ...(settledPart && { settledPart }) }),
    ...splitFeeFields(state, source),
    createdAt: command.at,
    ...ticketStamp(null, command, [source]),
  }
  if (!movesAll) clearCovers(ticket)
  moveSentDishes(state, source, newId, { gone: moved, kept })
  const remaining = editRow(state.tickets, source)
  const prefix = `${newId}:`
  // N:T:line1 gives T:line1. A line that moved whole has no such prefix and stays as it is.
  const sourceKey = (key: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : key)
  // Without a name from the rebase, the source's first id is used. A divided part gets its prefix
  // back, so that it stays distinct from the part left behind.
  const firstIdOf = (key: string) =>
    rebased?.names.get(sourceKey(key)) ?? `${key.startsWith(prefix) ? prefix : ''}${firstId(source, sourceKey(key))}`
  const firstIds = moved.map(({ id = '' }) => [id, firstIdOf(id)] as const)
  // A map copied from the source may also name kept lines, so it is replaced. Without one, a map
  // is stored if some id differs from its first.
  if (source.firstIds || firstIds.some(([id, first]) => id !== first)) ticket.firstIds = Object.fromEntries(firstIds)
  if (source.lineAuthors) {
    ticket.lineAuthors = lineAuthors(moved, (key) => lineAuthor(source, sourceKey(key)))
    // Built from the kept lines, so the authors of lines that moved whole drop out.
    remaining.lineAuthors = lineAuthors(kept, (key) => lineAuthor(source, key))
  }
  remaining.lines = kept
  stampTicket(remaining, command)
  state.tickets.push(ticket)
  // The command's own audit row names the original ticket. This one makes the new ticket findable after it is closed.
  addAuditRow(state, command, `${command.type}:${newId}`, newId)
  if (movesAll) closeUnpaid(state, remaining)
}
