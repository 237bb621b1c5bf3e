import { fail } from '../core/errors.ts'
import { wholePercentOf } from '../core/money.ts'
import { editRow, inListOrder, rowById, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertId, findById } from '../core/validate.ts'
import { customerOverride, effectivePayments, isCredit } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { Customer } from '../schemas/people.ts'
import type { Command } from '../state/command.ts'
import type { ApprovalRule } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { requireReceipt, requireRow } from '../state/require-row.ts'
import type { SaleCustomerRow } from './rows.ts'

/** Changes the customer of a sale that was already made, and moves its points, visit and spending. */

/** The reason why a sale can't change its customer, or null. */
export function customerLock(state: State, sale: SaleRow | undefined): string | null {
  if (sale?.type !== 'SALE' || sale.archived) return 'not a sale receipt of this POS'
  const refunds = refundedSoFar(state, sale.id)
  if (refunds.some((refund) => refund.void)) return 'voided'
  if (refunds.length) return 'refunded'
  // Includes payments that a correction moved to an account: another customer would owe what they never had.
  const rows = [...sale.payments, ...effectivePayments(state, sale)]
  if (rows.some((row) => isCredit(row) || row.redeem)) {
    return "paid with the customer's account, deposit or prepaid value"
  }
  if (sale.redeemedPoints > 0) return 'loyalty points were redeemed'
  return sale.valueLines?.length ? 'sold prepaid value to its customer' : null
}

type SaleOfCustomer = { id: string; customerId?: string | null; customerName?: string | null; loyaltyEarned?: number }

/**
 * The current customer of a sale, the points that it gave them, and all changes. The change that arrived last counts.
 */
export function saleCustomerOf(state: Pick<State, 'saleCustomers'>, sale: SaleOfCustomer | undefined) {
  const history = rowsWith(state.saleCustomers, 'saleId', sale?.id ?? '')
  const lastChange = history.at(-1)
  return {
    customerId: lastChange ? lastChange.to : (sale?.customerId ?? null),
    points: lastChange ? lastChange.points.earned : (sale?.loyaltyEarned ?? 0),
    history: history.map(({ from, to, at, by }) => ({ from, to, at, by })),
  }
}

/** The name of a receipt's customer, as the receipt has it if they were deleted since. Empty without a customer. */
export function receiptCustomerName(state: State, receipt: SaleOfCustomer): string {
  const { customerId, customerName } = customerOverride(state, receipt) ?? receipt
  return customerId ? rowById(state.customers, customerId)?.name || customerName || customerId : ''
}

/** Returns a function that finds the current customer of a sale, for use on long lists. */
export function createCustomerLookup({ saleCustomers = [] }: Pick<State, 'saleCustomers'>) {
  const changedCustomers = new Map(saleCustomers.map(({ saleId, to }) => [saleId, to]))
  return ({ id, customerId }: SaleOfCustomer): string | null => {
    const changed = changedCustomers.get(id)
    return changed === undefined ? (customerId ?? null) : changed
  }
}

/** Receipts of a customer in list order, including those assigned to them later. */
export function customerReceipts(state: Pick<State, 'sales' | 'saleCustomers'>, customerId: string): ReceiptRow[] {
  const { sales } = state
  const original = rowsWith(sales, 'customerId', customerId)
  const reassigned = rowsWith(state.saleCustomers, 'to', customerId).flatMap(
    ({ saleId }) => rowById(sales, saleId) ?? [],
  )
  const candidates = [...original, ...reassigned].filter(
    (sale) => saleCustomerOf(state, sale).customerId === customerId,
  )
  return inListOrder(sales, [...new Set(candidates)])
}

function resolveNewCustomer(state: State, value: unknown): Customer | null {
  if (value == null) return null
  const customer = requireRow('customer', state.customers, value, 'data.customerId')
  if (customer.active === false) {
    fail('CUSTOMER_INACTIVE', `data.customerId: customer "${customer.name}" is inactive`)
  }
  return customer
}

/**
 * Adds a sale to a customer's points, visits and spending, or removes it. `total` is without value sold, tips and
 * surcharges, which never count.
 */
export function countSale(state: State, stored: Customer, sign: 1 | -1, points: number, total: number): Customer {
  const customer = editRow(state.customers, stored)
  customer.points = (customer.points ?? 0) + sign * points
  customer.visits = Math.max(0, (customer.visits ?? 0) + sign)
  customer.totalSpent = Math.max(0, (customer.totalSpent ?? 0) + sign * total)
  return customer
}

interface SaleCustomerChange {
  id?: string
  saleId: string
  customerId: string | null
}

/** Handles `sale.setCustomer`. The sale's own row never changes. */
export function saleCustomerCommand(state: State, command: Command<SaleCustomerChange>): SaleCustomerRow {
  const data = allowKeys(command.data, ['id', 'saleId', 'customerId'], 'data')
  const id = assertId(data.id ?? command.id, 'data.id')
  if (rowById(state.saleCustomers, id)) fail('SALE_CUSTOMER_EXISTS', `data.id: change "${id}" already exists`)
  const sale = requireReceipt(state, data.saleId)
  const lock = customerLock(state, sale as SaleRow)
  if (lock || sale.type !== 'SALE') {
    return fail('SALE_CUSTOMER_LOCKED', `this sale keeps its customer: ${lock}`)
  }
  const to = resolveNewCustomer(state, data.customerId)
  const current = saleCustomerOf(state, sale)
  if (current.customerId === (to?.id ?? null)) {
    fail('SALE_CUSTOMER_UNCHANGED', 'this sale already belongs to this customer')
  }
  const { loyaltyRate } = state.settings
  const earnedNow = Number.isFinite(loyaltyRate) ? wholePercentOf(sale.total, loyaltyRate) : 0
  const earned = to ? (current.customerId ? current.points : earnedNow) : 0

  const previous = findById(state.customers, current.customerId)
  // Customers can't lose more points than they have.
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

/** Cashiers need approval, since the change moves points and spending. */
export const customerApproval: ApprovalRule = (state, { base, data }) => {
  const amount = rowById(state.sales, data.saleId)?.total
  return base === 'cashier' ? [{ action: 'customer', ...(amount !== undefined && { amount }) }] : []
}
