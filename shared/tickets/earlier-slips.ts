import { endOfBusinessDay } from '../catalogue/business-clock.ts'
import { fail } from '../core/errors.ts'
import { DAY_MS } from '../core/time.ts'
import { allowKeys, assertId, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { stepSlip } from './hand-over.ts'
import type { KitchenOrder } from './rows.ts'
import { changeSlips } from './ticket-slips.ts'

/** Slips that nobody ticked off: the next day begins without them. */

const WAITING_MS = 4 * 3_600_000

/** When this business day began. Whoever ordered in the last four hours still waits, though that was before. */
function dayBegan(state: State, storeId: string, at: string): number {
  const began = Date.parse(endOfBusinessDay(state, storeId, at) ?? '') - DAY_MS
  return Math.min(began, Date.parse(at) - WAITING_MS)
}

/** Tells at an instant which open slips of a store are of an earlier business day. */
export function fromEarlierDay(state: State, storeId: string, at: string): (slip: KitchenOrder) => boolean {
  const before = dayBegan(state, storeId, at)
  return (slip) =>
    slip.storeId === storeId &&
    slip.status !== 'served' &&
    slip.status !== 'cancelled' &&
    Date.parse(slip.createdAt) < before
}

interface SlipsClearing {
  storeId: string
  /** All stations where it is left out. */
  stationId?: string
}

/**
 * Closes the slips of earlier days: their dishes are eaten. Cooks who work from paper never tick a slip off, and a station with
 * open slips can't be deleted.
 */
export function clearSlips(state: State, command: Command<SlipsClearing>): void {
  const data = allowKeys(command.data, ['storeId', 'stationId'], 'data')
  const storeId = assertId(data.storeId, 'data.storeId')
  if (!findById(state.stores, storeId)) fail('UNKNOWN_STORE', 'data.storeId names an unknown store')
  const stationId = data.stationId === undefined ? null : assertId(data.stationId, 'data.stationId')
  const isEarlier = fromEarlierDay(state, storeId, command.at)
  const slips = state.kitchenOrders.filter((slip) => isEarlier(slip) && (!stationId || slip.stationId === stationId))
  changeSlips(state, slips, (slip) => stepSlip(slip, 'served', command))
}
