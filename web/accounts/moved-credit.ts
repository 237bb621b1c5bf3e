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
 * A refund after the check-out lands on the closed room. Whoever took over the bill owes that much less, in one step; where
 * all was paid, the room opens once more to give the money back.
 */

interface MovedCredit {
  amount: number
  /** Who still owes it for the room. */
  payer: { id: string; label: string } | null
}

function movedCredit(state: State, id: string): MovedCredit | null {
  const account = rowById(state.accounts, id)
  const amount = account?.status === 'closed' ? -receivableBalance(state, id) : 0
  if (!account || amount <= 0) return null
  const payer = account.carriedTo ? findAccount(state, account.carriedTo) : null
  // What they have paid already can't come off their bill.
  return { amount, payer: payer && receivableBalance(state, payer.id) >= amount ? payer : null }
}

type CreditClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'render' | 'closeModal' | 'toast' | 'role'>

export function createMovedCredit(client: CreditClient, checkOut: (accountId: string) => unknown) {
  /** Below an open receipt that was charged to such an account. */
  function receiptNote({ customerId = null, payments = [] }: ReceiptRecord): Content {
    if (!['owner', 'manager'].includes(client.role())) return ''
    const accounts = [...saleAccountParts({ customerId, payments: [...payments] }).keys()]
    return accounts.map((id) => {
      const credit = movedCredit(client.state, id)
      if (!credit) return ''
      const { payer } = credit
      const amount = client.money(credit.amount)
      const [text, label, action] = payer
        ? [t('folios.credit.moved', { amount, label: payer.label }), t('folios.credit.move'), 'folio-credit']
        : [t('folios.credit.left', { amount }), t('folios.credit.reopen'), 'folio-credit-reopen']
      return notice(text, 'warn', { actions: textButton(label, action, { id, small: true }) })
    })
  }

  const reopen = (id: string) => client.command('account.reopen', { id, reason: t('folios.credit.reason') })

  async function move(id: string): Promise<void> {
    const { amount, payer } = movedCredit(client.state, id) ?? {}
    if (!amount || !payer) return
    const [reason, storeId] = [t('folios.credit.reason'), client.page.activeStore]
    await reopen(id)
    await client.command('account.transfer', { fromAccountId: payer.id, toAccountId: id, amount, reason, storeId })
    await client.command('account.close', { id, storeId })
    client.closeModal()
    client.render()
    client.toast(t('folios.credit.done', { amount: client.money(amount), label: payer.label }))
  }

  const actions = {
    'folio-credit': ({ dataset }: HTMLElement) => move(dataset.id ?? ''),
    'folio-credit-reopen': async ({ dataset: { id = '' } }: HTMLElement) => {
      await reopen(id)
      client.render()
      return checkOut(id)
    },
  }
  return { receiptNote, actions } satisfies Screen & { receiptNote: unknown }
}
