import { type Allergy, allergyHits, ticketAllergy } from '../catalogue/allergens.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'

/** A slip as it is to be read now: guests change tables and join others, and think of an allergy once the soup is on. */

/** The open order of the guests who wait for a slip; none once they have paid. */
export function ticketOfSlip(state: State, { ticketId, refTicketId }: KitchenOrder): Ticket | undefined {
  const known = new Set<string>()
  let next = [ticketId ?? refTicketId]
  while (next.length) {
    const ids = next.flatMap((id) => (id && !known.has(id) ? id : []))
    for (const id of ids) {
      const ticket = findById(state.tickets, id)
      if (ticket) return ticket
      known.add(id)
    }
    const slips = ids.flatMap((id) => rowsWith(state.kitchenOrders, 'ticketId', id))
    next = slips.flatMap(({ left = [] }) => left.map(({ to }) => to)).reverse()
  }
  return undefined
}

/** The guests are the same, also where a till forgot what they can't eat. */
export const lastAllergy = (state: State, ticketId: string): Allergy | null =>
  rowsWith(state.kitchenOrders, 'ticketId', ticketId).findLast((slip) => slip.allergy)?.allergy ?? null

export function slipNow(state: State, slip: KitchenOrder): KitchenOrder {
  const ticket = ticketOfSlip(state, slip)
  const ticketName = ticket?.name ?? slip.ticketName
  const told = ticket && (ticketAllergy(ticket) ?? lastAllergy(state, ticket.id))
  const allergy = told ?? slip.allergy ?? (slip.ticketId ? lastAllergy(state, slip.ticketId) : null)
  const hits = (line: SlipLine): SlipLine => {
    const allergens = allergyHits(findById(state.items, line.itemId) ?? {}, allergy)
    return allergens.length ? { ...line, allergens } : line
  }
  return {
    ...slip,
    ticketName,
    ...(ticketName !== slip.ticketName && { previousTicketName: slip.ticketName }),
    ...(allergy && { allergy, lines: slip.lines.map(hits) }),
  }
}
