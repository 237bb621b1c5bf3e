import { fail } from '../core/errors.ts'
import { inOrder, replaceRow, rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertBoolean, assertId } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { notMadeAmong } from './not-made.ts'
import type { KitchenOrder } from './rows.ts'
import { slipNow } from './slip-now.ts'
import { latestSlip, newSlip } from './slips.ts'
import { slipPicture } from './station-picture.ts'
import { slipsOf } from './ticket-slips.ts'
import { wentTo } from './where-dishes-went.ts'

export interface StationAnswer {
  /** The slip that its station cancelled. */
  id: string
  /** The guests still want what is on it. */
  again?: boolean
}

/** The slips of its guests, also of those who took some of its dishes to another table. */
function slipsAround(state: State, slip: KitchenOrder): KitchenOrder[] {
  if (!slip.ticketId) return rowsWith(state.kitchenOrders, 'saleId', slip.saleId ?? '')
  const tickets = new Set([slip.ticketId])
  // A set hands out what is added while it is read.
  for (const id of tickets) for (const to of slipsOf(state, id).flatMap(wentTo)) tickets.add(to)
  return inOrder(
    state.kitchenOrders,
    [...tickets].flatMap((id) => slipsOf(state, id)),
  )
}

/** The same dishes once more. What the station holds of the table stays as it was, so that nothing counts twice. */
function writeAgain(state: State, command: Command, slip: KitchenOrder): void {
  const rows = notMadeAmong(state, slipsAround(state, slip), command.at)
  const lines = rows.flatMap((row) => (row.slip === slip ? row.lines : []))
  if (!lines.length) return
  const { ticketId, stationId, storeId, note, diningOption, kind, sendId } = slip
  const previous = ticketId ? latestSlip(state, ticketId, stationId) : slip
  const { ticketName } = slipNow(state, { ...slip, lines })
  const snapshot = previous ? slipPicture(previous) : lines
  const content = { ticketId, ticketName, stationId, storeId, lines, snapshot, note, diningOption, previous }
  const { stationName, saleId, source, copies, printMode, allergy } = slip
  state.kitchenOrders.push({
    ...newSlip(state, command, command.id, content),
    ...(kind && { kind: 'items' }),
    ...(stationName && { stationName }),
    ...(sendId && { sendId: command.id }),
    ...(saleId && { saleId }),
    ...(source && { source }),
    ...(copies && { copies }),
    ...(printMode && { printMode }),
    ...(allergy && { allergy }),
  })
}

/** Somebody deals with what a station cancelled: every till hears of it. Who comes second changes nothing. */
export function answerStation(state: State, command: Command<StationAnswer>): void {
  const data = allowKeys(command.data, ['id', 'again'], 'data')
  const slip =
    rowById(state.kitchenOrders, assertId(data.id, 'data.id', { command: true })) ??
    fail('UNKNOWN_KITCHEN_ORDER', 'unknown preparation slip')
  const again = data.again !== undefined && assertBoolean(data.again, 'data.again')
  if (slip.status !== 'cancelled') fail('KITCHEN_TRANSITION_INVALID', 'its station makes this slip')
  if (slip.answered) return
  if (again) writeAgain(state, command, slip)
  const { at, actor } = command
  replaceRow(state.kitchenOrders, slip, { ...slip, answered: { at, actor, ...(again && { again }) } })
}
