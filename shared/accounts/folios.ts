import { rowById, rowsWith } from '../core/row-index.ts'
import { fold } from '../customers/search.ts'
import type { State } from '../state/model.ts'
import { type Account, customerAccountId, findAccount, servesStore } from '../value/account.ts'
import { receivableBalance } from '../value/ledger.ts'
import type { AccountKind, AccountRow, OpenedAccount } from './rows.ts'

/** The accounts that the till charges and checks out: stays, tabs, groups and businesses. */

export const FOLIO_KINDS = ['folio', 'agent', 'company'] as const satisfies readonly AccountKind[]
export type FolioKind = (typeof FOLIO_KINDS)[number]

export const isFolioKind = (kind: AccountKind): kind is FolioKind => (FOLIO_KINDS as readonly string[]).includes(kind)
export const isOpenFolio = (row: AccountRow): row is OpenedAccount => isFolioKind(row.kind) && row.status !== 'closed'

/** What a customer's name stands on in a shop: their stay first, which they pay when they leave, then their company. */
export const foliosOf = ({ accounts }: Pick<State, 'accounts'>, customerId: string, storeId: string): OpenedAccount[] =>
  rowsWith(accounts, 'customerId', customerId)
    .filter(isOpenFolio)
    .filter((row) => servesStore(row, storeId))
    .sort((a, b) => Number(b.kind === 'folio') - Number(a.kind === 'folio'))

/** Who pays later for a customer: such a folio comes before their own account. */
export const payerOf = (state: State, customerId: string, storeId: string): Account | null =>
  foliosOf(state, customerId, storeId)[0] ?? findAccount(state, customerAccountId(customerId))

export const hasFolios = (state: Pick<State, 'accounts'>): boolean => state.accounts?.some(isOpenFolio) ?? false

/** The ways to pay that charge an account. */
export const chargingMethods = ({ paymentMethods }: Pick<State, 'paymentMethods'>) =>
  paymentMethods.filter(({ type, active }) => type === 'account' && active !== false)

export interface OpenFolio {
  account: OpenedAccount
  balance: number
  /** The last day is today, or has passed. */
  leaving: boolean
}

const dayOf = (instant: string) => instant.slice(0, 10)

export const isLeaving = ({ to = null }: Pick<Account, 'to'>, now: string): boolean =>
  to !== null && dayOf(new Date(to).toISOString()) <= dayOf(now)

/** The open folios of a shop: whoever leaves stands first. */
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

export const holderOf = (state: State, { customerId }: Pick<Account, 'customerId'>) =>
  rowById(state.customers, customerId) ?? null

const LAST_DIGITS = /^\d{3,4}$/

/** By a part of the name, or by the last digits of the holder's phone. */
export function matchesAccount(state: State, account: Pick<Account, 'label' | 'customerId'>, query: string): boolean {
  const asked = fold(query).trim()
  const holder = holderOf(state, account)
  const phone = holder?.phone?.replace(/\D/g, '') ?? ''
  return (
    fold(`${account.label} ${holder?.name ?? ''}`).includes(asked) || (LAST_DIGITS.test(asked) && phone.endsWith(asked))
  )
}

const LETTERS = /[^a-z]+/
const TYPED_LETTERS = 3

/** Whether somebody knows the name of whom they charge: three letters that one of its words begins with. */
export function knowsName(state: State, account: Pick<Account, 'label' | 'customerId'>, typed: string): boolean {
  const letters = fold(typed).replace(/[^a-z]/g, '')
  const words = fold(`${holderOf(state, account)?.name ?? ''} ${account.label}`).split(LETTERS)
  return letters.length >= TYPED_LETTERS && words.some((word) => word.startsWith(letters))
}
