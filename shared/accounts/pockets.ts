import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { accountChildren, accountCustomerId } from '../value/account.ts'
import { accountCode } from '../value/cards.ts'
import { heldDeposits } from '../value/deposits.ts'
import { receivableBalance } from '../value/ledger.ts'
import { leftIn, prepaidLots } from '../value/lots.ts'
import type { AccountRow, Pocket } from './rows.ts'

/** Everything that an account holds, each kind apart: none ever pays for another. */

export const BUCKETS = ['receivable', 'deposit', 'guarantee', 'stored', 'units', 'payable'] as const
export type Pockets = Record<Pocket, number>

/** After every instant that a lot may end at. */
const NEVER = new Date(8.64e15).toISOString()

export function accountPockets(
  state: State,
  accountId: string,
  at: string = NEVER,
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
    // A customer is told of all of it, a card holds what can still be spent.
    const lots = prepaidLots(state, { account: accountId, at }).filter((lot) => !isCard || !lot.expired)
    Object.assign(pockets, leftIn(lots))
  }
  for (const { bucket, amount } of rowsWith(state.valueEntries, 'accountId', accountId)) {
    if (bucket !== 'receivable') pockets[bucket] += amount
  }
  const carry = valueById(state.history?.valueCarry, accountId)
  for (const pocket of BUCKETS) if (pocket !== 'receivable') pockets[pocket] += carry?.[pocket] ?? 0
  return pockets
}

/** The pockets that an account has to empty before it closes. */
export const TO_SETTLE: readonly Pocket[] = ['receivable', 'deposit', 'guarantee']

/** A credit isn't settled either. */
export const pocketsSettled = (pockets: Pockets, which: readonly Pocket[] = TO_SETTLE): boolean =>
  which.every((pocket) => pockets[pocket] === 0)

/** What keeps a customer from being deleted: another account that they hold. */
export function customerValueBlocker(state: State, customerId: string): string | null {
  for (const row of state.accounts ?? []) {
    if (row.customerId !== customerId || row.kind === 'customer') continue
    if (!pocketsSettled(accountPockets(state, row.id), BUCKETS)) {
      return `the account "${row.label}" held by this customer still has a balance`
    }
  }
  return null
}

/** What a master and its members owe together; null for an account without members. */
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

/** Money that a till receives only for the shops that are named. */
const THIRD_PARTIES: readonly string[] = ['provider', 'authority']

/** The accounts that the tills of a shop work with. */
export function deviceAccounts(
  state: State,
  storeId: string,
  balances: ReadonlyMap<string, number> | null = null,
  /** Whoever left since then may still get a late charge, or something back. */
  since: string | null = null,
): AccountRow[] {
  const owes = (id: string) => Boolean(balances ? balances.get(id) : receivableBalance(state, id))
  return (state.accounts ?? []).filter((row) => {
    const justLeft = since !== null && (row.closedAt ?? '') >= since
    if (row.status === 'closed' && !justLeft && !owes(row.id)) return false
    const shops = row.kind === 'customer' ? [] : row.storeIds
    return shops.includes(storeId) || (shops.length === 0 && !THIRD_PARTIES.includes(row.kind))
  })
}
