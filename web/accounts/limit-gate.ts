import type { Approval } from '../../shared/state/command.ts'
import { type Account, limitPolicyOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { html } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { limitLine } from './account-words.ts'

/** A charge that takes an account over its limit waits for somebody's word. */

type GateAnswer = { proceed: true; approval?: Approval } | { part: number } | { cancel: true }

interface GateDeps {
  document: Document
  askApproval(needs: readonly object[]): Promise<Approval>
}

interface Asked {
  layer: Layer
  room: number
  amount: number
  answer(answer: GateAnswer): void
}

export function createLimitGate(
  client: Pick<Client, 'state' | 'page' | 'money' | 'errorText' | 'showError'>,
  { document, askApproval }: GateDeps,
) {
  const { page, money } = client
  let asked: Asked | null = null

  function limitGate(account: Account, balance: number, amount: number): Promise<GateAnswer> {
    const limit = account.creditLimit ?? 0
    const policy = limitPolicyOf(client.state, account, page.activeStore)
    const [after, room] = [balance + amount, Math.max(0, limit - balance)]
    const title = t('folios.limit.title')
    const body = t('folios.limit.body', {
      label: accountTitle(client.state, account.id),
      balance: money(balance),
      after: money(after),
      limit: money(limit),
    })
    const go =
      policy === 'warn'
        ? ghost(t('folios.limit.continue'), 'limit-continue')
        : ghost(t('folios.limit.raise'), 'limit-raise', { icon: 'lock' })
    // What the account doesn't take is paid now.
    const hint = html`<small>${t('folios.limit.partHint', { amount: money(room) })}</small>`
    const part = primary(labelWithAmount([t('folios.limit.part'), hint], money(amount - room)), 'limit-part')
    const cancel = ghost(t('common.cancel'), 'limit-cancel', { attrs: { 'data-back': true } })
    const figure = headlineAmount({ label: account.label, amount: money(after), notes: [limitLine(client, account)] })
    const screen = html`<div class="modal-backdrop is-dialog limit-screen" data-policy="${policy}"><section class="modal is-dialog" role="alertdialog" aria-modal="true" aria-label="${title}"><div class="modal-head"><h2>${title}</h2></div><div class="modal-body">${figure}<p>${body}</p></div><footer class="modal-footer">${part}${go}${cancel}</footer></section></div>`
    asked?.layer.close()
    return new Promise((answer) => {
      // Whatever takes it off the screen has not agreed to anything.
      const layer = openLayer(document, screen, () => answer({ cancel: true }))
      asked = { layer, room, amount, answer }
    })
  }

  function answer(given: GateAnswer): void {
    asked?.answer(given)
    asked?.layer.close()
    asked = null
  }

  async function raise(): Promise<void> {
    const open = asked
    if (!open) return
    try {
      const approval = await askApproval([
        { action: 'permission', permissions: ['account.settle'], amount: open.amount },
      ])
      if (open === asked) answer({ proceed: true, approval })
    } catch (error) {
      // The manager thought better of it: the other ways stay open.
      if ((error as { code?: string }).code !== 'APPROVAL_CANCELLED') client.showError(error)
    }
  }

  const actions: ActionTable = {
    'limit-continue': () => answer({ proceed: true }),
    'limit-raise': raise,
    'limit-part': () => asked && answer({ part: asked.room }),
    'limit-cancel': () => answer({ cancel: true }),
  }
  return { limitGate, actions }
}

export type LimitGate = ReturnType<typeof createLimitGate>['limitGate']
