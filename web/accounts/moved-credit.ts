import { rowById } from '../../shared/core/row-index.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { receivableBalance, saleAccountParts } from '../../shared/value/ledger.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/**
 * A refund after the check-out reduces the debt of the account that took over the room's bill. If that debt is already
 * paid, the closed room gets a credit, and can be reopened to give it back.
 */

type CreditClient = Pick<Client, 'state' | 'command' | 'money' | 'render' | 'role'>

export function createMovedCredit(client: CreditClient, checkOut: (accountId: string) => unknown) {
  /** Shown below a receipt that was charged to such a room. */
  function receiptNote({ customerId = null, payments = [] }: ReceiptRecord): Content {
    if (!runsShop(client.role())) return ''
    const accounts = [...saleAccountParts({ customerId, payments: [...payments] }).keys()]
    return accounts.map((id) => {
      const isClosed = rowById(client.state.accounts, id)?.status === 'closed'
      const credit = isClosed ? -receivableBalance(client.state, id) : 0
      if (credit <= 0) return ''
      const actions = textButton(t('folios.credit.reopen'), 'folio-credit-reopen', { id, small: true })
      return notice(t('folios.credit.left', { amount: client.money(credit) }), 'warn', { actions })
    })
  }

  const actions = {
    'folio-credit-reopen': async ({ dataset: { id = '' } }: HTMLElement) => {
      await client.command('account.reopen', { id, reason: t('folios.credit.reason') })
      client.render()
      return checkOut(id)
    },
  }
  return { receiptNote, actions } satisfies Screen & { receiptNote: unknown }
}
