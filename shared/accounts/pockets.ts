import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { accountChildren, accountCustomerId } from '../value/account.ts'
import { accountCode } from '../value/cards.ts'
import { heldDeposits } from '../value/deposits.ts'
import { receivableBalance } from '../value/ledger.ts'
import { prepaidLots, sumRemaining } from '../value/lots.ts'
import type { AccountRow, Pocket } from './rows.ts'

/** Balances of an account by kind ("pockets"). No pocket pays for another. */

export const BUCKETS = ['receivable', 'deposit', 'guarantee', 'stored', 'units', 'payable'] as const
export type Pockets = Record<Pocket, number>

/** The last instant that a date can hold: by then, every lot with an expiry date has expired. */
const END_OF_TIME = new Date(8.64e15).toISOString()

export function accountPockets(
  state: State,
  accountId: string,
  at: string = END_OF_TIME,
  balances: ReadonlyMap<string, number> | null = null,
): Pockets {
  const customerId = accountCustomerId(accountId)
  const isCard = accountCode(accountId) !== null
  const pockets: Pockets = {
    receivable: balances ? (balances.get(accountId) ?? 0) : receivableBalance(state, accountId),
    deposit: customerId === null ? 0 : heldDeposits(state, customerId),
    guarantee: 0,
    stored: 0,
    units: 0,
    payable: 0,
  }
  if (customerId !== null || isCard) {
    // Expired lots count for customers, but not for cards.
    const lots = prepaidLots(state, { account: accountId, at }).filter((lot) => !isCard || !lot.expired)
    Object.assign(pockets, sumRemaining(lots))
  }
  for (const { bucket, amount } of rowsWith(state.valueEntries, 'accountId', accountId)) {
    if (bucket !== 'receivable') pockets[bucket] += amount
  }
  const carry = valueById(state.history?.valueCarry, accountId)
  for (const pocket of BUCKETS) if (pocket !== 'receivable') pockets[pocket] += carry?.[pocket] ?? 0
  return pockets
}

/** Pockets that must be empty before an account closes. */
export const POCKETS_TO_SETTLE: readonly Pocket[] = ['receivable', 'deposit', 'guarantee']

/** True if all these pockets are 0. A credit (below 0) isn't settled either. */
export const pocketsSettled = (pockets: Pockets, which: readonly Pocket[] = POCKETS_TO_SETTLE): boolean =>
  which.every((pocket) => pockets[pocket] === 0)

/** The reason why a customer can't be deleted, if they hold another account with a balance. */
export function customerValueBlocker(state: State, customerId: string): string | null {
  for (const row of state.accounts ?? []) {
    if (row.customerId !== customerId || row.kind === 'customer') continue
    if (!pocketsSettled(accountPockets(state, row.id), BUCKETS)) {
      return `the account "${row.label}" held by this customer still has a balance`
    }
  }
  return null
}

/** Returns null for an account without members. */
export function groupBalance(state: State, id: string, balances: ReadonlyMap<string, number> | null = null) {
  const balanceOf = (accountId: string) =>
    balances ? (balances.get(accountId) ?? 0) : receivableBalance(state, accountId)
  const members = accountChildren(state, id).map(({ id: accountId, label, status }) => {
    return { accountId, label, status, balance: balanceOf(accountId) }
  })
  if (!members.length) return null
  const own = balanceOf(id)
  return { own, members, total: own + sum(members, (member) => member.balance) }
}

export type GroupBalance = NonNullable<ReturnType<typeof groupBalance>>

/** Tills only get these accounts if they name the till's shop. */
const THIRD_PARTY_KINDS: readonly string[] = ['provider', 'authority']

/** Accounts that are sent to the tills of a shop. */
export function deviceAccounts(
  state: State,
  storeId: string,
  balances: ReadonlyMap<string, number> | null = null,
  /** Includes accounts closed since then: they may still get a late charge or a refund. */
  since: string | null = null,
): AccountRow[] {
  const hasBalance = (id: string) => Boolean(balances ? balances.get(id) : receivableBalance(state, id))
  return (state.accounts ?? []).filter((row) => {
    const wasClosedSince = since !== null && (row.closedAt ?? '') >= since
    if (row.status === 'closed' && !wasClosedSince && !hasBalance(row.id)) return false
    const shops = row.kind === 'customer' ? [] : row.storeIds
    return shops.includes(storeId) || (shops.length === 0 && !THIRD_PARTY_KINDS.includes(row.kind))
  })
}
