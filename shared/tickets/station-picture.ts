import { sum } from '../core/money.ts'
import { inListOrder, rowsNaming, rowsWith } from '../core/row-index.ts'
import { findById, linesWithout, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import { soldWith } from '../state/dish-destinations.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'
import { dishKey, dishOfKey, joinEqualLines, latestSlip, optionsOfKey, slipDishes } from './slips.ts'
import { slipsMovedTo, slipsOf } from './ticket-slips.ts'

/**
 * The dishes of a ticket that each station has received, whether made or not, including those that came from other
 * tickets.
 */

/** The snapshot without dishes that moved to other tickets or were paid. */
export const remainingDishes = ({ snapshot, left = [] }: KitchenOrder): SlipLine[] =>
  linesWithout(snapshot ?? [], ({ key }) => sum(left, (row) => (row.key === key ? row.quantity : 0)))

interface Arrival {
  slip: KitchenOrder
  line: SlipLine
}

/** Dishes that moved to this ticket after they were sent, and that no slip of it lists yet. */
function arrivals(state: State, ticketId: string, stationId: string): Arrival[] {
  return slipsMovedTo(state, ticketId).flatMap((slip) => {
    if (slip.stationId !== stationId || !slip.left) return []
    return slip.left.flatMap(({ key, quantity, to, told }) => {
      const line = to === ticketId && !told && slip.snapshot.find((row) => row.key === key)
      return line ? { slip, line: { ...line, quantity } } : []
    })
  })
}

interface StationDishes {
  lines: SlipLine[]
  /** The ticket that some of them came from since the last slip. */
  from: string | null
}

/** The dishes of a ticket that one station has. */
export function stationDishes(state: State, ticketId: string, stationId: string): StationDishes {
  const slip = latestSlip(state, ticketId, stationId)
  const arrived = arrivals(state, ticketId, stationId)
  const lines = joinEqualLines([...(slip ? remainingDishes(slip) : []), ...arrived.map(({ line }) => line)])
  // Dishes that were split off and merged again didn't move.
  const from = arrived.find((row) => row.slip.ticketId !== ticketId)?.slip.ticketId ?? null
  return { lines, from }
}

/** True for slips of the ticket, and for those whose dishes moved to it. */
export const isAboutTicket = (slip: KitchenOrder, ticketId: string): boolean =>
  slip.ticketId === ticketId || slip.left?.some(({ to }) => to === ticketId) === true

/** The slips of a ticket, and of all tickets that its dishes came from. */
export function ticketSlips(state: State, ticketId: string): KitchenOrder[] {
  const tickets = new Set([ticketId])
  // Also visits the tickets added in the loop.
  for (const id of tickets)
    for (const { ticketId: from } of slipsMovedTo(state, id)) if (from !== null) tickets.add(from)
  const slips = [...tickets].map((id) => slipsOf(state, id))
  return slips.length > 1 ? inListOrder(state.kitchenOrders ?? [], slips.flat()) : slips.flat()
}

/**
 * Slips that the station should read before this one, since it may cancel their dishes: earlier ones of the same
 * guests, also from before they moved or paid. Slips that the station has begun from its screen are left out.
 */
export function slipsBefore(state: State, { id, ticketId, saleId = '', stationId }: KitchenOrder): KitchenOrder[] {
  const { kitchenOrders } = state
  const ticketIds = ticketId
    ? [ticketId]
    : rowsNaming(kitchenOrders, soldWith, saleId).flatMap((row) => row.ticketId ?? [])
  const tableSlips = ticketIds.flatMap((ticket) => ticketSlips(state, ticket))
  const slips = inListOrder(kitchenOrders, [...tableSlips, ...rowsWith(kitchenOrders, 'saleId', saleId)])
  const place = slips.findIndex((slip) => slip.id === id)
  return slips.slice(0, place).filter((slip) => slip.stationId === stationId && slip.status === 'new')
}

/** True if dishes on this station's slips have moved to another ticket or from one, or were paid. */
export const hasMovedDishes = (state: State, ticketId: string, stationId: string): boolean =>
  ticketSlips(state, ticketId).some((slip) => slip.stationId === stationId && slip.left?.length)

/** A slip that wasn't touched for so long is at a station that works from paper, which has begun it. */
const ON_PAPER_MS = 30 * 60_000

/**
 * True if the station hasn't begun the slip. Printed slips count as begun, and so do those that were `ON_PAPER_MS` old
 * when their ticket last changed.
 */
export function isWaiting(state: State, { status, printStatus, ticketId, createdAt }: KitchenOrder): boolean {
  if (status !== 'new' || printStatus === 'printed') return false
  const changedAt = findById(state.tickets, ticketId)?.updatedAt ?? createdAt
  return !(Date.parse(changedAt) - Date.parse(createdAt) >= ON_PAPER_MS)
}

/**
 * Returns a lookup by line key: how many dishes of the ticket a station hasn't begun. Removed dishes are taken from
 * these first, moved ones from the begun ones.
 */
function countNotBegun(state: State, slips: readonly KitchenOrder[], ticketId: string): (key: string) => number {
  const counts = new Map<string, { begun: number; waiting: number }>()
  const countsOf = (ticket: string | null, key: string) => {
    const name = `${ticket} ${key}`
    const row = counts.get(name) ?? { begun: 0, waiting: 0 }
    counts.set(name, row)
    return row
  }
  for (const slip of slips) {
    for (const { key, quantity } of slip.lines ?? []) {
      const row = countsOf(slip.ticketId, key)
      const waiting = quantity < 0 ? Math.max(quantity, -row.waiting) : isWaiting(state, slip) ? quantity : 0
      row.waiting += waiting
      row.begun = Math.max(0, row.begun + quantity - waiting)
    }
    for (const { key, quantity, to } of slip.left ?? []) {
      const row = countsOf(slip.ticketId, key)
      const begun = Math.min(row.begun, quantity)
      const waiting = Math.min(row.waiting, quantity - begun)
      row.begun -= begun
      row.waiting -= waiting
      if (!to) continue
      const next = countsOf(to, key)
      next.begun += begun
      next.waiting += waiting
    }
  }
  return (key) => roundQuantity(countsOf(ticketId, key).waiting)
}

export interface SentDish {
  stationId: string
  line: SlipLine
  /** Quantity not begun. */
  waiting: number
  /** Stations that make it together; null if it was sent by hand, perhaps to several. */
  together: readonly string[] | null
}

/** The dishes of a ticket that were sent, by station. */
export function sentDishes(state: State, ticketId: string): SentDish[] {
  const kitchenOrders = ticketSlips(state, ticketId)
  return [...new Set(kitchenOrders.map((slip) => slip.stationId))].flatMap((stationId) => {
    const slips = kitchenOrders.filter((slip) => slip.stationId === stationId)
    const waiting = countNotBegun(state, slips, ticketId)
    // Only slips that were sent to all stations at once list who else makes a dish.
    const isRouted = slips.at(-1)?.sendId !== undefined
    return stationDishes(state, ticketId, stationId).lines.map((line) => ({
      stationId,
      line,
      waiting: Math.min(line.quantity, waiting(line.key)),
      together: isRouted ? (line.stationIds ?? [stationId]) : null,
    }))
  })
}

type Shared = Pick<SentDish, 'stationId' | 'together'>

const areMadeTogether = (a: Shared, b: Shared): boolean =>
  !a.together || !b.together || a.together.includes(b.stationId) || b.together.includes(a.stationId)

/** Groups stations that make a dish together. Stations that each made some of it are in groups of their own. */
export function groupMadeTogether<Row extends Shared>(rows: readonly Row[]): Row[][] {
  const groups: Row[][] = []
  for (const row of rows) {
    const group = groups.find((members) => members.some((member) => areMadeTogether(member, row)))
    if (group) group.push(row)
    else groups.push([row])
  }
  return groups
}

const largestQuantity = (rows: ReadonlyArray<{ quantity: number }>): number =>
  Math.max(...rows.map(({ quantity }) => quantity))

type NameOf = (line: SlipLine) => string

function countByName(received: readonly SentDish[], nameOf: NameOf): Map<string, number> {
  const dishes = new Map<string, Map<string, Shared & { quantity: number }>>()
  for (const { stationId, line, together } of received) {
    const name = nameOf(line)
    const stations = dishes.get(name) ?? new Map()
    const previous = stations.get(stationId)
    const stationIds = previous?.together && together ? [...previous.together, ...together] : together
    stations.set(stationId, { stationId, together: stationIds, quantity: (previous?.quantity ?? 0) + line.quantity })
    dishes.set(name, stations)
  }
  return new Map(
    [...dishes].map(([name, stations]) => [
      name,
      roundQuantity(sum(groupMadeTogether([...stations.values()]), largestQuantity)),
    ]),
  )
}

/** A dish counts once, even if the grill makes it and the bar its options. */
export function countSent(received: readonly SentDish[], nameOf: NameOf): Map<string, number> {
  const dishes = new Map<string, number>()
  const groupOf = ({ line }: SentDish) => (line.optionOf ? optionsOfKey(line.key) : '')
  for (const group of new Set(received.map(groupOf))) {
    const rows = received.filter((dish) => groupOf(dish) === group)
    for (const [name, quantity] of countByName(rows, nameOf)) {
      dishes.set(name, Math.max(dishes.get(name) ?? 0, quantity))
    }
  }
  return dishes
}

/** True if a station has this dish for the ticket, with the same options and note. */
export function wasSent(state: State, ticketId: string, line: BasketLine): boolean {
  const sent = sentDishes(state, ticketId).map((dish) => dishOfKey(dish.line.key))
  return slipDishes(state, [line]).some(({ key }) => sent.includes(key))
}

/** Quantities that were sent, by `dishKey`. */
export const sentQuantities = (state: State, ticketId: string): Map<string, number> =>
  countSent(sentDishes(state, ticketId), dishKey)
