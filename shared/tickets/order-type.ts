import { findTypeByDining, offeredOrderTypes } from '../catalogue/order-types.ts'
import type { PlainObject } from '../core/validate.ts'
import { orderTypeList } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { Ticket } from './rows.ts'

/** The order type is set when a ticket is opened, and kept until it is paid. */

const SEEDED_TYPE = 'dine_in'

/**
 * Finds the type for the dining option of an order that names no type. Orders from before the shop changed its types
 * get none, so that guests pay what they were told.
 */
export function defaultOrderType(
  { orderTypes = [] }: State,
  data: PlainObject,
  at: string,
): Pick<Ticket, 'orderTypeId'> {
  if (data.orderTypeId !== undefined || orderTypes.some(({ updatedAt = '' }) => updatedAt > at)) return {}
  const type = findTypeByDining(offeredOrderTypes(orderTypes, String(data.storeId || MAIN_STORE)), data.diningOption)
  return type ? { orderTypeId: type.id } : {}
}

/**
 * Id of the ticket's order type or, on older tickets, of the one that their dining option names. Defaults to dine-in.
 */
export function ticketOrderType(state: State, ticket: Ticket): string {
  if (ticket.orderTypeId) return ticket.orderTypeId
  const option = ticket.diningOption
  const type = option && orderTypeList(state).find(({ id, key }) => id === option || key === option)
  return type ? type.id : SEEDED_TYPE
}

/** True if the tickets have different order types. False if neither names one. */
export const orderTypeMismatch = (state: State, a: Ticket, b: Ticket): boolean =>
  Boolean(a.orderTypeId || b.orderTypeId) && ticketOrderType(state, a) !== ticketOrderType(state, b)
