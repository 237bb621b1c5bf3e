import type { CashMovement, Shift } from '../cash/rows.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { OpaqueRow } from '../state/model.ts'
import type { KitchenOrder, Ticket, TicketPayment } from '../tickets/rows.ts'
import {
  ENGAGEMENT_CANCEL,
  FLOOR_COMMANDS,
  PROOF_AFTER_COMMANDS,
  RECEIPT_SENDS,
  STORE_WRITES,
  TIP_COMMANDS,
} from './command-lists.ts'
import { MAIN_STORE } from './predicates.ts'
import { type Member, roleBase, staffStoreIds } from './roles.ts'

/** The shops that a write lands in, so that a till bound to one shop keeps to it. */

type StoreId = string | undefined

const OF_A_SALE: readonly string[] = [...TIP_COMMANDS, ...PROOF_AFTER_COMMANDS, ...RECEIPT_SENDS]
const OF_A_TICKET: readonly string[] = ['kitchen.send', 'production.send', 'production.release']

function storeOf(data: PlainObject): string {
  return typeof data.storeId === 'string' && data.storeId ? data.storeId : MAIN_STORE
}

export function storesOf(type: string, data: PlainObject, state: Rows): StoreId[] {
  const row = <T extends { id: string }>(collection: string, id: unknown) => findById(rowsOf<T>(state, collection), id)
  const ofTicket = (id: unknown): StoreId => row<Ticket>('tickets', id)?.storeId
  const ofSale = (id: unknown): StoreId => {
    const receipt = row<ReceiptRow>('sales', id) ?? row<OpaqueRow & { storeId?: string }>('accountPayments', id)
    return receipt && (receipt.storeId || MAIN_STORE)
  }
  const ofEngagement = (id: unknown): StoreId => {
    const engagement = row<OpaqueRow>('engagements', id) ?? row<OpaqueRow>('engagementArchive', id)
    return engagement && ((engagement.storeId as string) || MAIN_STORE)
  }

  if (type === 'shift.close' || type === 'cash.move') return [row<Shift>('shifts', data.shiftId || data.id)?.storeId]
  if (type === 'ticket.delete' || type === 'ticket.split') return [ofTicket(data.id)]
  if (type === 'ticket.merge') return Array.isArray(data.ids) ? data.ids.map(ofTicket) : []
  if (FLOOR_COMMANDS.includes(type)) {
    const target = type === 'restaurant.table.merge' ? [ofTicket(data.targetId)] : []
    return [storeOf(data), ofTicket(data.id), ...target]
  }
  if (OF_A_TICKET.includes(type)) return [ofTicket(data.ticketId)]
  if (type === 'production.message') return [data.ticketId ? ofTicket(data.ticketId) : storeOf(data)]
  if (type === 'production.reprint' || type === 'production.printed') {
    return [row<KitchenOrder>('kitchenOrders', data.orderId)?.storeId]
  }
  if (OF_A_SALE.includes(type)) return [ofSale(data.saleId)]
  if (type === 'drawer.open' && data.origin !== 'no_sale') {
    // An automatic opening names no shop: it is that of the operation which opened the drawer.
    return [data.origin === 'cash_move' ? row<CashMovement>('cashMovements', data.refId)?.storeId : ofSale(data.refId)]
  }
  if (type === 'ticket.refundPayment') {
    // Whatever shop it names, the money comes out of the one that took the part.
    return [storeOf(data), row<TicketPayment>('ticketPayments', data.paymentId)?.storeId]
  }
  if (type === 'engagement.save') return [storeOf(data), ofEngagement(data.id)]
  if (type === 'engagement.status' || ENGAGEMENT_CANCEL.includes(type)) {
    return [ofEngagement(data.id), ...(data.storeId ? [storeOf(data)] : [])]
  }
  return [storeOf(data), ofTicket(type === 'ticket.save' ? data.id : data.ticketId)]
}

/** The distinct shops of a write that a bound till keeps in its own; none for any other command. */
export function writeStores(type: string, data: PlainObject, state: Rows): string[] {
  if (!STORE_WRITES.includes(type)) return []
  return [...new Set(storesOf(type, data, state))].filter((id): id is string => Boolean(id))
}

export function staffInStore(state: Rows, staff: Member | null | undefined, storeId?: string | null): boolean {
  if (!storeId || !staff || roleBase(state, staff.role) === 'owner') return true
  const shops = staffStoreIds(staff)
  return !shops.length || shops.includes(storeId)
}

/** Whether an account's member may write where a command lands. */
export function staffStoresAllow(
  state: Rows,
  staff: Member | null | undefined,
  type: string,
  data: PlainObject,
): boolean {
  return writeStores(type, data, state).every((storeId) => staffInStore(state, staff, storeId))
}
