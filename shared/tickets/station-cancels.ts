import { fail } from '../core/errors.ts'
import { replaceRow } from '../core/row-index.ts'
import { allowKeys, assertEach, assertString, linesWithout, MAX_LINES, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { cancelSlip } from './hand-over.ts'
import { removedLines } from './lost-dishes.ts'
import { dishesNotMadeOn } from './not-made.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'
import { withCurrentGuests } from './slip-now.ts'
import { latestSlip, newSlip, slipDishes } from './slips.ts'
import { remainingDishes, ticketSlips } from './station-picture.ts'
import { findStruckOut } from './struck-out.ts'
import { requireSlip, slipsOfGuests } from './ticket-slips.ts'

/** Stations cancel dishes that they can't make. The guests may order them again. */

const COPIED_KEYS = ['stationName', 'saleId', 'source', 'copies', 'printMode', 'allergy'] as const

/** A follow-up slip for some dishes of another one, with an unchanged `snapshot`. */
function followUpSlip(state: State, command: Command, slip: KitchenOrder, lines: SlipLine[]): KitchenOrder {
  const { ticketId, stationId, storeId, note, diningOption } = slip
  const previous = ticketId ? latestSlip(state, ticketId, stationId) : slip
  const { ticketName } = withCurrentGuests(state, { ...slip, lines })
  const snapshot = previous ? remainingDishes(previous) : lines
  const content = { ticketId, ticketName, stationId, storeId, lines, snapshot, note, diningOption, previous }
  const { kind, sendId } = slip
  return {
    ...newSlip(state, command, command.id, content),
    ...(kind && { kind: kind === 'expo' ? kind : 'items' }),
    ...(sendId && { sendId: command.id }),
    ...Object.fromEntries(COPIED_KEYS.flatMap((key) => (slip[key] ? [[key, slip[key]]] : []))),
  }
}

interface DishesCancelled {
  id: string
  /** Keys of the cancelled lines. */
  keys: string[]
}

const MAX_KEY = 1000

/** `kitchen.cancel`: moves the cancelled dishes to a slip of their own. */
export function cancelDishes(state: State, command: Command<DishesCancelled>): void {
  const data = allowKeys(command.data, ['id', 'keys'], 'data')
  const slip = requireSlip(state, data.id)
  const keys = assertEach(data.keys, 'data.keys', { min: 1, max: MAX_LINES }, (key, path) =>
    assertString(key, path, { max: MAX_KEY }),
  )
  if (slip.closedAt) fail('KITCHEN_TRANSITION_INVALID', 'this slip is done')
  const struck = findStruckOut(slipsOfGuests(state, slip))
  const waiting = linesWithout(slip.lines, struck.quantityOf)
  const cancelled = waiting.filter(({ key }) => keys.includes(key))
  if (!cancelled.length) return
  if (cancelled.length === waiting.length) {
    replaceRow(state.kitchenOrders, slip, cancelSlip(slip, command))
    return
  }
  const lines = slip.lines.flatMap((line) => {
    if (line.quantity < 0 || !keys.includes(line.key)) return line
    // Dishes that the guests had removed stay visible, struck out.
    return struck.quantityOf(line) > 0 ? { ...line, quantity: struck.quantityOf(line) } : []
  })
  const { deviceId, actor, createdAt } = slip
  // The slip keeps the name of the member who sent the order, so that they are notified.
  const cancelledSlip = { ...followUpSlip(state, command, slip, cancelled), deviceId, actor, createdAt }
  state.kitchenOrders.push(cancelSlip(cancelledSlip, command))
  replaceRow(state.kitchenOrders, slip, { ...slip, lines })
}

/**
 * If the guests remove a soup that its station had cancelled, adds a slip that strikes it out. Otherwise the station
 * would take the next soup for the cancelled one.
 */
export function strikeCancelledDishes(
  state: State,
  command: Command,
  ticket: Ticket,
  lines: readonly BasketLine[],
): void {
  const cancelled = dishesNotMadeOn(state, ticketSlips(state, ticket.id), command.at).filter(
    ({ guestsId }) => guestsId === ticket.id,
  )
  if (!cancelled.length) return
  const removed = slipDishes(state, removedLines(ticket.lines, lines))
  const struckSoFar = new Map<string, number>()
  for (const [index, { slip, lines: dishes }] of cancelled.entries()) {
    const struck = dishes.flatMap((line) => {
      const stationDish = `${slip.stationId} ${line.key}`
      const alreadyStruck = struckSoFar.get(stationDish) ?? 0
      const remaining = (removed.find(({ key }) => key === line.key)?.quantity ?? 0) - alreadyStruck
      const quantity = roundQuantity(Math.min(line.quantity, remaining))
      struckSoFar.set(stationDish, alreadyStruck + Math.max(0, quantity))
      return quantity > 0 ? { ...line, quantity } : []
    })
    if (!struck.length) continue
    const negative = struck.map((line) => ({ ...line, quantity: -line.quantity }))
    const next = followUpSlip(state, { ...command, id: `${command.id}:${index}` }, slip, negative)
    const snapshot = linesWithout(next.snapshot, ({ key }) => struck.find((line) => line.key === key)?.quantity ?? 0)
    state.kitchenOrders.push(cancelSlip({ ...next, snapshot }, command))
  }
}
