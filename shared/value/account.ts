/*
 * Looks up accounts that can owe money and works out which terms apply to them. A customer's
 * account is built on demand from the customer row and any stored row, while other accounts are
 * returned as stored. Terms are then settled in order: the account's own value, the store's, and
 * last a fixed default.
 */
import type { AccountKind, OpenedAccount } from '../accounts/rows.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { LimitPolicy } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { CUSTOMER_PREFIX } from './charged-accounts.ts'

/** Accounts that may owe the shop money. Every customer has one without opening it, the others are stored. */

const BUSINESS_KINDS: readonly string[] = ['agent', 'company']
const BUSINESS_TERMS_DAYS = 30

type AccountTerms = 'creditLimit' | 'limitPolicy' | 'termsDays' | 'overdraftToReceivable'

export interface Account
  extends Pick<OpenedAccount, 'id' | 'customerId' | 'label' | 'status' | 'storeIds' | 'parentId' | AccountTerms> {
  kind: AccountKind
  to?: OpenedAccount['to']
}

export function customerAccountId(customerId: string): string {
  return `${CUSTOMER_PREFIX}${customerId}`
}

/**
 * Reverses `customerAccountId`. Null means that the id is not a customer account, which
 * `findAccount` uses to choose its path.
 */
export function accountCustomerId(id: unknown): string | null {
  return typeof id === 'string' && id.startsWith(CUSTOMER_PREFIX) ? id.slice(CUSTOMER_PREFIX.length) : null
}

/**
 * For a customer, stored fields override the defaults, but the label is set last so that the
 * current customer name wins. A stored row is enough to find the account when the customer row is
 * gone; null needs both to be missing.
 */
export function findAccount(state: State, id: unknown): Account | null {
  const stored = rowById(state.accounts, id) as Partial<Account> | undefined
  const customerId = accountCustomerId(id)
  if (customerId === null) return (stored as Account | undefined) ?? null
  const customer = rowById(state.customers, customerId)
  if (!customer && !stored) return null
  return {
    id: customerAccountId(customerId),
    kind: 'customer',
    customerId,
    status: 'open',
    storeIds: [],
    creditLimit: customer?.creditLimit ?? null,
    limitPolicy: customer?.limitPolicy ?? null,
    termsDays: customer?.termsDays ?? null,
    parentId: null,
    overdraftToReceivable: true,
    ...stored,
    label: customer?.name ?? stored?.label ?? customerId,
  }
}

/** Members of the group whose master is this account. */
export function accountChildren(state: State, id: string): OpenedAccount[] {
  // Direct members only: members of a member are not included.
  return (state.accounts ?? []).filter((row): row is OpenedAccount => row.kind !== 'customer' && row.parentId === id)
}

/**
 * An empty list means every store, not none.
 */
export const servesStore = ({ storeIds }: Pick<Account, 'storeIds'>, storeId: string): boolean =>
  storeIds.length === 0 || storeIds.includes(storeId)

/** Days until a charge falls due. */
export function termsOf(state: State, account: Account, storeId: string | null): number {
  // A term of 0 is an integer and counts as set; null falls through to the store.
  if (Number.isInteger(account.termsDays)) return account.termsDays as number
  const store = findById(state.stores, storeId ?? MAIN_STORE)
  // With nothing set on account or store, a company gets 30 days and a customer 0.
  return BUSINESS_KINDS.includes(account.kind)
    ? (store?.businessTermsDays ?? BUSINESS_TERMS_DAYS)
    : (store?.accountTermsDays ?? 0)
}

export function limitPolicyOf(state: State, account: Account, storeId: string | null): LimitPolicy {
  return account.limitPolicy || findById(state.stores, storeId ?? MAIN_STORE)?.accountLimitPolicy || 'warn'
}
