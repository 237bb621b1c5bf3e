/*
 * Cuts a view of the state down to the given shops, while the sums in its `history` take in the
 * receipts that were cut. The returned function makes one key from the days and the shop ids, and
 * the readers put their own prefix before it to find earlier results. Ledger, stock, books, sales
 * and audit are then laid over a copy of the view. Receipt requests come last, because they are
 * checked against the accounts in that copy.
 */
import { withLedgerOfShops } from '../shared/accounts/own-shops.ts'
import { omitEmpty, pick } from '../shared/core/json.ts'
import { rowById } from '../shared/core/row-index.ts'
import { APPROVED_LISTS, createApprovalPlaces } from '../shared/reports/approvals.ts'
import { listsWhere } from '../shared/state/lists.ts'
import type { State } from '../shared/state/model.ts'
import { limitStockToShops } from '../shared/stock/limit-to-shops.ts'
import { findAccount } from '../shared/value/account.ts'
import { carryOfOthers } from '../shared/value/receipt-moves.ts'
import { hasValue } from '../shared/value/value-index.ts'
import { addGoods, addPurchases, emptyReceiptTotals, type ReceiptTotals } from './receipt-totals.ts'
import { createMemo, createReuse, createSelections } from './selections.ts'
import type { Shop } from './shop.ts'
import type { AccountDues } from './subjects/receivables.ts'
import { inStores, type StoreRow } from './views.ts'

const BOOKS = listsWhere('books', 'ofShop') as ReadonlyArray<keyof State>
/** Sums that a device also needs of the receipts that it lacks. Those of debts are computed apart. */
const TOTALS = ['bought', 'units', 'ingredients', 'receiptNumbers'] as const
const LEDGER_LISTS = ['accounts', 'accountPayments', 'valueEntries', 'valueReceipts'] as const
const LEDGER_FIGURES = ['accountCarry', 'valueCarry', 'carryDues'] as const
/**
 * What `readTotals` keeps from one call to the next, so that new sales can be added to finished
 * sums.
 */
interface OtherReceipts {
  /** The older sums, and what else `totals` depend on. */
  basis: readonly unknown[]
  sales: State['sales']
  totals: ReceiptTotals
}

/**
 * Removes other shops' books from the view of members who may only see some shops. Like tills, they get an answer after
 * each change, so only what changed is looked at.
 */
export function createStoreBooks(shop: Pick<Shop, 'state'>) {
  // Created once, outside the returned function, so that results outlive a call. Each use of a
  // helper needs its own key prefix, or two kinds of results would share an entry.
  const [select, remember, reuse] = [createSelections(), createMemo(), createReuse()]

  /** Sums of all receipts that the view lacks: the older ones, and those of other shops. */
  function readTotals(key: string, { history, saleCustomers }: State, otherSales: State['sales']) {
    const older = pick(history as ReceiptTotals, TOTALS)
    const basis = [...Object.values(older), saleCustomers]
    const { totals } = remember(`totals ${key}`, [...basis, otherSales], (last?: OtherReceipts) => {
      // Parts and rows are compared by identity. If the last sales were [a, b] and now are [a, b,
      // c], only c is added. If b was replaced or is gone, `previous` is undefined,
      // `slice(undefined)` returns all sales, and the sums start again from the older ones.
      const hasOnlyGrown =
        last?.basis.every((part, place) => part === basis[place]) &&
        last.sales.every((row, place) => row === otherSales[place])
      const previous = hasOnlyGrown ? last : undefined
      const added = otherSales.slice(previous?.sales.length)
      // The order matters: `previous.totals` already contains the older sums, so it must replace
      // them and not be added to them.
      const totals = { ...emptyReceiptTotals(), ...older, ...previous?.totals }
      addGoods(totals, added)
      addPurchases(totals, shop.state, added, 1)
      return { basis, sales: otherSales, totals }
    })
    return pick(totals, TOTALS)
  }

  /** Nearly all sales change no debt. After others, only the accounts that changed are read again. */
  function readLedger(key: string, view: State, storeIds: readonly string[], { basis }: AccountDues) {
    const { accounts, valueReceipts, engagements, engagementArchive } = view
    return remember(`ledger ${key}`, [basis, accounts, valueReceipts, engagements, engagementArchive], () => {
      // This runs again when any of the listed sources changes. The inner memo then depends only
      // on the account's own entry in `basis`, so that the dues of the other accounts needn't be
      // searched again.
      const ownView = withLedgerOfShops(shop.state, view, storeIds, inStores(shop.state, storeIds), (id, findDues) =>
        remember(`dues ${key} ${id}`, [basis.get(id)], findDues),
      )
      // Goes member by member, with the name in the key, so that one changed list doesn't affect
      // how the others are compared.
      const reuseAll = <T extends object>(members: T): T =>
        Object.fromEntries(Object.entries(members).map(([name, value]) => [name, reuse(`${name} ${key}`, value)])) as T
      return {
        lists: reuseAll(omitEmpty(pick(ownView, LEDGER_LISTS))),
        figures: reuseAll(pick(ownView.history ?? {}, LEDGER_FIGURES)),
      }
    })
  }

  /** What receipts of other shops took from deposits and prepaid value. */
  function readPrepaidCarry(key: string, view: State, isOwn: (row: StoreRow) => boolean) {
    // Sales without value are dropped first, so that they don't count among the sources of the
    // carry.
    const valueSales = select(`value ${key}`, view.sales, '', (row) => hasValue(row) !== null)
    const sources = [valueSales, view.paymentCorrections, view.history?.prepaidCarry]
    return remember(`prepaid ${key}`, sources, () => reuse(`prepaid ${key}`, carryOfOthers(view, isOwn)))
  }

  /** Approvals name no shop. It follows from other rows, which may still change. */
  function readAudit(key: string, view: State, storeIds: readonly string[]) {
    // A row whose shop is unknown doesn't count as another shop's, so it stays in the view.
    const isOther = (storeId: string | undefined) => storeId !== undefined && !storeIds.includes(storeId)
    const shopOfSale = ({ refId }: State['audit'][number]) => rowById(shop.state.sales, refId)?.storeId
    const approvals = select(`approvals ${key}`, view.audit, '', ({ approval }) => approval !== undefined)
    // The approved lists are among the sources because a change in them can move an approval to
    // another shop. The shop of a sale is tried first, then the place that the approval refers to.
    const others = remember(`others ${key}`, [approvals, ...APPROVED_LISTS.map((name) => view[name])], () => {
      const placeOf = createApprovalPlaces(shop.state)
      return new Set(approvals.filter((row) => isOther(shopOfSale(row) ?? placeOf(row)?.storeId)))
    })
    // Lets every approval through for now, since its shop may change while the row itself doesn't.
    // With `storeIds` ['a'], an approval for shop b passes here, is found in `others`, and is
    // removed below.
    const audit = select(
      `audit ${key}`,
      view.audit,
      '',
      (row) => row.approval !== undefined || !isOther(shopOfSale(row)),
    )
    return others.size ? audit.filter((row) => !others.has(row)) : audit
  }

  function readStock(key: string, view: State, storeIds: readonly string[]) {
    const { documents, staffTransfers, staffDocuments, stockCosts, history } = view
    const sources = [documents, staffTransfers, staffDocuments, stockCosts, history?.stock]
    // Stock movements aren't among the sources. They are selected by their own `storeId` below, so
    // a new movement alone doesn't repeat this.
    const lists = remember(`stock ${key}`, sources, () => limitStockToShops(view, storeIds))
    const isOwn = ({ storeId }: StoreRow) => storeIds.includes(storeId as string)
    return { ...lists, stockMovements: select(`stockMovements ${key}`, view.stockMovements, '', isOwn) }
  }

  return function limitToStores(view: State, storeIds: readonly string[], dues: AccountDues): State {
    const { history = {}, sales } = view
    // For 30 days and the shops a and b this is "30 a,b". The same shops in another order make
    // another key.
    const key = `${history.days} ${storeIds}`
    const isOwn = inStores(shop.state, storeIds)
    const otherSales = select(`other sales ${key}`, sales, '', (row) => !isOwn(row))
    const { lists, figures } = readLedger(key, view, storeIds, dues)
    const { pastStock, ...stock } = readStock(key, view, storeIds)
    const books = BOOKS.flatMap((name) => {
      const rows = view[name]
      return Array.isArray(rows) ? [[name, select(`${name} ${key}`, rows as StoreRow[], '', isOwn)]] : []
    })
    // Later spreads win: ledger and stock lists replace what the general selection of books found,
    // and the new totals replace the older sums in `history`. `partial` becomes true as soon as
    // one sale of another shop is left out.
    const ownView: State = {
      ...view,
      ...Object.fromEntries(books),
      ...lists,
      ...stock,
      sales: select(`sales ${key}`, sales, '', isOwn),
      audit: readAudit(key, view, storeIds),
      history: {
        ...history,
        ...readTotals(key, view, otherSales),
        ...figures,
        prepaidCarry: readPrepaidCarry(key, view, isOwn),
        ...(pastStock && { stock: pastStock }),
        partial: history.partial || otherSales.length > 0,
      },
    }
    // Guests' addresses. A statement belongs to the shops of its account.
    const ownRequests = select(`requests ${key}`, view.receiptRequests, '', (row) => !row.saleId || isOwn(row))
    // Requests with a sale were already checked by shop. One without a sale is kept only if its
    // account is still in `ownView`, so this can't run before that is built.
    const receiptRequests = ownRequests.filter((row) => row.saleId || findAccount(ownView, row.accountId))
    return { ...ownView, receiptRequests }
  }
}
