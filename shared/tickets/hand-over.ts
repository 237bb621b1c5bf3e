import { ticketAllergy } from '../catalogue/allergens.ts'
import { menuOfNote } from '../catalogue/menus.ts'
import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { lineSent } from './kitchen-data.ts'
import { servedAt } from './places.ts'
import type { KitchenOrder, LeftDish, SlipLine, SlipStatus, Ticket } from './rows.ts'
import { lastAllergy } from './slip-now.ts'
import { dishKey, dishOfKey, slipDishes } from './slips.ts'
import { countSent, isWaiting, type SentDish, sentDishes, shared, slipPicture } from './station-picture.ts'
import { changeSlips, concerning, slipsBefore, slipsOf } from './ticket-slips.ts'
import { leftBy, sentLines } from './unsent-lines.ts'

/**
 * Dishes go from one ticket to another, or are paid. The slips of the stations note where they went (`left`), so that no dish is
 * cooked twice, and the cook hears of each that somebody takes off later.
 */

type WhereTo = Omit<LeftDish, 'key' | 'quantity' | 'told'>

/** How many of a dish go, out of the `most` that a slip has of it. */
type Take = (stationId: string, key: string, most: number) => number

function handOver(state: State, from: string, whereTo: WhereTo, take: Take): void {
  if (!state.kitchenOrders?.length) return
  const latest = new Map(slipsOf(state, from).map((slip) => [slip.stationId, slip]))
  changeSlips(state, concerning(state, from), (slip) => {
    const { ticketName, ...who } = whereTo
    const hasMoved = ticketName !== undefined && ticketName !== slip.ticketName
    const gone = (key: string, quantity: number) => ({ key, quantity, ...who, ...(hasMoved && { ticketName }) })
    const isLatest = latest.get(slip.stationId) === slip
    const isOnItsWay = (row: LeftDish) => row.to === from && !row.told
    if (!isLatest && !slip.left?.some(isOnItsWay)) return slip
    const onTheirWay = (slip.left ?? []).flatMap((row): LeftDish[] => {
      const going = isOnItsWay(row) ? take(slip.stationId, row.key, row.quantity) : 0
      const staying = roundQuantity(row.quantity - going)
      return [...(staying > 0 ? [{ ...row, quantity: staying }] : []), ...(going > 0 ? [gone(row.key, going)] : [])]
    })
    const own = (isLatest ? slipPicture(slip) : []).flatMap(({ key, quantity }): LeftDish[] => {
      const going = take(slip.stationId, key, quantity)
      return going > 0 ? [gone(key, going)] : []
    })
    const left = [...onTheirWay, ...own]
    return left.length ? { ...slip, left } : slip
  })
}

const dueKey = (stationId: string, key: string): string => `${stationId} ${key}`

/** Takes so many of each dish in all, from one slip after the other. */
function spending(due: Map<string, number>): Take {
  return (stationId, key, most) => {
    const row = dueKey(stationId, key)
    const left = due.get(row) ?? 0
    const now = Math.min(most, left)
    due.set(row, roundQuantity(left - now))
    return now
  }
}

/**
 * As many of each dish as `asked` says. Grill and bar that make one dish together both hand it over; where the grill made one
 * coffee and the bar another, two are taken from one after the other.
 */
function upTo(got: readonly SentDish[], asked: (key: string, stationId: string) => number): Take {
  const due = new Map<string, number>()
  for (const key of new Set(got.map(({ line }) => line.key))) {
    let gone = 0
    for (const group of shared(got.filter(({ line }) => line.key === key))) {
      const going = group.map(({ stationId, line }) => {
        const quantity = Math.min(line.quantity, Math.max(0, roundQuantity(asked(key, stationId) - gone)))
        due.set(dueKey(stationId, key), quantity)
        return quantity
      })
      gone = roundQuantity(gone + Math.max(...going))
    }
  }
  return spending(due)
}

/** How many of each dish these lines ask for. Options that another station prepares go with their dish. */
function allOf(state: State, lines: readonly BasketLine[]) {
  const dishes = new Map(slipDishes(state, lines).map(({ key, quantity }) => [key, quantity]))
  return (key: string): number => dishes.get(dishOfKey(key)) ?? 0
}

interface Parted {
  gone: readonly BasketLine[]
  kept: readonly BasketLine[]
}

/**
 * How many of each dish leave a ticket, by the words that were sent to the cook. Somebody may have added "no sugar" to a coffee
 * since: then a coffee leaves that no line left behind asks for. Where it could be either side's, it stays: guests who pay for a
 * new dish don't take along what was cooked for the others.
 */
function asSent(state: State, got: readonly SentDish[], { gone, kept }: Parted): (key: string) => number {
  const sent = countSent(got, ({ key }) => dishOfKey(key))
  /** The coffee of a set menu is no coffee that others had by itself. */
  const kindOf = (dish: Pick<SlipLine, 'itemId' | 'variantId' | 'unitId' | 'note'>) =>
    `${dishKey(dish)} ${menuOfNote(state, dish.note)?.id ?? ''}`
  const kinds = new Map(got.map(({ line }) => [dishOfKey(line.key), kindOf(line)]))
  const stillAsked = allOf(state, kept)
  const dishes = slipDishes(state, gone)
  const leaving = new Map(dishes.map(({ key, quantity }) => [key, quantity]))
  /** Of each kind, how many the lines left behind ask for in words that were never sent. */
  const claimed = new Map<string, number>()
  for (const dish of slipDishes(state, kept)) {
    const unheard = Math.max(0, dish.quantity - (sent.get(dish.key) ?? 0))
    claimed.set(kindOf(dish), roundQuantity((claimed.get(kindOf(dish)) ?? 0) + unheard))
  }
  for (const dish of dishes) {
    const kind = kindOf(dish)
    let unheard = dish.quantity - (sent.get(dish.key) ?? 0)
    for (const [key, quantity] of sent) {
      if (kinds.get(key) !== kind || unheard <= 0) continue
      const known = leaving.get(key) ?? 0
      const spare = Math.max(0, roundQuantity(quantity - known - stillAsked(key)))
      const theirs = Math.min(spare, claimed.get(kind) ?? 0)
      claimed.set(kind, (claimed.get(kind) ?? 0) - theirs)
      const changed = Math.min(unheard, spare - theirs)
      leaving.set(key, roundQuantity(known + changed))
      unheard -= changed
    }
  }
  return (key) => leaving.get(dishOfKey(key)) ?? 0
}

/** Only what was sent of these lines: a new dish takes along nothing that was cooked for others. Who leaves last takes all. */
function sentOf(state: State, source: Ticket, lines: Parted, newId?: string): Parted {
  const { gone, kept } = lines
  if (!kept.length) return lines
  return { gone: sentLines(state, leftBy(source, kept, newId), gone), kept: sentLines(state, source, kept) }
}

/**
 * Some guests get a bill of their own: what was cooked for their lines goes along, and what the others don't ask for. Where the
 * lines don't say what was sent of them, those who leave were served first.
 */
export function takeFromStations(state: State, source: Ticket, newId: string, lines: Parted): void {
  const got = sentDishes(state, source.id)
  const going = asSent(state, got, sentOf(state, source, lines, newId))
  const staying = allOf(state, lines.kept)
  const sent = lines.gone.flatMap((line) => lineSent(line)?.parts ?? [])
  const remembered = (key: string, stationId: string): number => {
    const own = sum(sent, (part) => (part.key === key && part.stationIds.includes(stationId) ? part.quantity : 0))
    const had = got.find((dish) => dish.stationId === stationId && dish.line.key === key)?.line.quantity ?? 0
    return Math.min(going(key), Math.max(own, had - staying(key)))
  }
  handOver(state, source.id, { to: newId }, upTo(got, source.lines.some(lineSent) ? remembered : going))
}

/** Dishes that are paid are eaten, or will be: no station has to cancel them. */
export function forgetPaid(state: State, ticket: Ticket, saleId: string, lines: Parted): void {
  const got = sentDishes(state, ticket.id)
  if (!got.length) return
  const ticketName = servedAt(state, ticket)
  const allergy = ticketAllergy(ticket) ?? lastAllergy(state, ticket.id)
  const whereTo = { saleId, ticketName, ...(allergy && { allergy }) }
  handOver(state, ticket.id, whereTo, upTo(got, asSent(state, got, sentOf(state, ticket, lines))))
}

/** Tables become one: whatever was cooked for any of them is for the one that stays. */
export function joinAtStations(state: State, targetId: string, tickets: readonly Ticket[]): void {
  for (const { id } of tickets)
    if (id !== targetId) handOver(state, id, { to: targetId }, (_station, _key, most) => most)
}

/** These stations have a new slip of that ticket, which lists the dishes that came to it too. */
export function settleArrivals(state: State, ticketId: string, stationIds: readonly string[]): void {
  changeSlips(state, slipsBefore(state, ticketId), (slip) => {
    if (!stationIds.includes(slip.stationId) || !slip.left) return slip
    return { ...slip, left: slip.left.map((row) => (row.to === ticketId ? { ...row, told: true } : row)) }
  })
}

type Stamp = Pick<Command, 'at' | 'actor'>

export function stepSlip(slip: KitchenOrder, status: SlipStatus, { at, actor }: Stamp): KitchenOrder {
  return {
    ...slip,
    status,
    updatedAt: at,
    statusHistory: [...slip.statusHistory, { status, at, actor }],
    ...((status === 'served' || status === 'cancelled') && { closedAt: at }),
  }
}

/** Cancels a slip: nobody makes it, or will. */
export const closeSlip = (slip: KitchenOrder, command: Stamp): KitchenOrder => stepSlip(slip, 'cancelled', command)

/** What nobody had begun at stations that were switched off is for others to make. Their slips that ask for it are cancelled. */
export function leaveWaiting(state: State, command: Command, ticketId: string, stationIds: readonly string[]): void {
  if (!stationIds.length) return
  const got = sentDishes(state, ticketId).filter(({ stationId }) => stationIds.includes(stationId))
  const due = new Map(got.map(({ stationId, line, waiting }) => [dueKey(stationId, line.key), waiting]))
  handOver(state, ticketId, {}, spending(due))
  changeSlips(state, slipsOf(state, ticketId), (slip) => {
    const isLeft = stationIds.includes(slip.stationId) && isWaiting(state, slip)
    if (!isLeft) return slip
    const { at, actor } = command
    return { ...closeSlip(slip, command), answered: { at, actor, again: true } }
  })
}
