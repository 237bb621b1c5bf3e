import { ticketAllergy } from '../catalogue/allergens.ts'
import { findMenuByNote } from '../catalogue/menus.ts'
import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { lineSent } from './kitchen-data.ts'
import { slipTicketName } from './places.ts'
import type { KitchenOrder, LeftDish, SlipLine, SlipStatus, Ticket } from './rows.ts'
import { lastAllergy } from './slip-now.ts'
import { dishKey, dishOfKey, slipDishes } from './slips.ts'
import {
  countSent,
  groupMadeTogether,
  isWaiting,
  remainingDishes,
  type SentDish,
  sentDishes,
} from './station-picture.ts'
import { changeSlips, slipsConcerning, slipsMovedTo, slipsOf } from './ticket-slips.ts'
import { sentLines, splitUnsent } from './unsent-lines.ts'

/**
 * Dishes that were sent to a station move to another ticket, or are paid. Their slip notes where they went (`left`), so
 * that no dish is cooked twice and a later cancellation still reaches the cook.
 */

type Destination = Omit<LeftDish, 'key' | 'quantity' | 'told'>

/** Returns how many of a dish to move, at most `limit`. */
type Take = (stationId: string, key: string, limit: number) => number

/** Notes on a ticket's slips which of its dishes went to `destination`. `take` says how many of each. */
function recordLeftDishes(state: State, ticketId: string, destination: Destination, take: Take): void {
  if (!state.kitchenOrders?.length) return
  const latest = new Map(slipsOf(state, ticketId).map((slip) => [slip.stationId, slip]))
  changeSlips(state, slipsConcerning(state, ticketId), (slip) => {
    const { ticketName, ...target } = destination
    const hasOtherName = ticketName !== undefined && ticketName !== slip.ticketName
    const leftDish = (key: string, quantity: number) => ({
      key,
      quantity,
      ...target,
      ...(hasOtherName && { ticketName }),
    })
    const isLatest = latest.get(slip.stationId) === slip
    const isInTransit = (row: LeftDish) => row.to === ticketId && !row.told
    if (!isLatest && !slip.left?.some(isInTransit)) return slip
    const inTransit = (slip.left ?? []).flatMap((row): LeftDish[] => {
      const going = isInTransit(row) ? take(slip.stationId, row.key, row.quantity) : 0
      const staying = roundQuantity(row.quantity - going)
      return [...(staying > 0 ? [{ ...row, quantity: staying }] : []), ...(going > 0 ? [leftDish(row.key, going)] : [])]
    })
    const fromSnapshot = (isLatest ? remainingDishes(slip) : []).flatMap(({ key, quantity }): LeftDish[] => {
      const going = take(slip.stationId, key, quantity)
      return going > 0 ? [leftDish(key, going)] : []
    })
    const left = [...inTransit, ...fromSnapshot]
    return left.length ? { ...slip, left } : slip
  })
}

const stationDishKey = (stationId: string, key: string): string => `${stationId} ${key}`

/** Returns a `Take` that spends the budget of each dish over the slips, in their order. */
function takeWithin(budget: Map<string, number>): Take {
  return (stationId, key, limit) => {
    const row = stationDishKey(stationId, key)
    const remaining = budget.get(row) ?? 0
    const taking = Math.min(limit, remaining)
    budget.set(row, roundQuantity(remaining - taking))
    return taking
  }
}

/**
 * Returns a `Take` for as many of each dish as `asked` says. Stations that make a dish together each give all of it; if
 * the grill made one coffee and the bar another, two are taken one from each.
 */
function takeAsked(received: readonly SentDish[], asked: (key: string, stationId: string) => number): Take {
  const due = new Map<string, number>()
  for (const key of new Set(received.map(({ line }) => line.key))) {
    let taken = 0
    for (const group of groupMadeTogether(received.filter(({ line }) => line.key === key))) {
      const going = group.map(({ stationId, line }) => {
        const quantity = Math.min(line.quantity, Math.max(0, roundQuantity(asked(key, stationId) - taken)))
        due.set(stationDishKey(stationId, key), quantity)
        return quantity
      })
      taken = roundQuantity(taken + Math.max(...going))
    }
  }
  return takeWithin(due)
}

/**
 * Returns a lookup by slip line key: how many of a dish these lines ask for. Options that another station prepares
 * count like their dish.
 */
function countOrdered(state: State, lines: readonly BasketLine[]) {
  const dishes = new Map(slipDishes(state, lines).map(({ key, quantity }) => [key, quantity]))
  return (key: string): number => dishes.get(dishOfKey(key)) ?? 0
}

interface Division {
  gone: readonly BasketLine[]
  kept: readonly BasketLine[]
}

/**
 * Returns a lookup by slip line key: how many of a dish leave the ticket. A coffee that was sent may have got "no
 * sugar" since, so that no line asks for the one on the slip: it then leaves with the changed line. If either side may
 * own it, it stays: guests who pay for a new dish don't take along what was cooked for the others.
 */
function countLeaving(state: State, received: readonly SentDish[], { gone, kept }: Division): (key: string) => number {
  const sent = countSent(received, ({ key }) => dishOfKey(key))
  /** A coffee of a set menu is another kind than a coffee ordered alone. */
  const kindOf = (dish: Pick<SlipLine, 'itemId' | 'variantId' | 'unitId' | 'note'>) =>
    `${dishKey(dish)} ${findMenuByNote(state, dish.note)?.id ?? ''}`
  const kinds = new Map(received.map(({ line }) => [dishOfKey(line.key), kindOf(line)]))
  const stillAsked = countOrdered(state, kept)
  const dishes = slipDishes(state, gone)
  const leaving = new Map(dishes.map(({ key, quantity }) => [key, quantity]))
  /** Per kind, the dishes of the remaining lines whose wording was never sent. */
  const claimed = new Map<string, number>()
  for (const dish of slipDishes(state, kept)) {
    const unsent = Math.max(0, dish.quantity - (sent.get(dish.key) ?? 0))
    claimed.set(kindOf(dish), roundQuantity((claimed.get(kindOf(dish)) ?? 0) + unsent))
  }
  for (const dish of dishes) {
    const kind = kindOf(dish)
    let unsent = dish.quantity - (sent.get(dish.key) ?? 0)
    for (const [key, quantity] of sent) {
      if (kinds.get(key) !== kind || unsent <= 0) continue
      const alreadyLeaving = leaving.get(key) ?? 0
      const spare = Math.max(0, roundQuantity(quantity - alreadyLeaving - stillAsked(key)))
      const reserved = Math.min(spare, claimed.get(kind) ?? 0)
      claimed.set(kind, (claimed.get(kind) ?? 0) - reserved)
      const changed = Math.min(unsent, spare - reserved)
      leaving.set(key, roundQuantity(alreadyLeaving + changed))
      unsent -= changed
    }
  }
  return (key) => leaving.get(dishOfKey(key)) ?? 0
}

/** Ignores lines that were never sent, unless the whole ticket leaves. */
function onlySent(state: State, source: Ticket, lines: Division, newId?: string): Division {
  const { gone, kept } = lines
  if (!kept.length) return lines
  return { gone: sentLines(state, splitUnsent(source, kept, newId), gone), kept: sentLines(state, source, kept) }
}

/**
 * After a split, the slips note which dishes are for the new ticket now: those that were sent for the moved lines, and
 * those that no remaining line asks for. If the lines don't record what was sent of them, the moved ones count as sent
 * first.
 */
export function moveSentDishes(state: State, source: Ticket, newId: string, lines: Division): void {
  const received = sentDishes(state, source.id)
  const leaving = countLeaving(state, received, onlySent(state, source, lines, newId))
  const stillAsked = countOrdered(state, lines.kept)
  const sent = lines.gone.flatMap((line) => lineSent(line)?.parts ?? [])
  const leavingAsSent = (key: string, stationId: string): number => {
    const sentQuantity = sum(sent, (part) =>
      part.key === key && part.stationIds.includes(stationId) ? part.quantity : 0,
    )
    const stationQuantity =
      received.find((dish) => dish.stationId === stationId && dish.line.key === key)?.line.quantity ?? 0
    return Math.min(leaving(key), Math.max(sentQuantity, stationQuantity - stillAsked(key)))
  }
  recordLeftDishes(
    state,
    source.id,
    { to: newId },
    takeAsked(received, source.lines.some(lineSent) ? leavingAsSent : leaving),
  )
}

/**
 * Notes on the slips that the dishes of the `gone` lines were paid, so that they aren't cancelled at their stations.
 */
export function recordPaidDishes(state: State, ticket: Ticket, saleId: string, lines: Division): void {
  const received = sentDishes(state, ticket.id)
  if (!received.length) return
  const ticketName = slipTicketName(state, ticket)
  const allergy = ticketAllergy(ticket) ?? lastAllergy(state, ticket.id)
  const destination = { saleId, ticketName, ...(allergy && { allergy }) }
  recordLeftDishes(
    state,
    ticket.id,
    destination,
    takeAsked(received, countLeaving(state, received, onlySent(state, ticket, lines))),
  )
}

/** Notes on the slips of the merged tickets that all their dishes are for the target now. */
export function joinSentDishes(state: State, targetId: string, tickets: readonly Ticket[]): void {
  for (const { id } of tickets)
    if (id !== targetId) recordLeftDishes(state, id, { to: targetId }, (_station, _key, limit) => limit)
}

/** Notes that the new slips of these stations list the dishes that arrived from other tickets. */
export function markArrivalsListed(state: State, ticketId: string, stationIds: readonly string[]): void {
  changeSlips(state, slipsMovedTo(state, ticketId), (slip) => {
    if (!stationIds.includes(slip.stationId) || !slip.left) return slip
    return { ...slip, left: slip.left.map((row) => (row.to === ticketId ? { ...row, told: true } : row)) }
  })
}

type Stamp = Pick<Command, 'at' | 'actor'>

export function setSlipStatus(slip: KitchenOrder, status: SlipStatus, { at, actor }: Stamp): KitchenOrder {
  return {
    ...slip,
    status,
    updatedAt: at,
    statusHistory: [...slip.statusHistory, { status, at, actor }],
    ...((status === 'served' || status === 'cancelled') && { closedAt: at }),
  }
}

export const cancelSlip = (slip: KitchenOrder, command: Stamp): KitchenOrder =>
  setSlipStatus(slip, 'cancelled', command)

/**
 * Takes back the dishes that switched-off stations haven't begun, so that they can be sent elsewhere, and cancels slips
 * that weren't begun.
 */
export function releaseWaitingDishes(
  state: State,
  command: Command,
  ticketId: string,
  stationIds: readonly string[],
): void {
  if (!stationIds.length) return
  const received = sentDishes(state, ticketId).filter(({ stationId }) => stationIds.includes(stationId))
  const waitingCounts = new Map(
    received.map(({ stationId, line, waiting }) => [stationDishKey(stationId, line.key), waiting]),
  )
  recordLeftDishes(state, ticketId, {}, takeWithin(waitingCounts))
  changeSlips(state, slipsOf(state, ticketId), (slip) => {
    const isReleased = stationIds.includes(slip.stationId) && isWaiting(state, slip)
    if (!isReleased) return slip
    const { at, actor } = command
    return { ...cancelSlip(slip, command), answered: { at, actor, again: true } }
  })
}
