import { valueById } from '../shared/core/validate.ts'
import { saleCustomerOf } from '../shared/customers/sale-customer.ts'
import { addStats, type CustomerStats, customerStats } from '../shared/customers/search.ts'
import { signedTotal } from '../shared/receipts/receipt-lists.ts'
import type { ReceiptRow, RefundLine } from '../shared/receipts/rows.ts'
import type { SaleLine } from '../shared/sale/rows.ts'
import type { HistoryWindow, State } from '../shared/state/model.ts'
import { accountCustomerId } from '../shared/value/account.ts'
import { receivableMoves } from '../shared/value/ledger.ts'
import { addToCarry, receiptValueMoves } from '../shared/value/receipt-moves.ts'

/**
 * Sums and ids that the rules need of receipts that a device doesn't have. Answers hold on to them, so their records are
 * replaced and never edited. An unchanged record stays the same object. Name a new one in `TOTALS` of `store-books.ts`
 * too, for managers of one shop.
 */
export const emptyReceiptTotals = () => ({
  count: 0,
  accountCarry: {} as Record<string, number>,
  bought: {} as Record<string, CustomerStats>,
  valueCarry: {} as NonNullable<HistoryWindow['valueCarry']>,
  prepaidCarry: {} as NonNullable<HistoryWindow['prepaidCarry']>,
  ingredients: {} as Record<string, string[]>,
  units: {} as Record<string, string[]>,
  receiptNumbers: {} as Record<string, number>,
})
export type ReceiptTotals = ReturnType<typeof emptyReceiptTotals>

/** Copies the record before its first change. */
function addToRecord<Total, Change>(
  record: Record<string, Total>,
  changes: Iterable<readonly [id: string, change: Change]>,
  add: (total: Total | undefined, change: Change) => Total,
): Record<string, Total> {
  let next = record
  for (const [id, change] of changes) {
    const previous = valueById(next, id)
    const total = add(previous, change)
    if (total === previous) continue
    if (next === record) next = { ...record }
    next[id] = total
  }
  return next
}

const NONE: string[] = []
const addUnique = (list: string[] = NONE, value: string | null | undefined) =>
  !value || list.includes(value) ? list : [...list, value]

/** Adds purchases to those of their customers. `sign` is -1 to take them back. */
export function addPurchases(totals: ReceiptTotals, state: State, sales: readonly ReceiptRow[], sign: 1 | -1): void {
  const purchases = customerStats(sales, signedTotal, (sale) => saleCustomerOf(state, sale).customerId)
  totals.bought = addToRecord(totals.bought, purchases, (sum, stats) => addStats(sum, stats, sign))
}

/** Adds what receipts moved on accounts and prepaid lots. */
function addMoney(totals: ReceiptTotals, state: State, sales: readonly ReceiptRow[], sign: 1 | -1): void {
  const valueMoves = sales.flatMap((row) => receiptValueMoves(state, row)).map((move) => [move.id, move] as const)
  totals.prepaidCarry = addToRecord(totals.prepaidCarry, valueMoves, (sum, { amount = 0, units }) =>
    addToCarry(sum, { amount: sign * amount, ...(units !== undefined && { units: sign * units }) }),
  )
  const books = { accountPayments: [], valueReceipts: [], valueEntries: [] }
  // `history` has sums of earlier receipts, which are already counted.
  const { history: _history, ...ownState } = state
  const moves = receivableMoves({ ...ownState, ...books, sales: sales as ReceiptRow[] })
  const ofCustomers = moves.flatMap(({ accountId, amount }) => {
    const customerId = accountCustomerId(accountId)
    return customerId ? [[customerId, amount] as const] : []
  })
  const ofOthers = moves.flatMap(({ accountId, amount }) =>
    accountCustomerId(accountId) ? [] : [[accountId, amount] as const],
  )
  totals.accountCarry = addToRecord(totals.accountCarry, ofCustomers, (sum = 0, amount) => sum + sign * amount)
  totals.valueCarry = addToRecord(totals.valueCarry, ofOthers, (sum, amount) => ({
    receivable: (sum?.receivable ?? 0) + sign * amount,
  }))
}

export function addAmounts(...changes: Parameters<typeof addMoney>): void {
  addPurchases(...changes)
  addMoney(...changes)
}

/** Adds the goods and numbers of receipts. */
export function addGoods(totals: ReceiptTotals, sales: readonly ReceiptRow[]): void {
  totals.count += sales.length
  const lines = sales.flatMap<SaleLine | RefundLine>((row) => row.lines)
  const units = lines.flatMap(({ itemId, unitId }) => (unitId ? [[itemId, unitId] as const] : []))
  totals.units = addToRecord(totals.units, units, addUnique)
  const components = lines.flatMap(({ stockComponents = [] }) => stockComponents)
  const ingredients = components.map(({ itemId, variantId }) => [itemId, variantId] as const)
  totals.ingredients = addToRecord(totals.ingredients, ingredients, addUnique)
  const numbers = sales.flatMap((row) => {
    const [prefix = '', rank] = row.type === 'SALE' && !row.archived ? (row.number?.split('-') ?? []) : []
    return rank ? [[prefix, Number(rank)] as const] : []
  })
  totals.receiptNumbers = addToRecord(totals.receiptNumbers, numbers, (last = 0, rank) => Math.max(last, rank))
}
