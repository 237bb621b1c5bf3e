import type {
  AccountEntry,
  AccountPost,
  AccountSettlement,
  CustomerSettlement,
  ReceivableMove,
  SettlementRefund,
} from '../accounts/rows.ts'
import { sum } from '../core/money.ts'
import { type Names, rowById, rowsNaming, rowsWhere, rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { accountCustomerId, customerAccountId } from './account.ts'
import { charged, chargedAccounts, chargedAfterwards } from './charged.ts'
import type { ValueReceipt } from './rows.ts'
import { dueAfterStay } from './stays.ts'

/**
 * What each account owes, read from records that never change: no balance is ever written down. Whoever asks what somebody
 * owes asks here. One account is found by index, so that a charge costs no more after years of receipts.
 */

/** Money received against what an account owes. */
export type Settlement = CustomerSettlement | AccountSettlement

type Charged = EffectiveSale | RefundRow
type Payments = readonly PaymentRow[]

/** The account that a payment "on account" charges. */
export function rowAccount(sale: Pick<Charged, 'customerId'>, row: Pick<PaymentRow, 'accountId'>): string | null {
  return row.accountId ?? (sale.customerId ? customerAccountId(sale.customerId) : null)
}

/** What a receipt charged to each account, or a refund gave back to it. */
export function saleAccountParts(sale: { customerId: string | null; payments?: Payments }): Map<string, number> {
  const parts = new Map<string, number>()
  for (const row of sale.payments ?? []) {
    // What a deposit or a card no longer covered is owed by the customer.
    const charge = row.type === 'account' ? row.amount : row.overdraft
    const account = charge ? rowAccount(sale, row.type === 'account' ? row : {}) : null
    if (charge && account) parts.set(account, (parts.get(account) ?? 0) + charge)
  }
  return parts
}

const NONE: readonly string[] = []

type Settled = Pick<AccountSettlement, 'customerId'> & { accountId?: string | null }
/** Whose debt a payment pays. */
export const settledAccount = ({ accountId, customerId }: Settled) =>
  accountId || (customerId ? customerAccountId(customerId) : null)

/** Rows that a customer's settlement is written in name the customer only. */
function settledAccounts(row: Settled): readonly string[] {
  const account = settledAccount(row)
  return account ? [account] : NONE
}

const isBooked = (row: ValueReceipt): row is AccountSettlement | SettlementRefund | AccountPost =>
  row.type === 'SETTLEMENT' || row.type === 'SETTLEMENT_REFUND' || row.type === 'ACCOUNT_POST'
const bookedAccounts = (row: ValueReceipt) => (isBooked(row) ? settledAccounts(row) : NONE)

const entryAccounts = (row: AccountEntry) => (row.bucket === 'receivable' ? [row.accountId] : NONE)

/** The rows that concern one account, or all of them. */
const rowsOf = <T extends object>(rows: readonly T[] | undefined, accounts: Names<T>, only: string | null) =>
  only === null ? (rows ?? []).filter((row) => accounts(row).length > 0) : rowsNaming(rows, accounts, only)

/** A settlement that the shop server copied stands in both lists, and counts once. */
const isCopied = (state: Pick<State, 'accountPayments'>, row: { id: string }) =>
  rowById(state.accountPayments, row.id) !== undefined

/** Settlements written by account. */
export function settlementPieces(state: Pick<State, 'accountPayments' | 'valueReceipts'>): AccountSettlement[] {
  const rows = rowsWith(state.valueReceipts, 'type', 'SETTLEMENT') as AccountSettlement[]
  return rows.filter((row) => !isCopied(state, row))
}

/** What was taken back of any settlement. */
export const settlementRefunds = ({ valueReceipts }: Pick<State, 'valueReceipts'>): SettlementRefund[] =>
  rowsWith(valueReceipts, 'type', 'SETTLEMENT_REFUND') as SettlementRefund[]

/** How often something that had paid a charge was undone: what was paid may be open again. */
export const undoneMoves = (state: Pick<State, 'valueReceipts' | 'valueEntries'>): number =>
  settlementRefunds(state).length + (state.valueEntries ?? []).filter((row) => row.undoes !== undefined).length

/** Money that a customer paid on their account, or a company on its own. */
export function settlementById(
  state: Pick<State, 'accountPayments' | 'valueReceipts'>,
  id: unknown,
): Settlement | undefined {
  const piece = rowById(state.valueReceipts, id)
  return rowById(state.accountPayments, id) ?? (piece?.type === 'SETTLEMENT' ? piece : undefined)
}

/** Money received in a shift against what accounts owe. */
export const settledInShift = (state: State, shiftId: string): Settlement[] => [
  ...rowsWith(state.accountPayments, 'shiftId', shiftId),
  ...rowsWith(state.valueReceipts, 'shiftId', shiftId).filter(
    (row): row is AccountSettlement => row.type === 'SETTLEMENT' && !isCopied(state, row),
  ),
]

/** What was taken back of such money in a shift. */
export const unsettledInShift = (state: State, shiftId: string): SettlementRefund[] =>
  rowsWith(state.valueReceipts, 'shiftId', shiftId).filter((row) => row.type === 'SETTLEMENT_REFUND')

const anything = () => true

/** Receipts that charge an account today: the account was named on them, or when they were put right. */
export function chargedReceipts(state: State, only: string | null = null): Iterable<ReceiptRow> {
  const customerId = accountCustomerId(only)
  const stored =
    only === null ? rowsWhere(state.sales, charged, anything) : rowsNaming(state.sales, chargedAccounts, only)
  const corrected = rowsWhere(state.paymentCorrections, chargedAfterwards, anything)
  const given = customerId === null ? [] : rowsWith(state.saleCustomers, 'to', customerId)
  if (!corrected.length && !given.length) return stored
  const later = [...corrected, ...given].map(({ saleId }) => rowById(state.sales, saleId))
  return new Set([...stored, ...later.filter((row) => row !== undefined)])
}

/** The first day on which anything charged to an account falls due. */
function firstDue(sale: Charged, accountId: string): string | null {
  let first: string | null = null
  for (const row of sale.payments) {
    if (row.type !== 'account' || !row.dueAt || rowAccount(sale, row) !== accountId) continue
    if (first === null || row.dueAt < first) first = row.dueAt
  }
  return first
}

function saleMove(sale: Charged, accountId: string, amount: number): ReceivableMove {
  const { id, storeId, at } = sale
  if (sale.type === 'REFUND') {
    const saleId = sale.originalSaleId ?? id
    return { accountId, id, kind: 'refund', amount: -amount, saleId, number: null, storeId, at, dueAt: null }
  }
  const { number = null } = sale
  return { accountId, id, kind: 'charge', amount, saleId: id, number, storeId, at, dueAt: firstDue(sale, accountId) }
}

function movesOf(sale: Charged): ReceivableMove[] {
  const [first] = sale.payments
  const account = first && sale.payments.length === 1 && first.type === 'account' ? rowAccount(sale, first) : null
  // Nearly every receipt on account: a shop has tens of thousands of them.
  if (first && account) return [saleMove(sale, account, first.amount)]
  return [...saleAccountParts(sale)].map(([accountId, amount]) => saleMove(sale, accountId, amount))
}

/** What a receipt changed as it was written, which stays so: the list of all debts goes through years of them. */
const written = new WeakMap<ReceiptRow, readonly ReceivableMove[]>()

function writtenMoves(row: ReceiptRow): readonly ReceivableMove[] {
  const known = written.get(row)
  if (known) return known
  const moves = movesOf(row)
  written.set(row, moves)
  return moves
}

function saleMoves(state: State, only: string | null): ReceivableMove[] {
  const putRight = new Set(
    [...(state.paymentCorrections ?? []), ...(state.saleCustomers ?? [])].map((row) => row.saleId),
  )
  const found: ReceivableMove[] = []
  for (const row of chargedReceipts(state, only)) {
    const moves = putRight.has(row.id) ? movesOf(effectiveSale(state, row)) : writtenMoves(row)
    for (const move of moves) if (only === null || move.accountId === only) found.push(dueAfterStay(state, move))
  }
  return found
}

function settlementMove(row: Settlement): ReceivableMove {
  const { id, amount, storeId, at, allocations = null } = row
  const accountId = settledAccount(row) as string
  return { accountId, id, kind: 'settlement', amount: -amount, saleId: null, storeId, at, allocations }
}

const refundMove = ({ accountId, id, amount, storeId, at, settlementId }: SettlementRefund): ReceivableMove => {
  return { accountId, id, kind: 'settlement', amount, saleId: null, storeId, at, undoes: settlementId }
}

function postMove({ accountId, id, amount, storeId, at, dueAt }: AccountPost): ReceivableMove {
  return { accountId, id, kind: 'post', amount, saleId: null, number: null, storeId, at, dueAt }
}

function bookMoves(state: State, only: string | null): ReceivableMove[] {
  const booked = rowsOf(state.valueReceipts, bookedAccounts, only).filter(isBooked)
  const settled = booked.filter((row) => row.type === 'SETTLEMENT').filter((row) => !isCopied(state, row))
  return [
    ...rowsOf(state.accountPayments, settledAccounts, only).map(settlementMove),
    ...settled.map(settlementMove),
    ...booked.filter((row) => row.type === 'SETTLEMENT_REFUND').map(refundMove),
    ...booked.filter((row) => row.type === 'ACCOUNT_POST').map((row) => dueAfterStay(state, postMove(row))),
  ]
}

function entryMoves(state: State, only: string | null): ReceivableMove[] {
  return rowsOf(state.valueEntries, entryAccounts, only).map((row) => {
    const { accountId, id, kind, amount, storeId, at, undoes } = row
    const { saleId = null, dueAt = null } = row.kind === 'writeoff' ? {} : row
    // Whoever had taken the bill over gets something back of it.
    if (undoes && amount < 0) return { accountId, id, kind: 'refund', amount, saleId: undoes, storeId, at }
    const allocations = saleId !== null && amount < 0 ? [{ saleId, amount: -amount }] : null
    const move = { accountId, id, kind, amount, saleId, storeId, at, dueAt, allocations, ...(undoes && { undoes }) }
    return dueAfterStay(state, move)
  })
}

/** Balances of the records that a till's window leaves out. */
function carries(state: State, only: string | null): ReceivableMove[] {
  const { history } = state
  const from = typeof history?.from === 'string' ? history.from : ''
  const owed = [
    ...Object.entries(history?.accountCarry ?? {}).map(([id, amount]) => [customerAccountId(id), id, amount] as const),
    ...Object.entries(history?.valueCarry ?? {}).map(([id, carried]) => [id, id, carried?.receivable] as const),
  ]
  return owed.flatMap(([accountId, id, amount]): ReceivableMove[] => {
    if (typeof amount !== 'number' || (only !== null && accountId !== only)) return []
    const dues = (valueById(history?.carryDues, accountId) ?? []).filter((due) => !rowById(state.sales, due.saleId))
    const charges = dues.map((due, index): ReceivableMove => {
      const { saleId = null, number = null, storeId = null } = due
      const { amount, at, dueAt, about } = due
      const carried = { accountId, amount, saleId, number, storeId, at, dueAt, ...(about && { about }) }
      return saleId
        ? { ...carried, id: saleId, kind: 'charge' }
        : { ...carried, id: `carry:${id}:${index}`, kind: 'carry' }
    })
    const paid = amount - sum(dues, (due) => due.amount)
    if (!paid) return charges
    // Before all that is known one by one: what was paid since pays this first, as it did.
    const known = [...charges, ...bookMoves(state, accountId), ...entryMoves(state, accountId)]
    const times = [from, state.sales[0]?.at, ...known.map((move) => move.at)].filter((at) => at)
    const at = times.sort()[0] ?? ''
    const rest = { accountId, id: `carry:${id}`, amount: paid, saleId: null, storeId: null, at, dueAt: null }
    return [{ ...rest, kind: 'carry', leftOut: true }, ...charges]
  })
}

/** Every change of what accounts owe, or of what one of them does. */
export function receivableMoves(state: State, only: string | null = null): ReceivableMove[] {
  return [...saleMoves(state, only), ...bookMoves(state, only), ...entryMoves(state, only), ...carries(state, only)]
}

/** What every account owes that ever owed anything. */
export function receivableBalances(state: State): Map<string, number> {
  const balances = new Map<string, number>()
  for (const { accountId, amount } of receivableMoves(state)) {
    balances.set(accountId, (balances.get(accountId) ?? 0) + amount)
  }
  return balances
}

/** What an account owes now; below 0 it has a credit. */
export function receivableBalance(state: State, accountId: string): number {
  return sum(receivableMoves(state, accountId), (move) => move.amount)
}

/** What a customer owes on their own account. */
export function accountBalance(state: State, customerId: string): number {
  return receivableBalance(state, customerAccountId(customerId))
}
