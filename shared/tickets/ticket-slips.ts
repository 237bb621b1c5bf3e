import { fail } from '../core/errors.ts'
import { inListOrder, replaceRow, rowById, rowsNaming, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import { wentTo } from '../state/dish-destinations.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder } from './rows.ts'

/** Indexed lookups of slips by ticket. */

type Slips = Pick<State, 'kitchenOrders'>

export const slipsOf = ({ kitchenOrders }: Slips, ticketId: string): KitchenOrder[] =>
  rowsWith(kitchenOrders, 'ticketId', ticketId)

/** Slips of other tickets with dishes that moved to this one. */
export const slipsMovedTo = ({ kitchenOrders }: Slips, ticketId: string): KitchenOrder[] =>
  rowsNaming(kitchenOrders, wentTo, ticketId)

/** Slips of a ticket and those with dishes that moved to it, in the order in which they were written. */
export const slipsConcerning = (state: Slips, ticketId: string): KitchenOrder[] =>
  inListOrder(state.kitchenOrders ?? [], [...slipsOf(state, ticketId), ...slipsMovedTo(state, ticketId)])

/** All slips of the ticket or sale that this one is for, and those of tickets that its dishes moved to. */
export function slipsOfGuests(state: Slips, slip: KitchenOrder): KitchenOrder[] {
  if (!slip.ticketId) return rowsWith(state.kitchenOrders, 'saleId', slip.saleId ?? '')
  const tickets = new Set([slip.ticketId])
  // Also visits the tickets added in the loop.
  for (const id of tickets) for (const to of slipsOf(state, id).flatMap(wentTo)) tickets.add(to)
  const slips = [...tickets].flatMap((id) => slipsOf(state, id))
  return inListOrder(state.kitchenOrders, slips)
}

export const requireSlip = ({ kitchenOrders }: Slips, id: unknown, path = 'data.id'): KitchenOrder =>
  rowById(kitchenOrders, assertId(id, path, { command: true })) ??
  fail('UNKNOWN_KITCHEN_ORDER', 'unknown preparation slip')

/** `change` returns the same slip to leave it as it is. */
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
