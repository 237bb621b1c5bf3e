import { carriedDues } from '../../shared/accounts/carried-dues.ts'
import { deviceAccounts } from '../../shared/accounts/pockets.ts'
import type { CarriedDue } from '../../shared/accounts/rows.ts'
import { entriesCsv, receivablesAnswer } from '../../shared/accounts/statement.ts'
import { BYTE_ORDER_MARK } from '../../shared/core/csv.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { withValueOfShops } from '../../shared/prepaid/window.ts'
import type { HistoryWindow, State } from '../../shared/state/model.ts'
import { accountCustomerId, customerAccountId } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { countUndoneMoves, receivableBalances } from '../../shared/value/ledger.ts'
import type { Shop } from '../shop.ts'
import { inStores } from '../views.ts'
import type { Reports } from './reports.ts'

const limitToStores = (state: State, storeIds: readonly string[]): State =>
  withValueOfShops(state, storeIds, inStores(state, storeIds))

/**
 * Adds the unpaid receipts that a device doesn't hold, with their due dates. Computed again for an account only if its
 * old balance changed or a payment was undone.
 */
export function createDuesView(shop: Pick<Shop, 'state'>) {
  const savedDues = new Map<string, { basis: string; dues: CarriedDue[] }>()

  /** The due date depends on the guest's departure. */
  const departureOf = (id: string) => {
    const row = rowById(shop.state.accounts, id)
    return row && 'to' in row ? row.to : ''
  }

  return function withDues(view: State): State {
    const { history: { from, days, accountCarry = {}, valueCarry = {} } = {}, ...books } = view
    const carried = [
      ...Object.entries(accountCarry).map(([id, amount]) => [customerAccountId(id), amount] as const),
      ...Object.entries(valueCarry).map(([id, { receivable = 0 }]) => [id, receivable] as const),
    ]
    const balances = receivableBalances(view)
    const undoneMovesKey = countUndoneMoves(view)
    const carryDues: NonNullable<HistoryWindow['carryDues']> = {}
    for (const [id, amount] of carried) {
      if (!amount || (balances.get(id) ?? 0) <= 0) continue
      const [name, basis] = [`${days} ${id}`, `${from} ${amount} ${undoneMovesKey} ${departureOf(id)}`]
      const saved = savedDues.get(name)
      const dues = saved?.basis === basis ? saved.dues : carriedDues(shop.state, books, id)
      savedDues.set(name, { basis, dues })
      if (dues.length) carryDues[id] = dues
    }
    return { ...view, history: { ...view.history, carryDues } }
  }
}

/** Adds the accounts that a till works with, and the names of others that its rows mention. */
export function withAccounts(fullState: State, view: State, storeId: string): State {
  if (!fullState.accounts) return view
  const accounts = deviceAccounts(fullState, storeId, null, String(view.history?.from ?? ''))
  const heldIds = new Set(accounts.map(({ id }) => id))
  const namedIds = [
    ...(view.valueEntries ?? []).map(({ accountId }) => accountId),
    ...view.sales.flatMap(({ payments }) => payments?.flatMap(({ routedFrom }) => routedFrom ?? []) ?? []),
  ]
  const missingIds = [...new Set(namedIds)].filter((id) => !heldIds.has(id) && accountCustomerId(id) === null)
  const accountNames = Object.fromEntries(missingIds.map((id) => [id, accountTitle(fullState, id)]))
  return { ...view, accounts, history: { ...view.history, ...(missingIds.length && { accountNames }) } }
}

/** Reports on receivables over the whole history. */
export const receivableReports = (shop: Pick<Shop, 'state'>): Reports => ({
  receivables: (query, storeIds) =>
    receivablesAnswer(storeIds ? limitToStores(shop.state, storeIds) : shop.state, query),
  'account-entries': ({ accountId = '' }, storeIds) => ({
    content: BYTE_ORDER_MARK + entriesCsv(storeIds ? limitToStores(shop.state, storeIds) : shop.state, accountId),
  }),
})
