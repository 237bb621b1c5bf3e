import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Ticket, VoidLine, VoidRow } from './rows.ts'

/** What the stations hold of a ticket and its next lines no longer do. */
export function kitchenVoids(_state: State, _ticket: Ticket, _next: readonly BasketLine[]): VoidLine[] {
  return unavailable('kitchenVoids')
}

/** Records the lines lost after the stations had received them; nothing when there are none. */
export function ticketLineVoid(
  _state: State,
  _command: Command,
  _ticket: Ticket,
  _next: readonly BasketLine[],
  _spec: unknown,
): VoidRow | null {
  return unavailable('ticketLineVoid')
}
