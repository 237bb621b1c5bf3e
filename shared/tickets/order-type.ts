import { offeredOrderTypes, typeOfDining } from '../catalogue/order-types.ts'
import type { PlainObject } from '../core/validate.ts'
import { orderTypeList } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { Ticket } from './rows.ts'

/** What an open order is sold as: it is decided when the order is opened, and kept on it until its guests have paid. */

const SEEDED_TYPE = 'dine_in'

/**
 * The type of a new order that only says how it is eaten. An order from before the shop's types were changed gets none: its
 * guests pay what they were told.
 */
export function openedAs({ orderTypes = [] }: State, data: PlainObject, at: string): Pick<Ticket, 'orderTypeId'> {
  if (data.orderTypeId !== undefined || orderTypes.some(({ updatedAt = '' }) => updatedAt > at)) return {}
  const type = typeOfDining(offeredOrderTypes(orderTypes, String(data.storeId || MAIN_STORE)), data.diningOption)
  return type ? { orderTypeId: type.id } : {}
}

export function ticketOrderType(state: State, ticket: Ticket): string {
  if (ticket.orderTypeId) return ticket.orderTypeId
  const option = ticket.diningOption
  const type = option && orderTypeList(state).find(({ id, key }) => id === option || key === option)
  return type ? type.id : SEEDED_TYPE
}

/** Whether two tickets have different types; never where neither names one. */
export const orderTypeMismatch = (state: State, one: Ticket, other: Ticket): boolean =>
  Boolean(one.orderTypeId || other.orderTypeId) && ticketOrderType(state, one) !== ticketOrderType(state, other)
