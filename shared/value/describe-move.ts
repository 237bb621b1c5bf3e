import type { MoveDescription, ReceivableMove } from '../accounts/rows.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { type PlainObject, valueById } from '../core/validate.ts'
import { formatNumber } from '../core/words.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { customerAccountId, findAccount } from './account.ts'
import { findDeposit } from './deposits.ts'
import { rowAccount, saleAccountParts } from './ledger.ts'
import { findEngagement } from './orders.ts'
import { stayIfAmbiguous } from './stays.ts'

/**
 * Describes lines of an account from the records behind them, so that papers, screens and files agree, also on old
 * lines.
 */

const NAMED_GOODS = 3

/** Names that several customers have, by list. Not by an index of rows, since customers may be renamed. */
const sharedNamesCache = new WeakMap<State['customers'], ReadonlySet<string>>()

function sharedNames(customers: State['customers']): ReadonlySet<string> {
  const cached = sharedNamesCache.get(customers)
  if (cached) return cached
  const [names, shared] = [new Set<string>(), new Set<string>()]
  for (const { name } of customers) (names.has(name) ? shared : names).add(name)
  sharedNamesCache.set(customers, shared)
  return shared
}

/** The phone or e-mail address of a customer, if another one has the same name. */
export function contactIfAmbiguous({ customers }: State, customerId: string | null | undefined): string {
  const customer = rowById(customers, customerId)
  return customer && sharedNames(customers).has(customer.name) ? customer.phone || customer.email || '' : ''
}

/**
 * Returns the account's name with its guest, since a room has another one each week, and with the days of the stay if
 * the same guest had it more than once. Customers of the same name have their phone numbers.
 */
export function accountTitle(state: State, id: string | null | undefined): string {
  if (!id) return ''
  const account = findAccount(state, id)
  if (!account) return valueById(state.history?.accountNames, id) ?? ''
  const holder = rowById(state.customers, account.customerId)?.name ?? ''
  const details =
    account.kind === 'customer'
      ? [contactIfAmbiguous(state, account.customerId)]
      : [!account.label.includes(holder) && holder, stayIfAmbiguous(state, account)]
  const detail = details.filter(Boolean).join(', ')
  return detail ? `${account.label} (${detail})` : account.label
}

/** The account that a command names. */
export const accountIn = (state: State, { accountId, customerId }: PlainObject) =>
  findAccount(state, accountId ?? (customerId ? customerAccountId(String(customerId)) : null))

/** The account or customer whose money a command moves. Null for tables. */
export const customerNameIn = (state: State, data: PlainObject): string | null =>
  accountTitle(state, accountIn(state, data)?.id) ||
  findDeposit(state, data.depositId)?.customerName ||
  // Payments of an order that is being picked up may name it as `ticketId`.
  findEngagement(state, data.engagementId ?? data.ticketId)?.customerName ||
  null

/**
 * Returns a function that names the room or company that a payment charges, or '' for the customer's own account, which
 * the receipt shows anyway. Titles are cached for long lists.
 */
export function createAccountNameLookup(state: State) {
  const titles = new Map<string, string>()
  return function nameOf(
    { customerId }: Pick<ReceiptRow, 'customerId'>,
    { accountId, accountName = '' }: Pick<PaymentRow, 'accountId' | 'accountName'>,
  ): string {
    if (!accountId || (customerId && accountId === customerAccountId(customerId))) return ''
    const title = titles.get(accountId) ?? accountTitle(state, accountId)
    titles.set(accountId, title)
    return title || accountName
  }
}

const joinTexts = (...texts: ReadonlyArray<string | null | undefined>) => texts.filter(Boolean).join(' · ')

interface Goods {
  name: string
  variantName?: string | null
  quantity: number
  categoryId?: string | null
}

/** Names the first goods, with quantities such as "1,5× Rice": all our languages write a decimal comma. */
function goodsText(goods: readonly Goods[]): string {
  const names = goods.map(({ name, variantName, quantity }) =>
    joinTexts(quantity === 1 ? name : `${formatNumber(quantity, 'id')}× ${name}`, variantName),
  )
  const hiddenCount = names.length - NAMED_GOODS
  return names.slice(0, NAMED_GOODS).join(', ') + (hiddenCount > 0 ? ` +${hiddenCount}` : '')
}

function receiptNumberOf(state: State, id: string | null | undefined): string {
  const row = rowById(state.sales, id)
  return (row && 'number' in row ? row.number : valueById(state.history?.numbers, id ?? '')) ?? ''
}

/** Returns 0 unless others paid a part of the receipt. Accounts that are linked by a route count as one. */
function totalIfShared(sale: EffectiveSale | RefundRow, accountId: string): number {
  const { payments, total, valueTotal = 0 } = sale
  const namedAccountId =
    payments.find((row) => row.routedFrom && rowAccount(sale, row) === accountId)?.routedFrom ?? accountId
  const ownAccountIds = new Set([
    namedAccountId,
    ...payments.flatMap((row) => (row.routedFrom === namedAccountId ? (row.accountId ?? []) : [])),
  ])
  const charged = sum([...saleAccountParts(sale)], ([id, amount]) => (ownAccountIds.has(id) ? amount : 0))
  return charged < sum(payments, (row) => row.amount) ? total + valueTotal : 0
}

/** Names only the goods that this account pays for. */
function describeReceipt(state: State, row: ReceiptRow, accountId: string): MoveDescription {
  const sale = effectiveSale(state, row)
  const original = row.type === 'REFUND' ? rowById(state.sales, row.originalSaleId) : undefined
  const { payments } = original ? effectiveSale(state, original) : sale
  const parts = payments.filter((payment) => rowAccount(sale, payment) === accountId)
  const isRouted = parts.length > 0 && parts.every((payment) => payment.routedFrom)
  const routed = isRouted ? parts : payments.filter(({ routedFrom }) => routedFrom === accountId)
  const categories = routed.flatMap(({ routeCategoryIds = [] }) => routeCategoryIds)
  const goods: Goods[] = [
    ...(sale.lines ?? []).filter(({ categoryId }) => categories.includes(categoryId ?? '') === isRouted),
    ...(sale.valueLines ?? []).map(({ name }) => ({ name, quantity: 1 })),
  ]
  const holderId = findAccount(state, accountId)?.customerId
  const buyer = sale.customerId && sale.customerId !== holderId ? sale.customerName : ''
  const number = row.type === 'REFUND' ? receiptNumberOf(state, row.originalSaleId) : ''
  return {
    number,
    from: accountTitle(state, parts.find((payment) => payment.routedFrom)?.routedFrom),
    what: joinTexts(buyer, goodsText(goods)),
    partOf: totalIfShared(sale, accountId),
  }
}

const methodNames = (payments: ReadonlyArray<Pick<PaymentRow, 'name' | 'reference'>>) =>
  [...new Set(payments.map(({ name, reference }) => joinTexts(name, reference)))].join(', ')

/** Returns null if the record isn't in this copy. */
function readDescription(state: State, accountId: string, id: string): MoveDescription | null {
  const receipt = rowById(state.sales, id)
  if (receipt) return describeReceipt(state, receipt, accountId)
  const entry = rowById(state.valueEntries, id)
  if (entry?.kind === 'writeoff') return { number: receiptNumberOf(state, entry.fromSaleId), what: entry.reason }
  if (entry) {
    const otherTitle = accountTitle(state, rowById(state.valueEntries, entry.linkedId)?.accountId)
    const number = receiptNumberOf(state, entry.saleId ?? entry.fromSaleId)
    return { number, [entry.amount < 0 && !entry.undoes ? 'to' : 'from']: otherTitle, what: entry.reason }
  }
  const piece = rowById(state.accountPayments, id) ?? rowById(state.valueReceipts, id)
  if (piece?.type === 'ACCOUNT_POST') {
    const { routedFrom, label, note, reference } = piece
    return { from: accountTitle(state, routedFrom), what: label || note || reference }
  }
  if (piece?.type === 'SETTLEMENT_REFUND') return { what: joinTexts(piece.reason, methodNames(piece.payments)) }
  if (piece?.type !== 'SETTLEMENT') return null
  const payer = 'groupAccountId' in piece && piece.groupAccountId !== accountId ? piece.groupAccountId : null
  return { from: accountTitle(state, payer), what: methodNames(piece.payments ?? []) }
}

/** Returns null if there is nothing to add to the kind of the move. */
export function describeMove(
  state: State,
  { id, accountId, kind, about }: Pick<ReceivableMove, 'id' | 'accountId' | 'kind' | 'about'>,
): MoveDescription | null {
  const description = about ?? readDescription(state, accountId, id) ?? { earlier: kind === 'carry' }
  const filled = Object.entries(description).filter(([, value]) => value)
  return filled.length ? Object.fromEntries(filled) : null
}
