import { shareIdIndex } from '../core/row-index.ts'
import type { Item } from '../schemas/items.ts'
import type { ItemUnit } from '../schemas/units.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from '../tickets/rows.ts'

/**
 * Guests get and pay what they ordered, whatever of the menu changed since. Every rule that judges an order reads the shop
 * that it is given: where that is the shop as they ordered, what was switched off or taken away is still theirs.
 */

type ShopAsOrdered = State & { asOrdered?: true }

const isOff = ({ active }: { active?: boolean | undefined }) => active === false
const switchedOn = <Row extends object>(row: Row) => ({ ...row, active: true })
const isSold = (unit: ItemUnit) => !isOff(unit) && unit.sellable

function onSale(item: Item): Item {
  const { availability, variants = [], units = [] } = item
  if (!availability && !isOff(item) && !variants.some(isOff) && units.every(isSold)) return item
  const { availability: _elsewhere, ...sold } = item
  return {
    ...switchedOn(sold),
    ...(item.variants && { variants: item.variants.map(switchedOn) }),
    ...(item.units && { units: item.units.map((unit) => ({ ...switchedOn(unit), sellable: true })) }),
  }
}

export const isAsOrdered = (state: ShopAsOrdered): boolean => state.asOrdered === true

/** The shop for what was ordered before. It is only read. */
export function asOrdered(state: State): State {
  if (isAsOrdered(state)) return state
  const shop: ShopAsOrdered = {
    ...state,
    items: shareIdIndex(state.items, state.items.map(onSale)),
    discounts: state.discounts.map(switchedOn),
    asOrdered: true,
  }
  return shop
}

/**
 * The shop for an order of this time. A till without its network took it by the menu of before, and judged it by that:
 * refused now, its guests would eat what nobody pays.
 */
export function shopAt(state: State, at: string): State {
  const { items, modifierGroups, discounts, priceLists, orderTypes, stores, customers, customerGroups } = state
  const isLate = [items, modifierGroups, discounts, priceLists, orderTypes, stores, customers, customerGroups].some(
    (rows) => rows?.some(({ updatedAt = '' }) => updatedAt > at),
  )
  return isLate ? asOrdered(state) : state
}

/** The order of guests who stayed after they paid, or whose table was closed before their till heard of it. */
export const nextOrder = (ticketId: unknown): string => `${ticketId}-2`

/** Whether a ticket is such an order, or the one after it: that may have been paid as well. */
export const isNextOrder = (id: string, ticketId: string): boolean =>
  id.startsWith(ticketId) && /^(-2)+$/.test(id.slice(ticketId.length))

/**
 * The tickets on which dishes of this one may stand by now: itself, then its next order and those that took some in by a
 * split or a merge.
 */
export function ticketsWith({ tickets }: State, ticketId: unknown): Ticket[] {
  if (typeof ticketId !== 'string') return []
  const isHeir = ({ id, cameFrom = [] }: Ticket) =>
    [id, ...cameFrom].some((from) => from === ticketId || isNextOrder(from, ticketId))
  const heirs = tickets.filter((ticket) => ticket.id !== ticketId && isHeir(ticket))
  return [...tickets.filter(({ id }) => id === ticketId), ...heirs]
}
