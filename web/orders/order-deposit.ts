import type { Engagement } from '../../shared/orders/rows.ts'
import { isByHand } from '../../shared/sale/payment-rules.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireSyncedShift } from '../client/money-shift.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { leftToPay, numbered } from './order-words.ts'

/** Money for an order that is still to come: a deposit, or the next instalment of a layaway. */

type DepositClient = SyncingClient & Pick<Client, 'state' | 'command' | 'money' | 'uid' | 'currentShift' | OpensSheets>

/** Money that is held can't be owed at the same time. */
export function depositMethods({ state }: Pick<Client, 'state'>) {
  const methods = state.paymentMethods.filter(isByHand)
  if (!methods.length) throw new Error(t('checkout.noMethod'))
  return methods
}

export function createDepositSheet(client: DepositClient, taken: (id: string) => unknown) {
  return function takeDeposit(order: Engagement): void {
    const { id, kind, customerId, customerName, storeId } = order
    const methods = depositMethods(client)
    const left = leftToPay(client.state, order)
    const figure = headlineAmount({ label: `${customerName} · ${numbered(order)}`, amount: client.money(left) })
    const amount = field('amount', t('value.amount'), '', 'number', { required: true, min: 1, max: left, full: true })

    async function submit(form: HTMLFormElement): Promise<void> {
      const amount = Number(formText(form, 'amount'))
      if (!Number.isInteger(amount) || amount < 1 || amount > left)
        throw new FieldError('amount', t('error.DEPOSIT_EXCEEDS_TOTAL'))
      // Paid at another till a minute ago, it would be refused once this money has been taken too.
      const shiftId = await requireSyncedShift(client, 'orders.needShift')
      const now = leftToPay(client.state, order)
      if (now < amount) {
        if (now > 0) takeDeposit(order)
        throw new Error(t('account.paidElsewhere', { due: client.money(now) }))
      }
      await client.command('deposit.take', {
        id: client.uid(),
        customerId,
        amount,
        storeId,
        engagementId: id,
        reference: numbered(order),
        payments: [{ methodId: formText(form, 'methodId'), amount }],
        shiftId,
      })
      finishSheet(client, t('value.depositTaken', { amount: client.money(amount) }))
      await taken(id)
    }

    const title = t(kind === 'layaway' ? 'orders.instalment' : 'orders.takeDeposit')
    client.showModal(title, html`${figure}${amount}${methodChoice('methodId', methods)}`, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('value.takeSubmit'),
      name: 'order-deposit',
      input: createSubmitTotal(() => methods, client.money).input,
    })
  }
}
