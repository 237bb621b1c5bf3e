import type { LineAbout, ReceivableMove } from '../accounts/rows.ts'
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
import { stayAmongTwins } from './stays.ts'

/**
 * What a line of an account is for and whom it concerns, read from the record behind it: papers, screens and files all say
 * the same, also of what was written years ago.
 */

const NAMED_GOODS = 3

/** The name of an account with the guest who holds it, and their days where they came before: a room has another one each week. */
export function accountTitle(state: State, id: string | null | undefined): string {
  if (!id) return ''
  const account = findAccount(state, id)
  if (!account) return valueById(state.history?.accountNames, id) ?? ''
  const holder = rowById(state.customers, account.customerId)?.name ?? ''
  const guest = [!account.label.includes(holder) && holder, stayAmongTwins(state, account)].filter(Boolean).join(', ')
  return guest ? `${account.label} (${guest})` : account.label
}

/** The account that a command is about. */
export const accountIn = (state: State, { accountId, customerId }: PlainObject) =>
  findAccount(state, accountId ?? (customerId ? customerAccountId(String(customerId)) : null))

/** Whose money a command moves, where it isn't a table's. */
export const holderIn = (state: State, data: PlainObject): string | null =>
  accountTitle(state, accountIn(state, data)?.id) ||
  findDeposit(state, data.depositId)?.customerName ||
  // Of an order that somebody came for, money is refused like a table's.
  findEngagement(state, data.engagementId ?? data.ticketId)?.customerName ||
  null

/**
 * Names the room or company that a payment charges. Whoever bought stands on the receipt already. Each account is read once, for
 * lists of many receipts.
 */
export function chargedNames(state: State) {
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

const joined = (...texts: ReadonlyArray<string | null | undefined>) => texts.filter(Boolean).join(' · ')

interface Goods {
  name: string
  variantName?: string | null
  quantity: number
  categoryId?: string | null
}

/** The first goods by name. Who pays for kilos once a month reads how many; all languages here write them with a comma. */
function goodsText(goods: readonly Goods[]): string {
  const names = goods.map(({ name, variantName, quantity }) =>
    joined(quantity === 1 ? name : `${formatNumber(quantity, 'id')}× ${name}`, variantName),
  )
  const rest = names.length - NAMED_GOODS
  return names.slice(0, NAMED_GOODS).join(', ') + (rest > 0 ? ` +${rest}` : '')
}

function receiptNumberOf(state: State, id: string | null | undefined): string {
  const row = rowById(state.sales, id)
  return (row && 'number' in row ? row.number : valueById(state.history?.numbers, id ?? '')) ?? ''
}

/** What the whole receipt came to, where others paid of it too. Who sent a part on to another account is no other. */
function wholeOf(sale: EffectiveSale | RefundRow, accountId: string): number {
  const { payments, total, valueTotal = 0 } = sale
  const asked = payments.find((row) => row.routedFrom && rowAccount(sale, row) === accountId)?.routedFrom ?? accountId
  const own = new Set([asked, ...payments.flatMap((row) => (row.routedFrom === asked ? (row.accountId ?? []) : []))])
  const charged = sum([...saleAccountParts(sale)], ([id, amount]) => (own.has(id) ? amount : 0))
  return charged < sum(payments, (row) => row.amount) ? total + valueTotal : 0
}

/** What a receipt charged to an account, or a refund gave back to it: without the goods that another one pays. */
function ofReceipt(state: State, row: ReceiptRow, accountId: string): LineAbout {
  const sale = effectiveSale(state, row)
  const original = row.type === 'REFUND' ? rowById(state.sales, row.originalSaleId) : undefined
  const { payments } = original ? effectiveSale(state, original) : sale
  const parts = payments.filter((payment) => rowAccount(sale, payment) === accountId)
  const sentOn = parts.length > 0 && parts.every((payment) => payment.routedFrom)
  const routed = sentOn ? parts : payments.filter(({ routedFrom }) => routedFrom === accountId)
  const categories = routed.flatMap(({ routeCategoryIds = [] }) => routeCategoryIds)
  const goods: Goods[] = [
    ...(sale.lines ?? []).filter(({ categoryId }) => categories.includes(categoryId ?? '') === sentOn),
    ...(sale.valueLines ?? []).map(({ name }) => ({ name, quantity: 1 })),
  ]
  const own = findAccount(state, accountId)?.customerId
  const buyer = sale.customerId && sale.customerId !== own ? sale.customerName : ''
  const number = row.type === 'REFUND' ? receiptNumberOf(state, row.originalSaleId) : ''
  return {
    number,
    from: accountTitle(state, parts.find((payment) => payment.routedFrom)?.routedFrom),
    what: joined(buyer, goodsText(goods)),
    partOf: wholeOf(sale, accountId),
  }
}

const paidWith = (payments: ReadonlyArray<Pick<PaymentRow, 'name' | 'reference'>>) =>
  [...new Set(payments.map(({ name, reference }) => joined(name, reference)))].join(', ')

/** What the record of that id says of this account; null where this copy doesn't hold it. */
function readAbout(state: State, accountId: string, id: string): LineAbout | null {
  const receipt = rowById(state.sales, id)
  if (receipt) return ofReceipt(state, receipt, accountId)
  const entry = rowById(state.valueEntries, id)
  if (entry?.kind === 'writeoff') return { number: receiptNumberOf(state, entry.fromSaleId), what: entry.reason }
  if (entry) {
    const other = accountTitle(state, rowById(state.valueEntries, entry.linkedId)?.accountId)
    const number = receiptNumberOf(state, entry.saleId ?? entry.fromSaleId)
    return { number, [entry.amount < 0 && !entry.undoes ? 'to' : 'from']: other, what: entry.reason }
  }
  const piece = rowById(state.accountPayments, id) ?? rowById(state.valueReceipts, id)
  if (piece?.type === 'ACCOUNT_POST') {
    const { routedFrom, label, note, reference } = piece
    return { from: accountTitle(state, routedFrom), what: label || note || reference }
  }
  if (piece?.type === 'SETTLEMENT_REFUND') return { what: joined(piece.reason, paidWith(piece.payments)) }
  if (piece?.type !== 'SETTLEMENT') return null
  const payer = 'groupAccountId' in piece && piece.groupAccountId !== accountId ? piece.groupAccountId : null
  return { from: accountTitle(state, payer), what: paidWith(piece.payments ?? []) }
}

/** Nothing where the record says no more than its kind. */
export function aboutMove(
  state: State,
  { id, accountId, kind, about }: Pick<ReceivableMove, 'id' | 'accountId' | 'kind' | 'about'>,
): LineAbout | null {
  const read = about ?? readAbout(state, accountId, id) ?? { earlier: kind === 'carry' }
  const told = Object.entries(read).filter(([, value]) => value)
  return told.length ? Object.fromEntries(told) : null
}
