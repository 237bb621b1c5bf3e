/*
 * Writes kitchen slips for open tickets and moves them through their statuses. A send freezes the
 * ticket's lines, lets the `kitchen.route` hooks adjust them for one station, and compares the
 * result with what that station already knows. The difference becomes a new row in
 * `state.kitchenOrders`, with the full snapshot kept beside it. A status change replaces such a
 * row, if the table of allowed steps permits it.
 */
import { stateForOrderAt } from '../catalogue/past-orders.ts'
import { fail } from '../core/errors.ts'
import { replaceRow } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertString, findById } from '../core/validate.ts'
import { runHooks } from '../schemas/hooks.ts'
import { activeStationIds } from '../schemas/stations.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { storeIdOf } from '../state/shops.ts'
import { cancelSlip, markArrivalsListed, setSlipStatus } from './hand-over.ts'
import { stationCancelledAll } from './not-made.ts'
import { isNameWithoutTable, slipTicketName } from './places.ts'
import { type KitchenOrder, SLIP_STATUSES, type SlipStatus } from './rows.ts'
import {
  assertNewDishesComplete,
  assertNewDishesOnSale,
  freezeTicketLines,
  latestSlip,
  newSlip,
  slipDelta,
  ticketDiningOption,
} from './slips.ts'
import { stationDishes } from './station-picture.ts'
import { requireSlip, slipsOf } from './ticket-slips.ts'

/**
 * A new slip may skip `preparing`, but has to be ready before it is served. Served and cancelled
 * slips have no next status.
 */
const NEXT_STATUSES: Readonly<Record<SlipStatus, readonly SlipStatus[]>> = {
  new: ['preparing', 'ready', 'cancelled'],
  preparing: ['ready', 'cancelled'],
  ready: ['served', 'cancelled'],
  served: [],
  cancelled: [],
}

interface KitchenSending {
  ticketId: string
  stationId?: string
}

/** `kitchen.send`: writes a slip with what changed since the station's last one. */
export function sendToKitchen(state: State, command: Command<KitchenSending>): KitchenOrder {
  const data = allowKeys(command.data, ['ticketId', 'stationId'], 'data')
  const ticket = findById(state.tickets, assertId(data.ticketId, 'data.ticketId'))
  if (!ticket) return fail('UNKNOWN_TICKET', 'save the open ticket before sending it to a station')
  // A missing or empty station means `kitchen`, which is refused like any other if it isn't
  // active.
  const stationId = assertEnum(data.stationId || 'kitchen', activeStationIds(state), 'data.stationId')
  const storeId = storeIdOf(ticket)
  const store = findById(state.stores, storeId)
  if (!store || store.active === false) fail('UNKNOWN_STORE', 'the store of the ticket is unavailable')
  // `previous` gives the header to compare with, and `before` the dishes that the station knows.
  // They can differ: dishes that came from another ticket count as known.
  const previous = latestSlip(state, ticket.id, stationId)
  const { lines: before, from: movedFrom } = stationDishes(state, ticket.id, stationId)
  const lines = freezeTicketLines(state, ticket.lines)
  const snapshot = runHooks('kitchen.route', state, lines, { storeId, stationId, ticket, command })
  const ticketName = slipTicketName(state, ticket)
  const isSameName = (name: string) => name === ticketName || isNameWithoutTable(state, ticket, name)
  const note = ticket.note ? assertString(ticket.note, 'ticket.note', { max: 1000 }) : ''
  const diningOption = ticketDiningOption(ticket)

  // Known coffee 3 against coffee 1 now gives coffee -2.
  const delta = slipDelta(before, snapshot)
  // Uses the catalogue as of the time of the command, so an order that arrives late isn't refused
  // for what was switched off since. The checks get the delta, so dishes sent earlier don't block
  // the next ones.
  const shop = stateForOrderAt(state, command.at)
  assertNewDishesOnSale(shop, delta, lines)
  assertNewDishesComplete(shop, ticket.lines, delta)
  // Without a previous slip this is false, as `note` is a string and never undefined.
  const hasSameHeader =
    previous?.note === note && previous.diningOption === diningOption && isSameName(previous.ticketName)
  // Dishes that moved here from another ticket need a new slip, even if nothing else changed.
  if (previous && !delta.length && hasSameHeader && !movedFrom) {
    fail('KITCHEN_NO_CHANGES', 'this ticket was already sent to this station without changes')
  }
  // For moved dishes the cook knows the name of the table they came from, not that of this
  // ticket's last slip.
  const formerName = movedFrom ? slipsOf(state, movedFrom).at(-1)?.ticketName : previous?.ticketName
  const place = { ticketId: ticket.id, ticketName, stationId, storeId }
  const slip = {
    ...newSlip(state, command, command.id, { ...place, lines: delta, snapshot, note, diningOption, previous }),
    ...(movedFrom && { movedFrom }),
    ...(formerName !== undefined && !isSameName(formerName) && { previousTicketName: formerName }),
  }
  state.kitchenOrders ??= []
  markArrivalsListed(state, ticket.id, [stationId])
  // If the station cancelled everything on this slip, it is stored as cancelled at once.
  state.kitchenOrders.push(stationCancelledAll(state, slip) ? cancelSlip(slip, command) : slip)
  return slip
}

interface SlipStep {
  id: string
  status: SlipStatus
}

export function changeKitchenStatus(state: State, command: Command<SlipStep>): KitchenOrder {
  const data = allowKeys(command.data, ['id', 'status'], 'data')
  const slip = requireSlip(state, data.id)
  const status = assertEnum(data.status, SLIP_STATUSES, 'data.status')
  // No status lists itself, so repeating the current one is refused too.
  if (!NEXT_STATUSES[slip.status]?.includes(status)) {
    fail('KITCHEN_TRANSITION_INVALID', 'this slip status change is not allowed')
  }
  const next = setSlipStatus(slip, status, command)
  replaceRow(state.kitchenOrders, slip, next)
  return next
}
