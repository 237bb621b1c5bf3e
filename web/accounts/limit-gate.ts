/*
 * Puts a dialog in front of a charge that goes over the credit limit and gives the caller a
 * promise of the answer. The open dialog is kept in `openGate`, which the button actions use to
 * find the promise they have to answer. `closeGate` gives that answer, closes the layer and clears
 * the variable. The code only reports the decision; charging the account is left to the caller.
 */
import type { Approval } from '../../shared/state/command.ts'
import { type Account, limitPolicyOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import type { AskApproval } from '../access/approval-sheet.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { html } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { limitLine } from './account-words.ts'

/** Asks what to do with a charge that exceeds an account's credit limit. */

type GateAnswer = { proceed: true; approval?: Approval } | { part: number } | { cancel: true }

interface GateDeps {
  document: Document
  askApproval: AskApproval
}

interface OpenGate {
  layer: Layer
  availableCredit: number
  amount: number
  /** The debt and the limit, also for the manager who approves. */
  body: string
  answer(answer: GateAnswer): void
}

export function createLimitGate(
  client: Pick<Client, 'state' | 'page' | 'money' | 'showError'>,
  { document, askApproval }: GateDeps,
) {
  const { page, money } = client
  let openGate: OpenGate | null = null

  /** Asks whether to charge an `amount` that exceeds the limit. `balance` is the account's debt before it. */
  function limitGate(account: Account, balance: number, amount: number): Promise<GateAnswer> {
    const limit = account.creditLimit ?? 0
    const policy = limitPolicyOf(client.state, account, page.activeStore)
    // With a limit of 100, a balance of 80 and a charge of 50, the new balance is 130, the
    // available credit is 20 and the part button names 30. If the balance is already 120, the
    // available credit is 0 and not -20, so the button names the full 50.
    const [newBalance, availableCredit] = [balance + amount, Math.max(0, limit - balance)]
    const title = t('folios.limit.title')
    const body = t('folios.limit.body', {
      label: accountTitle(client.state, account.id),
      balance: money(balance),
      after: money(newBalance),
      limit: money(limit),
    })
    // Only the `warn` policy lets the cashier go on alone. Any other policy leads to the button
    // that asks for an approval.
    const exceedButton =
      policy === 'warn'
        ? ghost(t('folios.limit.continue'), 'limit-continue')
        : ghost(t('folios.limit.raise'), 'limit-raise', { icon: 'lock' })
    // Charges what is left of the limit. The button names the rest, which is paid now.
    const hint = html`<small>${t('folios.limit.partHint', { amount: money(availableCredit) })}</small>`
    const partButton = primary(
      labelWithAmount([t('folios.limit.part'), hint], money(amount - availableCredit)),
      'limit-part',
    )
    const cancelButton = ghost(t('common.cancel'), 'limit-cancel', { attrs: { 'data-back': true } })
    const figure = headlineAmount({
      label: account.label,
      amount: money(newBalance),
      notes: [limitLine(client, account)],
    })
    const screen = html`<div class="modal-backdrop is-dialog limit-screen" data-policy="${policy}"><section class="modal is-dialog" role="alertdialog" aria-modal="true" aria-label="${title}"><div class="modal-head"><h2>${title}</h2></div><div class="modal-body">${figure}<p>${body}</p></div><footer class="modal-footer">${partButton}${exceedButton}${cancelButton}</footer></section></div>`
    // There is one variable for the open gate, so an earlier dialog is closed before a new one
    // takes its place.
    openGate?.layer.close()
    return new Promise((answer) => {
      // Closing the screen any other way cancels the charge.
      const layer = openLayer(document, screen, () => answer({ cancel: true }))
      openGate = { layer, availableCredit, amount, body, answer }
    })
  }

  // The answer has to come before the close. A promise keeps its first result, so a cancel from
  // the layer's closing callback has no effect after it; in the other order, that cancel could
  // win.
  function closeGate(answer: GateAnswer): void {
    openGate?.answer(answer)
    openGate?.layer.close()
    openGate = null
  }

  async function requestApproval(): Promise<void> {
    // Remembers which dialog asked. It may be closed or replaced while the manager decides, and
    // the comparison after the wait keeps a late approval from answering a different charge.
    const gate = openGate
    if (!gate) return
    try {
      // The approval is asked for the whole charge and not just for the part above the limit.
      const needs = [{ action: 'permission', permissions: ['account.settle'], amount: gate.amount }] as const
      const approval = await askApproval(needs, { warning: gate.body })
      if (gate === openGate) closeGate({ proceed: true, approval })
    } catch (error) {
      // Without an approval, the other answers are still possible.
      if ((error as { code?: string }).code !== 'APPROVAL_CANCELLED') client.showError(error)
    }
  }

  // `limit-part` answers with the credit that is left, 20 in the example above, and not with the
  // rest that is paid now.
  const actions: ActionTable = {
    'limit-continue': () => closeGate({ proceed: true }),
    'limit-raise': requestApproval,
    'limit-part': () => openGate && closeGate({ part: openGate.availableCredit }),
    'limit-cancel': () => closeGate({ cancel: true }),
  }
  return { limitGate, actions }
}

export type LimitGate = ReturnType<typeof createLimitGate>['limitGate']
