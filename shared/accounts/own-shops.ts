import { runToEnd } from '../core/incremental-sum.ts'
import { findById } from '../core/validate.ts'
import type { HistoryWindow, State } from '../state/model.ts'
import { accountCustomerId, servesStore } from '../value/account.ts'
import { receivableBalanceSteps } from '../value/ledger.ts'
import type { ValueReceipt } from '../value/rows.ts'
import { carriedDues } from './carried-dues.ts'
import type { CarriedDue } from './rows.ts'

/** True for rows of the shops that a member of staff may see. */
export type IsOwn = (row: { storeId?: string | null }) => boolean

/**
 * Returns a test for rows of some shops. It accepts money held for their orders, wherever it was received, and refunds
 * of their deposits.
 */
function ownValueTest(isOwn: IsOwn, state: State): (row: ValueReceipt) => boolean {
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
 * Limits accounts and held money to some shops. A customer's debt counts in every shop: of the records of other shops,
 * only balances and due dates are left. `readDues` may return the dues that it got for an account before. Yields after each
 * receipt and account.
 */
export function* ledgerOfShopsSteps(
  fullState: State,
  state: State,
  shops: readonly string[],
  isOwn: IsOwn,
  readDues = (_accountId: string, findDues: () => CarriedDue[]) => findDues(),
): Generator<void, State> {
  const { sales, accountPayments, valueEntries, valueReceipts } = state
  const isOwnValue = ownValueTest(isOwn, state)
  const ownRows = {
    sales: sales.filter(isOwn),
    ...(accountPayments && { accountPayments: accountPayments.filter(isOwn) }),
    ...(valueEntries && { valueEntries: valueEntries.filter(isOwn) }),
    ...(valueReceipts && { valueReceipts: valueReceipts.filter(isOwnValue) }),
  }
  const accounts = state.accounts?.filter(
    (row) => row.kind === 'customer' || shops.some((storeId) => servesStore(row, storeId)),
  )
  const accountCarry: NonNullable<HistoryWindow['accountCarry']> = {}
  const valueCarry: NonNullable<HistoryWindow['valueCarry']> = {}
  const carryDues: NonNullable<HistoryWindow['carryDues']> = {}
  const visible = {
    ...state,
    ...ownRows,
    ...(accounts && { accounts }),
    history: { ...state.history, accountCarry, valueCarry, carryDues },
  }
  const visibleBalances = yield* receivableBalanceSteps(visible)
  const { history: _figures, ...withoutHistory } = visible
  for (const [id, amount] of yield* receivableBalanceSteps(state)) {
    yield
    const customerId = accountCustomerId(id)
    const hidden = amount - (visibleBalances.get(id) ?? 0)
    if (!hidden || !(customerId || findById(accounts, id))) continue
    if (customerId) accountCarry[customerId] = hidden
    else valueCarry[id] = { receivable: hidden }
    // Charges of other shops keep only their amount and dates.
    const dues = readDues(id, () =>
      carriedDues(fullState, withoutHistory, id).map((due) =>
        isOwn(due) ? due : { at: due.at, dueAt: due.dueAt, amount: due.amount },
      ),
    )
    if (dues.length) carryDues[id] = dues
  }
  return visible
}

export const withLedgerOfShops = (...search: Parameters<typeof ledgerOfShopsSteps>) =>
  runToEnd(ledgerOfShopsSteps(...search))
