import { receivableBalance, saleAccountParts } from '../../shared/accounts/ledger.ts'
import { findAccount } from '../../shared/accounts/model.ts'
import { rowById } from '../../shared/core/row-index.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/**
 * A refund after the check-out lands on the closed room, while somebody else took over the bill. It is taken off theirs in
 * one step.
 */

interface MovedCredit {
  /** The closed account with the credit, and who pays for it. */
  from: string
  to: string
  label: string
  amount: number
}

function movedCredit(state: State, id: string): MovedCredit | null {
  const account = rowById(state.accounts, id)
  const payer = account?.status === 'closed' && account.carriedTo ? findAccount(state, account.carriedTo) : null
  const credit = payer ? -receivableBalance(state, id) : 0
  // What they have paid already can't come off their bill.
  const owed = payer && credit > 0 ? receivableBalance(state, payer.id) : 0
  return payer && credit > 0 && owed >= credit ? { from: id, to: payer.id, label: payer.label, amount: credit } : null
}

type CreditClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'render' | 'closeModal' | 'toast' | 'role'>

export function createMovedCredit(client: CreditClient) {
  /** Below an open receipt that was charged to such an account. */
  function receiptNote({ customerId = null, payments = [] }: ReceiptRecord): Content {
    if (!['owner', 'manager'].includes(client.role())) return ''
    const accounts = [...saleAccountParts({ customerId, payments: [...payments] }).keys()]
    return accounts.map((id) => {
      const credit = movedCredit(client.state, id)
      if (!credit) return ''
      const { label, amount } = credit
      const action = textButton(t('folios.credit.move'), 'folio-credit', { id, small: true })
      return notice(t('folios.credit.moved', { amount: client.money(amount), label }), 'warn', { actions: action })
    })
  }

  async function move(id: string): Promise<void> {
    const credit = movedCredit(client.state, id)
    if (!credit) return
    const { from, to, label, amount } = credit
    const [reason, storeId] = [t('folios.credit.reason'), client.page.activeStore]
    await client.command('account.reopen', { id: from, reason })
    await client.command('account.transfer', { fromAccountId: to, toAccountId: from, amount, reason, storeId })
    await client.command('account.close', { id: from, storeId })
    client.closeModal()
    client.render()
    client.toast(t('folios.credit.done', { amount: client.money(amount), label }))
  }

  const actions = { 'folio-credit': ({ dataset }: HTMLElement) => move(dataset.id ?? '') }
  return { receiptNote, actions } satisfies Screen & { receiptNote: unknown }
}
