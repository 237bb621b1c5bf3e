import { inOrder, rowsWith } from '../core/row-index.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'
import { slipNow } from './slip-now.ts'
import { latestSlip, newSlip } from './slips.ts'
import { slipPicture } from './station-picture.ts'
import { slipsOf } from './ticket-slips.ts'
import { wentTo } from './where-dishes-went.ts'

/** The slips of its guests, also of those who took some of its dishes to another table. */
export function slipsAround(state: State, slip: KitchenOrder): KitchenOrder[] {
  if (!slip.ticketId) return rowsWith(state.kitchenOrders, 'saleId', slip.saleId ?? '')
  const tickets = new Set([slip.ticketId])
  // A set hands out what is added while it is read.
  for (const id of tickets) for (const to of slipsOf(state, id).flatMap(wentTo)) tickets.add(to)
  const slips = [...tickets].flatMap((id) => slipsOf(state, id))
  return inOrder(state.kitchenOrders, slips)
}

const KEPT = ['stationName', 'saleId', 'source', 'copies', 'printMode', 'allergy'] as const

/**
 * Dishes of a slip on one of their own. What the station holds of the table stays as it was, so that nothing counts twice.
 */
export function nextSlip(state: State, command: Command, slip: KitchenOrder, lines: SlipLine[]): KitchenOrder {
  const { ticketId, stationId, storeId, note, diningOption } = slip
  const previous = ticketId ? latestSlip(state, ticketId, stationId) : slip
  const { ticketName } = slipNow(state, { ...slip, lines })
  const snapshot = previous ? slipPicture(previous) : lines
  const content = { ticketId, ticketName, stationId, storeId, lines, snapshot, note, diningOption, previous }
  const { kind, sendId } = slip
  return {
    ...newSlip(state, command, command.id, content),
    ...(kind && { kind: kind === 'expo' ? kind : 'items' }),
    ...(sendId && { sendId: command.id }),
    ...Object.fromEntries(KEPT.flatMap((key) => (slip[key] ? [[key, slip[key]]] : []))),
  }
}
