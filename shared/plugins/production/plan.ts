import { ticketAllergy } from '../../catalogue/allergens.ts'
import { fail } from '../../core/errors.ts'
import { clone, isEqualJson } from '../../core/json.ts'
import { sum } from '../../core/money.ts'
import { assertString, findById, linesWithout, roundQuantity } from '../../core/validate.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../../receipts/refund-status.ts'
import type { SaleRow } from '../../receipts/rows.ts'
import { type Station, stationList } from '../../schemas/stations.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import { lineSent } from '../../tickets/kitchen-data.ts'
import { isNameWithoutTable, slipTicketName } from '../../tickets/places.ts'
import type { KitchenOrder, SlipLine, VoidRow } from '../../tickets/rows.ts'
import {
  assertNewDishesOnSale,
  dishKey,
  dishQuantities,
  freezeTicketLines,
  latestSlip,
  optionsOfKey,
  slipDelta,
  ticketDiningOption,
} from '../../tickets/slips.ts'
import { hasMovedDishes, type SentDish, sentDishes, stationDishes } from '../../tickets/station-picture.ts'
import { slipsConcerning, slipsOf } from '../../tickets/ticket-slips.ts'
import { findEngagement, wasToMake } from '../../value/orders.ts'
import { keepBegunDishes } from './begun-dishes.ts'
import { lineHeld } from './line-data.ts'
import { applyZone, grouped, linesParts, prepStations, type RoutedPart, routeOf, ticketZone } from './routing.ts'
import { saleDishes } from './sale-dishes.ts'
import { productionSetting } from './settings.ts'
import { madeForSale, unsentParts } from './unsent.ts'

/**
 * Computes the slips that each station needs for a ticket. Writes nothing, and gives the same result on all devices.
 */

/** `changes` orders nothing new: it only tells the stations what was voided, moved or renamed. */
export type SendMode = 'all' | 'changes'

export interface PlannedSlip {
  station: Station
  previous: KitchenOrder | null
  /** Dishes to make. Negative quantities are cancelled. */
  lines: SlipLine[]
  /** The station's dishes after this slip. */
  snapshot: SlipLine[]
  nameChanged: boolean
  movedFrom?: string
  /** The station is switched off. It isn't told if the guests change tables. */
  off?: true
}

export interface SendPlan {
  source: SendSource
  lines: SlipLine[]
  /** Stations by key of the dish; empty if it is served directly. */
  routes: Map<string, string[]>
  parts: RoutedPart[]
  slips: PlannedSlip[]
  /** Ids of stations that are switched off and leave the dishes that they hadn't begun to others. */
  leaving: string[]
  usesCounters: boolean
}

const MAX_NOTE = 1000

/** Finds what a send is about: the open ticket or, for `changes`, the last slip of one that was paid or deleted. */
function ticketSource(state: State, ticketId: string, mode: SendMode) {
  const ticket = findById(state.tickets, ticketId)
  if (ticket) {
    return {
      open: true,
      ticket,
      storeId: storeIdOf(ticket),
      lines: ticket.lines,
      name: slipTicketName(state, ticket),
      note: ticket.note ? assertString(ticket.note, 'ticket.note', { max: MAX_NOTE }) : '',
      diningOption: ticketDiningOption(ticket),
    }
  }
  // Stations must still be told of voids if the ticket was paid or deleted.
  const latest = mode === 'changes' && slipsConcerning(state, ticketId).at(-1)
  if (!latest) return fail('UNKNOWN_TICKET', 'save the open ticket before sending it to a station')
  const { storeId, ticketName, note, diningOption } = latest
  return { open: false, ticket: null, storeId, lines: [], name: ticketName, note, diningOption }
}

export type SendSource = ReturnType<typeof ticketSource>

// ---------- what was voided ----------

const voidsSince = (state: State, ticketId: string, since: string | undefined): readonly VoidRow[] =>
  (state.voids ?? []).filter((row) => row.ticketId === ticketId && (!since || row.at >= since))

/** Voided quantities of a ticket by dish: slips may cancel that much. */
export function voidBudget(state: State, ticketId: string, since?: string): Map<string, number> {
  const voidedLines = voidsSince(state, ticketId, since).flatMap(({ lines }) => lines)
  return dishQuantities(voidedLines.flatMap((line) => line.components ?? line))
}

export const lastVoid = (state: State, ticketId: string, since?: string): VoidRow | null =>
  voidsSince(state, ticketId, since).at(-1) ?? null

/**
 * Voided quantities that a station wasn't told of, by dish. If a phone's clock is slow, a void may look older than the
 * last slip: it still counts if no slip has cancelled the dish.
 */
function unreportedVoids(
  state: State,
  ticketId: string,
  previous: KitchenOrder | null,
  optionsKey: string,
): Map<string, number> {
  const budget = voidBudget(state, ticketId, previous?.createdAt)
  const slips = slipsOf(state, ticketId).filter((slip) => slip.stationId === previous?.stationId)
  for (const [dish, voided] of voidBudget(state, ticketId)) {
    const isSameDish = (line: SlipLine) => dishKey(line) === dish && optionsOfKey(line.key) === optionsKey
    const cancelled = sum(slips, ({ lines }) => Math.max(0, -sum(lines.filter(isSameDish), ({ quantity }) => quantity)))
    budget.set(dish, Math.max(budget.get(dish) ?? 0, roundQuantity(voided - cancelled)))
  }
  return budget
}

/** Takes up to the requested quantity of a dish from the budget, and returns how much it got. */
function takeFromBudget(budget: Map<string, number>, line: SlipLine, requested: number): number {
  const available = budget.get(dishKey(line)) ?? 0
  const amount = Math.min(requested, available)
  budget.set(dishKey(line), roundQuantity(available - amount))
  return amount
}

// ---------- one station ----------

interface StationWork {
  state: State
  source: SendSource
  previous: KitchenOrder | null
  /** Dishes that the station has so far, and the ticket that some of them came from. */
  existingDishes: readonly SlipLine[]
  movedFrom: string | null
  /** The dishes that are routed to the station. */
  parts: readonly RoutedPart[]
  /** Indexes of held lines. */
  heldIndexes: ReadonlySet<number>
}

type Delta = Pick<PlannedSlip, 'lines' | 'snapshot' | 'movedFrom'>

const findQuantity = (lines: readonly SlipLine[] | undefined, key: string): number =>
  lines?.find((line) => line.key === key)?.quantity ?? 0

/** Pairs, as `grouped` takes them. */
const linesWithQuantities = (lines: readonly SlipLine[]) => lines.map((line) => [line, line.quantity] as const)
const partsWithQuantities = (parts: readonly RoutedPart[]) => linesWithQuantities(parts.map(({ part }) => part))

/**
 * Computes all changes since the last slip. Held lines order nothing new, but keep what the station already has of
 * them: what other lines don't need, or what their own counter says.
 */
function fullSlip(
  { source, parts, heldIndexes, existingDishes, movedFrom }: StationWork,
  usesCounters: boolean,
): Delta {
  const isHeld = ({ lineIndex }: RoutedPart) => heldIndexes.has(lineIndex)
  const routed = grouped(partsWithQuantities(parts.filter((row) => !isHeld(row))))
  const heldParts = parts.filter(isHeld)
  const countedParts = heldParts.map(({ part, lineIndex }) => {
    const counter = usesCounters && lineSent(source.lines[lineIndex] ?? {})?.parts.find(({ key }) => key === part.key)
    return { ...part, quantity: counter ? Math.min(part.quantity, counter.quantity) : 0 }
  })
  const keptQuantities = grouped(partsWithQuantities(heldParts)).map((line) => {
    const previousQuantity = findQuantity(existingDishes, line.key)
    const spare = previousQuantity - findQuantity(routed, line.key)
    const counterQuantity = Math.min(
      previousQuantity,
      findQuantity(grouped(linesWithQuantities(countedParts)), line.key),
    )
    return [line, Math.min(line.quantity, Math.max(0, spare, counterQuantity))] as const
  })
  const snapshot = keptQuantities.length ? grouped([...linesWithQuantities(routed), ...keptQuantities]) : routed
  return { snapshot, lines: slipDelta(existingDishes, snapshot), ...(movedFrom && { movedFrom }) }
}

/**
 * Cancels only voided dishes. Dishes that are new, or moved to another ticket, change nothing. If the ticket was
 * deleted, all its dishes are cancelled, even if they were changed before.
 */
function changedSlip({ state, source, previous, parts, existingDishes }: StationWork, ticketId: string): Delta {
  const isDeleted = !source.open && lastVoid(state, ticketId)?.kind === 'ticket'
  const current = grouped(partsWithQuantities(parts))
  const budgets = new Map<string, Map<string, number>>()
  const lines: SlipLine[] = []
  const snapshot = existingDishes.flatMap((line) => {
    const missing = Math.max(0, roundQuantity(line.quantity - findQuantity(current, line.key)))
    const optionsKey = optionsOfKey(line.key)
    const budget = budgets.get(optionsKey) ?? unreportedVoids(state, ticketId, previous, optionsKey)
    budgets.set(optionsKey, budget)
    const cancelled = isDeleted ? missing : takeFromBudget(budget, line, missing)
    if (cancelled > 0) lines.push({ ...clone(line), quantity: -cancelled })
    const quantity = roundQuantity(line.quantity - cancelled)
    return quantity > 0 ? { ...clone(line), quantity } : []
  })
  return { snapshot, lines }
}

// ---------- the plan ----------

/** Stations that are switched off, but still have dishes of a ticket. */
function offStations(state: State, received: readonly SentDish[]): Station[] {
  const prep = prepStations(state)
  const ids = [...new Set(received.map(({ stationId }) => stationId))].filter((id) => !findById(prep, id))
  return ids.map((id) => findById(stationList(state), id) ?? { id, name: id, active: false })
}

/**
 * A till may lack an allergy that the stations know, so only `isAllergyRemoved` clears it. Third-party servers refuse a
 * slip that has no other news than an allergy.
 */
export function planSend(state: State, ticketId: string, mode: SendMode = 'all', isAllergyRemoved = false): SendPlan {
  const source = ticketSource(state, ticketId, mode)
  const zone = ticketZone(state, source.ticket)
  const allergy = source.ticket && ticketAllergy(source.ticket)
  const lines = freezeTicketLines(state, source.lines, { min: 0 })
  const routes = new Map(
    lines.map(({ key, itemId }) => [key, applyZone(state, routeOf(state, itemId).stationIds, zone)]),
  )
  const heldIndexes = new Set(source.lines.flatMap((line, index) => (lineHeld(line) ? index : [])))
  const received = sentDishes(state, ticketId)
  const offStationRows = offStations(state, received)
  const parts = keepBegunDishes(linesParts(state, source.lines, zone), received, {
    isWaiting: (index) => heldIndexes.has(index),
    isOff: (id) => findById(offStationRows, id) !== undefined,
  })
  const usesCounters =
    mode === 'all' &&
    source.open &&
    productionSetting(state, 'sentCounters') &&
    (source.lines.some(lineSent) || !slipsOf(state, ticketId).length)

  function planSlip(station: Station, existingDishes: readonly SlipLine[], movedFrom: string | null) {
    const previous = latestSlip(state, ticketId, station.id)
    const stationParts = parts.filter((row) => row.stations.includes(station.id))
    const work = { state, source, previous, existingDishes, movedFrom, parts: stationParts, heldIndexes }
    const delta = mode === 'changes' ? changedSlip(work, ticketId) : fullSlip(work, usesCounters)
    return { station, previous, ...delta }
  }

  const slips = prepStations(state).flatMap((station): PlannedSlip[] => {
    const { lines: existingDishes, from: movedFrom } = stationDishes(state, ticketId, station.id)
    const slip = planSlip(station, existingDishes, movedFrom)
    const { previous } = slip
    if (mode === 'changes' && !previous && !existingDishes.length) return []
    assertNewDishesOnSale(state, slip.lines, lines)
    const nameChanged =
      previous !== null &&
      previous.ticketName !== source.name &&
      !isNameWithoutTable(state, source.ticket, previous.ticketName)
    const hasHeaderChanged =
      nameChanged ||
      (previous !== null &&
        (previous.note !== source.note ||
          previous.diningOption !== source.diningOption ||
          (!state.thirdParty &&
            (allergy !== null || isAllergyRemoved) &&
            !isEqualJson(previous.allergy ?? null, allergy))))
    if (!slip.lines.length && !hasHeaderChanged && !slip.movedFrom) return []
    return [{ ...slip, nameChanged }]
  })
  // A station that is switched off loses the dishes that it hadn't begun, without a slip.
  const leavingStations =
    mode === 'all'
      ? offStationRows.filter(({ id }) => {
          const hasUnbegun = received.some(({ stationId, waiting }) => stationId === id && waiting > 0)
          return hasUnbegun && !hasMovedDishes(state, ticketId, id)
        })
      : []
  const cancelSlips = offStationRows.flatMap((station): PlannedSlip[] => {
    const existingDishes = received.flatMap(({ stationId, line, waiting }): SlipLine[] => {
      const quantity = roundQuantity(line.quantity - (leavingStations.includes(station) ? waiting : 0))
      return stationId === station.id && quantity > 0 ? [{ ...line, quantity }] : []
    })
    const slip = planSlip(station, existingDishes, null)
    return slip.lines.length ? [{ ...slip, nameChanged: false, off: true }] : []
  })
  return {
    source,
    lines,
    routes,
    parts,
    slips: [...slips, ...cancelSlips],
    leaving: leavingStations.map(({ id }) => id),
    usesCounters,
  }
}

/**
 * Dishes of a sale that each station must make. Leaves out orders that were ready at pickup, dishes that were sent for
 * the table before, and refunded ones.
 */
export function planSale(state: State, sale: SaleRow) {
  const isToMake = wasToMake(findEngagement(state, sale.engagementId))
  const refunds = refundedSoFar(state, sale.id)
  const dishes = sale.lines.flatMap((line) =>
    isToMake || line.engagementLineId === undefined
      ? linesWithout(saleDishes({ ...sale, lines: [line] }), () => refundedQuantity(refundsOfLine(refunds, line.id)))
      : [],
  )
  const parts = unsentParts(state, dishes, ticketZone(state, sale), madeForSale(state, sale.id))
  return prepStations(state).flatMap((station) => {
    const lines = grouped(partsWithQuantities(parts.filter((row) => row.stations.includes(station.id))))
    return lines.length ? [{ station, lines }] : []
  })
}
