import type { Engagement } from '../../shared/orders/rows.ts'
import { isByHand } from '../../shared/sale/payment-rules.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireSyncedShift } from '../client/money-shift.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { colleagueDrawer } from '../ui/colleague-drawer.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { displayNumber, leftToPay } from './order-words.ts'

/** Takes money for an open order: a deposit, or the next instalment of a layaway. */

type DepositClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'money' | 'uid' | 'actor' | 'currentShift' | OpensSheets>

/** Methods that bring the money now: a deposit can't be charged to an account. Fails if the shop has none. */
export function depositMethods({ state }: Pick<Client, 'state'>) {
  const methods = state.paymentMethods.filter(isByHand)
  if (!methods.length) throw new Error(t('checkout.noMethod'))
  return methods
}

export function createDepositSheet(client: DepositClient, onTaken: (id: string) => unknown) {
  /** Opens the sheet that takes money for an order. */
  return function takeDeposit(order: Engagement): void {
    const { id, kind, customerId, customerName, storeId } = order
    const methods = depositMethods(client)
    const remaining = leftToPay(client.state, order)
    const figure = headlineAmount({
      label: `${customerName} · ${displayNumber(order)}`,
      amount: client.money(remaining),
    })
    const amount = field('amount', t('value.amount'), '', 'number', {
      required: true,
      min: 1,
      max: remaining,
      full: true,
    })

    async function submit(form: HTMLFormElement): Promise<void> {
      const amount = Number(formText(form, 'amount'))
      if (!Number.isInteger(amount) || amount < 1 || amount > remaining)
        throw new FieldError('amount', t('error.DEPOSIT_EXCEEDS_TOTAL'))
      // Syncs first: another till may have taken the rest, and the shop would refuse this deposit after the money has
      // changed hands.
      const shiftId = await requireSyncedShift(client, 'orders.needShift')
      const remainingNow = leftToPay(client.state, order)
      if (remainingNow < amount) {
        if (remainingNow > 0) takeDeposit(order)
        throw new Error(t('account.paidElsewhere', { due: client.money(remainingNow) }))
      }
      await client.command('deposit.take', {
        id: client.uid(),
        customerId,
        amount,
        storeId,
        engagementId: id,
        reference: displayNumber(order),
        payments: [{ methodId: formText(form, 'methodId'), amount }],
        shiftId,
      })
      finishSheet(client, t('value.depositTaken', { amount: client.money(amount) }))
      await onTaken(id)
    }

    const title = t(kind === 'layaway' ? 'orders.instalment' : 'orders.takeDeposit')
    const body = html`${figure}${amount}${methodChoice('methodId', methods)}${colleagueDrawer(client)}`
    client.showModal(title, body, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('value.takeSubmit'),
      name: 'order-deposit',
      input: createSubmitTotal(() => methods, client.money).input,
    })
  }
}
