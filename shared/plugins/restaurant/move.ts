/*
 * Handles the commands that reseat an open ticket or join it to another. Both handlers find their
 * rows and check them before anything changes. A move then edits the ticket here, while a merge is
 * handed to mergeTickets as a derived command.
 */
import { fail } from '../../core/errors.ts'
import { editRow } from '../../core/row-index.ts'
import { allowKeys, assertBoolean, assertId, findById, isPlainObject } from '../../core/validate.ts'
import { type Command, deriveCommand } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import { mergeTickets } from '../../tickets/merge.ts'
import { coversOf, setSeat, tableOf } from '../../tickets/seats.ts'
import { assertNotClaimed } from '../../tickets/ticket-claim.ts'
import { assertExpectedRevision } from '../../tickets/ticket-guards.ts'
import { stampTicket } from '../../tickets/ticket-record.ts'
import { ticketsAt } from './floor.ts'

/** Moves a ticket to another table, or merges it into another ticket. */

interface TableMove {
  id: string
  toTableId: string
  storeId?: string
  /** Allows a second bill at an occupied table. */
  keep?: boolean
  expectedRevision?: number | null
}

export function moveTable(state: State, command: Command<TableMove>): void {
  const data = allowKeys(command.data, ['id', 'toTableId', 'storeId', 'keep', 'expectedRevision'], 'data')
  const ticket = findById(state.tickets, assertId(data.id, 'data.id'))
  if (!ticket) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  assertNotClaimed(ticket, command)
  assertExpectedRevision(ticket, data.expectedRevision)
  const table = findById(state.restaurantTables, assertId(data.toTableId, 'data.toTableId'))
  if (!table || table.active === false) fail('TABLE_UNKNOWN', 'Unknown or inactive table')
  if (table.storeId !== storeIdOf(ticket)) fail('TABLE_STORE_MISMATCH', 'The table is in another store')
  if (tableOf(ticket) === table.id) fail('TABLE_SAME', 'The ticket is already at this table')
  // Leaving keep out means false; a value that isn't a boolean is refused, not coerced.
  const keepsTwoBills = data.keep !== undefined && assertBoolean(data.keep, 'data.keep')
  // The moving ticket can't be counted here, since a move to its own table was refused above.
  if (!keepsTwoBills && ticketsAt(state, table).length) {
    fail('TABLE_OCCUPIED', `${table.name} already has an open ticket: merge, or keep two bills`)
  }
  const moved = editRow(state.tickets, ticket)
  // The whole name is replaced, unlike when a table is renamed: "T1 Budi" moved to A5 is then
  // called "A5".
  moved.name = table.name
  // The covers are passed again with the new table, so that the number of guests follows the
  // ticket.
  setSeat(moved, { covers: coversOf(ticket), tableId: table.id })
  stampTicket(moved, command)
}

interface TableMerge {
  id: string
  targetId: string
  storeId?: string
  /** By ticket id. */
  expectedRevisions?: Record<string, number>
}

export function mergeTables(state: State, command: Command<TableMerge>): void {
  const data = allowKeys(command.data, ['id', 'targetId', 'storeId', 'expectedRevisions'], 'data')
  const source = findById(state.tickets, assertId(data.id, 'data.id'))
  const target = findById(state.tickets, assertId(data.targetId, 'data.targetId'))
  if (!source || !target) fail('UNKNOWN_TICKET', 'A ticket no longer exists')
  // Both rows come from the same list, so comparing references is enough to detect one ticket
  // named twice.
  if (source === target) fail('INVALID_TARGET', 'Merge into another ticket')
  // The default applies only to undefined: null fails the object check below. A ticket without an
  // entry has undefined as its expected revision.
  const { expectedRevisions: revisions = {} } = data
  if (!isPlainObject(revisions)) fail('INVALID_TYPE', 'data.expectedRevisions must be an object')
  for (const ticket of [source, target]) assertExpectedRevision(ticket, revisions[ticket.id])

  // The target comes first in ids and is also the targetId, so the source is merged into it and
  // not the reverse.
  mergeTickets(state, deriveCommand(command, { ids: [target.id, source.id], targetId: target.id }))
}
