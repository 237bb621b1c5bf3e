/*
 * Handles commands that add or amend slips outside a normal send. A message is validated
 * completely, then becomes one slip without lines per station, built and stored by the same
 * functions as sent dishes. Reprints and print results go through `updateSlip`, which looks up one
 * slip and replaces it with a changed copy. Both keep a list of their latest entries on the slip
 * itself.
 */
import { fail } from '../../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertId,
  assertString,
  findById,
  optionalText,
} from '../../core/validate.ts'
import { stationList } from '../../schemas/stations.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE, storeIdOf } from '../../state/shops.ts'
import { slipTicketName } from '../../tickets/places.ts'
import { type KitchenOrder, PRINT_TRANSPORTS, type PrintAttempt } from '../../tickets/rows.ts'
import { changeSlips, requireSlip } from '../../tickets/ticket-slips.ts'
import { MAX_ROUTE_STATIONS } from './routes.ts'
import { addSlips, assertKitchenStore } from './send.ts'
import { createStationSlip } from './slip.ts'

/** Commands for messages to the kitchen, reprints, and the results of prints. */

export const MAX_MESSAGE = 200
/**
 * When a list is full, the oldest entries are dropped.
 */
const MAX_PRINTS = 10
const MAX_REPRINTS = 50

interface StationMessage {
  stationIds: string[]
  text: string
  ticketId?: string | null
  storeId?: string | null
}

/** `production.message`: writes a slip with the text for each of the stations. */
export function messageCommand(state: State, command: Command<StationMessage>): void {
  const data = allowKeys(command.data, ['stationIds', 'text', 'ticketId', 'storeId'], 'data')
  // The limit applies before trimming, so surrounding spaces count towards it. A text of spaces
  // alone becomes empty and is refused below.
  const text = assertString(data.text, 'data.text', { max: MAX_MESSAGE }).trim()
  if (!text) fail('PRODUCTION_MESSAGE_EMPTY', 'data.text: write the message for the stations')
  // Null means that no ticket was named, undefined that the named one wasn't found. Only the
  // second is an error.
  const ticket = data.ticketId == null ? null : findById(state.tickets, assertId(data.ticketId, 'data.ticketId'))
  if (ticket === undefined) fail('UNKNOWN_TICKET', 'the ticket of this message is not open')
  // The ticket decides the store, and a `storeId` sent along must match it. Without a ticket, the
  // main store is the default.
  const storeId = ticket ? storeIdOf(ticket) : assertId(data.storeId ?? MAIN_STORE, 'data.storeId')
  if (data.storeId != null && data.storeId !== storeId) {
    fail('TICKET_MISMATCH', 'the ticket belongs to another store')
  }
  assertKitchenStore(state, storeId, 'the store is unavailable')

  const allStations = stationList(state)
  // One bad station id refuses the whole message, because slips are written only after all ids
  // have passed.
  const ids = assertEach(data.stationIds, 'data.stationIds', { min: 1, max: MAX_ROUTE_STATIONS }, (value, path) => {
    const id = assertId(value, path)
    const station = findById(allStations, id)
    if (!station) fail('STATION_UNKNOWN', `${path}: unknown station "${id}"`)
    if (station.active === false) fail('STATION_INACTIVE', `${path}: station "${id}" is switched off`)
    return id
  })
  // `ticketId` stays null even if a ticket was named; the link is kept in `refTicketId` instead.
  const content = {
    ticketId: null,
    ticketName: ticket ? slipTicketName(state, ticket) : '',
    storeId,
    note: '',
    diningOption: '',
    lines: [],
    snapshot: [],
    kind: 'message' as const,
  }
  const extraFields = { text, ...(ticket && { refTicketId: ticket.id }) }
  const stations = allStations.filter((station) => ids.includes(station.id))
  // Slips follow the order of the request, without duplicates: `bar`, `grill`, `bar` gives `bar`,
  // `grill`. A repeated station would otherwise get two slips with the same id, as the id consists
  // of command and station.
  const inOrder = [...new Set(ids)].flatMap((id) => findById(stations, id) ?? [])
  addSlips(
    state,
    inOrder.map((station) => createStationSlip(state, command, station, content, extraFields)),
  )
}

/**
 * `change` gets the stored slip and returns its replacement; the callers here build a new object
 * instead of editing the old one.
 */
function updateSlip(state: State, orderId: unknown, change: (slip: KitchenOrder) => KitchenOrder): void {
  changeSlips(state, [requireSlip(state, orderId, 'data.orderId')], change)
}

interface SlipReprint {
  orderId: string
}

/** `production.reprint`: gives the next copy of a slip its number. */
export function reprintCommand(state: State, command: Command<SlipReprint>): void {
  const data = allowKeys(command.data, ['orderId'], 'data')
  const { at, actor, deviceId } = command
  updateSlip(state, data.orderId, (slip) => {
    // The counter goes on when the list is cut. The first reprint has count 1 and copy 2; after 51
    // reprints the count is 51 and the list holds copies 3 to 52.
    const reprintCount = (slip.reprintCount ?? 0) + 1
    // The first print is copy 1.
    const reprint = { copy: reprintCount + 1, at, actor, deviceId }
    return { ...slip, reprintCount, reprints: [...(slip.reprints ?? []), reprint].slice(-MAX_REPRINTS) }
  })
}

interface SlipPrinted {
  orderId: string
  ok: boolean
  transport: PrintAttempt['transport']
  error?: string | null
}

/**
 * `production.printed`: records the result of a print. A slip that was printed once stays so if another print fails.
 */
export function printedCommand(state: State, command: Command<SlipPrinted>): void {
  const data = allowKeys(command.data, ['orderId', 'ok', 'transport', 'error'], 'data')
  const ok = assertBoolean(data.ok, 'data.ok')
  const transport = assertEnum(data.transport, PRINT_TRANSPORTS, 'data.transport')
  const error = optionalText(data.error, 'data.error', { max: 200 })
  const { at, actor, deviceId } = command
  // An error text sent with a successful print is dropped.
  const attempt: PrintAttempt = { at, deviceId, actor, transport, ok, ...(!ok && error && { error }) }
  updateSlip(state, data.orderId, (slip) => {
    // Keeps the time of the first success. A failure followed by a success gives `printed` with
    // the time of the success, and a later failure changes neither.
    const printedAt = slip.printedAt ?? (ok ? at : undefined)
    return {
      ...slip,
      prints: [...(slip.prints ?? []), attempt].slice(-MAX_PRINTS),
      printStatus: printedAt ? 'printed' : 'failed',
      ...(printedAt && { printedAt }),
    }
  })
}
