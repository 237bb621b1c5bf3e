import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { receivableBalance, saleAccountParts } from '../value/ledger.ts'
import type { ReceiptSource } from './source.ts'
import type { PaperWords } from './words.ts'

/** Accounts that a receipt was charged to, with their current balances. */
export function chargeNotes(state: State, { customerId = null, payments = [] }: ReceiptSource) {
  return [...saleAccountParts({ customerId, payments: [...payments] })].flatMap(([accountId, amount]) => {
    const account = amount ? findAccount(state, accountId) : null
    if (!account) return []
    const { label = accountId, kind } = account
    return [{ accountId, label, kind, amount, balance: receivableBalance(state, accountId) }]
  })
}

/** An account that a receipt was charged to, with its current balance. */
export type ChargeNote = ReturnType<typeof chargeNotes>[number]

export const chargeLine = ({ label, balance }: ChargeNote, { t, money }: Pick<PaperWords, 't' | 'money'>): string =>
  t('receipt.chargedTo', { label, balance: money(balance) })
