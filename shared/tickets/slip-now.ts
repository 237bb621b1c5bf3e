import { type Allergy, allergyHits, ticketAllergy } from '../catalogue/allergens.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { combineAllergies } from './kitchen-data.ts'
import { isNameWithoutTable, slipTicketName } from './places.ts'
import type { KitchenOrder, LeftDish, SlipLine, Ticket } from './rows.ts'
import { latestSlip } from './slips.ts'
import { remainingDishes } from './station-picture.ts'

/** Slips with current tables and allergies: guests move, merge tables, or mention an allergy later. */

/** The guests who wait for a dish: their open ticket or, if they have paid, what the slip recorded of them. */
type Guests = { ticket: Ticket; paid?: undefined } | { ticket?: undefined; paid: LeftDish }

/** Follows dishes from ticket to ticket, as from table 5 to 6 and on to 7. */
function findGuests(state: State, left: readonly LeftDish[], matches: (row: LeftDish) => boolean): Guests | undefined {
  const visited = new Set<string>()
  let rows = left.filter(matches).reverse()
  let paid: LeftDish | undefined
  while (rows.length) {
    paid ??= rows.find(({ saleId }) => saleId)
    const ids = [...new Set(rows.flatMap(({ to }) => (to && !visited.has(to) ? to : [])))]
    for (const id of ids) {
      const ticket = findById(state.tickets, id)
      if (ticket) return { ticket }
      visited.add(id)
    }
    rows = ids.flatMap((id) => leftDishes(state, id).filter(matches)).reverse()
  }
  return paid && { paid }
}

/**
 * Dishes on the ticket's slips that moved to other tickets or were paid. Guests who paid keep the table of their slip
 * unless another was recorded.
 */
const leftDishes = (state: State, ticketId: string): LeftDish[] =>
  rowsWith(state.kitchenOrders, 'ticketId', ticketId).flatMap(({ left = [], ticketName }) =>
    left.map((row) => (row.saleId ? { ticketName, ...row } : row)),
  )

function waitingGuests(state: State, { ticketId, refTicketId }: KitchenOrder): Guests | undefined {
  const id = ticketId ?? refTicketId
  if (!id) return undefined
  const ticket = findById(state.tickets, id)
  return ticket ? { ticket } : findGuests(state, leftDishes(state, id), () => true)
}

/** The open ticket of the guests who wait for the slip, also after a move. Undefined once they have paid. */
export const ticketOfSlip = (state: State, slip: KitchenOrder): Ticket | undefined => waitingGuests(state, slip)?.ticket

/** The allergy on the latest slip that has one: a till may have saved the ticket without it. */
export const lastAllergy = (state: State, ticketId: string): Allergy | null =>
  rowsWith(state.kitchenOrders, 'ticketId', ticketId).findLast((slip) => slip.allergy !== undefined)?.allergy ?? null

interface Waiting {
  line: SlipLine
  /** The part that moved to `guests`. The rest is for those who kept the ticket. */
  quantity: number
  guests: Guests | undefined
}

/** Assigns each line to its guests. If 1 of 2 coffees moved, the first one stays. */
function linesWithGuests(state: State, slip: KitchenOrder, ticketGuests: Guests | undefined): Waiting[] {
  const { ticketId, stationId, lines } = slip
  const latest = ticketId ? latestSlip(state, ticketId, stationId) : null
  const stays = new Map(
    latest && ticketGuests?.ticket?.id === ticketId
      ? remainingDishes(latest).map(({ key, quantity }) => [key, quantity])
      : [],
  )
  const left = ticketId ? leftDishes(state, ticketId) : []
  return lines.map((line) => {
    const quantity = roundQuantity(line.quantity - (stays.get(line.key) ?? 0))
    const guests = quantity > 0 ? findGuests(state, left, ({ key }) => key === line.key) : undefined
    return guests ? { line, quantity, guests } : { line, quantity: 0, guests: ticketGuests }
  })
}

export interface Party {
  /** Id of their open ticket, or of the sale that they paid. */
  guestsId: string
  hasPaid: boolean
}

/** The lines of a slip with the guests who wait for them. A line with dishes for two parties is listed for each. */
export function waitingParties(state: State, slip: KitchenOrder): Array<Party & { line: SlipLine }> {
  const ticketGuests = waitingGuests(state, slip)
  return linesWithGuests(state, slip, ticketGuests).flatMap(({ line, quantity, guests }) => {
    const parties = [
      { party: ticketGuests, quantity: roundQuantity(line.quantity - quantity) },
      { party: guests, quantity },
    ]
    return parties.flatMap(({ party, quantity: count }) => {
      const id = party?.ticket?.id ?? party?.paid?.saleId ?? slip.saleId
      return id && count > 0 ? { line: { ...line, quantity: count }, guestsId: id, hasPaid: !party?.ticket } : []
    })
  })
}

/** Returns the slip with the tables and allergies that its guests have by now. */
export function withCurrentGuests(state: State, slip: KitchenOrder): KitchenOrder {
  const ticketGuests = waitingGuests(state, slip)
  const nameOf = (guests: Guests | undefined) =>
    guests?.ticket ? slipTicketName(state, guests.ticket) : (guests?.paid?.ticketName ?? slip.ticketName)
  const allergyOf = (guests: Guests | undefined): Allergy | null => {
    if (guests?.ticket)
      return ticketAllergy(guests.ticket) ?? lastAllergy(state, guests.ticket.id) ?? slip.allergy ?? null
    return guests?.paid?.allergy ?? slip.allergy ?? null
  }
  const waiting = linesWithGuests(state, slip, ticketGuests)
  // If the whole slip moved to one party, it takes their table.
  const [first] = waiting
  const names = new Set(waiting.map(({ guests }) => nameOf(guests)))
  const allMoved = waiting.every(({ line, quantity }) => quantity === line.quantity)
  const ticketName = first && allMoved && names.size === 1 ? nameOf(first.guests) : nameOf(ticketGuests)
  const hasMoved = ticketName !== slip.ticketName && !isNameWithoutTable(state, ticketGuests?.ticket, slip.ticketName)
  const parties = new Set(waiting.map(({ guests }) => guests))
  const allergy = combineAllergies([...new Set([...(waiting.length ? parties : [ticketGuests])].map(allergyOf))])
  return {
    ...slip,
    ticketName,
    ...(hasMoved && { previousTicketName: slip.ticketName }),
    ...(allergy && { allergy }),
    lines: waiting.map(({ line, quantity, guests }): SlipLine => {
      const place = nameOf(guests)
      const allergens = allergyHits(findById(state.items, line.itemId) ?? {}, allergyOf(guests))
      return {
        ...line,
        ...(quantity > 0 && place !== ticketName && { elsewhere: { quantity, ticketName: place } }),
        ...(allergens.length && { allergens }),
      }
    }),
  }
}
