/*
 * Draws the sheet for a departing guest and closes the account, either plainly or by moving its
 * debt elsewhere. `showLatest` supplies a statement, and the sign of its closing balance picks the
 * main button: a debt leads to the settlement, zero to closing, and a credit to no main button. A
 * settlement started here comes back to the same sheet, which then shows the new balance. Both
 * ways of closing end in `closeFolio`. No data is kept between steps; each one reads
 * `client.state` again.
 */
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
import { balanceFigure, openAccountOptions } from './account-words.ts'
import type { createCredit } from './credit.ts'
import type { ShowLatest } from './latest-statement.ts'
import type { SettleSheet } from './settle-sheet.ts'
import { type Statements, textPaper } from './statements.ts'
import { noonOnDay } from './stay-fields.ts'

/** Checks a guest out: shows their statement and balance, with the next step as the main button. */

type CheckOutClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'role' | 'can' | OpensSheets>

interface CheckOutDeps {
  statements: Pick<Statements, 'buildModel' | 'modelText'>
  settleAccount: SettleSheet['settleAccount']
  showLatest: ShowLatest
  /** Actions for managers if the guest has a credit. */
  creditRows: ReturnType<typeof createCredit>['creditRows']
}

/**
 * `departureSheet` is returned beside the actions so that other flows can come back to the
 * check-out, as the credit does after a payout.
 */
export function createCheckOut(
  client: CheckOutClient,
  { statements, settleAccount, showLatest, creditRows }: CheckOutDeps,
) {
  const { money } = client

  /** Opens the check-out of a guest. */
  const departureSheet = (id: string) => showLatest(id, (statement) => showSheet(id, statement))

  // Can run twice for one opening, because `showLatest` draws again if the server's figures
  // differ. It therefore has to build the whole sheet from the statement it is given. If the
  // account isn't in the state, nothing is shown.
  function showSheet(id: string, statement: AccountStatement): void {
    const { state } = client
    const account = findAccount(state, id)
    if (!account) return
    const { closing, aged } = statement
    // With a closing balance of 120, `hasDebt` is true and the main button settles 120. With 0,
    // `isSettled` is true and the button closes the folio. With -30 both are false, so `next` is
    // false and a notice names a credit of 30.
    const [hasDebt, isSettled] = [closing > 0, closing === 0]
    const holder = accountHolder(state, account)
    // Deposits are looked up by holder and not by account, so an account without a holder counts
    // as 0 and gets no deposit row.
    const heldAmount = holder ? heldDeposits(state, holder.id) : 0
    const canGiveBack = client.can('sale.refund') && runsShop(client.role())
    // A row without an `action` gets no `id` either and only informs. That is how a held deposit
    // appears to someone who may not give it back.
    const row = (icon: IconName, title: string, action?: string, subtitle?: string): Markup =>
      listRow({ title, subtitle, leading: uiIcon(icon), ...(action && { action, id }) })
    const deposit = t('folios.departure.held', { amount: money(heldAmount) })
    // A condition that fails leaves `false` in the array. The filter removes it, so that
    // `rows.length` counts real rows and no empty group is drawn.
    const rows = [
      heldAmount > 0 &&
        (canGiveBack ? row('cash', t('folios.departure.giveBack'), 'tf-giveback', deposit) : row('cash', deposit)),
      hasDebt &&
        runsShop(client.role()) &&
        row('transfer', t('folios.departure.carry'), 'tf-carry', t('folios.departure.carryHelp')),
      ...creditRows(id),
    ].filter(Boolean)
    const next = hasDebt
      ? primary(labelWithAmount(t('folios.settle'), money(closing)), 'tf-settle-out', id)
      : isSettled && primary(t('folios.departure.confirm'), 'tf-close', id)
    const notes = [isSettled && t('folios.departure.ok')]
    // A folio with a credit can't be closed.
    const credit = closing < 0 && notice(t('folios.departure.credit', { amount: money(-closing) }), 'warn')
    const tiles = html`<div class="action-tiles">${tile('receipt', t('folios.statement'), 'tf-statement', id)}${tile('edit', t('folios.sign.title'), 'tf-sign', id)}</div>`
    const figure = balanceFigure(money, { amount: closing, late: overdueAmount(aged, closing), notes })
    const side = html`${figure}${credit}${tiles}${rows.length > 0 && listGroup(rows)}`
    // The paper is built from the same statement as the figure beside it, so a redraw changes both
    // together.
    const main = textPaper(statements.modelText(statements.buildModel(id, statement)))
    const title = t('folios.departure.title', { label: accountTitle(state, id) })
    showMoneySheet(client, title, { name: 'folio-departure', side, next, main })
  }

  /** Opens the sheet to close the folio and move the unpaid rest to another account. Proposes the guest's own. */
  function carrySheet(id: string): void {
    const { state } = client
    const folio = findAccount(state, id)
    if (!folio) return
    const holderAccountId = folio.customerId ? customerAccountId(folio.customerId) : ''
    // The holder's account is added by its derived id, which makes it a candidate even if
    // `state.accounts` has no entry for it.
    const options = openAccountOptions(state, id, [...(state.accounts ?? []).map((row) => row.id), holderAccountId])
    const first = findById(options, holderAccountId) ?? options[0]
    if (!first) throw new Error(t('folios.carry.noTarget'))
    const targetField = field('toAccountId', t('folios.carry.to'), first.id, 'select', { full: true, options })
    const dueField = field('dueAt', t('folios.carry.due'), '', 'date', { full: true, help: t('accounts.dueAtHelp') })
    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = requiredText(form, 'reason', 'accounts.reasonRequired')
      const day = formText(form, 'dueAt')
      // A blank due date is left out of the data instead of being sent as an empty string.
      const carryTo = { accountId: formText(form, 'toAccountId'), ...(day && { dueAt: noonOnDay(day) }) }
      await closeFolio(id, { carryTo, reason })
    }
    client.showModal(
      t('folios.departure.carry'),
      html`${targetField}${dueField}${reasonField(t('accounts.reason'))}`,
      submit,
      {
        cta: true,
        submit: t('folios.departure.carry'),
        name: 'folio-carry',
      },
    )
  }

  // Shared by the confirm button, which adds nothing, and the carry form, whose `carryTo` and
  // `reason` are spread into the command. If the command is refused, the error passes to the
  // caller and the closing message isn't reached.
  async function closeFolio(id: string, carryData: object = {}): Promise<void> {
    const label = accountTitle(client.state, id) || id
    // Syncs first: the server refuses to close a folio that another till has charged since, and that has to show before
    // the guest leaves.
    await syncBriefly(client)
    await client.command('account.close', { id, ...carryData, storeId: client.page.activeStore })
    finishSheet(client, t('folios.departure.done', { label }))
  }

  const actions: ActionTable = {
    'tf-checkout': ({ dataset }) => departureSheet(dataset.id ?? ''),
    'tf-settle-out': ({ dataset: { id = '' } }) => settleAccount(id, () => departureSheet(id)),
    'tf-carry': ({ dataset }) => carrySheet(dataset.id ?? ''),
    'tf-close': ({ dataset }) => closeFolio(dataset.id ?? ''),
  }
  return { departureSheet, actions }
}
