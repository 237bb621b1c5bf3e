/*
 * Applies a save sent by a till, either opening a ticket or putting a new row in the place of the
 * stored one. A save of an open ticket must pass the claim and revision checks, unless it carries
 * the copy that it was made from: then it is rebased on the stored ticket. The resulting content
 * is priced and compared with the old row, whose removed dishes are voided and struck while that
 * row is still stored. The new row comes last, because its revision, authors and removed
 * quantities are derived from the old ticket and the new lines together.
 */
import { fail } from '../core/errors.ts'
import { omitEmpty, pick } from '../core/json.ts'
import { allowKeys, assertId, assertString, findById, idText, type PlainObject } from '../core/validate.ts'
import { ticketPaid } from '../receipts/held-parts.ts'
import { assertSaleReasons } from '../sale/discounts.ts'
import type { BasketLine, ReasonSpec } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { rebaseSave } from './changes-since.ts'
import { withKitchenData } from './kitchen-data.ts'
import { closeUnpaid, passFeeOn } from './order-fee.ts'
import { defaultOrderType } from './order-type.ts'
import { recordRemovedDishes } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { strikeCancelledDishes } from './station-cancels.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertCoversParts, assertNeverClosed, assertNoParts, assertTicketRevision } from './ticket-guards.ts'
import {
  keptFirstIds,
  lineAuthor,
  lineAuthors,
  storeTicket,
  type TicketData,
  takenOffWith,
  ticketKeys,
  ticketStamp,
  ticketTotal,
} from './ticket-record.ts'
import { slipsOf } from './ticket-slips.ts'
import { unsentAfter } from './unsent-lines.ts'
import { ticketLineVoid } from './voids.ts'

export const MAX_TICKET_NAME = 120

/** Older tills don't send these fields: they are unchanged. */
function keptFields(ticket: Ticket, data: PlainObject): PlainObject {
  // Only `undefined` counts as left out. An explicit null stays as sent, so `ext: null` clears the
  // plugin data.
  return {
    ...(data.ext === undefined && ticket.ext !== undefined && { ext: ticket.ext }),
    ...(data.orderTypeId === undefined && ticket.orderTypeId !== undefined && { orderTypeId: ticket.orderTypeId }),
  }
}

/** A ticket that was saved offline, before another till sent it to the kitchen, keeps the kitchen data of that send. */
function keepKitchenData<Data>(state: State, ticket: Ticket, data: Data & Pick<Ticket, 'lines'>, { at }: Command) {
  // One slip later than the command is enough. A slip with exactly the command's time doesn't
  // count.
  const isOlder = slipsOf(state, ticket.id).some((slip) => slip.createdAt > at)
  return isOlder ? withKitchenData(ticket, data) : data
}

/** Numbers new lines by their position, or with the next free number. */
function withLineIds(ticketId: string, lines: readonly BasketLine[]): BasketLine[] {
  // Holds the ids of all lines before any is numbered, so a new line can't take the id of one that
  // comes after it.
  const taken = new Set(lines.map((line) => line.id))
  return lines.map((line, index) => {
    if (line.id) return line
    // The search starts at the line's own position. Example for `t1`: after a first line
    // `t1:line2`, a new second line finds 2 taken and gets `t1:line3`, and a new third line then
    // gets `t1:line4`.
    let position = index + 1
    while (taken.has(`${ticketId}:line${position}`)) position += 1
    const id = `${ticketId}:line${position}`
    taken.add(id)
    return { ...line, id }
  })
}

function assertSavable(state: State, id: string, ticket: Ticket | undefined, marks: PlainObject, command: Command) {
  if (ticket) {
    assertNotClaimed(ticket, command)
    assertTicketRevision(ticket, marks, command)
    return
  }
  assertNeverClosed(state, id)
  const { expectedRevision: expected } = marks
  // An unknown id may come with revision 0, which stands for a ticket that was never changed. A
  // higher one shows that the till has seen the ticket stored.
  if (expected !== undefined && expected !== null && expected !== 0) {
    fail('TICKET_CLOSED', `Ticket "${id}" is no longer open (this save was built on revision ${idText(expected)})`)
  }
}

interface TicketSaving extends Omit<TicketData, 'id' | 'lines'> {
  id?: string
  lines: BasketLine[]
  voidReason?: ReasonSpec | null
  expectedRevision?: number | null
  expectedVersion?: string | null
  /** The copy that this save was made from. */
  changedFrom?: unknown
}

/**
 * `ticket.save`: opens or replaces a ticket. With `changedFrom`, only the differences from that copy are applied: no
 * revision is needed, and a colleague may have claimed the ticket.
 */
export function saveTicket(state: State, command: Command<TicketSaving>): void {
  const { voidReason, expectedRevision, expectedVersion, ...sent } = allowKeys(
    command.data,
    [...ticketKeys, 'voidReason', 'expectedRevision', 'expectedVersion', 'changedFrom'],
    'data',
  )
  const id = assertId(sent.id || command.id, 'data.id')
  const ticket = findById(state.tickets, id)
  // Rights are checked by `data.id`: without it, a save may only open a ticket.
  if (ticket && !sent.id) fail('TICKET_EXISTS', 'New ticket id already exists')
  // Needs a stored ticket: if none is found, `changedFrom` doesn't spare the save the checks for
  // closed tickets.
  const isRebased = ticket && sent.changedFrom !== undefined
  if (!isRebased) assertSavable(state, id, ticket, { expectedRevision, expectedVersion }, command)
  const data = rebaseSave(state, ticket, sent)
  if (isRebased) recordRemovedDishes(state, command)
  // Another till removed some of the dishes, and this one the others: nothing is left.
  if (isRebased && !(data.lines as BasketLine[]).length) {
    // The ticket is closed here instead of being stored without lines. The empty list makes all
    // its dishes count as removed.
    assertNoParts(state, ticket)
    ticketLineVoid(state, command, ticket, [], voidReason)
    closeUnpaid(state, ticket)
    return
  }

  // Null and a missing type are equal here, so sending null for a ticket without a type changes
  // nothing.
  if (ticket && data.orderTypeId !== undefined && (data.orderTypeId ?? null) !== (ticket.orderTypeId ?? null)) {
    if (ticketPaid(state, id) > 0) fail('ORDER_TYPE_PAID', `Ticket "${id}" holds money paid as another order type`)
  }
  const kept = ticket ? keptFields(ticket, data) : defaultOrderType(state, data, command.at)
  const content = { ...data, ...kept, id, storeId: (data.storeId ?? MAIN_STORE) as string }
  // Called for its refusals; the total is not used. The cast below relies on it.
  ticketTotal(state, content, command.at)
  const checked = content as TicketData
  const fields = ticket ? keepKitchenData(state, ticket, checked, command) : checked
  if (ticket) assertCoversParts(state, ticket, fields, command)
  assertSaleReasons(data)
  const { lines } = fields
  if (ticket) {
    ticketLineVoid(state, command, ticket, lines, voidReason)
    strikeCancelledDishes(state, command, ticket, lines)
  }

  const linesWithIds = withLineIds(id, lines)
  // A recorded null author stays null. Only a line without a record, such as a new one, gets the
  // sender.
  const authorOf = (key: string) => {
    const author = ticket && lineAuthor(ticket, key)
    return author === undefined ? command.actor : author
  }
  const stamp = ticketStamp(ticket ?? null, command)
  const changesOrderType = (fields.orderTypeId ?? null) !== (ticket?.orderTypeId ?? null)
  // The row is built anew, so a field that only the engine sets is lost unless it is carried over
  // here. The stamp comes after `fields` to override any `updatedAt` that the till sent.
  storeTicket(state, {
    ...fields,
    lines: linesWithIds,
    name: assertString(data.name ?? '', 'data.name', { max: MAX_TICKET_NAME }),
    createdAt: ticket?.createdAt ?? command.at,
    ...stamp,
    ...(ticket?.createdBy !== undefined && { createdBy: ticket.createdBy }),
    ...(ticket?.lineAuthors && { lineAuthors: lineAuthors(linesWithIds, authorOf) }),
    ...(ticket && omitEmpty(pick(ticket, ['claim', 'settledPart', 'settledJoined', 'cameFrom', 'joined']))),
    ...keptFirstIds(ticket, lines),
    ...takenOffWith(ticket, lines),
    ...(ticket && unsentAfter(state, ticket, linesWithIds)),
    ...(ticket?.feeWith && !changesOrderType && { feeWith: ticket.feeWith }),
  })
  // `ticket` is still the replaced row, which has the `feeWith` that the new one was stored
  // without.
  if (ticket && changesOrderType) passFeeOn(state, ticket)
}
