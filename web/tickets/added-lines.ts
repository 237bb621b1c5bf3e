import { restaurantOn } from '../../shared/plugins/restaurant/floor.ts'
import { LINE_KEYS } from '../../shared/sale/line.ts'
import type { SalePayload } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { AddedLines } from '../../shared/tickets/ticket-lines.ts'
import type { PageMemory } from '../client/page-memory.ts'

/**
 * Where tables are shared, a save that only adds lines goes as such: two tills that add to one table both keep their
 * lines. Anything else replaces the ticket, and names the revision it was built on.
 */

export type SavedTicket = SalePayload & { id: string; name: string; expectedRevision?: number }

const text = (value: unknown) => JSON.stringify(value ?? null)
const filled = (value: unknown) => (value && typeof value === 'object' && Object.keys(value).length ? value : null)

function reduces(discount: unknown): boolean {
  if (typeof discount === 'number') return discount > 0
  const { comp, value } = (discount ?? {}) as { comp?: boolean; value?: number }
  return comp === true || Number(value) > 0
}

function newTicketLines(data: SavedTicket): AddedLines | null {
  if (reduces(data.discount)) return null
  const { id, storeId, name, lines, diningOption, note, ext, shiftId, orderTypeId } = data
  return {
    id,
    ...(storeId && { storeId }),
    name,
    customerId: data.customerId ?? null,
    ...(diningOption && { diningOption }),
    ...(note && { note }),
    ...(filled(ext) && { ext }),
    ...(shiftId && { shiftId }),
    ...(orderTypeId && { orderTypeId }),
    lines,
  }
}

/**
 * What to send in the place of the whole ticket; null when more than lines were added. Where tables aren't shared, only a new one
 * goes like that, and only of somebody who sees no others: so it stays theirs when a colleague saves it.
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
  const changed = loaded.some((line, at) => LINE_KEYS.some((key) => text(line[key]) !== text(data.lines[at]?.[key])))
  const added = data.lines.slice(loaded.length)
  const known = new Set(loaded.map((line) => line.id))
  const sameTicket =
    (data.name ?? '') === (stored.name ?? '') &&
    (data.customerId || null) === (stored.customerId || null) &&
    (data.diningOption || null) === (stored.diningOption || null) &&
    (data.note || '') === (stored.note || '') &&
    text(filled(data.ext)) === text(filled(stored.ext)) &&
    (!data.orderTypeId || data.orderTypeId === stored.orderTypeId)
  if (changed || !sameTicket || added.some((line) => line.id && known.has(line.id))) return null
  if (reduces(data.discount) || reduces(stored.discount)) return null
  return { id: data.id, storeId: stored.storeId || MAIN_STORE, lines: added }
}
