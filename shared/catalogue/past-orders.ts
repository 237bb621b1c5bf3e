import { shareIdIndex } from '../core/row-index.ts'
import type { Item } from '../schemas/items.ts'
import type { ItemUnit } from '../schemas/units.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from '../tickets/rows.ts'

/**
 * Guests get and pay what they ordered, even if the menu has changed since. Past orders are therefore checked against a
 * copy of the shop's state in which everything is on sale again.
 */

type PastOrderState = State & { isForPastOrder?: true }

const isOff = ({ active }: { active?: boolean | undefined }) => active === false
const asActive = <Row extends object>(row: Row) => ({ ...row, active: true })
const isSellable = (unit: ItemUnit) => !isOff(unit) && unit.sellable

function asSellable(item: Item): Item {
  const { availability, variants = [], units = [] } = item
  if (!availability && !isOff(item) && !variants.some(isOff) && units.every(isSellable)) return item
  const { availability: _availability, ...itemFields } = item
  return {
    ...asActive(itemFields),
    ...(item.variants && { variants: item.variants.map(asActive) }),
    ...(item.units && { units: item.units.map((unit) => ({ ...asActive(unit), sellable: true })) }),
  }
}

export const isForPastOrder = (state: PastOrderState): boolean => state.isForPastOrder === true

/** Returns a copy in which everything is on sale. Don't change it. */
export function withAllOnSale(state: State): State {
  if (isForPastOrder(state)) return state
  const pastOrderState: PastOrderState = {
    ...state,
    items: shareIdIndex(state.items, state.items.map(asSellable)),
    discounts: state.discounts.map(asActive),
    isForPastOrder: true,
  }
  return pastOrderState
}

/** The state to check a past order in. Third-party servers sell by the current menu only. */
export const stateForPastOrder = (state: State): State => (state.thirdParty ? state : withAllOnSale(state))

/**
 * The state to check an order of this time. An offline till checked it against the older menu: if it were refused now,
 * its guests would eat what nobody pays.
 */
export function stateForOrderAt(state: State, at: string): State {
  const { items, modifierGroups, discounts, priceLists, orderTypes, stores, customers, customerGroups } = state
  const hasMenuChanged = [
    items,
    modifierGroups,
    discounts,
    priceLists,
    orderTypes,
    stores,
    customers,
    customerGroups,
  ].some((rows) => rows?.some(({ updatedAt = '' }) => updatedAt > at))
  return hasMenuChanged ? stateForPastOrder(state) : state
}

/** The ticket for what guests order after they paid, or after their table was closed on another till. */
export const nextOrderId = (ticketId: unknown): string => `${ticketId}-2`

/** Also matches later ones, such as `t1-2-2`: the next order may have been paid as well. */
export const isNextOrderId = (id: string, ticketId: string): boolean =>
  id.startsWith(ticketId) && /^(-2)+$/.test(id.slice(ticketId.length))

/**
 * The tickets that may have dishes of this one: itself first, then its next order, and those that received some in a
 * split or a merge.
 */
export function ticketsWithDishesOf({ tickets }: State, ticketId: unknown): Ticket[] {
  if (typeof ticketId !== 'string') return []
  const isSuccessor = ({ id, cameFrom = [] }: Ticket) =>
    [id, ...cameFrom].some((originId) => originId === ticketId || isNextOrderId(originId, ticketId))
  const successors = tickets.filter((ticket) => ticket.id !== ticketId && isSuccessor(ticket))
  return [...tickets.filter(({ id }) => id === ticketId), ...successors]
}
