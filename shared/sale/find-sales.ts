import { saleVisible } from '../access/visibility.ts'
import { longListParts, recentRows } from '../core/long-list.ts'
import { createCustomerLookup } from '../customers/sale-customer.ts'
import { paymentProofsOf } from '../payments/proof-history.ts'
import { saleTime } from '../receipts/receipt-lists.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from '../value/account.ts'
import { accountTitle, createAccountNameLookup } from '../value/describe-move.ts'

/** Searches the list of receipts. It runs through years of them at every key press. */

export interface SaleQuery {
  storeId: string
  role: string
  actorId: string
  text: string
}

type SoldReceipt = ReceiptRow & { createdBy?: string }

/** Caches the answers: visibility depends only on the shift and on who sold. */
function visibilityTest(state: State, { role, actorId }: SaleQuery): (sale: SoldReceipt) => boolean {
  const answers = new Map<string | null | undefined, Array<{ like: SoldReceipt; visible: boolean }>>()
  return (sale) => {
    const { shiftId, staffId, actor, createdBy } = sale
    const inShift = answers.get(shiftId) ?? []
    const answer = inShift.find(
      ({ like }) => like.staffId === staffId && like.actor === actor && like.createdBy === createdBy,
    )
    if (answer) return answer.visible
    const visible = saleVisible(state, { role, actorId }, sale)
    answers.set(shiftId, [...inShift, { like: sale, visible }])
    return visible
  }
}

function searchTextReader(state: State): (sale: ReceiptRow) => string {
  const customers = new Map(state.customers.map(({ id, name }) => [id, name]))
  const customerOf = createCustomerLookup(state)
  const hasProofChanges = Boolean(state.paymentProofs?.length)
  const proofText = (sale: ReceiptRow) => {
    if (!hasProofChanges && !sale.payments?.some((payment) => payment.proof)) return ''
    return paymentProofsOf(state, sale)
      .map(({ label, tags }) => [label ?? '', ...tags].join(' '))
      .join(' ')
  }
  const accountOf = createAccountNameLookup(state)
  const accountText = (sale: ReceiptRow) => {
    const payments = effectivePayments(state, sale)
    if (!payments.some((payment) => payment.accountId)) return ''
    return payments.map((payment) => accountOf(sale, payment)).join(' ')
  }
  return (sale: ReceiptRow & { number?: string; receiptNumber?: string }) => {
    const customerId = customerOf(sale)
    const customer = customerId ? (customers.get(customerId) ?? sale.customerName ?? customerId) : '—'
    const number = `${sale.number ?? ''} ${sale.receiptNumber ?? ''}`
    return `${number} ${sale.id} ${customer} ${accountText(sale)} ${proofText(sale)}`.toLowerCase()
  }
}

/**
 * Texts by which a receipt is found, beside its number, its id and its customer. Accounts are there by their id, since
 * they may be renamed. In lower case, since the shop's database ignores the case of A to Z only.
 */
export function textsIn(sale: ReceiptRow & { receiptNumber?: string }): readonly string[] {
  const texts = (sale.payments ?? []).flatMap(({ accountId, accountName, proof }) => [
    accountId,
    accountName,
    proof && [proof.label ?? '', ...(proof.tags ?? [])].join(' '),
  ])
  return [...new Set([sale.receiptNumber, ...texts].flatMap((text) => text?.toLowerCase() || []))]
}

/**
 * Places of the old receipts that may contain a text, found without reading them. Undefined if there are many, or if no
 * text is searched.
 */
function* findOldPlaces(state: State, text: string): Generator<undefined, ReadonlySet<number> | undefined> {
  const { past } = longListParts(state.sales) ?? {}
  const searched = text.trim().toLowerCase()
  if (!past || !searched) return undefined
  const contains = (value: string | null | undefined) => value?.toLowerCase().includes(searched)
  const places = new Set<number>()
  const addPlaces = (found: Iterable<number>) => {
    for (const place of found) places.add(place)
  }
  for (const key of ['number', 'id', 'customerId', textsIn]) {
    const found = past.containing(key, searched)
    if (!found) return undefined
    addPlaces(found)
    yield
  }
  const customerIds = new Set<string | null>()
  for (const { id, name } of state.customers) {
    if (!contains(name)) continue
    customerIds.add(id)
    addPlaces(past.find('customerId', id))
    addPlaces(past.find(textsIn, customerAccountId(id).toLowerCase()))
    yield
  }
  for (const { id } of state.accounts ?? []) {
    if (contains(accountTitle(state, id))) addPlaces(past.find(textsIn, id.toLowerCase()))
    yield
  }
  // What was changed later isn't on the receipt.
  const changedIds = [
    ...(state.saleCustomers ?? []).filter(({ to }) => customerIds.has(to)),
    ...(state.paymentCorrections ?? []).filter(({ to }) => to.some((payment) => payment.accountId)),
    ...(state.paymentProofs ?? []).filter(({ label, tags }) => contains(label) || tags?.some(contains)),
  ].map(({ saleId }) => saleId)
  for (const saleId of changedIds) {
    addPlaces(past.find('id', saleId))
    yield
  }
  return places
}

/**
 * Receipts that may contain a text, in any order, with an undefined after each step that finds none. Returns false if too
 * many old ones do.
 */
export function* findCandidates(state: State, text: string): Generator<ReceiptRow | undefined, boolean> {
  const places = yield* findOldPlaces(state, text)
  if (!places) return false
  for (const place of places) yield state.sales[place]
  yield* recentRows(state.sales)
  return true
}

/** Compares ISO times as strings, since parsing years of them is slow. */
function newestFirst(a: ReceiptRow, b: ReceiptRow): number {
  const [time, otherTime] = [saleTime(a), saleTime(b)]
  if (time === otherTime) return 0
  return time < otherTime ? 1 : -1
}

/** Returns a function that finds the matching receipts of a shop that the member may see, newest first. */
export function createSaleFinder(state: State, query: SaleQuery): (rows: readonly ReceiptRow[]) => ReceiptRow[] {
  const isVisible = visibilityTest(state, query)
  const searched = query.text.trim().toLowerCase()
  const searchText = searched ? searchTextReader(state) : undefined
  return (rows) => {
    const sales = rows
      .filter(
        (sale) =>
          (!sale.storeId || sale.storeId === query.storeId) &&
          isVisible(sale) &&
          (!searchText || searchText(sale).includes(searched)),
      )
      .reverse()
    // Sales of other tills may arrive late, but most lists are in order already.
    const isSorted = sales.every((sale, at) => at === 0 || newestFirst(sales[at - 1] as ReceiptRow, sale) <= 0)
    return isSorted ? sales : sales.sort(newestFirst)
  }
}

export const findSales = (state: State, query: SaleQuery): ReceiptRow[] => createSaleFinder(state, query)(state.sales)
