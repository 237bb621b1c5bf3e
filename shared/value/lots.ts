import { promotionTargets } from '../catalogue/promotions.ts'
import { compareStrings } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { roundMoney, sum } from '../core/money.ts'
import { rowById, rowsNaming, rowsWhere } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { RefundRow } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { Item, ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './account.ts'
import { accountCode, compactAccount } from './cards.ts'
import { valueMovesOf } from './receipt-moves.ts'
import type { CompactLot, PrepaidAdjustment, PrepaidExpiry, PrepaidLot, ValueReceipt } from './rows.ts'
import { creditedAccounts, givesCredit } from './value-index.ts'

/**
 * Each sale of prepaid value opens a lot with its own expiry and eligible items. The rest of a lot isn't stored: it
 * follows from rows that never change, so that tills and the server always agree.
 */

export const PREPAID_KINDS = ['stored', 'units', 'giftcard', 'credit'] as const satisfies ReadonlyArray<
  ValueItemType | 'credit'
>
export type PrepaidKind = (typeof PREPAID_KINDS)[number]

export type OpenedLot = Omit<PrepaidLot, 'remaining' | 'remainingUnits' | 'expired'>

/** Returns null if the row opens no lot. */
function pieceLot(row: ValueReceipt): OpenedLot | null {
  if (row.type === 'DEPOSIT_REFUND' && row.credit && row.lotId) {
    const { lotId, credit: amount, customerId, at, storeId } = row
    return { lotId, account: customerAccountId(customerId), amount, expiresAt: null, at, source: 'deposit', storeId }
  }
  if (row.type !== 'PREPAID_ISSUE' && row.type !== 'VALUE_SALE') return null
  const { id: lotId, account, amount, expiresAt, at, storeId } = row
  const opened = { lotId, account, amount, expiresAt, at, storeId }
  if (row.type === 'PREPAID_ISSUE') return { ...opened, source: 'issue' }
  const { valueType, paid, saleId, units, unitValue = 0, eligible } = row
  const uses = units !== undefined && { units, unitValue }
  return { ...opened, source: 'sale', valueType, paid, saleId, ...uses, ...(eligible && { eligible }) }
}

/** Store credit from a refund. */
const refundLots = ({ payments, at, storeId }: RefundRow): OpenedLot[] =>
  payments.flatMap(({ newLot, account }): OpenedLot[] =>
    newLot && account ? [{ ...newLot, account, expiresAt: null, at, source: 'refund', storeId }] : [],
  )

const EXPIRY_RADIX = 36

/** Reads a lot whose record isn't on this device. */
function compactLot(row: CompactLot, index: number): OpenedLot {
  const [text, { u: units, v: unitValue = 0, e: eligible } = {}] = typeof row === 'string' ? [row] : row
  const [key = '', left, expiry = '0'] = text.split(' ')
  const account = compactAccount(key)
  return {
    lotId: `${account}:${index + 1}`,
    account,
    amount: Number(left),
    expiresAt: expiry === '0' ? null : new Date(Number.parseInt(expiry, EXPIRY_RADIX)).toISOString(),
    at: '',
    source: 'compact',
    ...(units !== undefined && { units, unitValue }),
    ...(eligible && { eligible }),
  }
}

const NONE: readonly string[] = []
/** The account for which the row opens a lot, as a list for indexes. */
const openedAccounts = (row: ValueReceipt): readonly string[] => {
  const lot = pieceLot(row)
  return lot ? [lot.account] : NONE
}
const opensLot = (row: ValueReceipt) => openedAccounts(row).length > 0 || null

/** Lots with their initial value. */
export function openedLots(state: State, account?: string): OpenedLot[] {
  const isAll = account === undefined
  const pieces = isAll
    ? rowsWhere(state.valueReceipts, opensLot, Boolean)
    : rowsNaming(state.valueReceipts, openedAccounts, account)
  const refunds = isAll
    ? rowsWhere(state.sales, givesCredit, Boolean)
    : rowsNaming(state.sales, creditedAccounts, account)
  const lots = new Map<string, OpenedLot>()
  for (const lot of [
    ...pieces.map((row) => pieceLot(row) as OpenedLot),
    ...refunds.flatMap((row) => refundLots(row as RefundRow)),
    ...(state.history?.cards ?? []).map(compactLot),
  ]) {
    if ((isAll || lot.account === account) && !lots.has(lot.lotId)) lots.set(lot.lotId, lot)
  }
  return [...lots.values()]
}

const expiredLotIds = (row: ValueReceipt) => (row.type === 'PREPAID_EXPIRE' ? row.lots.map(({ lotId }) => lotId) : [])
const adjustedLotIds = (row: ValueReceipt) => (row.type === 'PREPAID_ADJUST' ? [row.lotId] : [])

/** Applies everything that happened to a lot since it was opened. */
function withRemaining(state: State, lot: OpenedLot, at: string | undefined): PrepaidLot {
  const { lotId, ...opened } = lot
  const { units } = opened
  const moves = valueMovesOf(state, lotId)
  const adjustments = rowsNaming(state.valueReceipts, adjustedLotIds, lotId) as PrepaidAdjustment[]
  const expiries = rowsNaming(state.valueReceipts, expiredLotIds, lotId) as PrepaidExpiry[]
  const expired = expiries.flatMap((row) => row.lots).filter((entry) => entry.lotId === lotId)
  const refunds = moves.flatMap(({ paidBack }) => paidBack ?? [])
  const remainingOf = (initial: number, figure: 'amount' | 'units') =>
    initial +
    sum(moves, (move) => move[figure]) +
    sum(adjustments, (row) => row[figure]) -
    sum(expired, (row) => row[figure])
  const expiresAt = [valueById(state.history?.prepaidCarry, lotId) ?? {}, ...adjustments].reduce<string | null>(
    (until, change) => (change.expiresAt === undefined ? until : change.expiresAt),
    lot.expiresAt,
  )
  return {
    lotId,
    remaining: remainingOf(lot.amount, 'amount'),
    ...opened,
    expiresAt,
    ...(units !== undefined && { remainingUnits: remainingOf(units, 'units') }),
    ...(refunds.length && { refunded: sum(refunds) }),
    ...(expired.length && { expiredRecorded: sum(expired, (entry) => entry.amount) }),
    expired: at !== undefined && expiresAt !== null && Date.parse(expiresAt) <= Date.parse(at),
  }
}

const endTime = ({ expiresAt }: PrepaidLot) => (expiresAt === null ? Number.POSITIVE_INFINITY : Date.parse(expiresAt))

/** Sorts lots by their use: the first to expire, then the oldest. */
function inUsageOrder(lots: readonly PrepaidLot[]): PrepaidLot[] {
  // Parsed once for each lot, since a shop has thousands.
  const lotsWithEnd = lots.map((lot) => ({ lot, end: endTime(lot) }))
  lotsWithEnd.sort((a, b) => {
    if (a.end !== b.end) return a.end < b.end ? -1 : 1
    return compareStrings(a.lot.at, b.lot.at) || compareStrings(a.lot.lotId, b.lot.lotId)
  })
  return lotsWithEnd.map(({ lot }) => lot)
}

interface LotSearch {
  account?: string
  at?: string
  /** By default the lots that the state has rows of. */
  opened?: readonly OpenedLot[]
}

/** Yields after each lot. */
export function* prepaidLotSteps(
  state: State,
  { account, at, opened = openedLots(state, account) }: LotSearch = {},
): Generator<void, PrepaidLot[]> {
  const lots: PrepaidLot[] = []
  for (const lot of opened) {
    lots.push(withRemaining(state, lot, at))
    yield
  }
  return inUsageOrder(lots)
}

export const prepaidLots = (...search: Parameters<typeof prepaidLotSteps>) => runToEnd(prepaidLotSteps(...search))

/** Money and uses are separate: punch cards don't count as stored money. */
export const sumRemaining = (lots: readonly PrepaidLot[]) => ({
  stored: sum(lots, (lot) => (lot.units === undefined ? Math.max(0, lot.remaining) : 0)),
  units: sum(lots, (lot) => Math.max(0, lot.remainingUnits ?? 0)),
})

const spendableValue = (state: State, account: string, at: string) =>
  sumRemaining(prepaidLots(state, { account, at }).filter((lot) => !lot.expired))

/** Money that an account can spend, without punch cards. */
export const prepaidBalance = (state: State, account: string, at: string): number =>
  spendableValue(state, account, at).stored

/** Uses left on the account's punch cards. @public */
export const unitsBalance = (state: State, account: string, at: string): number =>
  spendableValue(state, account, at).units

export function customerPrepaid(state: State, customerId: string, at: string) {
  const account = customerAccountId(customerId)
  return { balance: prepaidBalance(state, account, at), lots: prepaidLots(state, { account, at }) }
}

/** Customers other than the holder who may spend the account's value. */
export const accountMembers = (state: State, accountId: string): readonly string[] =>
  (rowById(state.accounts, accountId) as { members?: string[] } | undefined)?.members ?? []

export function lotKind({
  valueType,
  source,
  account,
}: Pick<PrepaidLot, 'valueType' | 'source' | 'account'>): PrepaidKind {
  if (valueType) return valueType
  if (source !== 'issue') return 'credit'
  return accountCode(account) === null ? 'stored' : 'giftcard'
}

/** Money that the shop owes for a lot. A bonus doesn't count. */
export function lotLiability({ expired, remainingUnits, remaining, paid, amount }: PrepaidLot): number {
  if (expired || remaining <= 0 || (remainingUnits !== undefined && remainingUnits <= 0) || !amount) return 0
  return Math.min(remaining, roundMoney((remaining * (paid ?? amount)) / amount))
}

/** Value without `eligible` pays for any item. */
export function lineEligible(
  state: Pick<State, 'items'>,
  eligible: ValueTargets | undefined,
  { itemId, categoryId = null }: Partial<Pick<SaleLine, 'itemId' | 'categoryId'>>,
): boolean {
  if (!eligible) return true
  const item = rowById(state.items, itemId) ?? ({ id: itemId, categoryId, tags: [] } as unknown as Item)
  return promotionTargets(eligible, item)
}
