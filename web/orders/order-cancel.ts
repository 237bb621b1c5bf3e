/*
 * Opens a sheet to cancel an order, with the outcomes its policy allows for the deposit held.
 * Submit syncs before it sends anything and compares the deposit with the amount the sheet was
 * built on. If they differ, it opens a fresh sheet with the typed reason and throws; otherwise it
 * sends `engagement.cancel`. Most of the sheet depends on that held amount: with nothing held
 * there is no choice, no refund method and no need for a shift.
 */
import { percentOf } from '../../shared/core/money.ts'
import { allowedOutcomes, policyOutcome } from '../../shared/orders/policy.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { isByHand } from '../../shared/sale/payment-rules.ts'
import type { Outcome } from '../../shared/schemas/features.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { engagementHeld, requireOpenEngagement } from '../../shared/value/orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { lacksShift, requireOpenShift } from '../client/money-shift.ts'
import { type SyncingClient, syncBriefly } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { colleagueDrawer } from '../ui/colleague-drawer.ts'
import { field, radioChip } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { notice } from '../ui/states.ts'
import { displayNumber, showIfChosen } from './order-words.ts'

/** Cancels an order. Its terms, agreed when it was taken, say what happens to the deposit. */

type CancelClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | 'actor' | 'role' | 'currentShift' | OpensSheets>

/** Types of payment methods that can't pay money back. */
const RECEIVE_ONLY_TYPES: readonly string[] = ['account', 'qris']

export function createCancelSheet(client: CancelClient) {
  const { money } = client

  // Keeping the deposit is offered only to roles that run the shop. For others the list can end up
  // empty, which `openCancelSheet` has to handle.
  function offeredOutcomes(proposal: ReturnType<typeof policyOutcome>): readonly Outcome[] {
    return allowedOutcomes(proposal).filter((outcome) => outcome !== 'keep' || runsShop(client.role()))
  }

  return function openCancelSheet(order: Engagement, typedReason = ''): void {
    const { id, customerName } = order
    const heldAmount = engagementHeld(client.state, id)
    const proposal = policyOutcome(order, client.now())
    const outcomes = offeredOutcomes(proposal)
    const [first] = outcomes
    // Nothing is left to offer this user, so they get a dialog with an explanation and no submit
    // function.
    if (!first) {
      client.showModal(t('orders.cancel'), html`<p>${t('orders.keepNeedsManager')}</p>`, null, {
        kind: 'dialog',
        footer: false,
        name: 'order-cancel-blocked',
      })
      return
    }
    const details = [customerName, displayNumber(order), t(`orders.phase.${proposal.phase}`)].join(' · ')
    // With 100,000 held and 25 percent kept, the text says that 25,000 stays and 75,000 goes back.
    // If nothing is kept, that sentence is left out.
    const keptAmount = percentOf(heldAmount, proposal.percent)
    const policyTexts = [
      t(`orders.policySays.${proposal.outcome}`, { percent: proposal.percent }),
      keptAmount > 0 && t('orders.kept', { kept: money(keptAmount), back: money(heldAmount - keptAmount) }),
    ]
    const methods = client.state.paymentMethods.filter(
      (method) => isByHand(method) && !RECEIVE_ONLY_TYPES.includes(method.type),
    )
    // Shared by the sheet and by submit, so both agree that a refund takes place only if money is
    // held.
    const isRefund = (outcome: unknown) => heldAmount > 0 && outcome === 'refund'
    // Radio buttons appear only if there is money to decide about and more than one outcome. The
    // first outcome starts selected.
    const choice =
      heldAmount > 0 &&
      outcomes.length > 1 &&
      html`<div class="choices"><p class="choice-title">${t('orders.outcome')}</p><div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.outcome')}">${outcomes.map((outcome) => radioChip('outcome', outcome, t(`orders.outcome.${outcome}`), outcome === first))}</div></div>`
    const methodField =
      isRefund(first) &&
      html`<div data-refund-way>${field('methodId', t('value.refundTo'), methods[0]?.id, 'select', { options: methods, full: true })}${colleagueDrawer(client, 'refund.drawer')}</div>`
    const shiftNotice = heldAmount > 0 && lacksShift(client) && notice(t('orders.cancelNeedsShift'), 'warn')
    const body = html`${shiftNotice}${headlineAmount({ label: t('value.deposit'), amount: money(heldAmount), notes: [details] })}<p data-order-policy-says="${proposal.outcome}">${policyTexts.filter(Boolean).join(' ')}</p>${choice}${methodField}${reasonField(t('value.reason'), { value: typedReason })}`

    const submit = async (form: HTMLFormElement): Promise<void> => {
      const reason = requiredText(form, 'reason', 'value.reasonRequired')
      // Falls back to the first outcome when the form has no choice to read, as when nothing is
      // held.
      const outcome = (heldAmount > 0 && formChoice(form, 'outcome', outcomes)) || first
      // Another till may have taken a deposit meanwhile, or handed the order over.
      await syncBriefly(client)
      // Runs after the sync, so it looks at the order as the shop now has it, not at the `order`
      // that the sheet was opened with.
      const currentlyHeld = engagementHeld(client.state, requireOpenEngagement(client.state, id, 'order').id)
      // If the sheet showed 0 and another till has since taken 5,000, the user must see that
      // figure and decide again. Past this check `heldAmount` equals what is held now, so it can
      // serve as the refund amount below.
      if (currentlyHeld !== heldAmount) {
        // Opens the new sheet before throwing, since nothing after the throw would run. The reason
        // is passed on so that it needn't be typed again.
        openCancelSheet(order, reason)
        throw new Error(t('orders.heldNow', { held: money(currentlyHeld) }))
      }
      // A shift is required when a held deposit is refunded or kept. Turning it into credit, or
      // cancelling with nothing held, sends `null`.
      const shiftId =
        heldAmount > 0 && outcome !== 'credit' ? requireOpenShift(client, 'orders.cancelNeedsShift') : null
      await client.command('engagement.cancel', {
        id,
        outcome,
        reason,
        storeId: client.page.activeStore,
        shiftId,
        ...(isRefund(outcome) && { payments: [{ methodId: formText(form, 'methodId'), amount: heldAmount }] }),
      })
      finishSheet(client, t('orders.cancelled'))
    }

    client.showModal(t('orders.cancel'), body, submit, {
      kind: 'sheet',
      cta: true,
      danger: true,
      submit: t('orders.cancelSubmit'),
      // No amount if the shop keeps some of the deposit: the text above says how much.
      ...(heldAmount > 0 && first !== 'keep' && { amount: money(heldAmount) }),
      name: 'order-cancel',
      change: [showIfChosen('outcome', 'refund', '[data-refund-way]')],
    })
  }
}
