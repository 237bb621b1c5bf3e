import { accountHolder } from '../../shared/accounts/folios.ts'
import { type AccountStatement, overdueAmount } from '../../shared/accounts/statement.ts'
import { findById } from '../../shared/core/validate.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { heldDeposits } from '../../shared/value/deposits.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, primary, tile } from '../ui/kit.ts'
import { showMoneySheet } from '../ui/money-sheet.ts'
import { notice } from '../ui/states.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { balanceFigure, otherAccounts } from './account-words.ts'
import type { createCredit } from './credit.ts'
import type { Latest } from './latest.ts'
import type { SettleSheet } from './settle-sheet.ts'
import { type Statements, textPaper } from './statements.ts'
import { noonOf } from './stay-fields.ts'

/** A guest leaves: the statement for them to read, the amount for the reception, and one green button after the other. */

type CheckOutClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | 'role' | 'can' | OpensSheets>

interface CheckOutDeps {
  statements: Pick<Statements, 'modelFrom' | 'textOf'>
  settleAccount: SettleSheet['settleAccount']
  latest: Latest
  /** What a manager can do about a guest's credit. */
  creditRows: ReturnType<typeof createCredit>['rows']
}

export function createCheckOut(
  client: CheckOutClient,
  { statements, settleAccount, latest, creditRows }: CheckOutDeps,
) {
  const { money } = client

  const departureSheet = (id: string) => latest(id, (read) => draw(id, read))

  function draw(id: string, read: AccountStatement): void {
    const { state } = client
    const account = findAccount(state, id)
    if (!account) return
    const { closing, aged } = read
    const [owes, clear] = [closing > 0, closing === 0]
    const holder = accountHolder(state, account)
    const held = holder ? heldDeposits(state, holder.id) : 0
    const givesBack = client.can('sale.refund') && runsShop(client.role())
    const row = (icon: IconName, title: string, action?: string, subtitle?: string): Markup =>
      listRow({ title, subtitle, leading: uiIcon(icon), ...(action && { action, id }) })
    const deposit = t('folios.departure.held', { amount: money(held) })
    const rows = [
      held > 0 &&
        (givesBack ? row('cash', t('folios.departure.giveBack'), 'tf-giveback', deposit) : row('cash', deposit)),
      owes &&
        runsShop(client.role()) &&
        row('transfer', t('folios.departure.carry'), 'tf-carry', t('folios.departure.carryHelp')),
      ...creditRows(id),
    ].filter(Boolean)
    const next = owes
      ? primary(labelWithAmount(t('folios.settle'), money(closing)), 'tf-settle-out', id)
      : clear && primary(t('folios.departure.confirm'), 'tf-close', id)
    const notes = [clear && t('folios.departure.ok')]
    // A folio with a credit can't close: nothing here may promise that it can.
    const credit = closing < 0 && notice(t('folios.departure.credit', { amount: money(-closing) }), 'warn')
    const tiles = html`<div class="action-tiles">${tile('receipt', t('folios.statement'), 'tf-statement', id)}${tile('edit', t('folios.sign.title'), 'tf-sign', id)}</div>`
    const figure = balanceFigure(money, { amount: closing, late: overdueAmount(aged, closing), notes })
    const side = html`${figure}${credit}${tiles}${rows.length > 0 && listGroup(rows)}`
    const main = textPaper(statements.textOf(statements.modelFrom(id, read)))
    const title = t('folios.departure.title', { label: accountTitle(state, id) })
    showMoneySheet(client, title, { name: 'folio-departure', side, next, main })
  }

  /** The guest's own account first, of whoever may take over what they leave unpaid. */
  function carrySheet(id: string): void {
    const { state } = client
    const folio = findAccount(state, id)
    if (!folio) return
    const own = folio.customerId ? customerAccountId(folio.customerId) : ''
    const options = otherAccounts(state, id, [...(state.accounts ?? []).map((row) => row.id), own])
    const first = findById(options, own) ?? options[0]
    if (!first) throw new Error(t('folios.carry.noTarget'))
    const to = field('toAccountId', t('folios.carry.to'), first.id, 'select', { full: true, options })
    const due = field('dueAt', t('folios.carry.due'), '', 'date', { full: true, help: t('accounts.dueAtHelp') })
    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = requiredText(form, 'reason', 'accounts.reasonRequired')
      const day = formText(form, 'dueAt')
      const carryTo = { accountId: formText(form, 'toAccountId'), ...(day && { dueAt: noonOf(day) }) }
      await close(id, { carryTo, reason })
    }
    client.showModal(t('folios.departure.carry'), html`${to}${due}${reasonField(t('accounts.reason'))}`, submit, {
      cta: true,
      submit: t('folios.departure.carry'),
      name: 'folio-carry',
    })
  }

  async function close(id: string, more: object = {}): Promise<void> {
    const label = accountTitle(client.state, id) || id
    // A charge from another till keeps the folio open: the server would refuse to close it once the guest has left.
    await syncBriefly(client)
    await client.command('account.close', { id, ...more, storeId: client.page.activeStore })
    finishSheet(client, t('folios.departure.done', { label }))
  }

  const actions: ActionTable = {
    'tf-checkout': ({ dataset }) => departureSheet(dataset.id ?? ''),
    'tf-settle-out': ({ dataset: { id = '' } }) => settleAccount(id, () => departureSheet(id)),
    'tf-carry': ({ dataset }) => carrySheet(dataset.id ?? ''),
    'tf-close': ({ dataset }) => close(dataset.id ?? ''),
  }
  return { departureSheet, actions }
}
