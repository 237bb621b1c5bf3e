import { rowById, rowsWith } from '../core/row-index.ts'
import { fold } from '../customers/search.ts'
import type { State } from '../state/model.ts'
import { type Account, customerAccountId, findAccount, servesStore } from '../value/account.ts'
import { receivableBalance } from '../value/ledger.ts'
import type { AccountKind, AccountRow, OpenedAccount } from './rows.ts'

/** Accounts that tills charge and check out: stays, tabs, groups and businesses. */

export const FOLIO_KINDS = ['folio', 'agent', 'company'] as const satisfies readonly AccountKind[]
export type FolioKind = (typeof FOLIO_KINDS)[number]

export const isFolioKind = (kind: AccountKind): kind is FolioKind => (FOLIO_KINDS as readonly string[]).includes(kind)
export const isOpenFolio = (row: AccountRow): row is OpenedAccount => isFolioKind(row.kind) && row.status !== 'closed'

/** Open folios of a customer in a shop: their stay first, which they pay when they leave, then their company. */
export const openCustomerFolios = (
  { accounts }: Pick<State, 'accounts'>,
  customerId: string,
  storeId: string,
): OpenedAccount[] =>
  rowsWith(accounts, 'customerId', customerId)
    .filter(isOpenFolio)
    .filter((row) => servesStore(row, storeId))
    .sort((a, b) => Number(b.kind === 'folio') - Number(a.kind === 'folio'))

/** A customer's folio is charged before their own account. */
export const accountToCharge = (state: State, customerId: string, storeId: string): Account | null =>
  openCustomerFolios(state, customerId, storeId)[0] ?? findAccount(state, customerAccountId(customerId))

/** True if any folio is open. */
export const hasFolios = (state: Pick<State, 'accounts'>): boolean => state.accounts?.some(isOpenFolio) ?? false

/** Payment methods that charge an account. */
export const chargingMethods = ({ paymentMethods }: Pick<State, 'paymentMethods'>) =>
  paymentMethods.filter(({ type, active }) => type === 'account' && active !== false)

export interface OpenFolio {
  account: OpenedAccount
  balance: number
  /** True if the last day is today or has passed. */
  leaving: boolean
}

const dayOf = (instant: string) => instant.slice(0, 10)

/** True if the guest leaves today, or should have left. */
export const isLeaving = ({ to = null }: Pick<Account, 'to'>, now: string): boolean =>
  to !== null && dayOf(new Date(to).toISOString()) <= dayOf(now)

/** Open folios of a shop. Guests who leave today, or should have left, come first. */
export function openRows(state: State, storeId: string, now: string): OpenFolio[] {
  const folios = (state.accounts ?? []).filter(isOpenFolio).filter((row) => servesStore(row, storeId))
  return folios
    .map((account) => ({
      account,
      balance: receivableBalance(state, account.id),
      leaving: isLeaving(account, now),
    }))
    .sort((a, b) => Number(b.leaving) - Number(a.leaving) || a.account.label.localeCompare(b.account.label))
}

export const accountHolder = (state: State, { customerId }: Pick<Account, 'customerId'>) =>
  rowById(state.customers, customerId) ?? null

const LAST_DIGITS = /^\d{3,4}$/

/** Matches a part of the name, or the last digits of the holder's phone. */
export function matchesAccount(state: State, account: Pick<Account, 'label' | 'customerId'>, query: string): boolean {
  const term = fold(query).trim()
  const holder = accountHolder(state, account)
  const phone = holder?.phone?.replace(/\D/g, '') ?? ''
  return (
    fold(`${account.label} ${holder?.name ?? ''}`).includes(term) || (LAST_DIGITS.test(term) && phone.endsWith(term))
  )
}

const LETTERS = /[^a-z]+/
const TYPED_LETTERS = 3

/** True if somebody knows whom they charge: they typed at least three letters that a word of the name begins with. */
export function isNameVerified(state: State, account: Pick<Account, 'label' | 'customerId'>, typed: string): boolean {
  const letters = fold(typed).replace(/[^a-z]/g, '')
  const words = fold(`${accountHolder(state, account)?.name ?? ''} ${account.label}`).split(LETTERS)
  return letters.length >= TYPED_LETTERS && words.some((word) => word.startsWith(letters))
}
