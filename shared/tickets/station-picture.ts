import { sum } from '../core/money.ts'
import { inOrder } from '../core/row-index.ts'
import { findById, linesWithout, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'
import { dishKey, dishOfKey, eachOnce, latestSlip, optionsOfKey, slipDishes } from './slips.ts'
import { slipsBefore, slipsOf } from './ticket-slips.ts'

/** All dishes of a ticket that each station has got: to make, or made. Dishes may have gone to another ticket since. */

/** The dishes of a slip that are still for its ticket: without those that went to others, or were paid. */
export const slipPicture = ({ snapshot, left = [] }: KitchenOrder): SlipLine[] =>
  linesWithout(snapshot ?? [], ({ key }) => sum(left, (row) => (row.key === key ? row.quantity : 0)))

interface Arrival {
  slip: KitchenOrder
  line: SlipLine
}

/** Dishes that came to this ticket after their station had got them for another one, and of which no slip tells it yet. */
function arrivals(state: State, ticketId: string, stationId: string): Arrival[] {
  return slipsBefore(state, ticketId).flatMap((slip) => {
    if (slip.stationId !== stationId || !slip.left) return []
    return slip.left.flatMap(({ key, quantity, to, told }) => {
      const line = to === ticketId && !told && slip.snapshot.find((row) => row.key === key)
      return line ? { slip, line: { ...line, quantity } } : []
    })
  })
}

interface StationPicture {
  lines: SlipLine[]
  /** The ticket from which some of them came since the station's last slip. */
  from: string | null
}

/** All that a station has got for the guests of a ticket, equal dishes as one line. */
export function stationPicture(state: State, ticketId: string, stationId: string): StationPicture {
  const slip = latestSlip(state, ticketId, stationId)
  const arrived = arrivals(state, ticketId, stationId)
  const lines = eachOnce([...(slip ? slipPicture(slip) : []), ...arrived.map(({ line }) => line)])
  // A dish that was split off and came back was this ticket's all along.
  const from = arrived.find((row) => row.slip.ticketId !== ticketId)?.slip.ticketId ?? null
  return { lines, from }
}

/** Whether a slip is about a ticket, or about dishes that went to it. */
export const concerns = (slip: KitchenOrder, ticketId: string): boolean =>
  slip.ticketId === ticketId || slip.left?.some(({ to }) => to === ticketId) === true

/** The slips of a ticket, and of all tickets from which its dishes came. */
export function ticketSlips(state: State, ticketId: string): KitchenOrder[] {
  const tickets = new Set([ticketId])
  // This loop also meets the tickets that are added meanwhile.
  for (const id of tickets)
    for (const { ticketId: from } of slipsBefore(state, id)) if (from !== null) tickets.add(from)
  const slips = [...tickets].map((id) => slipsOf(state, id))
  return slips.length > 1 ? inOrder(state.kitchenOrders ?? [], slips.flat()) : slips.flat()
}

/** Whether a station has slips that are for other guests too: some left the ticket, or came to it. */
export const sharesSlips = (state: State, ticketId: string, stationId: string): boolean =>
  ticketSlips(state, ticketId).some((slip) => slip.stationId === stationId && slip.left?.length)

/** An order that was never touched for so long stands at a station that works from paper: it has begun it. */
const ON_PAPER_MS = 30 * 60_000

/** Whether nobody had begun a slip when its ticket last changed. A printed one counts as begun. */
export function isWaiting(state: State, { status, printStatus, ticketId, createdAt }: KitchenOrder): boolean {
  if (status !== 'new' || printStatus === 'printed') return false
  const changedAt = findById(state.tickets, ticketId)?.updatedAt ?? createdAt
  return !(Date.parse(changedAt) - Date.parse(createdAt) >= ON_PAPER_MS)
}

/**
 * How many of each dish of a ticket a station hasn't begun. Of 2 coffees, 1 begun: the one that somebody takes off is the other,
 * and the one that leaves with guests is the begun one.
 */
function notBegun(state: State, slips: readonly KitchenOrder[], ticketId: string): (key: string) => number {
  const books = new Map<string, { begun: number; waiting: number }>()
  const book = (ticket: string | null, key: string) => {
    const name = `${ticket} ${key}`
    const row = books.get(name) ?? { begun: 0, waiting: 0 }
    books.set(name, row)
    return row
  }
  for (const slip of slips) {
    for (const { key, quantity } of slip.lines ?? []) {
      const row = book(slip.ticketId, key)
      const waiting = quantity < 0 ? Math.max(quantity, -row.waiting) : isWaiting(state, slip) ? quantity : 0
      row.waiting += waiting
      row.begun = Math.max(0, row.begun + quantity - waiting)
    }
    for (const { key, quantity, to } of slip.left ?? []) {
      const row = book(slip.ticketId, key)
      const begun = Math.min(row.begun, quantity)
      const waiting = Math.min(row.waiting, quantity - begun)
      row.begun -= begun
      row.waiting -= waiting
      if (!to) continue
      const next = book(to, key)
      next.begun += begun
      next.waiting += waiting
    }
  }
  return (key) => roundQuantity(book(ticketId, key).waiting)
}

/** A dish at one station. */
export interface SentDish {
  stationId: string
  line: SlipLine
  /** How many of it nobody has begun. */
  waiting: number
  /** The stations that make it together; null where somebody sent it to one station by hand, and perhaps to others. */
  together: readonly string[] | null
}

/** All dishes that the stations have got for a ticket. */
export function sentDishes(state: State, ticketId: string): SentDish[] {
  const kitchenOrders = ticketSlips(state, ticketId)
  return [...new Set(kitchenOrders.map((slip) => slip.stationId))].flatMap((stationId) => {
    const slips = kitchenOrders.filter((slip) => slip.stationId === stationId)
    const waiting = notBegun(state, slips, ticketId)
    // Only slips that went to all stations at once tell who else got the dish.
    const isRouted = slips.at(-1)?.sendId !== undefined
    return stationPicture(state, ticketId, stationId).lines.map((line) => ({
      stationId,
      line,
      waiting: Math.min(line.quantity, waiting(line.key)),
      together: isRouted ? (line.stationIds ?? [stationId]) : null,
    }))
  })
}

type Shared = Pick<SentDish, 'stationId' | 'together'>

const isShared = (one: Shared, other: Shared): boolean =>
  !one.together || !other.together || one.together.includes(other.stationId) || other.together.includes(one.stationId)

/** Stations that make the same dish together stand in one group; those that each made some of it in groups of their own. */
export function shared<Row extends Shared>(rows: readonly Row[]): Row[][] {
  const groups: Row[][] = []
  for (const row of rows) {
    const group = groups.find((members) => members.some((member) => isShared(member, row)))
    if (group) group.push(row)
    else groups.push([row])
  }
  return groups
}

const largest = (rows: ReadonlyArray<{ quantity: number }>): number => Math.max(...rows.map(({ quantity }) => quantity))

type NameOf = (line: SlipLine) => string

function quantities(got: readonly SentDish[], nameOf: NameOf): Map<string, number> {
  const dishes = new Map<string, Map<string, Shared & { quantity: number }>>()
  for (const { stationId, line, together } of got) {
    const name = nameOf(line)
    const stations = dishes.get(name) ?? new Map()
    const before = stations.get(stationId)
    const all = before?.together && together ? [...before.together, ...together] : together
    stations.set(stationId, { stationId, together: all, quantity: (before?.quantity ?? 0) + line.quantity })
    dishes.set(name, stations)
  }
  return new Map(
    [...dishes].map(([name, stations]) => [name, roundQuantity(sum(shared([...stations.values()]), largest))]),
  )
}

/** How many of each dish the stations have got. One counts once, also where the grill makes it and the bar its options. */
export function countSent(got: readonly SentDish[], nameOf: NameOf): Map<string, number> {
  const dishes = new Map<string, number>()
  const groupOf = ({ line }: SentDish) => (line.optionOf ? optionsOfKey(line.key) : '')
  for (const group of new Set(got.map(groupOf))) {
    const rows = got.filter((dish) => groupOf(dish) === group)
    for (const [name, quantity] of quantities(rows, nameOf)) {
      dishes.set(name, Math.max(dishes.get(name) ?? 0, quantity))
    }
  }
  return dishes
}

/** Whether a station has got such a dish for this ticket. */
export function wasSent(state: State, ticketId: string, line: BasketLine): boolean {
  const sent = sentDishes(state, ticketId).map((dish) => dishOfKey(dish.line.key))
  return slipDishes(state, [line]).some(({ key }) => sent.includes(key))
}

/** How many of each dish the stations have got for a ticket. */
export const sentQuantities = (state: State, ticketId: string): Map<string, number> =>
  countSent(sentDishes(state, ticketId), dishKey)
