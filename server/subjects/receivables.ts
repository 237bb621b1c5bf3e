import { carriedDues } from '../../shared/accounts/carried.ts'
import { deviceAccounts } from '../../shared/accounts/pockets.ts'
import type { CarriedDue } from '../../shared/accounts/rows.ts'
import { entriesCsv, receivablesAnswer } from '../../shared/accounts/statement.ts'
import { BYTE_ORDER_MARK } from '../../shared/core/csv.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { withValueOf } from '../../shared/prepaid/window.ts'
import type { HistoryWindow, State } from '../../shared/state/model.ts'
import { accountTitle } from '../../shared/value/about-line.ts'
import { accountCustomerId, customerAccountId } from '../../shared/value/account.ts'
import { countUndoneMoves, receivableBalances } from '../../shared/value/ledger.ts'
import type { Shop } from '../shop.ts'
import { ofShops } from '../views.ts'
import type { Reports } from './reports.ts'

/** The whole history for staff of these shops. */
const historyOf = (state: State, shops: readonly string[]): State => withValueOf(state, shops, ofShops(state, shops))

/**
 * What a device gets beside the balances that it carries: which of the receipts it lacks are still to pay, and when. They are
 * read anew for an account only where its balance of old receipts is another one, or where something that had paid them was undone.
 */
export function createDuesView(shop: Pick<Shop, 'state'>) {
  const read = new Map<string, { of: string; dues: CarriedDue[] }>()

  /** Who leaves on another day pays on another day. */
  const leavesOf = (id: string) => {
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
    const undone = countUndoneMoves(view)
    const carryDues: NonNullable<HistoryWindow['carryDues']> = {}
    for (const [id, amount] of carried) {
      if (!amount || (balances.get(id) ?? 0) <= 0) continue
      const [name, of] = [`${days} ${id}`, `${from} ${amount} ${undone} ${leavesOf(id)}`]
      const known = read.get(name)
      const dues = known?.of === of ? known.dues : carriedDues(shop.state, books, id)
      read.set(name, { of, dues })
      if (dues.length) carryDues[id] = dues
    }
    return { ...view, history: { ...view.history, carryDues } }
  }
}

/** The accounts that a till works with, and the names of the others that its rows tell of. */
export function withAccounts(whole: State, view: State, storeId: string): State {
  if (!whole.accounts) return view
  const accounts = deviceAccounts(whole, storeId, null, String(view.history?.from ?? ''))
  const listed = new Set(accounts.map(({ id }) => id))
  const named = [
    ...(view.valueEntries ?? []).map(({ accountId }) => accountId),
    ...view.sales.flatMap(({ payments }) => payments?.flatMap(({ routedFrom }) => routedFrom ?? []) ?? []),
  ]
  const lacking = [...new Set(named)].filter((id) => !listed.has(id) && accountCustomerId(id) === null)
  const accountNames = Object.fromEntries(lacking.map((id) => [id, accountTitle(whole, id)]))
  return { ...view, accounts, history: { ...view.history, ...(lacking.length && { accountNames }) } }
}

/** What accounts owe, over the whole history. */
export const receivableReports = (shop: Pick<Shop, 'state'>): Reports => ({
  receivables: (query, shops) => receivablesAnswer(shops ? historyOf(shop.state, shops) : shop.state, query),
  'account-entries': ({ accountId = '' }, shops) => ({
    content: BYTE_ORDER_MARK + entriesCsv(shops ? historyOf(shop.state, shops) : shop.state, accountId),
  }),
})
