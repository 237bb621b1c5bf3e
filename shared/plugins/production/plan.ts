import { ticketAllergy } from '../../catalogue/allergens.ts'
import { fail } from '../../core/errors.ts'
import { clone, isEqualJson } from '../../core/json.ts'
import { sum } from '../../core/money.ts'
import { assertString, findById, linesWithout, roundQuantity } from '../../core/validate.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../../receipts/refund-status.ts'
import type { SaleRow } from '../../receipts/rows.ts'
import { type Station, stationList } from '../../schemas/stations.ts'
import type { State } from '../../state/model.ts'
import { ticketStore } from '../../state/shops.ts'
import { lineSent } from '../../tickets/kitchen-data.ts'
import { servedAt } from '../../tickets/places.ts'
import type { KitchenOrder, SlipLine, VoidRow } from '../../tickets/rows.ts'
import {
  assertPrepared,
  dishKey,
  dishQuantities,
  freezeTicketLines,
  latestSlip,
  optionsOfKey,
  slipDelta,
  ticketDiningOption,
} from '../../tickets/slips.ts'
import { type SentDish, sentDishes, sharesSlips, stationDishes } from '../../tickets/station-picture.ts'
import { slipsConcerning, slipsOf } from '../../tickets/ticket-slips.ts'
import { findEngagement, wasToMake } from '../../value/orders.ts'
import { withBegun } from './begun.ts'
import { lineHeld } from './line-data.ts'
import { applyZone, grouped, linesParts, prepStations, type RoutedPart, routeOf, ticketZone } from './routing.ts'
import { saleDishes } from './sale-dishes.ts'
import { productionSetting } from './settings.ts'
import { madeForSale, unsentParts } from './unsent.ts'

/** Works out what each station is due for a ticket. It writes nothing, and comes out the same on every device. */

/** `changes` produces nothing new: it only tells the stations what was voided, moved or renamed. */
export type SendMode = 'all' | 'changes'

export interface PlannedSlip {
  station: Station
  previous: KitchenOrder | null
  /** To produce, or with a negative quantity to cancel. */
  lines: SlipLine[]
  /** What the station holds from now on. */
  snapshot: SlipLine[]
  nameChanged: boolean
  movedFrom?: string
  /** The station is switched off: nobody there is told where the guests sit now. */
  off?: true
}

export interface SendPlan {
  source: SendSource
  lines: SlipLine[]
  /** The stations of each line; none where it is served directly. */
  routes: Map<string, string[]>
  parts: RoutedPart[]
  slips: PlannedSlip[]
  /** Stations that are switched off, and leave to others what they hadn't begun. */
  leaving: string[]
  counters: boolean
}

const MAX_NOTE = 1000

function ticketSource(state: State, ticketId: string, mode: SendMode) {
  const ticket = findById(state.tickets, ticketId)
  if (ticket) {
    return {
      open: true,
      ticket,
      storeId: ticketStore(ticket),
      lines: ticket.lines,
      name: servedAt(state, ticket),
      note: ticket.note ? assertString(ticket.note, 'ticket.note', { max: MAX_NOTE }) : '',
      diningOption: ticketDiningOption(ticket),
    }
  }
  // Of a ticket that was paid or deleted, stations still have to hear what was voided.
  const last = mode === 'changes' && slipsConcerning(state, ticketId).at(-1)
  if (!last) return fail('UNKNOWN_TICKET', 'save the open ticket before sending it to a station')
  const { storeId, ticketName, note, diningOption } = last
  return { open: false, ticket: null, storeId, lines: [], name: ticketName, note, diningOption }
}

export type SendSource = ReturnType<typeof ticketSource>

// ---------- what was voided ----------

const voidsSince = (state: State, ticketId: string, since: string | undefined): readonly VoidRow[] =>
  (state.voids ?? []).filter((row) => row.ticketId === ticketId && (!since || row.at >= since))

export function voidBudget(state: State, ticketId: string, since?: string): Map<string, number> {
  const lost = voidsSince(state, ticketId, since).flatMap(({ lines }) => lines)
  return dishQuantities(lost.flatMap((line) => line.components ?? line))
}

export const lastVoid = (state: State, ticketId: string, since?: string): VoidRow | null =>
  voidsSince(state, ticketId, since).at(-1) ?? null

/**
 * The voids that a station has yet to hear of. By a phone's late clock, one may be older than the last slip: it is still due
 * where no slip has cancelled the dish.
 */
function untold(state: State, ticketId: string, previous: KitchenOrder | null, group: string): Map<string, number> {
  const budget = voidBudget(state, ticketId, previous?.createdAt)
  const slips = slipsOf(state, ticketId).filter((slip) => slip.stationId === previous?.stationId)
  for (const [dish, lost] of voidBudget(state, ticketId)) {
    const isIt = (line: SlipLine) => dishKey(line) === dish && optionsOfKey(line.key) === group
    const told = sum(slips, ({ lines }) => Math.max(0, -sum(lines.filter(isIt), ({ quantity }) => quantity)))
    budget.set(dish, Math.max(budget.get(dish) ?? 0, roundQuantity(lost - told)))
  }
  return budget
}

/** Takes as much as the voids allow, and lowers what they still allow. */
function spend(budget: Map<string, number>, line: SlipLine, wanted: number): number {
  const left = budget.get(dishKey(line)) ?? 0
  const taken = Math.min(wanted, left)
  budget.set(dishKey(line), roundQuantity(left - taken))
  return taken
}

// ---------- one station ----------

interface StationWork {
  state: State
  source: SendSource
  previous: KitchenOrder | null
  /** What the station made so far, and from which ticket some of that came. */
  had: readonly SlipLine[]
  from: string | null
  /** The dishes that are routed to the station. */
  parts: readonly RoutedPart[]
  /** The lines that wait, by their places. */
  waits: ReadonlySet<number>
}

type Delta = Pick<PlannedSlip, 'lines' | 'snapshot' | 'movedFrom'>

const quantityOf = (lines: readonly SlipLine[] | undefined, key: string): number =>
  lines?.find((line) => line.key === key)?.quantity ?? 0

const rowsOf = (lines: readonly SlipLine[]) => lines.map((line) => [line, line.quantity] as const)
const rows = (parts: readonly RoutedPart[]) => rowsOf(parts.map(({ part }) => part))

/**
 * Everything since the last slip. A held line asks for nothing new, and keeps what the station already had of it: what the others
 * don't need, or what its own counter says.
 */
function fullSlip({ source, parts, waits, had, from }: StationWork, counters: boolean): Delta {
  const isWaiting = ({ lineIndex }: RoutedPart) => waits.has(lineIndex)
  const routed = grouped(rows(parts.filter((row) => !isWaiting(row))))
  const waiting = parts.filter(isWaiting)
  const claimed = waiting.map(({ part, lineIndex }) => {
    const sent = counters && lineSent(source.lines[lineIndex] ?? {})?.parts.find(({ key }) => key === part.key)
    return { ...part, quantity: sent ? Math.min(part.quantity, sent.quantity) : 0 }
  })
  const kept = grouped(rows(waiting)).map((line) => {
    const before = quantityOf(had, line.key)
    const spare = before - quantityOf(routed, line.key)
    const own = Math.min(before, quantityOf(grouped(rowsOf(claimed)), line.key))
    return [line, Math.min(line.quantity, Math.max(0, spare, own))] as const
  })
  const snapshot = kept.length ? grouped([...rowsOf(routed), ...kept]) : routed
  return { snapshot, lines: slipDelta(had, snapshot), ...(from && { movedFrom: from }) }
}

/**
 * Cancels only what was voided: a dish that is new, or went to another ticket, changes nothing. Of a deleted ticket all goes,
 * also dishes that its guests had changed.
 */
function changedSlip({ state, source, previous, parts, had }: StationWork, ticketId: string): Delta {
  const isDeleted = !source.open && lastVoid(state, ticketId)?.kind === 'ticket'
  const current = grouped(rows(parts))
  const budgets = new Map<string, Map<string, number>>()
  const lines: SlipLine[] = []
  const snapshot = had.flatMap((line) => {
    const gone = Math.max(0, roundQuantity(line.quantity - quantityOf(current, line.key)))
    const group = optionsOfKey(line.key)
    const budget = budgets.get(group) ?? untold(state, ticketId, previous, group)
    budgets.set(group, budget)
    const drop = isDeleted ? gone : spend(budget, line, gone)
    if (drop > 0) lines.push({ ...clone(line), quantity: -drop })
    const quantity = roundQuantity(line.quantity - drop)
    return quantity > 0 ? { ...clone(line), quantity } : []
  })
  return { snapshot, lines }
}

// ---------- the plan ----------

/** Stations that are switched off, and still hold something of a ticket. */
function offStations(state: State, got: readonly SentDish[]): Station[] {
  const prep = prepStations(state)
  const ids = [...new Set(got.map(({ stationId }) => stationId))].filter((id) => !findById(prep, id))
  return ids.map((id) => findById(stationList(state), id) ?? { id, name: id, active: false })
}

/** A till may lack an allergy that the stations know: only `noAllergy` says that somebody has taken it back. */
export function planSend(state: State, ticketId: string, mode: SendMode = 'all', noAllergy = false): SendPlan {
  const source = ticketSource(state, ticketId, mode)
  const zone = ticketZone(state, source.ticket)
  const allergy = source.ticket && ticketAllergy(source.ticket)
  const lines = freezeTicketLines(state, source.lines, { min: 0 })
  const routes = new Map(
    lines.map(({ key, itemId }) => [key, applyZone(state, routeOf(state, itemId).stationIds, zone)]),
  )
  const waits = new Set(source.lines.flatMap((line, index) => (lineHeld(line) ? index : [])))
  const got = sentDishes(state, ticketId)
  const off = offStations(state, got)
  const parts = withBegun(linesParts(state, source.lines, zone), got, {
    isWaiting: (index) => waits.has(index),
    isOff: (id) => findById(off, id) !== undefined,
  })
  const counters =
    mode === 'all' &&
    source.open &&
    productionSetting(state, 'sentCounters') &&
    (source.lines.some(lineSent) || !slipsOf(state, ticketId).length)

  function planned(station: Station, had: readonly SlipLine[], from: string | null) {
    const previous = latestSlip(state, ticketId, station.id)
    const own = parts.filter((row) => row.stations.includes(station.id))
    const work = { state, source, previous, had, from, parts: own, waits }
    const delta = mode === 'changes' ? changedSlip(work, ticketId) : fullSlip(work, counters)
    return { station, previous, ...delta }
  }

  const slips = prepStations(state).flatMap((station): PlannedSlip[] => {
    const { lines: had, from } = stationDishes(state, ticketId, station.id)
    const slip = planned(station, had, from)
    const { previous } = slip
    if (mode === 'changes' && !previous && !had.length) return []
    assertPrepared(state, slip.lines)
    const nameChanged = previous !== null && previous.ticketName !== source.name
    const headChanged =
      nameChanged ||
      (previous !== null &&
        (previous.note !== source.note ||
          previous.diningOption !== source.diningOption ||
          ((allergy !== null || noAllergy) && !isEqualJson(previous.allergy ?? null, allergy))))
    if (!slip.lines.length && !headChanged && !slip.movedFrom) return []
    return [{ ...slip, nameChanged }]
  })
  // What nobody had begun at a station that is off leaves it without a word.
  const leaving =
    mode === 'all'
      ? off.filter(({ id }) => {
          const hasMore = got.some(({ stationId, waiting }) => stationId === id && waiting > 0)
          return hasMore && !sharesSlips(state, ticketId, id)
        })
      : []
  const cancelled = off.flatMap((station): PlannedSlip[] => {
    const had = got.flatMap(({ stationId, line, waiting }): SlipLine[] => {
      const quantity = roundQuantity(line.quantity - (leaving.includes(station) ? waiting : 0))
      return stationId === station.id && quantity > 0 ? [{ ...line, quantity }] : []
    })
    const slip = planned(station, had, null)
    return slip.lines.length ? [{ ...slip, nameChanged: false, off: true }] : []
  })
  return {
    source,
    lines,
    routes,
    parts,
    slips: [...slips, ...cancelled],
    leaving: leaving.map(({ id }) => id),
    counters,
  }
}

/**
 * What a sale asks of each station: an order that was ready when it was picked up is not made again, nor what its table had
 * before it paid, and nobody waits for what was given back.
 */
export function planSale(state: State, sale: SaleRow) {
  const toMake = wasToMake(findEngagement(state, sale.engagementId))
  const refunds = refundedSoFar(state, sale.id)
  const dishes = sale.lines.flatMap((line) =>
    toMake || line.engagementLineId === undefined
      ? linesWithout(saleDishes({ ...sale, lines: [line] }), () => refundedQuantity(refundsOfLine(refunds, line.id)))
      : [],
  )
  const parts = unsentParts(state, dishes, ticketZone(state, sale), madeForSale(state, sale.id))
  return prepStations(state).flatMap((station) => {
    const lines = grouped(rows(parts.filter((row) => row.stations.includes(station.id))))
    return lines.length ? [{ station, lines }] : []
  })
}
