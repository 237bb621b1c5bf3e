import { isEqualJson } from '../../shared/core/json.ts'
import { restaurantOn } from '../../shared/plugins/restaurant/floor.ts'
import { LINE_KEYS } from '../../shared/sale/line.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { storeIdOf } from '../../shared/state/shops.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import type { AddedLines } from '../../shared/tickets/ticket-lines.ts'
import { isBasketUnchanged } from '../client/basket.ts'
import type { PageMemory } from '../client/page-memory.ts'

/**
 * If tables are shared, a save that only adds lines sends only those, so that two tills can add to one table at the
 * same time. Any other save replaces the ticket, and names the revision it is based on.
 */

export type SavedTicket = SalePayload & { id: string; name: string; expectedRevision?: number }

const serialized = (value: unknown) => JSON.stringify(value ?? null)
const nonEmpty = (value: unknown) => (value && typeof value === 'object' && Object.keys(value).length ? value : null)

function hasDiscount(discount: unknown): boolean {
  if (typeof discount === 'number') return discount > 0
  const { comp, value } = (discount ?? {}) as { comp?: boolean; value?: number }
  return comp === true || Number(value) > 0
}

/** Compares all but the lines, the discount and the points. */
const hasSameTerms = (data: SavedTicket, stored: Ticket): boolean =>
  (data.name ?? '') === (stored.name ?? '') &&
  (data.customerId || null) === (stored.customerId || null) &&
  (data.diningOption || null) === (stored.diningOption || null) &&
  (data.note || '') === (stored.note || '') &&
  serialized(nonEmpty(data.ext)) === serialized(nonEmpty(stored.ext)) &&
  (!data.orderTypeId || data.orderTypeId === stored.orderTypeId)

/** True if saving the open ticket would change nothing. */
export const isSameTicket = (page: PageMemory, data: SavedTicket, stored: Ticket): boolean =>
  isBasketUnchanged(page) &&
  hasSameTerms(data, stored) &&
  isEqualJson(data.discount || null, stored.discount || null) &&
  (data.redeemedPoints ?? 0) === (stored.redeemedPoints ?? 0)

/** The data that opens a ticket with these lines. Null if it has a discount, which can't be sent this way. */
function newTicketLines(data: SavedTicket): AddedLines | null {
  if (hasDiscount(data.discount)) return null
  const { id, storeId, name, lines, diningOption, note, ext, shiftId, orderTypeId } = data
  return {
    id,
    ...(storeId && { storeId }),
    name,
    customerId: data.customerId ?? null,
    ...(diningOption && { diningOption }),
    ...(note && { note }),
    ...(nonEmpty(ext) && { ext }),
    ...(shiftId && { shiftId }),
    ...(orderTypeId && { orderTypeId }),
    lines,
  }
}

/**
 * Returns the added lines, or null if the whole ticket has to be sent. If tables aren't shared, only new tickets of
 * members who see no others are sent this way: they stay the member's own when a colleague saves them.
 */
export function incrementalTicket(
  state: State,
  page: PageMemory,
  data: SavedTicket,
  seesOwnOnly = false,
): AddedLines | null {
  if (!restaurantOn(state, page.activeStore) && (page.currentTicket || !seesOwnOnly)) return null
  if (data.voidReason || Number(data.redeemedPoints) > 0) return null
  if (!page.currentTicket) return newTicketLines(data)

  const { ticketLines: loaded } = page
  const stored = state.tickets.find((ticket) => ticket.id === page.currentTicket)
  if (!loaded || !stored || data.lines.length <= loaded.length) return null
  const changed = loaded.some((line, index) =>
    LINE_KEYS.some((key) => serialized(line[key]) !== serialized(data.lines[index]?.[key])),
  )
  const added = data.lines.slice(loaded.length)
  const loadedIds = new Set(loaded.map((line) => line.id))
  if (changed || !hasSameTerms(data, stored) || added.some((line) => line.id && loadedIds.has(line.id))) return null
  if (hasDiscount(data.discount) || hasDiscount(stored.discount)) return null
  return { id: data.id, storeId: storeIdOf(stored), lines: added }
}
