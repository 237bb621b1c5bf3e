import { type Allergy, allergyHits, ticketAllergy } from '../catalogue/allergens.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { together } from './kitchen-data.ts'
import { servedAt } from './places.ts'
import type { KitchenOrder, LeftDish, SlipLine, Ticket } from './rows.ts'
import { latestSlip } from './slips.ts'
import { slipPicture } from './station-picture.ts'

/** A slip with the tables and allergies of now: guests move, join others, and tell of an allergy once the soup is on. */

/** Who waits for a dish: guests with an open order, or guests who have paid, as the slip noted them then. */
type Guests = { ticket: Ticket; paid?: undefined } | { ticket?: undefined; paid: LeftDish }

/** Who has by now what left a ticket: it may have gone from table 5 to 6, and on to 7. */
function follow(state: State, left: readonly LeftDish[], isIt: (row: LeftDish) => boolean): Guests | undefined {
  const known = new Set<string>()
  let rows = left.filter(isIt).reverse()
  let paid: LeftDish | undefined
  while (rows.length) {
    paid ??= rows.find(({ saleId }) => saleId)
    const ids = [...new Set(rows.flatMap(({ to }) => (to && !known.has(to) ? to : [])))]
    for (const id of ids) {
      const ticket = findById(state.tickets, id)
      if (ticket) return { ticket }
      known.add(id)
    }
    rows = ids.flatMap((id) => leftOf(state, id).filter(isIt)).reverse()
  }
  return paid && { paid }
}

/** What left a ticket. Guests who have paid are served at the table of that slip, if they named no other one. */
const leftOf = (state: State, ticketId: string): LeftDish[] =>
  rowsWith(state.kitchenOrders, 'ticketId', ticketId).flatMap(({ left = [], ticketName }) =>
    left.map((row) => (row.saleId ? { ticketName, ...row } : row)),
  )

function waitingGuests(state: State, { ticketId, refTicketId }: KitchenOrder): Guests | undefined {
  const id = ticketId ?? refTicketId
  if (!id) return undefined
  const ticket = findById(state.tickets, id)
  return ticket ? { ticket } : follow(state, leftOf(state, id), () => true)
}

/** The open order of the guests who wait for a slip; none once they have paid. */
export const ticketOfSlip = (state: State, slip: KitchenOrder): Ticket | undefined => waitingGuests(state, slip)?.ticket

/** The allergy on the latest slip that names one: a till may have saved the ticket without it. */
export const lastAllergy = (state: State, ticketId: string): Allergy | null =>
  rowsWith(state.kitchenOrders, 'ticketId', ticketId).findLast((slip) => slip.allergy !== undefined)?.allergy ?? null

interface Waiting {
  line: SlipLine
  /** How much of it went to other `guests`. The rest is for those who kept the ticket. */
  quantity: number
  guests: Guests | undefined
}

/** For whom each dish of a slip is by now. Of 2 coffees on it, 1 may have gone to another table: the first is for who stayed. */
function waitingFor(state: State, slip: KitchenOrder, home: Guests | undefined): Waiting[] {
  const { ticketId, stationId, lines } = slip
  const latest = ticketId ? latestSlip(state, ticketId, stationId) : null
  const stays = new Map(
    latest && home?.ticket?.id === ticketId ? slipPicture(latest).map(({ key, quantity }) => [key, quantity]) : [],
  )
  const left = ticketId ? leftOf(state, ticketId) : []
  return lines.map((line) => {
    const quantity = roundQuantity(line.quantity - (stays.get(line.key) ?? 0))
    const guests = quantity > 0 ? follow(state, left, ({ key }) => key === line.key) : undefined
    return guests ? { line, quantity, guests } : { line, quantity: 0, guests: home }
  })
}

export interface Party {
  /** Their open order, or the sale with which they paid. */
  guests: string
  hasPaid: boolean
}

/** The lines of a slip by who waits for them. */
export function waitingParties(state: State, slip: KitchenOrder): Array<Party & { line: SlipLine }> {
  const home = waitingGuests(state, slip)
  return waitingFor(state, slip, home).flatMap(({ line, quantity, guests }) => {
    const shares = [
      { of: home, quantity: roundQuantity(line.quantity - quantity) },
      { of: guests, quantity },
    ]
    return shares.flatMap(({ of, quantity: share }) => {
      const id = of?.ticket?.id ?? of?.paid?.saleId ?? slip.saleId
      return id && share > 0 ? { line: { ...line, quantity: share }, guests: id, hasPaid: !of?.ticket } : []
    })
  })
}

export function slipNow(state: State, slip: KitchenOrder): KitchenOrder {
  const home = waitingGuests(state, slip)
  const nameOf = (guests: Guests | undefined) =>
    guests?.ticket ? servedAt(state, guests.ticket) : (guests?.paid?.ticketName ?? slip.ticketName)
  const allergyOf = (guests: Guests | undefined): Allergy | null => {
    if (guests?.ticket)
      return ticketAllergy(guests.ticket) ?? lastAllergy(state, guests.ticket.id) ?? slip.allergy ?? null
    return guests?.paid?.allergy ?? slip.allergy ?? null
  }
  const waiting = waitingFor(state, slip, home)
  // All of it went along with the same guests: the slip is theirs.
  const [first] = waiting
  const names = new Set(waiting.map(({ guests }) => nameOf(guests)))
  const isWhole = waiting.every(({ line, quantity }) => quantity === line.quantity)
  const ticketName = first && isWhole && names.size === 1 ? nameOf(first.guests) : nameOf(home)
  const parties = new Set(waiting.map(({ guests }) => guests))
  const allergy = together([...new Set([...(waiting.length ? parties : [home])].map(allergyOf))])
  return {
    ...slip,
    ticketName,
    ...(ticketName !== slip.ticketName && { previousTicketName: slip.ticketName }),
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
