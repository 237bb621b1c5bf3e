import { fail } from '../core/errors.ts'
import { replaceRow } from '../core/row-index.ts'
import { allowKeys, assertBoolean, assertEach, assertString, linesWithout, MAX_LINES } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { closeSlip } from './hand-over.ts'
import { notMadeAmong } from './not-made.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'
import { slipNow } from './slip-now.ts'
import { latestSlip, newSlip } from './slips.ts'
import { slipPicture } from './station-picture.ts'
import { takenOff } from './taken-off.ts'
import { slipNamed, slipsAround } from './ticket-slips.ts'

/** A station cancels dishes that its guests wait for, and somebody deals with it. */

const KEPT = ['stationName', 'saleId', 'source', 'copies', 'printMode', 'allergy'] as const

/**
 * Dishes of a slip on one of their own. What the station holds of the table stays as it was, so that nothing counts twice.
 */
function nextSlip(state: State, command: Command, slip: KitchenOrder, lines: SlipLine[]): KitchenOrder {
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

export interface DishesCancelled {
  /** The slip on which they stand. */
  id: string
  /** Their keys there. */
  keys: string[]
}

const MAX_KEY = 1000

/** A station makes some of an order, and says which dishes it doesn't: they stand on a slip of their own, which is cancelled. */
export function cancelDishes(state: State, command: Command<DishesCancelled>): void {
  const data = allowKeys(command.data, ['id', 'keys'], 'data')
  const slip = slipNamed(state, data.id)
  const keys = assertEach(data.keys, 'data.keys', { min: 1, max: MAX_LINES }, (key, at) =>
    assertString(key, at, { max: MAX_KEY }),
  )
  if (slip.closedAt) fail('KITCHEN_TRANSITION_INVALID', 'this slip is done')
  const off = takenOff(slipsAround(state, slip))
  const due = linesWithout(slip.lines, off.of)
  const cancelled = due.filter(({ key }) => keys.includes(key))
  if (!cancelled.length) return
  if (cancelled.length === due.length) {
    replaceRow(state.kitchenOrders, slip, closeSlip(slip, command))
    return
  }
  const lines = slip.lines.flatMap((line) => {
    if (line.quantity < 0 || !keys.includes(line.key)) return line
    // What its guests sent back before stays struck out on the slip.
    return off.of(line) > 0 ? { ...line, quantity: off.of(line) } : []
  })
  const { deviceId, actor, createdAt } = slip
  // Whoever sent the order hears of it.
  const own = { ...nextSlip(state, command, slip, cancelled), deviceId, actor, createdAt }
  state.kitchenOrders.push(closeSlip(own, command))
  replaceRow(state.kitchenOrders, slip, { ...slip, lines })
}

export interface StationAnswer {
  /** The slip that its station cancelled. */
  id: string
  /** The guests still want what is on it. */
  again?: boolean
}

/** Somebody deals with what a station cancelled: every till hears of it. Who comes second changes nothing. */
export function answerStation(state: State, command: Command<StationAnswer>): void {
  const data = allowKeys(command.data, ['id', 'again'], 'data')
  const slip = slipNamed(state, data.id)
  const again = data.again !== undefined && assertBoolean(data.again, 'data.again')
  if (slip.status !== 'cancelled') fail('KITCHEN_TRANSITION_INVALID', 'its station makes this slip')
  if (slip.answered) return
  const rows = again ? notMadeAmong(state, slipsAround(state, slip), command.at) : []
  const lines = rows.flatMap((row) => (row.slip === slip ? row.lines : []))
  if (lines.length) state.kitchenOrders.push(nextSlip(state, command, slip, lines))
  const { at, actor } = command
  replaceRow(state.kitchenOrders, slip, { ...slip, answered: { at, actor, ...(again && { again }) } })
}
