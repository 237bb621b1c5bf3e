/*
 * Joins two or more open tickets into one of them. `mergeTickets` checks the command, looks up
 * each ticket and has `assertMergeable` refuse what can't be joined. It then collects lines,
 * authors, first ids and unsent quantities from the tickets as they were, and prices the joined
 * lines. Only then does it edit the target's row, let the `join…` helpers combine the rest, and
 * drop the other rows.
 */
import { stateForPastOrder } from '../catalogue/past-orders.ts'
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertArray, assertId, assertUnique, findById, isPlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { joinSentDishes } from './hand-over.ts'
import { joinAllergies, joinNotes } from './kitchen-data.ts'
import { joinFees } from './order-fee.ts'
import { orderTypeMismatch } from './order-type.ts'
import type { Ticket } from './rows.ts'
import { joinGuests } from './seats.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertNoParts, assertNotBilled } from './ticket-guards.ts'
import {
  ancestors,
  firstId,
  lineAuthor,
  pricedTicket,
  stampTicket,
  ticketLineKey,
  ticketTotal,
} from './ticket-record.ts'
import { quantityIn, unsentFields, unsentLines } from './unsent-lines.ts'

const MAX_NOTE = 1000

/**
 * A discount may be a bare value or an object with `value`. A missing one becomes `NaN`, which is
 * not above 0, so it counts as none.
 */
export function hasDiscount({ discount }: Ticket): boolean {
  return Number(isPlainObject(discount) ? discount.value : discount) > 0
}

/** Tickets must share store, customer and order type, and only the target may have payments. */
function assertMergeable(state: State, tickets: readonly Ticket[], target: Ticket, command: Command): void {
  for (const ticket of tickets) assertNotBilled(state, ticket)
  for (const ticket of tickets) assertNotClaimed(ticket, command)
  for (const ticket of tickets) if (ticket !== target) assertNoParts(state, ticket)
  // A customer of `null` and one that is missing count as equal, but a ticket with a customer
  // never matches one without.
  const isForeign = ({ storeId, customerId }: Ticket) =>
    storeId !== target.storeId || (customerId ?? null) !== (target.customerId ?? null)
  if (tickets.some(isForeign)) {
    fail('TICKET_MISMATCH', 'Tickets must belong to the same store and customer')
  }
  // An order type may be given by its id or by its dining option.
  if (tickets.some((ticket) => orderTypeMismatch(state, ticket, target)))
    fail('TICKET_MISMATCH', 'Tickets must have the same order type')
  if (tickets.some(hasDiscount)) fail('DISCOUNTED_TICKET_MERGE', 'Remove ticket discounts before merging')
}

interface TicketMerge {
  ids: string[]
  targetId: string
}

/** `ticket.merge`: joins tickets into `targetId`. Their lines keep the order of `ids`. */
export function mergeTickets(state: State, command: Command<TicketMerge>): void {
  const data = allowKeys(command.data, ['ids', 'targetId'], 'data')
  // A repeated id would put the same lines on the joined ticket twice.
  const ids = assertUnique(assertArray(data.ids, 'data.ids', { min: 2 }), 'data.ids').map((id, index) =>
    assertId(id, `data.ids[${index}]`),
  )
  const tickets = ids.map((id) => findById(state.tickets, id) ?? fail('UNKNOWN_TICKET', 'A ticket no longer exists'))
  const targetId = assertId(data.targetId, 'data.targetId')
  const target = tickets.find((ticket) => ticket.id === targetId)
  if (!target) fail('INVALID_TARGET', 'Merge target must be one of the selected tickets')
  assertMergeable(state, tickets, target, command)

  // Line keys depend on the index within a ticket, so they are resolved here, before the lines are
  // flattened and renumbered.
  const merged = tickets.flatMap((ticket) => {
    const added = unsentLines(state, ticket)
    return ticket.lines.map((line, index) => {
      const key = ticketLineKey(line, index)
      const unsent = quantityIn(added, line)
      return { line, author: lineAuthor(ticket, key) ?? null, first: firstId(ticket, key), unsent }
    })
  })
  // Two tickets may both have a line `l1`, so ids are given anew by position: two lines and one
  // line joined into `t1` become `t1:line1` to `t1:line3`.
  const lines = merged.map(({ line }, index) => ({ ...line, id: `${targetId}:line${index + 1}` }))
  // The total is not used. The call stands before the first edit, so that an error in pricing
  // leaves the target's row untouched.
  ticketTotal(stateForPastOrder(state), { ...pricedTicket(target), lines }, command.at)

  const joined = editRow(state.tickets, target)
  if (tickets.some((ticket) => ticket.lineAuthors)) {
    joined.lineAuthors = Object.fromEntries(lines.map((line, index) => [line.id, merged[index]?.author ?? null]))
  }
  joined.lines = lines
  joined.firstIds = Object.fromEntries(lines.map((line, index) => [line.id, merged[index]?.first ?? line.id]))
  // A split copies these counts, and the original may have more by now: the highest one wins.
  const counts = tickets.flatMap((ticket) => Object.entries(ticket.takenOff ?? {}))
  // Sorted upwards because `Object.fromEntries` keeps the last entry of a key: counts of 3 and 1
  // give 3, not 4.
  const takenOff = Object.fromEntries(counts.sort(([, a], [, b]) => a - b))
  if (Object.keys(takenOff).length) joined.takenOff = takenOff
  joined.cameFrom = ancestors(tickets)
  // If `t1` had joined `t0`, and `t3` had joined `t2`, merging `t3` into `t1` gives `t0`, `t3`,
  // `t2`.
  joined.joined = tickets.flatMap(({ id, joined = [] }) => (id === targetId ? joined : [id, ...joined]))
  const settled = tickets.flatMap(({ id, settledPart, settledJoined = [] }) =>
    settledPart && id !== targetId ? [settledPart, ...settledJoined] : settledJoined,
  )
  if (settled.length) joined.settledJoined = settled
  joinFees(state, joined, tickets)
  joinGuests(state, joined, tickets)
  const notes = [target, ...tickets].map((ticket) => ticket.note)
  const note = joinNotes(notes, MAX_NOTE)
  if (note) joined.note = note
  joinAllergies(joined, tickets)
  joinSentDishes(state, targetId, tickets)
  // `Object.assign` removes nothing, so an old `unsent` would survive if `unsentFields` returns
  // none.
  delete joined.unsent
  const unsent = lines.map(({ id }, index) => ({ id, quantity: merged[index]?.unsent ?? 0 }))
  Object.assign(joined, unsentFields(state, targetId, unsent))
  stampTicket(joined, command, tickets)
  // Compares objects, not ids. `tickets` holds the target as it was looked up, so the joined row
  // stays only if `editRow` put a different object in the list.
  state.tickets = state.tickets.filter((ticket) => !tickets.includes(ticket))
}
