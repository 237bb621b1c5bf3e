import { promotionTargets } from '../catalogue/promotions.ts'
import { byText } from '../core/groups.ts'
import { roundMoney, sum } from '../core/money.ts'
import { rowById, rowsNaming, rowsWhere } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { RefundRow } from '../receipts/rows.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { Item, ValueItemType, ValueTargets } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './account.ts'
import { accountCode, compactAccount } from './cards.ts'
import { creditedAccounts, givesCredit } from './named-value.ts'
import { movesOf } from './receipt-moves.ts'
import type { CompactLot, PrepaidAdjustment, PrepaidExpiry, PrepaidLot, ValueReceipt } from './rows.ts'

/**
 * Each sale of prepaid value is a lot of its own, with what it may pay and until when. What is left of it is never written
 * down: it follows from rows that stay as they are, so that a till and the shop server always come to the same.
 */

export const PREPAID_KINDS = ['stored', 'units', 'giftcard', 'credit'] as const satisfies ReadonlyArray<
  ValueItemType | 'credit'
>
export type PrepaidKind = (typeof PREPAID_KINDS)[number]

type Opened = Omit<PrepaidLot, 'remaining' | 'remainingUnits' | 'expired'>

/** The lot that a row of its own opens. */
function pieceLot(row: ValueReceipt): Opened | null {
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

/** The store credit that a refund left. */
const refundLots = ({ payments, at, storeId }: RefundRow): Opened[] =>
  payments.flatMap(({ newLot, account }): Opened[] =>
    newLot && account ? [{ ...newLot, account, expiresAt: null, at, source: 'refund', storeId }] : [],
  )

const EXPIRY_RADIX = 36

/** A lot whose own row this device doesn't hold. */
function compactLot(row: CompactLot, index: number): Opened {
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
const openedAccounts = (row: ValueReceipt): readonly string[] => {
  const lot = pieceLot(row)
  return lot ? [lot.account] : NONE
}
const opensLot = (row: ValueReceipt) => openedAccounts(row).length > 0 || null

function openedLots(state: State, account: string | undefined): Opened[] {
  const all = account === undefined
  const pieces = all
    ? rowsWhere(state.valueReceipts, opensLot, Boolean)
    : rowsNaming(state.valueReceipts, openedAccounts, account)
  const refunds = all
    ? rowsWhere(state.sales, givesCredit, Boolean)
    : rowsNaming(state.sales, creditedAccounts, account)
  const lots = new Map<string, Opened>()
  for (const lot of [
    ...pieces.map((row) => pieceLot(row) as Opened),
    ...refunds.flatMap((row) => refundLots(row as RefundRow)),
    ...(state.history?.cards ?? []).map(compactLot),
  ]) {
    if ((all || lot.account === account) && !lots.has(lot.lotId)) lots.set(lot.lotId, lot)
  }
  return [...lots.values()]
}

const expiredLots = (row: ValueReceipt) => (row.type === 'PREPAID_EXPIRE' ? row.lots.map(({ lotId }) => lotId) : [])
const adjustedLot = (row: ValueReceipt) => (row.type === 'PREPAID_ADJUST' ? [row.lotId] : [])

/** What happened to one lot since it was opened. */
function withMoves(state: State, lot: Opened, at: string | undefined): PrepaidLot {
  const { lotId, ...opened } = lot
  const { units } = opened
  const moves = movesOf(state, lotId)
  const adjustments = rowsNaming(state.valueReceipts, adjustedLot, lotId) as PrepaidAdjustment[]
  const expiries = rowsNaming(state.valueReceipts, expiredLots, lotId) as PrepaidExpiry[]
  const expired = expiries.flatMap((row) => row.lots).filter((entry) => entry.lotId === lotId)
  const refunds = moves.flatMap(({ paidBack }) => paidBack ?? [])
  const left = (whole: number, figure: 'amount' | 'units') =>
    whole +
    sum(moves, (move) => move[figure]) +
    sum(adjustments, (row) => row[figure]) -
    sum(expired, (row) => row[figure])
  const expiresAt = [valueById(state.history?.prepaidCarry, lotId) ?? {}, ...adjustments].reduce<string | null>(
    (until, change) => (change.expiresAt === undefined ? until : change.expiresAt),
    lot.expiresAt,
  )
  return {
    lotId,
    remaining: left(lot.amount, 'amount'),
    ...opened,
    expiresAt,
    ...(units !== undefined && { remainingUnits: left(units, 'units') }),
    ...(refunds.length && { refunded: sum(refunds) }),
    ...(expired.length && { expiredRecorded: sum(expired, (entry) => entry.amount) }),
    expired: at !== undefined && expiresAt !== null && Date.parse(expiresAt) <= Date.parse(at),
  }
}

const endOf = ({ expiresAt }: PrepaidLot) => (expiresAt === null ? Number.POSITIVE_INFINITY : Date.parse(expiresAt))

/** What ends first is used first, then what is oldest. */
function inUsageOrder(a: PrepaidLot, b: PrepaidLot): number {
  const [first, second] = [endOf(a), endOf(b)]
  if (first !== second) return first < second ? -1 : 1
  return byText(a.at, b.at) || byText(a.lotId, b.lotId)
}

export function prepaidLots(state: State, { account, at }: { account?: string; at?: string } = {}): PrepaidLot[] {
  return openedLots(state, account)
    .map((lot) => withMoves(state, lot, at))
    .sort(inUsageOrder)
}

/** The money that these lots still hold, and the uses of punch cards among them. */
export const leftIn = (lots: readonly PrepaidLot[]) => ({
  stored: sum(lots, (lot) => (lot.units === undefined ? Math.max(0, lot.remaining) : 0)),
  units: sum(lots, (lot) => Math.max(0, lot.remainingUnits ?? 0)),
})

const spendable = (state: State, account: string, at: string) =>
  leftIn(prepaidLots(state, { account, at }).filter((lot) => !lot.expired))

/** What an account can spend on anything. */
export const prepaidBalance = (state: State, account: string, at: string): number =>
  spendable(state, account, at).stored

/**
 * The uses that are left on its punch cards.
 * @public
 */
export const unitsBalance = (state: State, account: string, at: string): number => spendable(state, account, at).units

export function customerPrepaid(state: State, customerId: string, at: string) {
  const account = customerAccountId(customerId)
  return { balance: prepaidBalance(state, account, at), lots: prepaidLots(state, { account, at }) }
}

/** Customers who may spend what an account holds, beside its holder. */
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

/** What the shop still owes for a lot: a bonus is no money. */
export function lotLiability({ expired, remainingUnits, remaining, paid, amount }: PrepaidLot): number {
  if (expired || remaining <= 0 || (remainingUnits !== undefined && remainingUnits <= 0) || !amount) return 0
  return Math.min(remaining, roundMoney((remaining * (paid ?? amount)) / amount))
}

/** Whether value that was sold for some items pays this line. */
export function lineEligible(
  state: Pick<State, 'items'>,
  eligible: ValueTargets | undefined,
  { itemId, categoryId = null }: Partial<Pick<SaleLine, 'itemId' | 'categoryId'>>,
): boolean {
  if (!eligible) return true
  const item = rowById(state.items, itemId) ?? ({ id: itemId, categoryId, tags: [] } as unknown as Item)
  return promotionTargets(eligible, item)
}
