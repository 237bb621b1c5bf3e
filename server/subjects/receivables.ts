import { carriedDues } from '../../shared/accounts/carried-dues.ts'
import { deviceAccounts } from '../../shared/accounts/pockets.ts'
import type { CarriedDue, ReceivableMove } from '../../shared/accounts/rows.ts'
import { entriesCsv, receivablesAnswerSteps } from '../../shared/accounts/statement.ts'
import { BYTE_ORDER_MARK } from '../../shared/core/csv.ts'
import { groupBy } from '../../shared/core/groups.ts'
import { sum } from '../../shared/core/money.ts'
import { eachWhere, firstNaming, rowById } from '../../shared/core/row-index.ts'
import { valueOfShopsSteps } from '../../shared/prepaid/window.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import type { HistoryWindow, State } from '../../shared/state/model.ts'
import { storeIn } from '../../shared/state/references.ts'
import { accountCustomerId } from '../../shared/value/account.ts'
import { charged } from '../../shared/value/charged-accounts.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { byTime, computeDues, type DueRow } from '../../shared/value/dues.ts'
import { chargedReceipts, receivableMoves } from '../../shared/value/ledger.ts'
import { hasValue } from '../../shared/value/value-index.ts'
import { createMemo, createSelections } from '../selections.ts'
import type { Shop } from '../shop.ts'
import { inStores } from '../views.ts'
import { type ReadableStores, type Reports, reportInSteps } from './reports.ts'

/**
 * Limits accounts to the shops that the caller may see. Of the receipts, only those that changed a debt or prepaid value
 * are read, since the others are years of rows. Yields after each one.
 */
function* limitToStores(state: State, storeIds: ReadableStores): Generator<void, State> {
  if (!storeIds) return state
  // What other shops did to an account is dated by the first receipt.
  const firstReceipts = storeIds.flatMap((id) => firstNaming(state.sales, storeIn, id) ?? [])
  const receipts = new Set<ReceiptRow>(firstReceipts.sort(byTime))
  for (const rows of [chargedReceipts(state), eachWhere(state.sales, hasValue, Boolean)]) {
    for (const row of rows) {
      receipts.add(row)
      // Statements describe a refund by its sale.
      const sale = row.type === 'REFUND' && rowById(state.sales, row.originalSaleId)
      if (sale) receipts.add(sale)
      yield
    }
  }
  return yield* valueOfShopsSteps({ ...state, sales: [...receipts] }, storeIds, inStores(state, storeIds))
}

/**
 * Finds the unpaid receipts that a device doesn't hold, with their due dates, and the balances of all accounts. `basis`
 * has all that the dues of an account depend on: they are read again only if it changes.
 */
export function createDuesReader(shop: Pick<Shop, 'state'>) {
  const [select, remember] = [createSelections(), createMemo()]

  function findDues({ history, ...books }: State, id: string, moves: readonly ReceivableMove[]): CarriedDue[] {
    // Payments settle the oldest charges first. Most debts are of the last weeks, so years of receipts needn't be read.
    // Below 0 is a refund without its charge, if another one was dated back before its sale.
    const needsOlder = ({ at, remaining }: DueRow) => remaining < 0 || (remaining > 0 && at <= String(history?.from))
    return computeDues(moves).rows.some(needsOlder) ? carriedDues(shop.state, books, id) : []
  }

  return function readDues(view: State) {
    const { history = {}, sales, stores, accounts, accountPayments, valueReceipts, valueEntries } = view
    const { from, days, accountCarry, valueCarry } = history
    // Nearly all sales are paid at once, and change no debt.
    const chargedSales = select(`${days}`, sales, String(from), (row) => charged(row) !== null)
    const books = [accounts, accountPayments, valueReceipts, valueEntries, accountCarry, valueCarry]
    const changes = [view.paymentCorrections, view.saleCustomers]
    return remember(`${days}`, [from, chargedSales, ...books, ...changes, stores], () => {
      const shopTerms = stores.map((store) => [store.accountTermsDays, store.businessTermsDays]).join()
      const balances = new Map<string, number>()
      const basis = new Map<string, string>()
      const carryDues: NonNullable<HistoryWindow['carryDues']> = {}
      for (const [accountId, moves] of groupBy(receivableMoves(view), (move) => move.accountId)) {
        const account = rowById(accounts, accountId)
        // Charges of a stay fall due when the guest leaves, or by the terms of the room or its shop. On another day, the same
        // sum may be of other old receipts.
        const terms = `${account && 'to' in account ? `${account.to} ${account.termsDays} ${shopTerms}` : ''} ${from}`
        const key = [terms, ...moves.map(({ id, amount, dueAt }) => `${id} ${amount} ${dueAt}`)].join(' ')
        basis.set(accountId, key)
        balances.set(
          accountId,
          sum(moves, ({ amount }) => amount),
        )
        const dues = remember(`${days} ${accountId}`, [key], () => findDues(view, accountId, moves))
        if (dues.length) carryDues[accountId] = dues
      }
      return { balances, basis, carryDues }
    })
  }
}

export type AccountDues = ReturnType<ReturnType<typeof createDuesReader>>

/** Adds the accounts that a till works with, and the names of others that its rows mention. */
export function createAccountsView() {
  const [select, remember] = [createSelections(), createMemo()]

  return function withAccounts(view: State, storeId: string, balances: ReadonlyMap<string, number>): State {
    const { accounts, customers, valueEntries = [], sales, history = {} } = view
    if (!accounts) return view
    const { from, days } = history
    const key = `${storeId} ${days}`
    const routedSales = select(key, sales, String(from), ({ payments }) => payments?.some((row) => row.routedFrom))
    const sources = [from, balances, accounts, customers, valueEntries, routedSales]
    const held = remember(key, sources, () => {
      const ownAccounts = deviceAccounts(view, storeId, balances, String(from ?? ''))
      const heldIds = new Set(ownAccounts.map(({ id }) => id))
      const namedIds = [
        ...valueEntries.map(({ accountId }) => accountId),
        ...routedSales.flatMap(({ payments }) => payments.flatMap(({ routedFrom }) => routedFrom ?? [])),
      ]
      const missingIds = [...new Set(namedIds)].filter((id) => !heldIds.has(id) && accountCustomerId(id) === null)
      const names = Object.fromEntries(missingIds.map((id) => [id, accountTitle(view, id)]))
      return { accounts: ownAccounts, ...(missingIds.length && { names }) }
    })
    return {
      ...view,
      accounts: held.accounts,
      history: { ...history, ...(held.names && { accountNames: held.names }) },
    }
  }
}

/** Reports on receivables over the whole history. */
export const receivableReports = (shop: Pick<Shop, 'state'>): Reports => ({
  receivables: (query, storeIds) =>
    reportInSteps(shop, function* (state) {
      return yield* receivablesAnswerSteps(yield* limitToStores(state, storeIds), query)
    }),
  'account-entries': ({ accountId = '' }, storeIds) =>
    reportInSteps(shop, function* (state) {
      return { content: BYTE_ORDER_MARK + entriesCsv(yield* limitToStores(state, storeIds), accountId) }
    }),
})
