import { fail } from '../core/errors.ts'
import { replaceRow } from '../core/row-index.ts'
import { allowKeys, assertEach, assertString, linesWithout, MAX_LINES, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { closeSlip } from './hand-over.ts'
import { goingLines } from './lost-dishes.ts'
import { notMadeAmong } from './not-made.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'
import { slipNow } from './slip-now.ts'
import { latestSlip, newSlip, slipDishes } from './slips.ts'
import { slipPicture, ticketSlips } from './station-picture.ts'
import { struckOut } from './struck-out.ts'
import { slipNamed, slipsAround } from './ticket-slips.ts'

/** A station cancels dishes that it can't make, and their guests may order them again. */

const KEPT = ['stationName', 'saleId', 'source', 'copies', 'printMode', 'allergy'] as const

/** A slip of its own for some dishes of another one. All that the station has of that table (`snapshot`) stays as it was. */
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

interface DishesCancelled {
  /** The slip on which they stand. */
  id: string
  /** Their keys there. */
  keys: string[]
}

const MAX_KEY = 1000

/** A station says which dishes of a slip it doesn't make: they go to a slip of their own, which is cancelled. */
export function cancelDishes(state: State, command: Command<DishesCancelled>): void {
  const data = allowKeys(command.data, ['id', 'keys'], 'data')
  const slip = slipNamed(state, data.id)
  const keys = assertEach(data.keys, 'data.keys', { min: 1, max: MAX_LINES }, (key, at) =>
    assertString(key, at, { max: MAX_KEY }),
  )
  if (slip.closedAt) fail('KITCHEN_TRANSITION_INVALID', 'this slip is done')
  const off = struckOut(slipsAround(state, slip))
  const due = linesWithout(slip.lines, off.of)
  const cancelled = due.filter(({ key }) => keys.includes(key))
  if (!cancelled.length) return
  if (cancelled.length === due.length) {
    replaceRow(state.kitchenOrders, slip, closeSlip(slip, command))
    return
  }
  const lines = slip.lines.flatMap((line) => {
    if (line.quantity < 0 || !keys.includes(line.key)) return line
    // What its guests had taken off before stays on the slip, struck out.
    return off.of(line) > 0 ? { ...line, quantity: off.of(line) } : []
  })
  const { deviceId, actor, createdAt } = slip
  // It bears the name of who sent the order, so that they hear of it.
  const own = { ...nextSlip(state, command, slip, cancelled), deviceId, actor, createdAt }
  state.kitchenOrders.push(closeSlip(own, command))
  replaceRow(state.kitchenOrders, slip, { ...slip, lines })
}

/**
 * A station had cancelled a soup, and now somebody takes it off the order: its station is told. Otherwise the next soup would be
 * taken for the one that it doesn't make.
 */
export function takeOffCancelled(state: State, command: Command, ticket: Ticket, lines: readonly BasketLine[]): void {
  const cancelled = notMadeAmong(state, ticketSlips(state, ticket.id), command.at).filter(
    ({ guests }) => guests === ticket.id,
  )
  if (!cancelled.length) return
  const going = slipDishes(state, goingLines(ticket.lines, lines))
  const told = new Map<string, number>()
  for (const [at, { slip, lines: dishes }] of cancelled.entries()) {
    const gone = dishes.flatMap((line) => {
      const name = `${slip.stationId} ${line.key}`
      const before = told.get(name) ?? 0
      const due = (going.find(({ key }) => key === line.key)?.quantity ?? 0) - before
      const quantity = roundQuantity(Math.min(line.quantity, due))
      told.set(name, before + Math.max(0, quantity))
      return quantity > 0 ? { ...line, quantity } : []
    })
    if (!gone.length) continue
    const off = gone.map((line) => ({ ...line, quantity: -line.quantity }))
    const next = nextSlip(state, { ...command, id: `${command.id}:${at}` }, slip, off)
    const snapshot = linesWithout(next.snapshot, ({ key }) => gone.find((line) => line.key === key)?.quantity ?? 0)
    state.kitchenOrders.push(closeSlip({ ...next, snapshot }, command))
  }
}
