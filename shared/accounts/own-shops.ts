import { findById, valueById } from '../core/validate.ts'
import type { HistoryWindow, State } from '../state/model.ts'
import { accountCustomerId, servesStore } from '../value/account.ts'
import { depositRemaining, deposits } from '../value/deposits.ts'
import { receivableBalances } from '../value/ledger.ts'
import { carryMove } from '../value/receipt-moves.ts'
import type { ValueReceipt } from '../value/rows.ts'
import { carriedDues } from './carried.ts'

/** Whether a row belongs to the shops that somebody reads. */
export type IsOwn = (row: { storeId?: string | null }) => boolean

/** Money held for one of their orders is theirs, wherever it was taken, and so is what was given back of their deposits. */
function isOwnValue(isOwn: IsOwn, state: State): (row: ValueReceipt) => boolean {
  const orders = [...(state.engagements ?? []), ...(state.engagementArchive ?? [])]
  const ownOrders = new Set(orders.filter(isOwn).map(({ id }) => id))
  const isOwnRow = (row: ValueReceipt) =>
    !('storeId' in row) || isOwn(row) || ('engagementId' in row && ownOrders.has(row.engagementId ?? ''))
  const ownRows = new Set(state.valueReceipts?.filter(isOwnRow).map(({ id }) => id))
  return (row) =>
    ownRows.has(row.id) ||
    (row.type === 'DEPOSIT_REFUND' && [row, ...(row.deposits ?? [])].some(({ depositId }) => ownRows.has(depositId)))
}

/**
 * What somebody holds of the whole state, for staff of these shops. What a customer owes counts in each of them: of all that
 * others wrote down of it, the balances are left, and since when they are due.
 */
export function withLedgerOf(whole: State, state: State, shops: readonly string[], isOwn: IsOwn): State {
  const { sales, accountPayments, valueEntries, valueReceipts } = state
  const isTheirs = isOwnValue(isOwn, state)
  const own = {
    sales: sales.filter(isOwn),
    ...(accountPayments && { accountPayments: accountPayments.filter(isOwn) }),
    ...(valueEntries && { valueEntries: valueEntries.filter(isOwn) }),
    ...(valueReceipts && { valueReceipts: valueReceipts.filter(isTheirs) }),
  }
  const accounts = state.accounts?.filter(
    (row) => row.kind === 'customer' || shops.some((storeId) => servesStore(row, storeId)),
  )
  const accountCarry: NonNullable<HistoryWindow['accountCarry']> = {}
  const valueCarry: NonNullable<HistoryWindow['valueCarry']> = {}
  const carryDues: NonNullable<HistoryWindow['carryDues']> = {}
  const prepaidCarry = { ...state.history?.prepaidCarry }
  const seen = {
    ...state,
    ...own,
    ...(accounts && { accounts }),
    history: { ...state.history, accountCarry, valueCarry, carryDues, prepaidCarry },
  }
  const told = receivableBalances(seen)
  const { history: _figures, ...books } = seen
  for (const [id, amount] of receivableBalances(state)) {
    const customerId = accountCustomerId(id)
    const untold = amount - (told.get(id) ?? 0)
    if (!untold || !(customerId || findById(accounts, id))) continue
    if (customerId) accountCarry[customerId] = untold
    else valueCarry[id] = { receivable: untold }
    const dues = carriedDues(whole, books, id)
    // Of the others' receipts nothing but what is owed.
    if (dues.length)
      carryDues[id] = dues.map((due) => (isOwn(due) ? due : { at: due.at, dueAt: due.dueAt, amount: due.amount }))
  }
  for (const { id, remaining } of deposits(seen)) {
    const spent = depositRemaining(whole, id) - remaining
    if (spent) prepaidCarry[id] = carryMove(valueById(prepaidCarry, id), { amount: spent })
  }
  return seen
}
