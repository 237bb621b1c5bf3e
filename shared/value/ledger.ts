import type {
  AccountEntry,
  AccountPost,
  AccountSettlement,
  CustomerSettlement,
  ReceivableMove,
  SettlementRefund,
} from '../accounts/rows.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { eachWhere, type Names, rowById, rowsNaming, rowsWhere, rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { accountCustomerId, customerAccountId } from './account.ts'
import { charged, chargedAccounts, chargedAfterwards } from './charged-accounts.ts'
import type { ValueReceipt } from './rows.ts'
import { withStayDueDate } from './stays.ts'

/**
 * Debts of accounts, derived from records that never change: no balance is stored. Single accounts are read through
 * indexes, so that a charge stays fast after years of receipts.
 */

/** Money received for an account's debt. */
export type Settlement = CustomerSettlement | AccountSettlement

type ChargedReceipt = EffectiveSale | RefundRow
type Payments = readonly PaymentRow[]

/** The account that a payment charges: the customer's own, unless it names another. */
export function rowAccount(
  sale: Pick<ChargedReceipt, 'customerId'>,
  row: Pick<PaymentRow, 'accountId'>,
): string | null {
  return row.accountId ?? (sale.customerId ? customerAccountId(sale.customerId) : null)
}

/** Amounts charged or refunded per account. */
export function saleAccountParts(sale: { customerId: string | null; payments?: Payments }): Map<string, number> {
  const parts = new Map<string, number>()
  for (const row of sale.payments ?? []) {
    // The customer owes what a deposit or a card didn't cover.
    const charge = row.type === 'account' ? row.amount : row.overdraft
    const account = charge ? rowAccount(sale, row.type === 'account' ? row : {}) : null
    if (charge && account) parts.set(account, (parts.get(account) ?? 0) + charge)
  }
  return parts
}

const NONE: readonly string[] = []

type SettlementPayer = Pick<AccountSettlement, 'customerId'> & { accountId?: string | null }
/** The account whose debt is paid. */
export const settledAccount = ({ accountId, customerId }: SettlementPayer) =>
  accountId || (customerId ? customerAccountId(customerId) : null)

/** The same as a list, for indexes. Empty if nobody is named. */
function settledAccounts(row: SettlementPayer): readonly string[] {
  const account = settledAccount(row)
  return account ? [account] : NONE
}

const isAccountPiece = (row: ValueReceipt): row is AccountSettlement | SettlementRefund | AccountPost =>
  row.type === 'SETTLEMENT' || row.type === 'SETTLEMENT_REFUND' || row.type === 'ACCOUNT_POST'
const pieceAccounts = (row: ValueReceipt) => (isAccountPiece(row) ? settledAccounts(row) : NONE)

const entryAccounts = (row: AccountEntry) => (row.bucket === 'receivable' ? [row.accountId] : NONE)

/** Rows of one account, or of any account for null. */
const rowsOfAccount = <T extends object>(
  rows: readonly T[] | undefined,
  accounts: Names<T>,
  accountId: string | null,
) =>
  accountId === null ? (rows ?? []).filter((row) => accounts(row).length > 0) : rowsNaming(rows, accounts, accountId)

/**
 * True for a copy of a settlement by customer, which the shop server wrote to `valueReceipts`. It must not count again.
 */
const isMigrated = (state: Pick<State, 'accountPayments'>, row: { id: string }) =>
  rowById(state.accountPayments, row.id) !== undefined

/** Settlements by account, without copies of those by customer. */
export function settlementPieces(state: Pick<State, 'accountPayments' | 'valueReceipts'>): AccountSettlement[] {
  const rows = rowsWith(state.valueReceipts, 'type', 'SETTLEMENT') as AccountSettlement[]
  return rows.filter((row) => !isMigrated(state, row))
}

export const settlementRefunds = ({ valueReceipts }: Pick<State, 'valueReceipts'>): SettlementRefund[] =>
  rowsWith(valueReceipts, 'type', 'SETTLEMENT_REFUND') as SettlementRefund[]

export function settlementById(
  state: Pick<State, 'accountPayments' | 'valueReceipts'>,
  id: unknown,
): Settlement | undefined {
  const piece = rowById(state.valueReceipts, id)
  return rowById(state.accountPayments, id) ?? (piece?.type === 'SETTLEMENT' ? piece : undefined)
}

export const settlementsInShift = (state: State, shiftId: string): Settlement[] => [
  ...rowsWith(state.accountPayments, 'shiftId', shiftId),
  ...rowsWith(state.valueReceipts, 'shiftId', shiftId).filter(
    (row): row is AccountSettlement => row.type === 'SETTLEMENT' && !isMigrated(state, row),
  ),
]

export const settlementRefundsInShift = (state: State, shiftId: string): SettlementRefund[] =>
  rowsWith(state.valueReceipts, 'shiftId', shiftId).filter((row) => row.type === 'SETTLEMENT_REFUND')

const acceptAll = () => true

/** Receipts that charge an account, originally or after a correction. Each old one is read when it is reached. */
export function* chargedReceipts(state: State, accountId: string | null = null): Generator<ReceiptRow> {
  const customerId = accountCustomerId(accountId)
  const stored =
    accountId === null
      ? eachWhere(state.sales, charged, acceptAll)
      : rowsNaming(state.sales, chargedAccounts, accountId)
  const corrected = rowsWhere(state.paymentCorrections, chargedAfterwards, acceptAll)
  const reassigned = customerId === null ? [] : rowsWith(state.saleCustomers, 'to', customerId)
  const changedIds = new Set([...corrected, ...reassigned].map(({ saleId }) => saleId))
  for (const row of stored) {
    changedIds.delete(row.id)
    yield row
  }
  for (const id of changedIds) {
    const row = rowById(state.sales, id)
    if (row) yield row
  }
}

function earliestDueDate(sale: ChargedReceipt, accountId: string): string | null {
  let earliest: string | null = null
  for (const row of sale.payments) {
    if (row.type !== 'account' || !row.dueAt || rowAccount(sale, row) !== accountId) continue
    if (earliest === null || row.dueAt < earliest) earliest = row.dueAt
  }
  return earliest
}

function saleMove(sale: ChargedReceipt, accountId: string, amount: number): ReceivableMove {
  const { id, storeId, at } = sale
  if (sale.type === 'REFUND') {
    const saleId = sale.originalSaleId ?? id
    return { accountId, id, kind: 'refund', amount: -amount, saleId, number: null, storeId, at, dueAt: null }
  }
  const { number = null } = sale
  return {
    accountId,
    id,
    kind: 'charge',
    amount,
    saleId: id,
    number,
    storeId,
    at,
    dueAt: earliestDueDate(sale, accountId),
  }
}

function movesOfReceipt(sale: ChargedReceipt): ReceivableMove[] {
  const [first] = sale.payments
  const account = first && sale.payments.length === 1 && first.type === 'account' ? rowAccount(sale, first) : null
  // Fast path for nearly all receipts on account: a shop has tens of thousands of them.
  if (first && account) return [saleMove(sale, account, first.amount)]
  return [...saleAccountParts(sale)].map(([accountId, amount]) => saleMove(sale, accountId, amount))
}

/** Cached, since stored receipts never change and the list of all debts reads years of them. */
const movesByReceipt = new WeakMap<ReceiptRow, readonly ReceivableMove[]>()

function uncorrectedMoves(row: ReceiptRow): readonly ReceivableMove[] {
  const cached = movesByReceipt.get(row)
  if (cached) return cached
  const moves = movesOfReceipt(row)
  movesByReceipt.set(row, moves)
  return moves
}

function* saleMoveSteps(state: State, accountId: string | null): Generator<void, ReceivableMove[]> {
  const matching: ReceivableMove[] = []
  for (const row of chargedReceipts(state, accountId)) {
    const sale = effectiveSale(state, row)
    const moves = sale === row ? uncorrectedMoves(row) : movesOfReceipt(sale)
    for (const move of moves)
      if (accountId === null || move.accountId === accountId) matching.push(withStayDueDate(state, move))
    yield
  }
  return matching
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

function pieceMoves(state: State, accountId: string | null): ReceivableMove[] {
  const pieces = rowsOfAccount(state.valueReceipts, pieceAccounts, accountId).filter(isAccountPiece)
  const settlements = pieces.filter((row) => row.type === 'SETTLEMENT').filter((row) => !isMigrated(state, row))
  return [
    ...rowsOfAccount(state.accountPayments, settledAccounts, accountId).map(settlementMove),
    ...settlements.map(settlementMove),
    ...pieces.filter((row) => row.type === 'SETTLEMENT_REFUND').map(refundMove),
    ...pieces.filter((row) => row.type === 'ACCOUNT_POST').map((row) => withStayDueDate(state, postMove(row))),
  ]
}

function entryMoves(state: State, onlyAccountId: string | null): ReceivableMove[] {
  return rowsOfAccount(state.valueEntries, entryAccounts, onlyAccountId).map((row) => {
    const { accountId, id, kind, amount, storeId, at, undoes } = row
    const { saleId = null, dueAt = null } = row.kind === 'writeoff' ? {} : row
    // A refund reduces the debt of the account that had taken it over.
    if (undoes && amount < 0) return { accountId, id, kind: 'refund', amount, saleId: undoes, storeId, at }
    const allocations = saleId !== null && amount < 0 ? [{ saleId, amount: -amount }] : null
    const move = { accountId, id, kind, amount, saleId, storeId, at, dueAt, allocations, ...(undoes && { undoes }) }
    return withStayDueDate(state, move)
  })
}

/** Moves that stand for records outside a till's window. */
function carriedMoves(state: State, onlyAccountId: string | null): ReceivableMove[] {
  const { history } = state
  const from = typeof history?.from === 'string' ? history.from : ''
  const balances = [
    ...Object.entries(history?.accountCarry ?? {}).map(([id, amount]) => [customerAccountId(id), id, amount] as const),
    ...Object.entries(history?.valueCarry ?? {}).map(([id, carried]) => [id, id, carried?.receivable] as const),
  ]
  return balances.flatMap(([accountId, id, amount]): ReceivableMove[] => {
    if (typeof amount !== 'number' || (onlyAccountId !== null && accountId !== onlyAccountId)) return []
    const dues = (valueById(history?.carryDues, accountId) ?? []).filter((due) => !rowById(state.sales, due.saleId))
    const charges = dues.map((due, index): ReceivableMove => {
      const { saleId = null, number = null, storeId = null } = due
      const { amount, at, dueAt, about } = due
      const carried = { accountId, amount, saleId, number, storeId, at, dueAt, ...(about && { about }) }
      return saleId
        ? { ...carried, id: saleId, kind: 'charge' }
        : { ...carried, id: `carry:${id}:${index}`, kind: 'carry' }
    })
    const remainder = amount - sum(dues, (due) => due.amount)
    if (!remainder) return charges
    // Dated before all known moves, so that later payments settle it first, as they did on the server.
    const knownMoves = [...charges, ...pieceMoves(state, accountId), ...entryMoves(state, accountId)]
    const times = [from, state.sales[0]?.at, ...knownMoves.map((move) => move.at)].filter((at) => at)
    const at = times.sort()[0] ?? ''
    const leftOutMove = {
      accountId,
      id: `carry:${id}`,
      amount: remainder,
      saleId: null,
      storeId: null,
      at,
      dueAt: null,
    }
    return [{ ...leftOutMove, kind: 'carry', leftOut: true }, ...charges]
  })
}

/** All changes of debts, of one account if given. Yields after each receipt. */
export function* receivableMoveSteps(state: State, accountId: string | null = null): Generator<void, ReceivableMove[]> {
  return [
    ...(yield* saleMoveSteps(state, accountId)),
    ...pieceMoves(state, accountId),
    ...entryMoves(state, accountId),
    ...carriedMoves(state, accountId),
  ]
}

export const receivableMoves = (...search: Parameters<typeof receivableMoveSteps>) =>
  runToEnd(receivableMoveSteps(...search))

/** Balances of all accounts that were ever charged. Yields after each receipt. */
export function* receivableBalanceSteps(state: State): Generator<void, Map<string, number>> {
  const balances = new Map<string, number>()
  for (const { accountId, amount } of yield* receivableMoveSteps(state)) {
    balances.set(accountId, (balances.get(accountId) ?? 0) + amount)
  }
  return balances
}

export const receivableBalances = (state: State) => runToEnd(receivableBalanceSteps(state))

/** Debt of an account. Negative for a credit. */
export function receivableBalance(state: State, accountId: string): number {
  return sum(receivableMoves(state, accountId), (move) => move.amount)
}

/** Debt on the customer's own account. */
export function accountBalance(state: State, customerId: string): number {
  return receivableBalance(state, customerAccountId(customerId))
}
