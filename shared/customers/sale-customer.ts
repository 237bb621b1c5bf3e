import { fail } from '../core/errors.ts'
import { wholePercentOf } from '../core/money.ts'
import { editRow, inListOrder, rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, findById } from '../core/validate.ts'
import { effectivePayments, isCredit } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { Customer } from '../schemas/people.ts'
import type { Command } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { receiptNamed, rowNamed } from '../state/named.ts'
import type { SaleCustomerRow } from './rows.ts'

/** A customer given to a sale after it was made, or taken from it, with what the sale had given them. */

/** Why a sale keeps its customer; null where it may change. */
export function customerLock(state: State, sale: SaleRow | undefined): string | null {
  if (sale?.type !== 'SALE' || sale.archived) return 'not a sale receipt of this POS'
  const refunds = refundedSoFar(state, sale.id)
  if (refunds.some((refund) => refund.void)) return 'voided'
  if (refunds.length) return 'refunded'
  // Also where a correction moved it to a tab: another customer would owe what they never had.
  const rows = [...sale.payments, ...effectivePayments(state, sale)]
  if (rows.some((row) => isCredit(row) || row.redeem)) {
    return "paid with the customer's account, deposit or prepaid value"
  }
  if (sale.redeemedPoints > 0) return 'loyalty points were redeemed'
  return sale.valueLines?.length ? 'sold prepaid value to its customer' : null
}

type SaleOfCustomer = { id: string; customerId?: string | null; loyaltyEarned?: number }

/** Whose sale it is now, and how that came to be: the change that arrived last counts. */
export function saleCustomerOf(state: Pick<State, 'saleCustomers'>, sale: SaleOfCustomer | undefined) {
  const history = rowsWith(state.saleCustomers, 'saleId', sale?.id ?? '')
  const last = history.at(-1)
  return {
    customerId: last ? last.to : (sale?.customerId ?? null),
    points: last ? last.points.earned : (sale?.loyaltyEarned ?? 0),
    history: history.map(({ from, to, at, by }) => ({ from, to, at, by })),
  }
}

/** Whose each receipt is now, for whoever goes through a list of them. */
export function customersOf({ saleCustomers = [] }: Pick<State, 'saleCustomers'>) {
  const given = new Map(saleCustomers.map(({ saleId, to }) => [saleId, to]))
  return ({ id, customerId }: SaleOfCustomer): string | null => {
    const now = given.get(id)
    return now === undefined ? (customerId ?? null) : now
  }
}

/** The receipts of one customer, those given to them afterwards too, in the order in which they stand. */
export function receiptsOf(state: Pick<State, 'sales' | 'saleCustomers'>, customerId: string): ReceiptRow[] {
  const { sales } = state
  const own = rowsWith(sales, 'customerId', customerId)
  const changed = rowsWith(state.saleCustomers, 'to', customerId).flatMap(({ saleId }) => rowById(sales, saleId) ?? [])
  const found = [...own, ...changed].filter((sale) => saleCustomerOf(state, sale).customerId === customerId)
  return inListOrder(sales, [...new Set(found)])
}

function newCustomer(state: State, value: unknown): Customer | null {
  if (value == null) return null
  const customer = rowNamed('customer', state.customers, value, 'data.customerId')
  if (customer.active === false) {
    fail('CUSTOMER_INACTIVE', `data.customerId: customer "${customer.name}" is inactive`)
  }
  return customer
}

/** One sale more, or less, of a customer. Value sold, tips and surcharges never count. */
export function countSale(state: State, known: Customer, by: 1 | -1, points: number, total: number): Customer {
  const customer = editRow(state.customers, known)
  customer.points = (customer.points ?? 0) + by * points
  customer.visits = Math.max(0, (customer.visits ?? 0) + by)
  customer.totalSpent = Math.max(0, (customer.totalSpent ?? 0) + by * total)
  return customer
}

interface SaleCustomerChange {
  id?: string
  saleId: string
  customerId: string | null
}

/** `sale.setCustomer`: the sale itself never changes; its points, visit and spending move along. */
export function saleCustomerCommand(state: State, command: Command<SaleCustomerChange>): SaleCustomerRow {
  const data = allowKeys(command.data, ['id', 'saleId', 'customerId'], 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  if (rowById(state.saleCustomers, id)) fail('SALE_CUSTOMER_EXISTS', `data.id: change "${id}" already exists`)
  const sale = receiptNamed(state, data.saleId)
  const lock = customerLock(state, sale as SaleRow)
  if (lock || sale.type !== 'SALE') {
    return fail('SALE_CUSTOMER_LOCKED', `this sale keeps its customer: ${lock}`)
  }
  const to = newCustomer(state, data.customerId)
  const current = saleCustomerOf(state, sale)
  if (current.customerId === (to?.id ?? null)) {
    fail('SALE_CUSTOMER_UNCHANGED', 'this sale already belongs to this customer')
  }
  const { loyaltyRate } = state.settings
  const earnedNow = Number.isFinite(loyaltyRate) ? wholePercentOf(sale.total, loyaltyRate) : 0
  const earned = to ? (current.customerId ? current.points : earnedNow) : 0

  const previous = findById(state.customers, current.customerId)
  // Nobody gives back more points than they hold.
  const removed = Math.min(previous?.points ?? 0, current.points)
  if (previous) countSale(state, previous, -1, removed, sale.total)
  if (to) {
    const customer = countSale(state, to, 1, earned, sale.total)
    if (!customer.lastVisitAt || customer.lastVisitAt < sale.at) customer.lastVisitAt = sale.at
  }
  const row: SaleCustomerRow = {
    id,
    saleId: sale.id,
    ...(sale.storeId && { storeId: sale.storeId }),
    from: current.customerId,
    to: to?.id ?? null,
    ...(to && { toName: to.name ?? null }),
    points: { earned, removed, short: previous ? current.points - removed : 0 },
    at: command.at,
    by: command.actor,
  }
  state.saleCustomers ??= []
  state.saleCustomers.push(row)
  return row
}

/** Whoever changes the customer of a paid sale moves its points, and what is owed. */
export const customerApproval: ApprovalRule = (state, { base, data }) => {
  const amount = rowById(state.sales, data.saleId)?.total
  return base === 'cashier' ? [{ action: 'customer', ...(amount !== undefined && { amount }) }] : []
}
