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
 * A credit that stays on an account keeps it from closing: it is paid out of the drawer, or struck off where nobody had
 * paid it. Either way the account is charged for it, as for anything from outside the sales.
 */

type CreditClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'money' | 'render' | 'showModal' | 'toast' | 'uid' | 'role' | 'can'>

export interface CreditDeps {
  payOut(given: CashPayout): void
  /** Goes on with the check-out. */
  goOn(accountId: string): unknown
}

const MAX_REASON = 200

export function createCredit(client: CreditClient, { payOut, goOn }: CreditDeps) {
  const { money } = client
  const creditOf = (id: string) => Math.max(0, -receivableBalance(client.state, id))

  /** What a manager can do about it. */
  function rows(id: string): Markup[] {
    if (!runsShop(client.role()) || !creditOf(id)) return []
    const strike = listRow({
      title: t('folios.credit.strike'),
      subtitle: t('folios.credit.strikeHelp'),
      leading: uiIcon('edit'),
      action: 'tf-credit-strike',
      id,
    })
    const pay = listRow({ title: t('folios.credit.payOut'), leading: uiIcon('cash'), action: 'tf-credit-pay', id })
    return client.can('cash.move') ? [pay, strike] : [strike]
  }

  /** The same sheet charges once, however often it is sent. */
  function charging(accountId: string) {
    const reference = client.uid()
    return async (amount: number, label: string): Promise<void> => {
      // Used or paid out at another till meanwhile, it would be given twice.
      await syncBriefly(client)
      if (creditOf(accountId) < amount) throw new Error(t('folios.credit.gone'))
      await client.command('account.post', { accountId, amount, reference, label, storeId: client.page.activeStore })
    }
  }

  function pay(id: string): void {
    const reason = t('folios.credit.paidOut', { label: findAccount(client.state, id)?.label ?? id })
    const charge = charging(id)
    payOut({
      amount: creditOf(id),
      reason,
      beforePayout: (amount) => charge(amount, reason),
      afterPayout: () => goOn(id),
    })
  }

  function strike(id: string): void {
    const [amount, charge] = [creditOf(id), charging(id)]
    const reason = reasonField(t('accounts.reason'), { longest: MAX_REASON })
    async function submit(form: HTMLFormElement): Promise<void> {
      await charge(amount, requiredText(form, 'reason', 'accounts.reasonRequired'))
      client.render()
      client.toast(t('folios.credit.struck', { amount: money(amount) }))
      goOn(id)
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
    'tf-credit-pay': ({ dataset }) => pay(dataset.id ?? ''),
    'tf-credit-strike': ({ dataset }) => strike(dataset.id ?? ''),
  }
  return { rows, actions }
}
