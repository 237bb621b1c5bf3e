import { rowsWith } from '../core/row-index.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import type { BillRelease, BillRow } from '../documents/rows.ts'
import type { BILL_REPRINT_ROLES, Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'

/** Printed bills of a ticket. Each belongs to the ticket revision that it was printed from. */

type Billed = Pick<State, 'tickets' | 'bills' | 'billReleases'>

export const ticketBills = (state: Pick<State, 'bills'>, ticketId: string): BillRow[] =>
  rowsWith(state.bills, 'ticketId', ticketId)

export const latestBill = (state: Pick<State, 'bills'>, ticketId: string): BillRow | null =>
  ticketBills(state, ticketId).at(-1) ?? null

export const billRelease = (state: Pick<State, 'billReleases'>, billId: string): BillRelease | null =>
  rowsWith(state.billReleases, 'billId', billId)[0] ?? null

/** True if the guests have a printed bill that wasn't released, even if the ticket has changed since. */
export function billHeld(state: Pick<State, 'bills' | 'billReleases'>, ticketId: string): boolean {
  const bill = latestBill(state, ticketId)
  return bill !== null && !billRelease(state, bill.id)
}

interface BillStatus extends BillRow {
  /** The ticket has changed since, or is closed. */
  stale: boolean
  /** Prints of this revision. */
  copies: number
  released: boolean
}

export function billStatus(state: Billed, ticketId: string): BillStatus | null {
  const bill = latestBill(state, ticketId)
  if (!bill) return null
  const ticket = findById(state.tickets, ticketId)
  const copies = ticketBills(state, ticketId).filter(({ revision }) => revision === bill.revision).length
  const stale = !ticket || (ticket.revision ?? 0) !== bill.revision
  return { ...bill, stale, copies, released: billRelease(state, bill.id) !== null }
}

type BillNumber = Pick<BillRow, 'version' | 'copyIndex'>

/**
 * The version and copy number of the next print. Reprinting a revision keeps its version and counts the copies; a new
 * revision gets the next version.
 */
export function billNumber(bills: readonly BillRow[], revision: number): BillNumber {
  const prints = bills.filter((bill) => bill.revision === revision)
  const version = prints[0]?.version ?? new Set(bills.map((bill) => bill.revision)).size + 1
  return { version, copyIndex: prints.length }
}

export type NextBill = Pick<BillRow, 'ticketId' | 'revision' | 'version' | 'copyIndex'>

/** The revision, version and copy number that a bill would have if it was printed now. */
export function nextBill(state: Pick<State, 'tickets' | 'bills'>, ticketId: string): NextBill {
  const revision = findById(state.tickets, ticketId)?.revision ?? 0
  return { ticketId, revision, ...billNumber(ticketBills(state, ticketId), revision) }
}

/** True if this revision of the ticket was printed before. @public */
export function isBillCopy(state: Pick<State, 'bills'>, { ticketId, revision }: PlainObject): boolean {
  return typeof ticketId === 'string' && ticketBills(state, ticketId).some((bill) => bill.revision === revision)
}

type StoreId = string | null | undefined
const storeOf = (state: Pick<State, 'stores'>, storeId: StoreId): Partial<Store> =>
  findById(state.stores, storeId || MAIN_STORE) ?? {}

/** True if dine-in tickets can be paid only after a bill was printed. */
export const billRequiredInStore = (state: Pick<State, 'stores'>, storeId: StoreId): boolean =>
  storeOf(state, storeId).billRequiredInStore === true

/** True if refunded goods go back into stock unless the cashier says otherwise. */
export const refundRestockDefault = (state: Pick<State, 'stores'>, storeId: StoreId): boolean =>
  storeOf(state, storeId).refundRestockDefault !== false

export const billReprintRole = (state: Pick<State, 'stores'>, storeId: StoreId): (typeof BILL_REPRINT_ROLES)[number] =>
  storeOf(state, storeId).billReprintRole ?? 'any'
