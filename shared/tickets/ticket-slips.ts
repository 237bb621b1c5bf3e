import { fail } from '../core/errors.ts'
import { inOrder, replaceRow, rowById, rowsNaming, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { wentTo } from '../state/where-dishes-went.ts'
import type { KitchenOrder } from './rows.ts'

/** The slips that a ticket has to do with, found among those of years. */

type Slips = Pick<State, 'kitchenOrders'>

export const slipsOf = ({ kitchenOrders }: Slips, ticketId: string): KitchenOrder[] =>
  rowsWith(kitchenOrders, 'ticketId', ticketId)

/** Slips whose dishes went on to this ticket. */
export const slipsBefore = ({ kitchenOrders }: Slips, ticketId: string): KitchenOrder[] =>
  rowsNaming(kitchenOrders, wentTo, ticketId)

/** Both, in the order in which they were written. */
export const concerning = (state: Slips, ticketId: string): KitchenOrder[] =>
  inOrder(state.kitchenOrders ?? [], [...slipsOf(state, ticketId), ...slipsBefore(state, ticketId)])

/** The slips of its guests, also of those who took some of its dishes to another table. */
export function slipsAround(state: Slips, slip: KitchenOrder): KitchenOrder[] {
  if (!slip.ticketId) return rowsWith(state.kitchenOrders, 'saleId', slip.saleId ?? '')
  const tickets = new Set([slip.ticketId])
  // This loop also meets the tickets that are added meanwhile.
  for (const id of tickets) for (const to of slipsOf(state, id).flatMap(wentTo)) tickets.add(to)
  const slips = [...tickets].flatMap((id) => slipsOf(state, id))
  return inOrder(state.kitchenOrders, slips)
}

/** The slip that a command is about. */
export const slipNamed = ({ kitchenOrders }: Slips, id: unknown, path = 'data.id'): KitchenOrder =>
  rowById(kitchenOrders, assertId(id, path, { command: true })) ??
  fail('UNKNOWN_KITCHEN_ORDER', 'unknown preparation slip')

/** Replaces each slip by a changed copy, unless `change` gives the same one. */
export function changeSlips(
  state: Slips,
  slips: readonly KitchenOrder[],
  change: (slip: KitchenOrder) => KitchenOrder,
): void {
  for (const slip of slips) {
    const next = change(slip)
    if (next !== slip) replaceRow(state.kitchenOrders, slip, next)
  }
}
