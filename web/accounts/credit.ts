import { runsShop } from '../../shared/schemas/role-rights.ts'
import { findAccount } from '../../shared/value/account.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

/**
 * An account with a credit can't be closed. The credit is paid out of the drawer, or struck off if nobody had paid it.
 * Either way a charge from outside the sales balances the account.
 */

type CreditClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'money' | 'render' | 'showModal' | 'toast' | 'uid' | 'role' | 'can'>

export interface CreditDeps {
  payOut(payout: CashPayout): void
  continueCheckOut(accountId: string): unknown
}

const MAX_REASON = 200

export function createCredit(client: CreditClient, { payOut, continueCheckOut }: CreditDeps) {
  const { money } = client
  const creditAmount = (id: string) => Math.max(0, -receivableBalance(client.state, id))

  /** Actions for managers; none without a credit. */
  function creditRows(id: string): Markup[] {
    if (!runsShop(client.role()) || !creditAmount(id)) return []
    const strikeRow = listRow({
      title: t('folios.credit.strike'),
      subtitle: t('folios.credit.strikeHelp'),
      leading: uiIcon('edit'),
      action: 'tf-credit-strike',
      id,
    })
    const payRow = listRow({ title: t('folios.credit.payOut'), leading: uiIcon('cash'), action: 'tf-credit-pay', id })
    return client.can('cash.move') ? [payRow, strikeRow] : [strikeRow]
  }

  /**
   * Returns a function that charges the account. Its reference is created once per sheet, so that sending it again
   * doesn't charge twice.
   */
  function createCharge(accountId: string) {
    const reference = client.uid()
    return async (amount: number, label: string): Promise<void> => {
      // Another till may have used or paid out the credit meanwhile.
      await syncBriefly(client)
      if (creditAmount(accountId) < amount) throw new Error(t('folios.credit.gone'))
      await client.command('account.post', { accountId, amount, reference, label, storeId: client.page.activeStore })
    }
  }

  function payOutCredit(id: string): void {
    const reason = t('folios.credit.paidOut', { label: findAccount(client.state, id)?.label ?? id })
    const charge = createCharge(id)
    payOut({
      amount: creditAmount(id),
      reason,
      beforePayout: (amount) => charge(amount, reason),
      afterPayout: () => continueCheckOut(id),
    })
  }

  function askStrikeOff(id: string): void {
    const [amount, charge] = [creditAmount(id), createCharge(id)]
    const reason = reasonField(t('accounts.reason'), { longest: MAX_REASON })
    async function submit(form: HTMLFormElement): Promise<void> {
      await charge(amount, requiredText(form, 'reason', 'accounts.reasonRequired'))
      client.render()
      client.toast(t('folios.credit.struck', { amount: money(amount) }))
      continueCheckOut(id)
    }
    const title = t('folios.credit.strike')
    client.showModal(title, html`${notice(t('folios.credit.strikeHelp'))}${reason}`, submit, {
      cta: true,
      submit: title,
      amount: money(amount),
      name: 'folio-credit',
    })
  }

  const actions: ActionTable = {
    'tf-credit-pay': ({ dataset }) => payOutCredit(dataset.id ?? ''),
    'tf-credit-strike': ({ dataset }) => askStrikeOff(dataset.id ?? ''),
  }
  return { creditRows, actions }
}
