/*
 * Adds dishes to an open ticket, or opens a ticket with them. New lines first get ids that are
 * unique on the ticket, then dishes that were settled before drop out, and the rest goes behind
 * the existing lines. The ticket is stored last, after its total and the reasons of the new lines
 * were checked.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertPlainObject,
  assertString,
  findById,
  idText,
  type PlainObject,
} from '../core/validate.ts'
import { assertSaleReasons } from '../sale/discounts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { defaultOrderType } from './order-type.ts'
import { withoutSettledDishes } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { assertNeverClosed } from './ticket-guards.ts'
import {
  lineAuthor,
  lineAuthors,
  pricedTicket,
  storeTicket,
  ticketLineKey,
  ticketStamp,
  ticketTotal,
} from './ticket-record.ts'
import { MAX_TICKET_NAME } from './ticket-save.ts'
import { unsentAfter } from './unsent-lines.ts'

const MAX_ADDED_LINES = 200
/** These must match the open ticket: adding lines changes nothing else. */
const SHARED_FIELDS = ['storeId', 'name', 'customerId', 'diningOption', 'note', 'ext', 'orderTypeId'] as const

/**
 * Missing, null and empty values compare as equal, and a missing store as the main one. For `ext`,
 * an empty object still differs from none.
 */
function comparable(field: (typeof SHARED_FIELDS)[number], value: unknown): string {
  if (field === 'ext') return JSON.stringify(value ?? null)
  return JSON.stringify(value || (field === 'storeId' ? MAIN_STORE : ''))
}

function assertSameTicket(ticket: Ticket, data: PlainObject): void {
  for (const field of SHARED_FIELDS) {
    // A field that is left out isn't compared, but an empty one is: the name "" conflicts with a
    // ticket named "Table 4".
    if (data[field] === undefined || comparable(field, data[field]) === comparable(field, ticket[field])) continue
    fail(
      'TICKET_ADD_CONFLICT',
      `Ticket "${ticket.id}" has another ${field} now: reload it and save it with its revision`,
    )
  }
}

/** Lines without an id get one from the command, so that two tills never use the same. */
function addedLines(entries: readonly unknown[], ticketId: string, lines: readonly BasketLine[], command: Command) {
  const taken = new Set(lines.map(ticketLineKey))
  return entries.map((entry, index) => {
    const path = `data.lines[${index}]`
    const line = assertPlainObject(entry, path)
    // The number is the place in the command, counting entries that have their own id: the second
    // entry of command `c7` becomes `c7:2`.
    const id = line.id == null ? `${command.id}:${index + 1}` : assertId(idText(line.id), `${path}.id`)
    if (taken.has(id)) {
      fail(
        'TICKET_ADD_CONFLICT',
        `Line ${id} is already on ticket "${ticketId}": change it with ticket.save and its revision`,
      )
    }
    // Also refuses an id that occurs twice in the same command.
    taken.add(id)
    return { ...line, id } as unknown as BasketLine
  })
}

function newTicket(id: string, data: PlainObject, command: Command): Ticket {
  const optional = ['diningOption', 'orderTypeId', 'note', 'ext'].filter((key) => data[key] != null)
  return {
    id,
    storeId: (data.storeId || MAIN_STORE) as string,
    name: assertString(data.name ?? '', 'data.name', { max: MAX_TICKET_NAME }),
    lines: [],
    customerId: (data.customerId ?? null) as string | null,
    ...Object.fromEntries(optional.map((key) => [key, data[key]])),
    ...(data.shiftId != null && { shiftId: assertId(data.shiftId, 'data.shiftId') }),
    createdAt: command.at,
    createdBy: command.actor,
  }
}

/**
 * `shiftId` counts only when the command opens the ticket; it isn't compared with that of an open
 * one.
 */
export interface AddedLines extends Partial<Pick<Ticket, (typeof SHARED_FIELDS)[number]>> {
  id: string
  lines: BasketLine[]
  shiftId?: string | null
}

/** `ticket.lines.add`: needs no revision, and works on tickets that a colleague has claimed. */
export function addTicketLines(state: State, command: Command<AddedLines>): void {
  const data = allowKeys(command.data, ['id', 'lines', 'shiftId', ...SHARED_FIELDS], 'data')
  const id = assertId(data.id, 'data.id')
  const entries = assertArray(data.lines, 'data.lines', { min: 1, max: MAX_ADDED_LINES })
  const open = findById(state.tickets, id)
  if (open) assertSameTicket(open, data)
  else assertNeverClosed(state, id)
  // Ids are given before settled dishes drop out, so the others keep theirs: if the first of three
  // goes, the rest are still `:2` and `:3`.
  const added = withoutSettledDishes(state, addedLines(entries, id, open?.lines ?? [], command))
  if (!added.length) fail('TICKET_CLOSED', `Ticket "${id}" paid or sent back all of this before`)
  const base = open ?? newTicket(id, { ...data, ...defaultOrderType(state, data, command.at) }, command)
  const lines = [...base.lines, ...added]
  // Prices old and new lines together before anything is stored; the amount itself isn't used.
  ticketTotal(state, { ...pricedTicket(base), lines }, command.at)
  assertSaleReasons({ lines: added })

  const authors = lineAuthors(lines, (key, index) => {
    // New lines come last, so the index tells them apart: with three old lines, those from index 3
    // on belong to this actor. Old lines without recorded authors go to whoever opened the ticket.
    if (index >= base.lines.length) return command.actor
    return base.lineAuthors ? lineAuthor(base, key) : base.createdBy
  })
  const stamp = ticketStamp(open ?? null, command)
  // Undefined for a new ticket, which then adds nothing to the stored row.
  const unsent = open && unsentAfter(state, open, lines)
  storeTicket(state, { ...base, lines, lineAuthors: authors, ...stamp, ...unsent })
}
