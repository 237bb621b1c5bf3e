import { endOfBusinessDay } from '../catalogue/business-clock.ts'
import { fail } from '../core/errors.ts'
import { inListOrder, rowsBetween } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import { allowKeys, assertId, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import { SLIP_DAYS } from '../state/lists.ts'
import type { State } from '../state/model.ts'
import { setSlipStatus } from './hand-over.ts'
import type { KitchenOrder } from './rows.ts'
import { changeSlips, slipsMovedTo, slipsOf } from './ticket-slips.ts'

/** Clears slips of earlier days that were never marked as served. */

const WAITING_MS = 4 * 3_600_000

/** The start of the business day, but at least four hours ago: those guests may still be waiting. */
function staleBefore(state: State, storeId: string, at: string): number {
  const dayStart = Date.parse(endOfBusinessDay(state, storeId, at) ?? '') - DAY_MS
  return Math.min(dayStart, Date.parse(at) - WAITING_MS)
}

/** Returns a test for open slips of an earlier business day. */
export function earlierDayTest(state: State, storeId: string, at: string): (slip: KitchenOrder) => boolean {
  const cutoff = staleBefore(state, storeId, at)
  return (slip) =>
    slip.storeId === storeId &&
    slip.status !== 'served' &&
    slip.status !== 'cancelled' &&
    Date.parse(slip.createdAt) < cutoff
}

/** Slips that tills hold, and show as open. Kitchens that work from paper leave years of older ones open as well. */
function heldSlips(state: State, at: string): KitchenOrder[] {
  const from = new Date(Date.parse(at) - (SLIP_DAYS + 1) * DAY_MS).toISOString()
  const ofTickets = state.tickets.flatMap(({ id }) => [...slipsOf(state, id), ...slipsMovedTo(state, id)])
  return inListOrder(state.kitchenOrders, [...rowsBetween(state.kitchenOrders, 'createdAt', from), ...ofTickets])
}

interface SlipsClearing {
  storeId: string
  /** All stations if omitted. */
  stationId?: string
}

/**
 * Marks open slips of earlier days as served. Kitchens that work from paper never do, and a station with open slips
 * can't be deleted.
 */
export function clearSlips(state: State, command: Command<SlipsClearing>): void {
  const data = allowKeys(command.data, ['storeId', 'stationId'], 'data')
  const storeId = assertId(data.storeId, 'data.storeId')
  if (!findById(state.stores, storeId)) fail('UNKNOWN_STORE', 'data.storeId names an unknown store')
  const stationId = data.stationId === undefined ? null : assertId(data.stationId, 'data.stationId')
  const isEarlier = earlierDayTest(state, storeId, command.at)
  const slips = heldSlips(state, command.at).filter(
    (slip) => isEarlier(slip) && (!stationId || slip.stationId === stationId),
  )
  changeSlips(state, slips, (slip) => setSlipStatus(slip, 'served', command))
}
