/*
 * Turns lost dishes into one void row on the state, with their amount, reason, store and shift. A
 * changed ticket contributes only what `kitchenVoids` finds missing, a deleted one all its lines.
 * Both paths get the lines first and ask for a reason only if there are some, then hand over to
 * `recordVoid`.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { shiftAtCommand } from '../receipts/shift.ts'
import type { BasketLine } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import { isReplayed } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { type FrozenReason, parseReason } from '../state/reasons.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { dishLines, kitchenVoids } from './lost-dishes.ts'
import type { Ticket, VoidLine, VoidRow } from './rows.ts'
import { sentQuantities } from './station-picture.ts'

/** Records removed dishes that had been sent, and deleted tickets. */

export function recordVoid(
  state: State,
  command: Command,
  kind: VoidRow['kind'],
  ticket: Ticket,
  lines: VoidLine[],
  reason: FrozenReason,
): VoidRow | null {
  if (!lines.length) return null
  const storeId = ticket.storeId ?? MAIN_STORE
  // The id comes from the command, so a second void under the same command would get the same id.
  const row: VoidRow = {
    id: `${command.id}:void`,
    kind,
    ticketId: ticket.id,
    ticketName: ticket.name ?? '',
    storeId,
    shiftId: shiftAtCommand(state, storeId, command)?.id ?? null,
    lines,
    amount: sum(lines, (line) => line.amount),
    sent: kind === 'line' || sentQuantities(state, ticket.id).size > 0,
    ...reason,
    ...traceOf(command),
  }
  // `voids` may be absent from the state, and the existing list is replaced, not changed.
  state.voids = [...(state.voids ?? []), row]
  return row
}

function voidReason(state: State, spec: unknown): FrozenReason {
  const path = 'data.voidReason'
  // A replayed command without a reason is still recorded, with a null `reasonId`, instead of
  // being refused.
  if (spec == null && isReplayed(state)) return { reasonId: null, reason: '' }
  return parseReason(state, spec, 'void', path) ?? fail('REASON_REQUIRED', `${path}: a void reason is required`)
}

/** Records sent dishes that are missing in the `next` lines. */
export function ticketLineVoid(
  state: State,
  command: Command,
  ticket: Ticket,
  next: readonly BasketLine[],
  spec: unknown,
): VoidRow | null {
  const lines = kitchenVoids(state, ticket, next)
  // The reason is parsed before anything is written, so a refusal here adds no row.
  return lines.length ? recordVoid(state, command, 'line', ticket, lines, voidReason(state, spec)) : null
}

/** Records all lines of a deleted ticket, sent or not. */
export function ticketDeleteVoid(state: State, command: Command, ticket: Ticket, spec: unknown): VoidRow | null {
  const lines = dishLines(state, ticket)
  return lines.length ? recordVoid(state, command, 'ticket', ticket, lines, voidReason(state, spec)) : null
}
