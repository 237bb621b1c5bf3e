import { percentOf } from '../../shared/core/money.ts'
import { allowedOutcomes, policyOutcome } from '../../shared/orders/policy.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { isByHand } from '../../shared/sale/payment-rules.ts'
import type { Outcome } from '../../shared/schemas/features.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { engagementHeld, openEngagement } from '../../shared/value/orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift, requireOpenShift } from '../client/money-shift.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { field, radioChip } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { notice } from '../ui/states.ts'
import { numbered, shownWith } from './order-words.ts'

/** Cancels an order: what happens to its deposit was agreed when it was taken. */

type CancelClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | 'role' | 'currentShift' | OpensSheets>

/** No money goes back by a code that only takes some. */
const ONE_WAY: readonly string[] = ['account', 'qris']

export function createCancelSheet(client: CancelClient) {
  const { money } = client

  function outcomesOf(proposal: ReturnType<typeof policyOutcome>): readonly Outcome[] {
    return allowedOutcomes(proposal).filter((outcome) => outcome !== 'keep' || runsShop(client.role()))
  }

  return function cancel(order: Engagement): void {
    const { id, customerName } = order
    const held = engagementHeld(client.state, id)
    const proposal = policyOutcome(order, client.now())
    const outcomes = outcomesOf(proposal)
    const [first] = outcomes
    if (!first) {
      client.showModal(t('orders.cancel'), html`<p>${t('orders.keepNeedsManager')}</p>`, null, {
        kind: 'dialog',
        footer: false,
        name: 'order-cancel-blocked',
      })
      return
    }
    const about = [customerName, numbered(order), t(`orders.phase.${proposal.phase}`)].join(' · ')
    const kept = percentOf(held, proposal.percent)
    const says = [
      t(`orders.policySays.${proposal.outcome}`, { percent: proposal.percent }),
      kept > 0 && t('orders.kept', { kept: money(kept), back: money(held - kept) }),
    ]
    const methods = client.state.paymentMethods.filter((method) => isByHand(method) && !ONE_WAY.includes(method.type))
    const refunds = (outcome: unknown) => held > 0 && outcome === 'refund'
    const choice =
      held > 0 &&
      outcomes.length > 1 &&
      html`<div class="choices"><p class="choice-title">${t('orders.outcome')}</p><div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.outcome')}">${outcomes.map((outcome) => radioChip('outcome', outcome, t(`orders.outcome.${outcome}`), outcome === first))}</div></div>`
    const way =
      refunds(first) &&
      html`<div data-refund-way>${field('methodId', t('value.refundTo'), methods[0]?.id, 'select', { options: methods, full: true })}</div>`
    const noDrawer = held > 0 && lacksShift(client) && notice(t('orders.cancelNeedsShift'), 'warn')
    const body = html`${noDrawer}${headlineAmount({ label: t('value.deposit'), amount: money(held), notes: [about] })}<p data-order-policy-says="${proposal.outcome}">${says.filter(Boolean).join(' ')}</p>${choice}${way}${reasonField(t('value.reason'))}`

    const submit = async (form: HTMLFormElement): Promise<void> => {
      const reason = requiredText(form, 'reason', 'value.reasonRequired')
      const outcome = (held > 0 && formChoice(form, 'outcome', outcomes)) || first
      // Another till may have taken a deposit, or handed the order over.
      await syncBriefly(client)
      const now = engagementHeld(client.state, openEngagement(client.state, id, 'order').id)
      if (now !== held) {
        cancel(order)
        throw new Error(t('orders.heldNow', { held: money(now) }))
      }
      const shiftId = held > 0 && outcome !== 'credit' ? requireOpenShift(client, 'orders.cancelNeedsShift') : null
      await client.command('engagement.cancel', {
        id,
        outcome,
        reason,
        storeId: client.page.activeStore,
        shiftId,
        ...(refunds(outcome) && { payments: [{ methodId: formText(form, 'methodId'), amount: held }] }),
      })
      finishSheet(client, t('orders.cancelled'))
    }

    client.showModal(t('orders.cancel'), body, submit, {
      kind: 'sheet',
      cta: true,
      danger: true,
      submit: t('orders.cancelSubmit'),
      // What the shop keeps of the deposit is said above.
      ...(held > 0 && first !== 'keep' && { amount: money(held) }),
      name: 'order-cancel',
      change: [shownWith('outcome', 'refund', '[data-refund-way]')],
    })
  }
}
